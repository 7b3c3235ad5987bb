import { datedValue } from "../../../shared/day-keys";
import type { PropertyDefinition } from "../../note/properties/definition";
import { asDefined } from "../../note/properties/kinds";
import { valueNamed } from "../../note/properties/plain-data";
import { currentPropertyDefinitions } from "../../note/properties/services";
import { PLANNING_KEYS } from "../../note/types/builtins";
import { changedAt } from "../../vault/index/changed-at";
import { habitFieldsFor } from "../../vault/index/habit-fields";
import type { FormulaRow } from "../formulas/formula";
import type { SearchRecord } from "../result";
import { customValue } from "./fields";

const OWN_FIELDS: readonly (keyof SearchRecord)[] = [
  "id",
  "title",
  "type",
  "tags",
  "subdir",
  "filename",
  "created",
  ...PLANNING_KEYS,
  "isRecurring",
  "repeatFrequency",
  ...habitFieldsFor("formulas"),
];

/** The fields that formulas find by name, in any letter case. */
const FIELDS: ReadonlyMap<string, FieldReader> = new Map([
  ...OWN_FIELDS.map((field) => [field.toLowerCase(), (row: SearchRecord) => row[field]] as const),
  ["start", (row) => datedValue("start", row.start)],
  ["end", (row) => datedValue("end", row.end, row)],
  ["updated", changedAt],
  ["tag", (row) => row.tags],
  ["folder", (row) => row.folder ?? row.subdir],
  ["path", pathOf],
  ["filename", (row) => row.filename ?? row.bareRef?.filename ?? row.assetRef?.filename],
  ["filemodified", (row) => row.lastModified],
  ["lastmodified", (row) => row.lastModified],
]);

/** A row as formulas read it: its own fields first, then its properties, with all that no field can hold. Nothing is copied. */
export function createFormulaRowView(row: SearchRecord): FormulaRowView {
  return new FormulaRowView(row);
}

/** One view serves row after row: put the next one into `row`. */
class FormulaRowView implements FormulaRow {
  private name = "";
  private field: FieldReader | null = null;
  private isFieldsOwnName = false;
  private definition: PropertyDefinition | undefined;

  constructor(public row: SearchRecord) {}

  getProp(name: string): unknown {
    // Most formulas ask for a single property.
    if (name !== this.name) {
      this.name = name;
      this.field = fieldNamed(name);
      this.isFieldsOwnName = FIELDS.has(name) || (OWN_FIELDS as readonly string[]).includes(name);
      this.definition = valueNamed(currentPropertyDefinitions(), name);
    }
    const { row, field } = this;
    // Other programs write "Status" for a property of their own.
    if (field && (this.isFieldsOwnName || valueNamed(row.custom, name) === undefined)) {
      const value = field(row);
      if (value !== undefined && value !== null) return value;
    }
    return asDefined(this.definition, customValue(row.custom, name)) ?? "";
  }
}

type FieldReader = (row: SearchRecord) => unknown;

/** A formula asks for the same few names on every row. */
const readers = new Map<string, FieldReader | null>();
const MAX_READERS = 200;

function fieldNamed(name: string): FieldReader | null {
  let reader = readers.get(name);
  if (reader === undefined) {
    reader = FIELDS.get(name.toLowerCase()) ?? null;
    if (readers.size >= MAX_READERS) readers.clear();
    readers.set(name, reader);
  }
  return reader;
}

function pathOf({ path, subdir, filename }: SearchRecord): string | undefined {
  return path ?? (subdir && filename ? `${subdir}/${filename}` : filename);
}
