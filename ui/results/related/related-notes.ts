/*
 * Offers the ways from the notes of a view to related ones: forward along reference properties,
 * and back from the notes that refer to them. A forward path is a list of property names that is
 * followed from note to note; the fields offered at its end and the previewed values both come
 * from the first rows of the view only. Choosing a field adds a lookup column, while choosing a
 * backward relation opens the rollup dialog. Nothing is cached here, so each call reads the
 * present rows and definitions.
 */
import { isDerivedProperty } from "../../note/properties/derived";
import { propertyKindOf } from "../../note/properties/kinds";
import { propertiesIn } from "../../note/properties/listed-properties";
import { ownValue, valueNamed } from "../../note/properties/plain-data";
import { isCustomPropertyKey } from "../../note/properties/property-keys";
import { currentPropertyDefinitions } from "../../note/properties/services";
import { BUILTIN_PROPERTY_FIELDS, isBuiltinProperty, isFreeName } from "../../note/types/builtins";
import { getNoteTypeRegistry } from "../../note/types/shared-registry";
import type { FieldSource } from "../../search/matching/fields";
import { compareInLocale } from "../../search/relations/columns";
import { referenceQueryType } from "../../search/relations/labels";
import { MAX_LOOKUP_HOPS } from "../../search/relations/limits";
import { createLookupEvaluator, followed, type RelatedNotes } from "../../search/relations/lookup";
import type { NoteMeta } from "../../vault/index/records";
import { formatDerivedValue, resolveSpec } from "../columns/resolve-column";
import type { ViewRow } from "../contract/columns";
import type { SearchView } from "../contract/view";
import type { RelatedField, RelatedNotesSource } from "../fields/contracts";
import { addRollupColumn } from "./add-rollup";
import { addDerivedColumn } from "./derived-columns";
import { listReferencedByRelations } from "./relations";

/** Rows whose related notes tell which properties there are, and values shown as a sample. */
const SAMPLED_ROWS = 50;
const SAMPLES = 3;
/** What every note can tell, in the order in which it is offered. */
const BUILTIN_LOOKUP_FIELDS: readonly string[] = [
  "title",
  "type",
  "status",
  "priority",
  "due",
  "tags",
  "created",
  "updated",
];

/** The ways from the notes of a view to others. Null when there are none. */
export function buildRelatedNotesSource(view: SearchView): RelatedNotesSource | null {
  const defs = currentPropertyDefinitions();
  const references = Object.entries(defs)
    .filter(([, definition]) => propertyKindOf(definition).refersTo === "note" && !definition.hidden)
    .map(([key, { label }]): RelatedField => ({ key, label: label || key, reference: true }))
    .sort((a, b) => compareInLocale(a.label, b.label));
  const referencedBy = listReferencedByRelations(view);
  if (references.length === 0 && referencedBy.length === 0) return null;
  return {
    references,
    referencedBy,
    // The dialog runs on by itself; the caller doesn't wait for its answer.
    onReferencedBy: ({ id }) => void addRollupColumn(view, id),
    maxHops: MAX_LOOKUP_HOPS,
    fieldsFor: (path) => listLookupFields(view, path),
    preview: (path) => previewLookup(view, path),
    onAdd: (path) => addDerivedColumn(view, { kind: "lookup", path }),
  };
}

/**
 * Gathers candidates from three places: the built-in list, the properties declared by the type
 * that the last reference asks for, and those that the sampled notes really hold. The last group
 * finds properties that no type declares.
 */
function listLookupFields(view: SearchView, path: readonly string[]): RelatedField[] {
  const defs = currentPropertyDefinitions();
  // Only the last step of the path decides which notes are reached, so its query alone gives the
  // type.
  const target = referenceQueryType(ownValue(defs, path.at(-1) ?? "")?.query);
  const declared = target
    ? getNoteTypeRegistry()
        .resolve(target)
        .properties.map(({ key }) => key)
    : [];
  const held = collectRelatedNotes(view, path).flatMap((note) => propertiesIn(note).map(([key]) => key));
  // A Set keeps the first place of a repeated key, so the built-in fields stay in front in their
  // own order.
  return [...new Set([...BUILTIN_LOOKUP_FIELDS, ...declared, ...held])].flatMap((key): RelatedField[] => {
    const property = ownValue(defs, key);
    const isKnown = isBuiltinProperty(key) || isCustomPropertyKey(key);
    // Either record, the built-in one or the definition, can hide a field.
    if (!isKnown || BUILTIN_PROPERTY_FIELDS[key]?.hidden || property?.hidden || isDerivedProperty(property)) return [];
    // For a free name the built-in label is not used; the label is then the property's own, or
    // else the key.
    const known = isFreeName(key) ? undefined : BUILTIN_PROPERTY_FIELDS[key];
    const label = property?.label || known?.label || key;
    // A field that is itself a reference is marked, as it can be a further step of a path.
    return [{ key, label, reference: propertyKindOf(property).refersTo === "note" }];
  });
}

/** The notes at the end of a path, from the first rows on, each once. */
export function collectRelatedNotes(view: SearchView, path: readonly string[]): NoteMeta[] {
  // Keyed by id, so a note reached from several rows comes up once, at the place where it was
  // first found.
  const found = new Map<string, NoteMeta>();
  for (const row of view.rows.slice(0, SAMPLED_ROWS)) {
    // Each step replaces the whole set of notes by those that they refer to. With the path
    // ["project", "owner"], a row gives its projects first and then the owners of these; an empty
    // path gives the row itself.
    let notes: readonly (ViewRow | NoteMeta)[] = [row];
    for (const property of path) {
      // References without a loaded note add nothing, and a note without the property ends its
      // branch.
      notes = notes.flatMap((note) =>
        followed(note.id, valueNamed(note.custom, property), relatedIn(view)).flatMap(({ meta }) => meta ?? []),
      );
    }
    for (const note of notes) found.set(note.id, note as NoteMeta);
  }
  return [...found.values()];
}

function relatedIn({ data }: SearchView): RelatedNotes {
  return { getNote: (id) => data.resolveNoteStatus(id) };
}

/**
 * Joins up to three sample values, evaluated the way the column itself is specified, or gives an
 * empty text when the path can't be resolved.
 */
function previewLookup(view: SearchView, path: readonly string[]): string {
  const spec = resolveSpec({ kind: "lookup", path }, currentPropertyDefinitions());
  if (!spec) return "";
  const evaluate = createLookupEvaluator(spec, relatedIn(view));
  const texts: string[] = [];
  for (const row of view.rows.slice(0, SAMPLED_ROWS)) {
    const value = evaluate(row as unknown as FieldSource);
    // Rows with a failed or empty value are skipped and don't count as samples, so the search for
    // values goes on to later rows.
    const text = value.status === "ok" ? formatDerivedValue(value, spec) : "";
    if (text !== "") texts.push(text);
    // Stops as soon as there are enough samples, which spares evaluating the remaining rows.
    if (texts.length === SAMPLES) break;
  }
  return texts.join(" · ");
}
