/*
 * Collects the fields that a view could show, from its cards and columns, the built-in fields, its
 * derived columns, the values on its rows and the vault's definitions. Each field is entered under
 * a canonical key, so that two spellings merge into one entry, and the sources are added in an
 * order that lets the view's own spelling win. Values are counted in one pass over the rows,
 * except for derived and calculated properties, which are counted when the entries are turned into
 * results.
 */
import { asPlainObject } from "../../../../shared/json/values";
import { booleanImageConfigOf } from "../../../editor/properties/boolean-images";
import type { PropertyDefinition } from "../../../note/properties/definition";
import { isDerivedProperty } from "../../../note/properties/derived";
import { ownValue } from "../../../note/properties/plain-data";
import { isCustomPropertyKey } from "../../../note/properties/property-keys";
import { currentPropertyDefinitions } from "../../../note/properties/services";
import { isEmptyValue } from "../../formulas/values";
import type { SearchViewDefinition } from "../../records/search-config";
import { compareInLocale } from "../../relations/columns";
import { BUILTIN_COLUMNS } from "../columns/builtin-columns";
import { computeCalculatedValue } from "../columns/calculated";
import { namedDerivedId } from "../columns/resolve-column";
import { hasRowValue } from "../columns/values";
import type { ViewRow } from "../contract/columns";
import type { SearchView } from "../contract/view";
import { propertyNameOf } from "../group-values";
import type { AvailableField } from "./contracts";

/** Layouts that show properties on cards or lines, and name them as "custom:…". */
export function isCardForm({ type }: Pick<SearchViewDefinition, "type">): boolean {
  return type === "board" || type === "bento" || type === "list";
}

export function cardPropertiesOf(
  { options }: Pick<SearchViewDefinition, "options">,
  member = "cardProperties",
): string[] {
  // Options are stored data of unknown shape, so whatever isn't a filled string is dropped:
  // ["due", "", 3] gives ["due"].
  const stored = asPlainObject(options)[member];
  return Array.isArray(stored) ? stored.filter((key): key is string => typeof key === "string" && key !== "") : [];
}

/** What cards can show of every note, whether or not one has a value for it. */
const CARD_FIELDS: readonly string[] = ["type", "status", "priority", "due", "tags", "folder", "created", "updated"];

/** Formulas are worked out for each row. Their counts stop here, so that the list opens at once. */
const CALCULATION_BUDGET_MS = 40;

/** The fields that the shown view could show: those it shows first, in order, then all others by name. */
export function listAvailableFields(view: SearchView, definition = view.active): AvailableField[] {
  const defs = currentPropertyDefinitions();
  const inCards = isCardForm(definition);
  const { columns, derivedColumns = {} } = definition;
  const keyOf = (name: string) => (inCards ? `custom:${name}` : name);
  const cards = cardPropertiesOf(definition);
  const expanded = cardPropertiesOf(definition, "expandedCardProperties");
  // A column without `visible` counts as shown; just an explicit false hides it.
  const displayed = inCards
    ? [...cards, ...expanded]
    : columns.filter(({ visible }) => visible !== false).map(({ key }) => key);

  const fields = new Map<string, { key: string; label: string; inView: boolean }>();
  const add = (key: string, label: string | undefined, inView: boolean) => {
    // The key of the first entry stays. Later ones can switch `inView` on but not off, and can
    // replace a label that merely repeats the key.
    const known = fields.get(canonical(key));
    if (!known) fields.set(canonical(key), { key, label: label || key, inView });
    else {
      known.inView ||= inView;
      if (label && known.label === known.key) known.label = label;
    }
  };
  const labelOf = (key: string) => view.parts.columns.resolve(key).label;

  if (inCards) for (const key of displayed) add(key, labelOf(key), true);
  // Hidden columns are added too, and count as `inView`; `selected` further down is what tells the
  // displayed ones apart. In card layouts a column "Author" is entered as "custom:Author".
  for (const { key, labelOverride } of columns) {
    const known = inCards && isCustomName(key) ? keyOf(propertyNameOf(key)) : key;
    add(known, labelOverride || labelOf(key), true);
  }
  const counts = countValues(view.rows, defs);
  for (const { key } of BUILTIN_COLUMNS) {
    // Cards offer a fixed set of built-in fields even when no row has a value. Other layouts offer
    // a built-in field here once some row has one.
    if (inCards ? CARD_FIELDS.includes(key) : (counts.get(key) ?? 0) > 0) add(key, labelOf(key), false);
  }
  for (const id of Object.keys(derivedColumns)) add(`derived:${id}`, labelOf(`derived:${id}`), false);
  // A name can come both from the rows and from the definitions; `add` merges the two.
  const names = [...[...counts.keys()].filter((name) => !BUILTIN.has(name)), ...Object.keys(defs)];
  for (const name of names) {
    const property = ownValue(defs, name);
    // A hidden property isn't offered here, but one that the view already has as a column was
    // added above and stays.
    if (isCustomPropertyKey(name) && !property?.hidden) add(keyOf(name), property?.label || name, false);
  }

  // One deadline for all calculated properties together. If the first uses up the 40 ms, the next
  // stops before its first row and gets the count 0.
  const deadline = performance.now() + CALCULATION_BUDGET_MS;
  // Holds the displayed fields alone, so it gives both the sort position and the `selected` flag.
  const order = new Map(displayed.map((key, index) => [canonical(key), index]));
  const images = asPlainObject(asPlainObject(definition.options)["booleanImageSizes"]);
  return [...fields]
    .map(([id, { key, label, inView }]): AvailableField => {
      const name = propertyNameOf(key);
      const isBuiltin = BUILTIN.has(key);
      const isDerived = key.startsWith("derived:");
      const property = isBuiltin || isDerived ? undefined : ownValue(defs, name);
      // Derived columns are counted by their status, defined properties by their kind, and the
      // rest from the pass made above.
      const valueCount = isDerived
        ? countDerived(view.rows, key.slice("derived:".length))
        : property
          ? countProperty(view.rows, name, property, counts, deadline)
          : (counts.get(name) ?? 0);
      const image = inCards ? booleanImageConfigOf(property) : null;
      return {
        key,
        label,
        inView,
        valueCount,
        source: isBuiltin ? "builtin" : isDerived ? "derived" : "custom",
        definedGlobally: property !== undefined,
        onFilesHere: valueCount > 0,
        selected: order.has(id),
        ...(image && {
          booleanImage: { defaultSize: image.size, override: sizeOf(images[key]) },
        }),
      };
    })
    .sort((a, b) => {
      // A field that isn't displayed counts as infinitely far down, so positions 2 and none give a
      // negative result and the displayed one comes first. Two undisplayed fields must not get
      // here, as infinity minus infinity is NaN.
      const [first, second] = [order.get(canonical(a.key)), order.get(canonical(b.key))];
      if (first !== undefined || second !== undefined) {
        return (first ?? Number.POSITIVE_INFINITY) - (second ?? Number.POSITIVE_INFINITY);
      }
      // The key settles the order of fields with equal labels.
      return compareInLocale(a.label, b.label) || compareInLocale(a.key, b.key);
    });
}

