import { asPlainObject } from "../../../shared/json/values";
import { booleanImageConfigOf } from "../../editor/properties/boolean-images";
import type { PropertyDefinition, PropertyDefinitions } from "../../note/properties/definition";
import { isDerivedProperty, isFormulaProperty } from "../../note/properties/derived";
import { isListedProperty } from "../../note/properties/listed-properties";
import { ownValue, valueNamed } from "../../note/properties/plain-data";
import { currentPropertyDefinitions } from "../../note/properties/services";
import type { SearchViewDefinition } from "../../records/search/search-config";
import { isEmptyValue } from "../../search/formulas/values";
import { compareInLocale } from "../../search/relations/columns";
import { BUILTIN_COLUMNS, hasOwnColumn } from "../columns/builtin-columns";
import { computeCalculatedValue } from "../columns/calculated";
import { namedDerivedId } from "../columns/resolve-column";
import { hasRowValue, propertyNamesOf } from "../columns/values";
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
  const keyOf = (name: string) => (inCards || BUILTIN.has(name) ? `custom:${name}` : name);
  const cards = cardPropertiesOf(definition);
  const expanded = cardPropertiesOf(definition, "expandedCardProperties");
  const displayed = inCards
    ? [...cards, ...expanded]
    : columns.filter(({ visible }) => visible !== false).map(({ key }) => key);

  const fields = new Map<string, { key: string; label: string; inView: boolean }>();
  const add = (key: string, label: string | undefined, inView: boolean) => {
    const known = fields.get(fieldKeyOf(key));
    if (!known) fields.set(fieldKeyOf(key), { key, label: label || key, inView });
    else {
      known.inView ||= inView;
      if (label && known.label === known.key) known.label = label;
    }
  };
  const labelOf = (key: string) => view.parts.columns.resolve(key).label;

  if (inCards) for (const key of displayed) add(key, labelOf(key), true);
  for (const { key, labelOverride } of columns) {
    const known = inCards && isCustomName(key) ? keyOf(propertyNameOf(key)) : key;
    add(known, labelOverride || labelOf(key), true);
  }
  const values = new RowValues(view.rows, defs);
  for (const { key } of BUILTIN_COLUMNS) {
    if (inCards ? CARD_FIELDS.includes(key) : values.has(key)) add(key, labelOf(key), false);
  }
  for (const id of Object.keys(derivedColumns)) add(`derived:${id}`, labelOf(`derived:${id}`), false);
  // Cards have few of the built-in columns, in which a film's minutes would stand.
  const hasOwnField = (name: string) => hasOwnColumn(name, view.rows) || (inCards && !CARD_FIELDS.includes(name));
  for (const name of [...values.names, ...Object.keys(defs)]) {
    const property = ownValue(defs, name);
    if (hasOwnField(name) && isListedProperty(name) && !property?.hidden) {
      add(keyOf(name), labelOf(keyOf(name)), false);
    }
  }

  const order = new Map(displayed.map((key, index) => [fieldKeyOf(key), index]));
  const images = asPlainObject(asPlainObject(definition.options)["booleanImageSizes"]);
  return toldApart([...fields].map(([id, field]) => ({ id, ...field })))
    .map(({ id, key, label, inView }): AvailableField => {
      const isBuiltin = BUILTIN.has(key);
      const isDerived = key.startsWith("derived:");
      const property = isBuiltin || isDerived ? undefined : ownValue(defs, propertyNameOf(key));
      const image = inCards ? booleanImageConfigOf(property) : null;
      return {
        key,
        label,
        inView,
        // Counted when somebody reads it: a list shows only some of its fields at a time.
        get valueCount() {
          return values.count(key);
        },
        source: isBuiltin ? "builtin" : isDerived ? "derived" : "custom",
        definedGlobally: property !== undefined,
        onFilesHere: values.has(key),
        selected: order.has(id),
        ...(image && {
          booleanImage: { defaultSize: image.size, override: sizeOf(images[key]) },
        }),
      };
    })
    .sort((a, b) => {
      const [first, second] = [order.get(fieldKeyOf(a.key)), order.get(fieldKeyOf(b.key))];
      if (first !== undefined || second !== undefined) {
        return (first ?? Number.POSITIVE_INFINITY) - (second ?? Number.POSITIVE_INFINITY);
      }
      return compareInLocale(a.label, b.label) || compareInLocale(a.key, b.key);
    });
}

