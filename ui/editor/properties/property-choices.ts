/*
 * Works out which properties of a note a text can name, and builds the entries of a menu that
 * offers them. One snapshot of the port supplies the values, a schema built from them classifies
 * the fields, and these are split by whether the note holds their key. Both halves then go through
 * the same filter. The element builders keep no state and never touch the port, so the caller
 * joins groups, titles and entries and decides what a choice does.
 */
import { filterAutocompleteItems } from "../../kit/autocomplete-utils";
import { buildElement } from "../../kit/build-element";
import type { PropertyFieldClass } from "../../note/properties/field-class";
import { fieldKindOf } from "../../note/properties/field-kinds";
import { buildNotePropertySchema, type ClassifiedField } from "../../note/properties/schema";
import type { PropertyPort } from "../kit/contracts/property-port";

export type PropertyGroup = "present" | "other";

export interface PropertyFieldChoices {
  /** What the note holds. */
  readonly present: readonly ClassifiedField[];
  /** What its type offers besides. */
  readonly other: readonly ClassifiedField[];
}

export const PROPERTY_GROUPS: readonly (readonly [PropertyGroup, title: string])[] = [
  ["present", "On this file"],
  ["other", "Other properties"],
];

const LIMIT = 50;
/**
 * Held fields are screened by exclusion, the others by inclusion. A class named in neither list
 * therefore shows up only where the note holds the field.
 */
const NOT_SHOWN: readonly PropertyFieldClass[] = ["title", "hidden", "unsupported"];
const OFFERED: readonly PropertyFieldClass[] = ["addressable", "calculated"];

/** The properties that a text can name, as far as they match what was typed. */
export function listPropertyFieldChoices(port: PropertyPort | null, query = ""): PropertyFieldChoices {
  if (!port) return { present: [], other: [] };
  const { values = {} } = port.snapshot();
  const { type } = values;
  const schema = buildNotePropertySchema({
    mode: "field",
    noteType: typeof type === "string" && type !== "" ? type : "note",
    frontmatter: values,
    customValues: values,
    readOnly: port.authority() !== "writable",
  });
  // Keeps the key order of the values. A key that the schema doesn't know becomes an empty array,
  // which flatMap drops.
  const held = Object.keys(values).flatMap((key) => schema.byKey.get(key) ?? []);
  const present = held.filter(({ classification }) => !NOT_SHOWN.includes(classification));
  const other = schema.fields.filter(
    (field) => !Object.hasOwn(values, field.key) && OFFERED.includes(field.classification),
  );
  // Each list is filtered with its own limit, so a long one can't crowd out the other.
  return { present: matching(present, query), other: matching(other, query) };
}

function matching(fields: readonly ClassifiedField[], query: string): readonly ClassifiedField[] {
  return filterAutocompleteItems(fields, query, { labelFn: ({ key, label }) => `${key} ${label ?? ""}`, limit: LIMIT });
}

/** A property in a list to choose from. A press leaves the focus where it is. */
export function createPropertyFieldMenuItem(
  field: ClassifiedField,
  group: PropertyGroup,
  onChoose?: () => void,
): HTMLButtonElement {
  const { key, label } = field;
  return buildElement(
    "button",
    {
      type: "button",
      class: "cm-property-field-menu-item",
      "data-group": group,
      // Only the main button is held back. The click still follows, as preventing a mousedown
      // doesn't cancel it.
      onMousedown: (event) => event.button === 0 && event.preventDefault(),
      onClick: (event) => {
        event.stopPropagation();
        onChoose?.();
      },
    },
    key,
    label && label !== key && buildElement("span", { class: "cm-property-field-menu-label", text: label }),
    buildElement("span", { class: "cm-property-field-menu-type", text: fieldKindOf(field).label }),
    group === "other" && buildElement("span", { class: "cm-property-field-menu-absent", text: "Not on this file" }),
  );
}

export function createPropertyGroupTitle(title: string): HTMLElement {
  return buildElement("div", { class: "cm-property-field-menu-group", role: "presentation", text: title });
}
