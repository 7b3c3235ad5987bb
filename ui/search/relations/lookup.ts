/*
 * Builds a function that follows reference properties from a row, hop by hop, and reads the last
 * name of the path from the notes it arrives at. Each hop turns values into ids and ids into
 * notes, which become the start of the next hop. The values read at the end are merged into one
 * result. Along the way the ids of the notes met are gathered, also of those that could not be
 * found, so the result tells which notes it hangs on.
 */
import { isFormulaProperty } from "../../note/properties/derived";
import { valueNamed } from "../../note/properties/plain-data";
import type { ReadReference } from "../../note/properties/references";
import { readReference } from "../../note/properties/services";
import type { NoteStatus } from "../../vault/data-layer/operations/workspace";
import type { FormulaOptions } from "../formulas/formula";
import { isEmptyValue, shownText } from "../formulas/values";
import { type FieldSource, noteFieldValue } from "../matching/fields";
import { normaliseResolvedSpec } from "./normalise";
import { calculateField, refersToNotes } from "./note-fields";
import type { DerivedValue, ResolvedLookup } from "./spec";

export interface RelatedNotes {
  getNote(id: string): NoteStatus;
  /** That of the open vault, unless another one is asked. */
  readonly readReference?: ReadReference;
}

export type DerivedEvaluator = (row: FieldSource) => DerivedValue;

/** Follows references from a row and reads a field of the notes they lead to. Mostly that is one. */
export function createLookupEvaluator(
  resolved: unknown,
  related: RelatedNotes,
  options: FormulaOptions = {},
): DerivedEvaluator {
  // The spec is read once, before any row, so a bad one throws here and not in the middle of a
  // search.
  const spec = normaliseResolvedSpec(resolved);
  if (spec?.kind !== "lookup") throw new TypeError("Invalid lookup spec.");
  const hops = spec.path.slice(0, -1);

  return (row) => {
    const ids: string[] = [];
    let notes: readonly FieldSource[] = [row];
    for (const property of hops) {
      const named = notes.flatMap((note) => followed(note.id, valueNamed(note.custom, property), related));
      const [first] = named;
      if (!first) return without("empty", ids);
      // Ids are noted before the notes are checked, so a result of "missing" or "unreadable" still
      // names the note that stood in the way.
      ids.push(...named.map(({ id }) => id));
      // Keyed by id, so a note reached from two sides is read once. References without a note drop
      // out as long as another one leads somewhere; with none left, the first one's status speaks
      // for the hop.
      const found = new Map(named.flatMap(({ id, meta }) => (meta ? [[id, meta]] : [])));
      if (found.size === 0) return without(first.status, ids);
      notes = [...found.values()];
    }
    const values = notes.map((note) => readTerminal(note, spec, related, options));
    return joined(values, ids);
  };
}

type Followed = NoteStatus & { readonly id: string };

/** The notes that a value refers to. */
export function followed(source: string, value: unknown, related: RelatedNotes): readonly Followed[] {
  const { readReference: read = readReference } = related;
  return read(value, source).map(({ key, written }) => {
    // A reference that has no key keeps its written text as id, so that it can still be reported.
    const id = key ?? written;
    return { id, ...related.getNote(id) };
  });
}

function readTerminal(
  note: FieldSource,
  { terminal, calculatedDefs }: ResolvedLookup,
  related: RelatedNotes,
  options: FormulaOptions,
): DerivedValue {
  if (isFormulaProperty(terminal.def)) {
    const { ok, value, display, error } = calculateField(note, terminal, calculatedDefs, options);
    // A failed formula counts as "ok" with an error, not as empty; `joined` relies on this to let
    // the failure show.
    if (!ok) return { status: "ok", value: null, display: "#ERR", error, ids: [] };
    return isEmptyValue(value) ? without("empty") : { status: "ok", value, display, ids: [] };
  }
  const value = noteFieldValue(note, terminal.key);
  if (isEmptyValue(value)) return without("empty");
  if (!refersToNotes(terminal)) return { status: "ok", value, display: shownText(value), ids: [] };
  return joined(
    followed(note.id, value, related).map(({ id, status, meta }): DerivedValue => {
      if (!meta) return { ...without(status, [id]), value: id };
      return { status: "ok", value: id, display: meta.title, title: meta.title, ids: [id] };
    }),
  );
}

/** The values of several notes as one. Those that have something to say count. */
function joined(values: readonly DerivedValue[], ids: readonly string[] = []): DerivedValue {
  const all = [...ids, ...values.flatMap((value) => value.ids)];
  const told = values.filter(({ status }) => status === "ok");
  // Readable values win over missing ones, and a missing or unreadable one is reported when
  // nothing readable is left. Empty ones never count.
  const [first, ...others] = told.length > 0 ? told : values.filter(({ status }) => status !== "empty");
  if (!first) return without("empty", all);
  const failed = told.find(({ error }) => error !== undefined);
  // A single value keeps its own shape instead of becoming a list, and one failed formula stands
  // for the whole. Otherwise 5 and 2 become the value [5, 2], shown as "5, 2".
  if (others.length === 0 || first.status !== "ok" || failed) return { ...(failed ?? first), ids: all };
  const display = told.map((value) => value.display).join(", ");
  return {
    status: "ok",
    value: told.flatMap(({ value }) => value),
    display,
    ...(first.title !== undefined && { title: display }),
    ids: all,
  };
}

function without(status: DerivedValue["status"], ids: readonly string[] = []): DerivedValue {
  return { status, value: null, display: "", ids };
}
