import { asPlainObject, isPlainObject } from "../../../shared/json/values";
import type { NormalizedTable } from "../../../ui/import/normalized-table";
import { MAX_PROPERTY_NAME } from "../../../ui/import/routines/limits";
import { foldedName } from "../../../ui/import/routines/names";
import { type CellConversion, convertCell } from "../../../ui/import/tables/convert-cell";
import { type IdentityType, parseDecimal } from "../../../ui/import/tables/values";
import { type DraftMapping, isSameName, type RoutineDraft } from "./draft";

/** A property that a column can fill. */
export interface OfferedProperty {
  readonly id: string;
  readonly label: string;
  readonly type: string;
}

export function conversionForType(type: string): CellConversion {
  return type === "number" || type === "boolean" || type === "date" ? type : "text";
}

/**
 * How rows and notes are compared by a property of this type: the text 42 and the number 42 are two. As a number, 0007
 * would be 7, and 044117271X nothing at all.
 */
export function identityTypeFor(type: string, column?: string, table?: NormalizedTable): IdentityType {
  if (type !== "number") return type === "boolean" ? type : "string";
  const at = table?.headers.indexOf(column ?? "") ?? -1;
  const isNumber = (text: string) => text === "" || (parseDecimal(text) !== null && !NAME.test(text));
  return table?.rows.slice(1).every((row) => isNumber((row[at] ?? "").trim())) === false ? "string" : "number";
}

/** So many rows tell what a column holds. */
const LOOKED_AT = 500;

