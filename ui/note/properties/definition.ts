// What a vault stores about its properties, in `.quimbel/property-defs.json`.

/** The kinds of properties whose values stand in notes. */
export type StoredPropertyType = "text" | "number" | "date" | "checkbox" | "list" | "reference" | "image" | "wikitext";

/** The kinds of properties whose values are read from related notes. */
export type RelationPropertyType = "lookup" | "rollup";

/** What a property can be. `PROPERTY_KINDS` has all there is to say of each. */
export type PropertyType = StoredPropertyType | RelationPropertyType | "calculated";

export type Theme = "light" | "dark";

export interface ColorPair {
  readonly color?: string;
  readonly bg?: string;
}

/** One choice of a list property. Files may also hold the bare value. */
export interface ListOption extends ColorPair {
  readonly value: string;
  readonly label?: string;
  /** An icon reference. */
  readonly icon?: string;
  /** Colours per theme, read when the definition's `optionColorMode` is "separate". */
  readonly colors?: Partial<Readonly<Record<Theme, ColorPair>>>;
}

export interface ConditionalStyle extends ColorPair {
  readonly bold?: true;
  readonly italic?: true;
}

/** A condition on a property's value and the look it gives. The first rule that holds wins. */
export interface ConditionalRule {
  readonly operator: string;
  readonly value: string;
  readonly value2: string;
  readonly style: ConditionalStyle;
}

export interface ConditionalFormatting {
  readonly rules: readonly ConditionalRule[];
}

export interface ColumnWidths {
  readonly columnWidth?: number;
  readonly columnMinWidth?: number;
  readonly columnMaxWidth?: number;
}

/** The relation that a rollup walks backwards: notes whose `property` points at this one. */
export interface RollupRelation {
  readonly property: string;
  readonly sourceType?: string;
}

/**
 * One custom property, as stored. People and other programs write this file too, so a reader checks the
 * type of a field before it relies on it.
 */
export interface PropertyDefinition extends ColumnWidths {
  readonly label?: string;
  readonly type?: string;
  readonly hidden?: boolean;
  readonly readOnly?: boolean;
  readonly defaultValue?: unknown;
  /** What it was called before. Texts that nobody could change then follow its name when they are read again. */
  readonly formerKeys?: readonly string[];
  readonly conditionalFormatting?: ConditionalFormatting;

  // number
  readonly decimals?: number;
  readonly min?: number | string | null;
  readonly max?: number | string | null;

  // date
  readonly format?: string;
  readonly customFormat?: string;

  // list
  readonly options?: readonly (string | ListOption)[];
  readonly optionColorMode?: string;
  readonly allowNewOptions?: boolean;
  readonly showInFileBrowser?: boolean;

  // reference
  readonly query?: string;

  // checkbox
  readonly trueImage?: string;
  readonly falseImage?: string;
  readonly imageWidth?: number;
  readonly imageHeight?: number;

  // calculated
  readonly expression?: string;
  readonly valueType?: string;

  // lookup
  readonly path?: readonly string[];

  // rollup
  readonly via?: RollupRelation;
  readonly filter?: string;
  readonly calc?: string;
  readonly field?: string | { readonly key: string };
}

export type PropertyDefinitions = Readonly<Record<string, PropertyDefinition>>;

/** The display settings a person may attach to a built-in property, as far as its capabilities allow. */
export interface BuiltinPropertyConfig extends ColumnWidths {
  readonly format?: string;
  readonly customFormat?: string;
  readonly optionColors?: Readonly<Record<string, ColorPair>>;
  readonly conditionalFormatting?: ConditionalFormatting;
}

/** The families of conditions that conditional formatting knows. */
export type ConditionalType = "text" | "number" | "date" | "checkbox";

/** Which display settings a built-in property accepts. An absent member means no. */
export interface BuiltinPropertyCapabilities {
  readonly table?: true;
  readonly dateFormat?: true;
  readonly conditionalType?: ConditionalType;
  readonly optionColors?: true;
  /** When present, only these values may carry colours. */
  readonly optionValues?: readonly string[];
}
