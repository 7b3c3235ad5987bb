import type { RelationSpec } from "../relations/spec";

/** "property" for calculated properties; "predicate" for the conditions of a search, which read one note only. */
export type FormulaMode = "property" | "predicate";

/** Where a formula reads its values. */
export interface FormulaRow {
  getProp(name: string): unknown;
  /** The value of a lookup or rollup for this note. */
  related?(relation: RelationSpec): unknown;
}

export interface FormulaOptions {
  /** The current day, as a moment or as "YYYY-MM-DD". */
  readonly today?: Date | string;
  /** Comparing different kinds of values is an error, not false. */
  readonly strictComparisons?: boolean;
  /** Lets the errors of nested calculated properties through, so that the outermost one reports them. */
  readonly rethrow?: boolean;
}

export type FormulaResult =
  | { readonly ok: true; readonly value: unknown; readonly display: string; readonly error: null }
  | { readonly ok: false; readonly value: null; readonly display: string; readonly error: string };

interface FormulaFacts {
  readonly mode: FormulaMode;
  readonly relations: readonly RelationSpec[];
  /** The properties it reads, each once and as written. */
  readonly dependencies: readonly string[];
  /** Its value can change at midnight. */
  readonly dependsOnCurrentDay: boolean;
  readonly dependsOnToday: boolean;
}

/** A formula ready to run on any number of notes, or what is wrong with its text. */
export type CompiledFormula =
  | (FormulaFacts & {
      readonly ok: true;
      readonly error: null;
      evaluate(row?: FormulaRow, options?: FormulaOptions): FormulaResult;
      /** Whether it gives `true` itself. For conditions: much faster on notes where it fails. */
      holds(row: FormulaRow, options: FormulaOptions): boolean;
    })
  | (FormulaFacts & { readonly ok: false; readonly error: string; readonly evaluate: null });