/** Values that people take for these, in whichever way their country writes them. Imports may refuse them all the same. */
const LOOKS: readonly (readonly [CellConversion, RegExp])[] = [
  ["date", /^\d{1,2}[./-]\d{1,2}[./-]\d{2,4}$/],
  ["number", /^[+-]?\d{1,3}(?:[., ’']?\d{3})*(?:[.,]\d+)?$/],
];
const MOSTLY = 0.7;

/** Digits that are names of things: with a zero in front, of phones, or more of them than a number can hold. */
const NAME = /^(?:0\d|\+[\d ]{7}|\d{16})/;

/**
 * What the values of each column look like. A column that is to be read as numbers then says which of its values can't
 * be.
 */
export function suggestConversions({ headers, rows }: NormalizedTable): Readonly<Record<string, CellConversion>> {
  const suggestions: Record<string, CellConversion> = Object.create(null);
  headers.forEach((header, column) => {
    const values = rows
      .slice(1, LOOKED_AT + 1)
      .map((row) => (row[column] ?? "").trim())
      .filter((text) => text !== "");
    const count = (test: (text: string) => boolean | undefined) => values.filter(test).length;
    const fits = (conversion: CellConversion) => {
      const look = LOOKS.find(([kind]) => kind === conversion)?.[1];
      const alike = count((text) => convertCell(text, conversion, "ignore").kind === "value" || look?.test(text));
      return values.length > 0 && alike >= values.length * MOSTLY;
    };
    const found = (["boolean", "date", "number"] as const).find(fits) ?? "text";
    const areNames = found === "number" && values.some((text) => NAME.test(text));
    suggestions[header] = areNames ? "text" : found;
  });
  return suggestions;
}

/** A mapping for each column that has none. A column without a property of its name asks for a new one. */
export function suggestMappings(
  headers: readonly string[],
  identityField: string,
  offered: readonly OfferedProperty[],
  existing: readonly DraftMapping[] = [],
  conversions: Readonly<Record<string, CellConversion>> = {},
): readonly DraftMapping[] {
  const usedFields = new Set([identityField, ...existing.map(({ sourceField }) => sourceField)].map(foldedName));
  const usedProperties = new Set(existing.map(({ property }) => foldedName(property)));
  const suggested: DraftMapping[] = [];
  for (const header of headers) {
    const key = foldedName(header);
    if (key === "" || usedFields.has(key)) continue;
    // Spreadsheets break long headers into lines, and no property can be called so.
    const name = header.replace(/\s+/g, " ");
    const known = offered.find(
      ({ id, label }) => !usedProperties.has(foldedName(id)) && (isSameName(id, name) || isSameName(label, name)),
    );
    const property = known?.id ?? name.slice(0, MAX_PROPERTY_NAME).replace(/[\s\p{Surrogate}]+$/u, "");
    usedFields.add(key);
    usedProperties.add(foldedName(property));
    suggested.push({
      id: mappingId(header, existing.length + suggested.length + 1),
      sourceField: header,
      property,
      createProperty: !known,
      conversion: known ? conversionForType(known.type) : (conversions[header] ?? "text"),
      blank: "ignore",
      audit: null,
      confirmed: false,
    });
  }
  return suggested;
}

function mappingId(header: string, number: number): string {
  return `mapping-${
    foldedName(header)
      .replace(/[^a-z0-9._:-]/g, "")
      .slice(0, 88) || number
  }-${number}`;
}

/** What a view of a search hands over, for a routine about the same notes. */
export interface SearchViewSeed {
  readonly query: string;
  readonly provenance: { readonly sourceKind: "saved-view" | "search-view"; readonly label: string };
  readonly mappingTargets: readonly { readonly property: string; readonly label: string; readonly type: string }[];
  readonly titleVisible: boolean;
}

const MAX_SEED_QUERY = 8000;
const MAX_SEED_TARGETS = 128;
const textOf = (value: unknown) => (typeof value === "string" ? value.trim() : "");

export function normalizeSearchViewSeed(value: unknown): SearchViewSeed | null {
  if (!isPlainObject(value)) return null;
  const query = textOf(value["query"]);
  if (query === "" || query.length > MAX_SEED_QUERY) return null;
  const provenance = asPlainObject(value["provenance"]);
  const sourceKind = provenance["sourceKind"] === "saved-view" ? "saved-view" : "search-view";
  const label = textOf(provenance["label"]).normalize("NFC").slice(0, 256);
  const targets = Array.isArray(value["mappingTargets"]) ? value["mappingTargets"] : [];
  return {
    query,
    provenance: { sourceKind, label: label || (sourceKind === "saved-view" ? "Saved View" : "Search view") },
    mappingTargets: targets
      .slice(0, MAX_SEED_TARGETS)
      .map(asPlainObject)
      .map((target) => ({
        property: textOf(target["property"]),
        label: textOf(target["label"]),
        type: typeof target["type"] === "string" ? target["type"] : "text",
      }))
      .filter(({ property }) => property !== ""),
    titleVisible: value["titleVisible"] === true,
  };
}

/** Mappings for what the view shows. Their columns come with the first file. */
export function seedMappings(seed: SearchViewSeed, offered: readonly OfferedProperty[]): readonly DraftMapping[] {
  const mappings: DraftMapping[] = [];
  for (const target of seed.mappingTargets) {
    const known = offered.find(({ id }) => isSameName(id, target.property));
    if (!known || mappings.some(({ property }) => property === known.id)) continue;
    const number = mappings.length + 1;
    const slug =
      foldedName(known.id)
        .replace(/[^a-z0-9._:-]/g, "")
        .slice(0, 88) || number;
    mappings.push({
      id: `mapping-seed-${slug}-${number}`,
      sourceField: "",
      property: known.id,
      createProperty: false,
      conversion: conversionForType(known.type),
      blank: "ignore",
      audit: null,
      confirmed: false,
    });
  }
  return mappings;
}

/** Finds the columns of seeded mappings by the names of their properties. */
export function fillSeededMappings(draft: RoutineDraft, offered: readonly OfferedProperty[]): void {
  const { headers, mappings, identity, create } = draft;
  for (const mapping of mappings) {
    if (mapping.sourceField !== "" || mapping.property === "" || isSameName(mapping.property, identity.property))
      continue;
    const known = offered.find(({ id }) => id === mapping.property);
    const header = headers.find((name) => isSameName(name, mapping.property) || isSameName(name, known?.label ?? ""));
    if (header && !mappings.some(({ sourceField }) => sourceField === header)) mapping.sourceField = header;
  }
  const title = headers.find((name) => foldedName(name) === "title");
  if (draft.titleSeedPending && title) {
    create.titleTemplate = `{{${title}}}`;
    delete draft.titleSeedPending;
  }
}
