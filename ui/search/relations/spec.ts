import type { PropertyDefinition, PropertyDefinitions } from "../../note/properties/definition";

/** What can be worked out of a field over many notes. */
export const AGGREGATE_CALCULATIONS = [
  "count",
  "countFilled",
  "sum",
  "avg",
  "min",
  "max",
  "earliest",
  "latest",
  "percentChecked",
] as const;
export type AggregateCalculation = (typeof AGGREGATE_CALCULATIONS)[number];

export const ROLLUP_CALCULATIONS = [...AGGREGATE_CALCULATIONS, "list", "uniqueList"] as const;
export type RollupCalculation = (typeof ROLLUP_CALCULATIONS)[number];

/** Follows references from note to note, and reads the last name of the path on the note it reaches. */
export interface LookupSpec {
  readonly kind: "lookup";
  readonly path: readonly string[];
}

/** Gathers a field of the notes whose `via.property` refers to the note at hand. */
export interface RollupSpec {
  readonly kind: "rollup";
  readonly via: { readonly property: string; readonly sourceType?: string };
  /** A search query that the notes must also match. */
  readonly filter?: string;
  readonly calc: RollupCalculation;
  /** Absent when only the notes are counted. */
  readonly field?: string;
}

/** A relation as formulas and property definitions state it. */
export type RelationSpec = LookupSpec | RollupSpec;

/** A field that a relation reads, with a copy of its definition. */
export interface RelationField {
  readonly key: string;
  readonly builtin: boolean;
  /** Null for built-in fields, and for properties that nobody defined. */
  readonly def: PropertyDefinition | null;
}

interface Resolved {
  /** The calculated properties that the field is worked out from. */
  readonly calculatedDefs?: PropertyDefinitions;
}

export interface ResolvedLookup extends Resolved {
  readonly kind: "lookup";
  readonly path: readonly string[];
  readonly terminal: RelationField;
}

export interface ResolvedRollup extends Resolved {
  readonly kind: "rollup";
  readonly via: { readonly property: string; readonly sourceType?: string };
  /** The source type and all that descend from it; empty when notes of any type count. */
  readonly sourceTypes: readonly string[];
  readonly filter: string;
  readonly calc: RollupCalculation;
  readonly field: RelationField | null;
}

/** A relation that carries all it needs of the definitions, so that it can be evaluated without them. */
export type ResolvedSpec = ResolvedLookup | ResolvedRollup;

/** "missing" also stands for private notes; "unreadable" for notes outside the workspace. */
export type DerivedStatus = "ok" | "empty" | "missing" | "unreadable";

/** "atLeast": a limit ended the count, so the value is a lower bound. "partial": some values could not be used. */
export type Completeness = "atLeast" | "partial";

/** What a lookup or rollup gives for one note. */
export interface DerivedValue {
  readonly status: DerivedStatus;
  readonly value: unknown;
  readonly display: string;
  /** The notes that the value hangs on. */
  readonly ids: readonly string[];
  /** The title of the note that a reference leads to. */
  readonly title?: string;
  readonly error?: string;
  readonly items?: readonly DerivedItem[];
  readonly count?: number;
  readonly completeness?: Completeness | null;
  /** The relation and the note in which the gathered notes are found again. */
  readonly bucket?: { readonly property: string; readonly target: string };
}

export interface DerivedItem {
  readonly id: string;
  readonly display: string;
}