const BUILTIN: ReadonlySet<string> = new Set(BUILTIN_COLUMNS.map(({ key }) => key));

function isCustomName(key: string): boolean {
  return !BUILTIN.has(key) && !key.startsWith("derived:");
}

interface NamedField {
  readonly key: string | null;
  readonly label?: string;
}

/** Two fields may bear one name, as a note's "Created" and a property that another program has called so. */
export function toldApart<Field extends NamedField>(fields: readonly Field[]): readonly Field[] {
  const seen = new Set<string>();
  const doubled = new Set<string>();
  for (const { label = "" } of fields) (seen.has(label) ? doubled : seen).add(label);
  return fields.map((field) => {
    const { key, label = "" } = field;
    if (key === null || !doubled.has(label) || !isCustomName(key)) return field;
    const name = propertyNameOf(key);
    return { ...field, label: `${label} (${name === label ? "property" : name})` };
  });
}

/** The key by which cards name a field: "Author" and "custom:Author" are one. */
export function fieldKeyOf(key: string): string {
  return isCustomName(key) ? `custom:${propertyNameOf(key)}` : key;
}

/** Which fields the rows have values for, and how many of them. Nothing is counted before it is asked for. */
class RowValues {
  readonly names: ReadonlySet<string>;
  private readonly counts = new Map<string, number>();
  private calculationTime = CALCULATION_BUDGET_MS;

  constructor(
    private readonly rows: readonly ViewRow[],
    private readonly defs: PropertyDefinitions,
  ) {
    this.names = propertyNamesOf(rows);
  }

  has(key: string): boolean {
    const test = this.testFor(key);
    return test !== null && this.rows.some(test);
  }

  count(key: string): number {
    const known = this.counts.get(key);
    if (known !== undefined) return known;
    const test = this.testFor(key);
    let count = 0;
    if (test) for (const row of this.rows) if (test(row)) count += 1;
    this.counts.set(key, count);
    return count;
  }

  /** Null for what no row can have. */
  private testFor(key: string): ((row: ViewRow) => boolean) | null {
    if (BUILTIN.has(key)) return (row) => hasRowValue(row, key);
    if (key.startsWith("derived:")) return hasDerived(key.slice("derived:".length));
    const name = propertyNameOf(key);
    const property = ownValue(this.defs, name);
    if (isDerivedProperty(property)) return hasDerived(namedDerivedId(name));
    if (isFormulaProperty(property)) return (row) => this.hasResult(row, name, property);
    return this.names.has(name) ? ({ custom }) => !isEmptyValue(valueNamed(custom, name)) : null;
  }

  private hasResult(row: ViewRow, name: string, property: PropertyDefinition): boolean {
    if (this.calculationTime <= 0) return false;
    const start = performance.now();
    const { ok, value } = computeCalculatedValue(row, property, name, this.defs);
    this.calculationTime -= performance.now() - start;
    return ok && !isEmptyValue(value);
  }
}

function hasDerived(id: string): (row: ViewRow) => boolean {
  return ({ derived }) => ownValue(derived, id)?.status === "ok";
}

function sizeOf(value: unknown): { readonly width?: number; readonly height?: number } | null {
  const { width, height } = asPlainObject(value);
  const size = {
    ...(typeof width === "number" && { width }),
    ...(typeof height === "number" && { height }),
  };
  return Object.keys(size).length > 0 ? size : null;
}
