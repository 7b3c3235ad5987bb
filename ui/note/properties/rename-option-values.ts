import { messageOf } from "../../../shared/error-message";
import type { FrontmatterValue, NoteFrontmatter } from "../text/records";
import { heldName, ownValue, valueNamed } from "./plain-data";

export interface OptionValueNote {
  readonly id: string;
  readonly title: string;
  readonly custom?: Readonly<Record<string, unknown>> | null;
}

/** The notes of the vault and the road to change them. */
export interface OptionValueNotes {
  listFiles(): Iterable<OptionValueNote>;
  reviseNote(
    noteId: string,
    source: string,
    revise: (body: string, frontmatter: NoteFrontmatter) => { readonly fields: NoteFrontmatter } | null,
  ): Promise<void>;
}

/** A value with the new names of its choices, of which it may hold several. Undefined where nothing changes. */
export function withRenamedOptions(
  value: unknown,
  renames: Readonly<Record<string, string>>,
): FrontmatterValue | undefined {
  if (Array.isArray(value)) {
    const items = value as readonly FrontmatterValue[];
    const next = items.map((item) => withRenamedOptions(item, renames) ?? item);
    return next.some((item, index) => item !== items[index]) ? next : undefined;
  }
  // An option is a text. Where other programs wrote it, the same may be a number: `stars: 5`.
  const next = typeof value === "string" || typeof value === "number" ? ownValue(renames, String(value)) : undefined;
  return next === value ? undefined : next;
}

export interface OptionRenameResult {
  readonly changed: number;
  /** The titles of notes that couldn't be changed, and keep the old value. */
  readonly failed: readonly string[];
  /** Why the first of them couldn't. */
  readonly reason: string | null;
}

let running = 0;

/** Whether notes are still getting new values. Nothing goes on with that once the window has closed. */
export const isRenamingOptions = (): boolean => running > 0;

/** Gives notes the new value of renamed choices. One that can't be changed holds up none of the others. */
export async function renameListOptionValues(
  key: string,
  renames: Readonly<Record<string, string>> | null | undefined,
  notes: OptionValueNotes,
): Promise<OptionRenameResult> {
  if (!renames || Object.keys(renames).length === 0) return { changed: 0, failed: [], reason: null };
  const nextOf = (value: unknown) => withRenamedOptions(value, renames);
  let changed = 0;
  const failed: string[] = [];
  let reason: string | null = null;
  const files = [...notes.listFiles()];
  running += 1;
  for (const meta of files) {
    const value = valueNamed(meta.custom, key) ?? ownValue({ ...meta }, key);
    if (nextOf(value) === undefined) continue;
    let isChanged = false;
    try {
      await notes.reviseNote(meta.id, "property-option-rename", (_, frontmatter) => {
        const name = heldName(frontmatter, key);
        const next: FrontmatterValue | undefined = nextOf(ownValue(frontmatter, name));
        isChanged = next !== undefined;
        return next === undefined ? null : { fields: { [name]: next } };
      });
      if (isChanged) changed += 1;
    } catch (error) {
      failed.push(meta.title);
      reason ??= messageOf(error);
    }
  }
  running -= 1;
  return { changed, failed, reason };
}
