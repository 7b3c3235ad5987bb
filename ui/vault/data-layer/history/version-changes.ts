import { jsonEqual } from "../../../../shared/json/values";
import { ownValue, recordFrom } from "../../../note/properties/plain-data";
import type { FrontmatterValue, NoteFrontmatter } from "../../../note/text/records";
import { liveBodyText } from "../../live/file-bytes";
import type { NoteFields } from "../operations/notes";

/** Makes the change from `base` to `next` in a text that went on from `base` by itself. Throws where it can't. */
export type CarryText = (base: string, next: string, present: string) => string;

interface NoteText {
  readonly frontmatter: NoteFrontmatter;
  readonly content: string;
}

/** What changes in a note that went on from `base`, when it gets that in which `next` differs from `base`. */
export function carryVersionChange(
  base: NoteText,
  next: NoteText,
  present: NoteText,
  carry: CarryText,
): { readonly frontmatter: NoteFields; readonly content: string } {
  const names = new Set([base, next].flatMap(({ frontmatter }) => Object.keys(frontmatter)));
  for (const name of OF_THE_FILE) names.delete(name);
  const changes = [...names].flatMap((name) => {
    const [before, after, now] = [base, next, present].map(({ frontmatter }) => ownValue(frontmatter, name));
    return jsonEqual(before, after) ? [] : [[name, carryValue(before, after, now)] as const];
  });
  const [from, to, text] = [base, next, present].map(({ content }) => liveBodyText(content));
  return { frontmatter: recordFrom(changes), content: carry(from!, to!, text!) };
}

/** Every write sets them, or nobody may. */
const OF_THE_FILE = ["id", "updated", "inkFile"];

type Value = FrontmatterValue | undefined;

/** A value that was changed since stays. Of a list, each item counts by itself. */
export function carryValue(base: Value, next: Value, present: Value): Value {
  if (jsonEqual(present, base)) return next;
  const [before, after, now] = [base ?? [], next ?? [], present];
  if (!Array.isArray(before) || !Array.isArray(after) || !Array.isArray(now)) return present;
  const has = (list: readonly unknown[], item: unknown) => list.some((other) => jsonEqual(other, item));
  return [
    ...now.filter((item) => has(after, item) || !has(before, item)),
    ...after.filter((item) => !has(before, item) && !has(now, item)),
  ];
}
