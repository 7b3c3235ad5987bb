import type { StoredPropertyType } from "./definition";
import type { PropertyFieldSpec, PropertyFieldType } from "./field-spec";
import { ownValue } from "./plain-data";

/** What there is to know of a kind of control without a screen. */
export interface FieldKind {
  /** What a property with such a control is, in a word. */
  readonly label: string;
  /** The kind as which lists and searches take the values. Null for records, which no cell can show. */
  readonly values: StoredPropertyType | null;
  /** What a note holds there while nobody has filled it in. */
  readonly empty: "" | false | readonly [];
  /** It shows what is worked out: nobody types there. */
  readonly isComputed?: true;
  /** One of several given values, each with a look of its own. */
  readonly isChoice?: true;
  /** A text, which shows its links and can take several lines. */
  readonly isText?: true;
  /** On or off: a press changes it, and there is nothing to clear. */
  readonly isSwitch?: true;
  /** Where a note holds several values, the control shows and changes them all. */
  readonly takesSeveral?: true;
  /** Its items are handed over one by one, while the control stays open. */
  readonly hasItems?: true;
}

const TEXT: FieldKind = { label: "Text", values: "text", empty: "", isText: true };
const DATE: FieldKind = { label: "Date", values: "date", empty: "" };

/**
 * Every kind of control that a property can have. The layers above have the control itself (`CONTROLS`), its words and
 * checks (`FIELD_VALUES`), and the one that stands in a cell (`EDITORS`).
 */
export const FIELD_KINDS: Readonly<Record<PropertyFieldType, FieldKind>> = {
  text: TEXT,
  wikitext: TEXT,
  number: { label: "Number", values: "number", empty: "" },
  date: DATE,
  "formatted-date": DATE,
  datetime: { label: "Date and time", values: "date", empty: "" },
  checkbox: { label: "Checkbox", values: "checkbox", empty: false, isSwitch: true },
  select: { label: "Choice", values: "text", empty: "", isChoice: true },
  "list-select": { label: "List", values: "list", empty: "", isChoice: true },
  // What people write there isn't chosen from a list, as the values of a property are that is one.
  tags: { label: "Tags", values: "text", empty: [] },
  list: { label: "List", values: "text", empty: [], hasItems: true },
  reference: { label: "Reference", values: "reference", empty: "", takesSeveral: true },
  image: { label: "Image", values: "image", empty: "" },
  calculated: { label: "Calculated", values: "text", empty: "", isComputed: true },
  repeat: { label: "Schedule", values: null, empty: "" },
  "habit-schedule": { label: "Schedule", values: null, empty: "" },
  icon: { label: "Icon", values: null, empty: "" },
};

/** The kind of a field. One of a kind that isn't known here is edited as a text. */
export function fieldKindOf({ type }: Pick<PropertyFieldSpec, "type">): FieldKind {
  return ownValue(FIELD_KINDS, type) ?? FIELD_KINDS.text;
}
