import { ownValue } from "./plain-data";

export interface OptionValueNote {
  readonly id: string;
  readonly custom?: Readonly<Record<string, unknown>> | null;
}

/** The notes of the vault and the road to change them. */
export interface OptionValueNotes {
  listAllMeta(): Iterable<OptionValueNote>;
  update(noteId: string, fields: Readonly<Record<string, unknown>>, body: undefined, source: string): Promise<unknown>;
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
  let changed = 0;
  for (const meta of [...notes.listAllMeta()]) {
    const value = meta.custom && Object.hasOwn(meta.custom, key) ? meta.custom[key] : ownValue({ ...meta }, key);
    const next = typeof value === "string" ? ownValue(renames, value) : undefined;
    if (next === undefined || next === value) continue;
    try {
      await notes.update(meta.id, { [key]: next }, undefined, "property-option-rename");
      changed += 1;
    } catch {
      // Counted by its absence from the answer.
    }
  }
  return changed;
}
