import type { FrontmatterValue, NoteFrontmatter } from "../text/records";
import { ownValue } from "./plain-data";

export interface OptionValueNote {
  readonly id: string;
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

/**
 * Gives notes the new value of renamed choices, and answers how many notes changed. A note that can't be
 * changed keeps its value and holds up none of the others.
 */
export async function renameListOptionValues(
  key: string,
  renames: Readonly<Record<string, string>> | null | undefined,
  notes: OptionValueNotes,
): Promise<number> {
  if (!renames || Object.keys(renames).length === 0) return 0;
  /** Undefined where nothing changes. A note may hold several choices. */
  const nextOf = (value: unknown): FrontmatterValue | undefined => {
    if (Array.isArray(value)) {
      const items = value as readonly FrontmatterValue[];
      const next = items.map((item) => nextOf(item) ?? item);
      return next.some((item, index) => item !== items[index]) ? next : undefined;
    }
    const next = typeof value === "string" ? ownValue(renames, value) : undefined;
    return next === value ? undefined : next;
  };
  let changed = 0;
  for (const meta of [...notes.listFiles()]) {
    const value = meta.custom && Object.hasOwn(meta.custom, key) ? meta.custom[key] : ownValue({ ...meta }, key);
    if (nextOf(value) === undefined) continue;
    let isChanged = false;
    try {
      await notes.reviseNote(meta.id, "property-option-rename", (_, frontmatter) => {
        const next: FrontmatterValue | undefined = nextOf(ownValue(frontmatter, key));
        isChanged = next !== undefined;
        return next === undefined ? null : { fields: { [key]: next } };
      });
      if (isChanged) changed += 1;
    } catch {
      // Counted by its absence from the answer.
    }
  }
  return changed;
}
