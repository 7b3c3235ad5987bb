import { isFormulaProperty } from "../../note/properties/derived";
import type { NoteStatus } from "../../vault/data-layer/operations/workspace";
import type { FormulaOptions } from "../formulas/formula";
import { displayText, isEmptyValue } from "../formulas/values";
import { normaliseResolvedSpec } from "./normalise";
import {
  asReference,
  calculateField,
  type FieldSource,
  noteFieldValue,
  referenceIn,
  refersToNotes,
} from "./note-fields";
import type { DerivedValue } from "./spec";

export interface RelatedNotes {
  getNote(id: string): NoteStatus;
}

export type DerivedEvaluator = (row: FieldSource) => DerivedValue;

/** Follows references from a row and reads a field of the note they lead to. */
export function createLookupEvaluator(
  resolved: unknown,
  { getNote }: RelatedNotes,
  options: FormulaOptions = {},
): DerivedEvaluator {
  const spec = normaliseResolvedSpec(resolved);
  if (spec?.kind !== "lookup") throw new TypeError("Invalid lookup spec.");
  const { terminal, calculatedDefs } = spec;
  const hops = spec.path.slice(0, -1);
  const isReference = refersToNotes(terminal);

  return (row) => {
    const ids: string[] = [];
    let note = row;
    for (const property of hops) {
      const id = referenceIn(note, property);
      if (id === null) return without("empty", ids);
      ids.push(id);
      const found = getNote(id);
      if (found.status !== "ok") return without(found.status, ids);
      note = found.meta;
    }
    if (isFormulaProperty(terminal.def)) {
      const result = calculateField(note, terminal, calculatedDefs, options);
      if (!result.ok) return { status: "ok", value: null, display: "#ERR", error: result.error, ids };
      return isEmptyValue(result.value)
        ? without("empty", ids)
        : { status: "ok", value: result.value, display: result.display, ids };
    }
    const value = noteFieldValue(note, terminal.key);
    if (isEmptyValue(value)) return without("empty", ids);
    const id = isReference ? asReference(value) : null;
    if (id === null) return { status: "ok", value, display: displayText(value), ids };
    ids.push(id);
    const target = getNote(id);
    if (target.status !== "ok") return { ...without(target.status, ids), value: id };
    const { title } = target.meta;
    return { status: "ok", value: id, display: title, title, ids };
  };
}

function without(status: DerivedValue["status"], ids: readonly string[]): DerivedValue {
  return { status, value: null, display: "", ids };
}
