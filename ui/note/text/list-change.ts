import { diffLists } from "./compare-lists";
import type { Edit } from "./header-edits";
import type { Written, WrittenItem } from "./header-reader";
import type { FrontmatterValue } from "./records";

export interface ItemChange {
  readonly start: number;
  readonly count: number;
  readonly added: readonly FrontmatterValue[];
}

/** What differs between two lists. */
export function changedItems(
  old: readonly FrontmatterValue[],
  next: readonly FrontmatterValue[],
): readonly ItemChange[] {
  const keysOf = (items: readonly FrontmatterValue[]) => items.map((item) => JSON.stringify(item));
  return diffLists(keysOf(old), keysOf(next)).map(({ before: [start, count], after: [from, length] }) => ({
    start,
    count,
    added: next.slice(from, from + length),
  }));
}

interface ItemForm {
  readonly lineEnd: string;
  spell(item: FrontmatterValue): string;
  /** Changes an item where it stands. Null when it is to be spelt anew. */
  change?(written: Written, item: FrontmatterValue): readonly Edit[] | null;
}

/** Makes other items of those between brackets or commas. What stays keeps its place, its spelling and its comments. */
export function changeItems(
  source: string,
  items: readonly WrittenItem[],
  changes: readonly ItemChange[],
  { lineEnd, spell, change }: ItemForm,
): readonly Edit[] {
  return changes.flatMap(({ start, count, added }) => {
    const paired = Math.min(count, added.length);
    const edits = added.slice(0, paired).flatMap((item, index) => {
      const { written } = items[start + index]!;
      return change?.(written, item) ?? [{ from: written.from, to: written.to, insert: spell(item) }];
    });
    if (paired < count) edits.push(...removeItems(source, items, start + paired, start + count));
    const rest = added.slice(paired).map(spell);
    if (rest.length > 0) edits.push(addItems(source, items, start + paired, rest, lineEnd));
    return edits;
  });
}

function removeItems(source: string, items: readonly WrittenItem[], start: number, end: number): readonly Edit[] {
  const next = items[end];
  const gone = items.slice(start, end).map(({ written }) => written);
  // The separator before the last items goes with them.
  const from = next || start === 0 ? gone[0]!.from : items[start - 1]!.written.to;
  const to = next?.written.from ?? gone.at(-1)!.to;
  const hasComment = [...gone, { from: to, to }].some((written, index) =>
    source.slice(gone[index - 1]?.to ?? from, written.from).includes("#"),
  );
  if (!hasComment) return [{ from, to, insert: "" }];
  return gone.map((written) => {
    // A comment has a blank before it.
    const blanks = /\s/.test(source[written.from - 1]!) ? /^[ \t]*,?[ \t]*/ : /^[ \t]*,?/;
    const comma = blanks.exec(source.slice(written.to))![0].length;
    return { from: written.from, to: written.to + comma, insert: "" };
  });
}

function addItems(
  source: string,
  items: readonly WrittenItem[],
  at: number,
  texts: readonly string[],
  lineEnd: string,
): Edit {
  const [before, after] = [items[at - 1], items[at]];
  // Another item goes into a line of its own where its neighbour has one.
  const lead = /\n[ \t]*$/.exec(source.slice(0, (before ?? after)!.written.from))?.[0];
  const separator = lead === undefined ? ", " : `,${lead.replace("\n", lineEnd)}`;
  const place = before ? before.written.to : after!.written.from;
  const insert = texts.map((text) => (before ? separator + text : text + separator)).join("");
  return { from: place, to: place, insert };
}