const BUILTIN: ReadonlySet<string> = new Set(BUILTIN_COLUMNS.map(({ key }) => key));

function isCustomName(key: string): boolean {
  return !BUILTIN.has(key) && !key.startsWith("derived:");
}

/** "Author" and "custom:Author" are one field. */
function canonical(key: string): string {
  // Built-in and derived keys pass through unchanged.
  return isCustomName(key) ? `custom:${propertyNameOf(key)}` : key;
}

/** How many rows have each built-in field and each property, in one pass. */
function countValues(
  rows: readonly ViewRow[],
  defs: ReturnType<typeof currentPropertyDefinitions>,
): Map<string, number> {
  const counts = new Map<string, number>();
  const count = (key: string) => counts.set(key, (counts.get(key) ?? 0) + 1);
  for (const row of rows) {
    for (const { key } of BUILTIN_COLUMNS) if (hasRowValue(row, key)) count(key);
    for (const name in row.custom) {
      // A custom value named like a built-in field is skipped, or it would raise that field's
      // count a second time. Calculated properties are skipped because `countProperty` works them
      // out.
      if (!BUILTIN.has(name) && ownValue(defs, name)?.type !== "calculated" && !isEmptyValue(row.custom[name]))
        count(name);
    }
  }
  return counts;
}

function countDerived(rows: readonly ViewRow[], id: string): number {
  let count = 0;
  // Rows without derived values, or whose value has another status than "ok", don't count.
  for (const { derived } of rows) if (ownValue(derived ?? {}, id)?.status === "ok") count += 1;
  return count;
}

function countProperty(
  rows: readonly ViewRow[],
  name: string,
  property: PropertyDefinition,
  counts: ReadonlyMap<string, number>,
  deadline: number,
): number {
  // Derived properties are found on the rows under an id made from their name, not under the name
  // itself.
  if (isDerivedProperty(property)) return countDerived(rows, namedDerivedId(name));
  if (property.type !== "calculated") return counts.get(name) ?? 0;
  const defs = currentPropertyDefinitions();
  let count = 0;
  for (const row of rows) {
    // Checked before each row, so a single slow formula can still overrun the deadline. After a
    // break the count is a lower bound.
    if (performance.now() > deadline) break;
    const { ok, value } = computeCalculatedValue(row, property, name, defs);
    if (ok && !isEmptyValue(value)) count += 1;
  }
  return count;
}

/**
 * Keeps the sides that are numbers: { width: 40, height: "x" } gives { width: 40 }. Null means
 * that nothing of use is stored.
 */
function sizeOf(value: unknown): { readonly width?: number; readonly height?: number } | null {
  const { width, height } = asPlainObject(value);
  const size = {
    ...(typeof width === "number" && { width }),
    ...(typeof height === "number" && { height }),
  };
  return Object.keys(size).length > 0 ? size : null;
}
