import type { PluginNotePropertiesDto } from "@quimbel/plugin-api";
import type { PreparedTable } from "@quimbel/plugin-sdk/tables";

/** A column whose cells go to a property. */
export interface CsvMapping {
  readonly column: string;
  readonly property: string;
}

export interface CsvNotePlan {
  readonly noteId: string;
  readonly title: string;
  /** Counts from 1, the header being the first. */
  readonly row: number;
  readonly changes: Readonly<Record<string, string>>;
  readonly expectedPropertiesRevision: string;
}

export interface CsvPlan {
  readonly plans: readonly CsvNotePlan[];
  /** How many rows have no note, and how many have several. All notes of a row are changed. */
  readonly unmatched: number;
  readonly ambiguous: number;
}

/** Works out what the rows would change. An empty cell changes nothing. */
export function planCsvImport(
  { records }: PreparedTable,
  notesByKey: ReadonlyMap<string, readonly PluginNotePropertiesDto[]>,
  mappings: readonly CsvMapping[],
): CsvPlan {
  const plans: CsvNotePlan[] = [];
  let unmatched = 0;
  let ambiguous = 0;
  for (const { identityKey, fields, coordinate } of records) {
    const notes = notesByKey.get(identityKey) ?? [];
    if (notes.length === 0) unmatched += 1;
    if (notes.length > 1) ambiguous += 1;
    for (const { id, title, values, propertiesRevision } of notes) {
      const changes: Record<string, string> = {};
      for (const { column, property } of mappings) {
        const cell = fields[column] ?? "";
        if (cell !== "" && !says(values[property], cell)) changes[property] = cell;
      }
      if (Object.keys(changes).length === 0) continue;
      plans.push({ noteId: id, title, row: coordinate.row, changes, expectedPropertiesRevision: propertiesRevision });
    }
  }
  return { plans, unmatched, ambiguous };
}

/** A number in a note says the same as its digits in a cell. */
const says = (value: unknown, cell: string) =>
  value !== null && typeof value !== "object" && String(value).normalize("NFC") === cell.normalize("NFC");
