import type { EventDays } from "../../../shared/day-keys";
import type { ColorPair, ConditionalStyle, ListOption, RelationPropertyType } from "./definition";

/** What kind of control shows and edits a property. `FIELD_KINDS` has all there is to say of each. */
export type PropertyFieldType =
  | "wikitext"
  | "text"
  | "number"
  | "formatted-date"
  | "date"
  | "datetime"
  | "checkbox"
  | "select"
  | "list-select"
  | "tags"
  | "list"
  | "reference"
  | "image"
  | "calculated"
  | "repeat"
  | "habit-schedule"
  | "icon";

/** The answer of a formula, lookup or rollup as a row shows it. */
export interface CalculatedResult {
  readonly ok: boolean;
  readonly value: unknown;
  readonly display: string;
  readonly error: string | null;
}

export interface OptionGroup {
  readonly label: string;
  readonly options: readonly string[];
}

/** Describes one property row: what panels, inline fields and table cells need to show and edit it. */
export interface PropertyFieldSpec {
  readonly key: string;
  readonly label: string;
  readonly type: PropertyFieldType;
  readonly placeholder?: string;
  /** The row can be taken off the note. */
  readonly removable?: boolean;
  /** The property's definition can be edited from the row. */
  readonly editable?: boolean;
  readonly readOnly?: boolean;
  readonly hidden?: boolean;
  /** A built-in property with display settings to change. */
  readonly configurable?: boolean;
  /** The value a note gets when the property is added. */
  readonly default?: unknown;

  readonly decimals?: number;
  readonly min?: number;
  readonly max?: number;

  readonly dateFormat?: string;
  readonly dateCustomFormat?: string;

  readonly options?: readonly string[];
  readonly optionGroups?: readonly OptionGroup[];
  readonly optionLabels?: Readonly<Record<string, string>>;
  readonly optionColors?: Readonly<Record<string, ColorPair>>;
  readonly optionIcons?: Readonly<Record<string, string>>;
  readonly allowNewOptions?: boolean;
  readonly onAddOption?: (text: string) => Promise<ListOption>;

  readonly referenceQuery?: string;

  readonly valueType?: string;
  readonly expression?: string;
  readonly calculatedResult?: CalculatedResult;
  readonly derivedRelation?: RelationPropertyType;

  /** The event whose calendar writes the property. */
  readonly calendarEvent?: EventDays;

  readonly conditionalStyle?: ConditionalStyle;
  readonly conditionalStyleForValue?: (value: unknown) => ConditionalStyle | undefined;
}

/** The field on a locked note: a new choice is one of this note alone, and isn't told to the vault's open settings. */
export function withOwnChoices<Field extends PropertyFieldSpec>(field: Field): Field {
  return field.onAddOption ? { ...field, onAddOption: async (value: string) => ({ value }) } : field;
}
