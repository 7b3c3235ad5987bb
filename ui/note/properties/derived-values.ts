/*
 * Works out the lookups and rollups of a note through a relation engine and a value source.
 * Definitions are first resolved into relations for the note's type, then evaluated together in
 * one call, and the results become read-only rows or a summary of what they depend on. The
 * exported functions take the same options, and `settle` fills the gaps from shared services.
 * Nothing is kept between calls, so each one sees the definitions and engine of that moment.
 */
import type { DerivedTypeProperty } from "../types/note-type";
import type { NoteTypeRegistry } from "../types/registry-contract";
import { getNoteTypeRegistry } from "../types/shared-registry";
import { conditionalTypeOf } from "./capabilities";
import type { PropertyDefinition, PropertyDefinitions } from "./definition";
import { isFormulaProperty } from "./derived";
import type { PropertyFieldSpec } from "./field-spec";
import { ownValue, recordFrom } from "./plain-data";
import type {
  DerivedResult,
  DerivedResults,
  DerivedValueSource,
  RelationEngine,
  ResolvedRelation,
} from "./relation-engine";
import { currentPropertyDefinitions, getDerivedValueSource, getRelationEngine } from "./services";

export interface DerivedOptions {
  readonly registry?: Pick<NoteTypeRegistry, "resolve" | "getDescendants">;
  readonly defs?: PropertyDefinitions;
  /**
   * Null turns relations off, so no entries or rows come out. Only leaving it out takes the shared
   * engine.
   */
  readonly engine?: RelationEngine | null;
  /**
   * Null counts as left out here and falls back to the shared source.
   */
  readonly data?: DerivedValueSource | null;
}

export interface DerivedPropertyEntry {
  readonly key: string;
  readonly def: PropertyDefinition;
  readonly entry: DerivedTypeProperty;
  readonly resolved: ResolvedRelation;
}

/** The lookups and rollups that notes of a type show. */
export function derivedPropertyEntries(type: string, options: DerivedOptions = {}): DerivedPropertyEntry[] {
  const { registry, defs, engine } = settle(options);
  if (!engine) return [];
  return registry.resolve(type).derivedProperties.flatMap((entry) => {
    const def = ownValue(defs, entry.key);
    // An entry whose definition is gone or doesn't resolve is dropped, and the others keep the
    // type's order.
    const resolved = def && engine.resolveDerivedSpec(relationOf(def), defs, sourceTypes(registry));
    return def && resolved ? [{ key: entry.key, def, entry, resolved }] : [];
  });
}

/** Those lookups and rollups with their values; `values` is null while they can't be told. */
export function evaluateNoteDerivedProperties(
  noteId: string | null | undefined,
  type: string,
  options: DerivedOptions = {},
): { readonly properties: readonly DerivedPropertyEntry[]; readonly values: DerivedResults | null } {
  const properties = derivedPropertyEntries(type, options);
  const relations = recordFrom(properties.map(({ key, resolved }) => [key, resolved] as const));
  return { properties, values: evaluate(noteId, relations, settle(options).data) };
}

/** The rows of a note's lookups and rollups. */
export function derivedPropertyFields(
  noteId: string | null | undefined,
  type: string,
  options: DerivedOptions = {},
): PropertyFieldSpec[] {
  const { engine } = settle(options);
  if (!engine) return [];
  const { properties, values } = evaluateNoteDerivedProperties(noteId, type, options);
  return properties.map(({ key, def, resolved }) => {
    // A row appears even without a result, with null as its value and an empty display. A result
    // whose status isn't "ok" also has a null value, but the engine still words its display.
    const result = resultOf(values, key);
    return {
      key,
      label: def.label || key,
      type: "calculated",
      valueType: conditionalTypeOf(engine.derivedValueType(resolved)),
      calculatedResult: {
        ok: true,
        value: result?.status === "ok" ? result.value : null,
        display: result ? engine.derivedDisplayText(result) : "",
        error: null,
      },
      derivedRelation: resolved.kind,
      readOnly: true,
      editable: false,
      removable: false,
    };
  });
}

/** What the computed values of a note hang on, so that a panel knows which changes concern it. */
export interface DerivedDependencies {
  /**
   * Also true when the definitions hold a formula property that this type doesn't show, provided
   * there is an engine.
   */
  readonly active: boolean;
  /**
   * False while something that needs evaluating has no values. With nothing to evaluate it is
   * true.
   */
  readonly ready: boolean;
  readonly ids: ReadonlySet<string>;
  readonly rollupProperties: ReadonlySet<string>;
  readonly hopKeys: ReadonlySet<string>;
}

export function derivedDependencies(
  noteId: string | null | undefined,
  type: string,
  options: DerivedOptions = {},
): DerivedDependencies {
  const { registry, defs, engine, data } = settle(options);
  const shown = evaluateNoteDerivedProperties(noteId, type, options);
  const relations = new Map<string, ResolvedRelation>();
  let calculated = 0;
  for (const definition of Object.values(defs)) {
    if (!isFormulaProperty(definition) || !engine) continue;
    calculated += 1;
    // Formulas may read relations of their own, which are gathered by key. Two formulas that give
    // the same key share one entry, and the later one stands.
    for (const [key, relation] of engine.collectFormulaRelations(definition, defs)) {
      const resolved = engine.resolveDerivedSpec(relation, defs, sourceTypes(registry));
      if (resolved) relations.set(key, resolved);
    }
  }
  const used = relations.size > 0 ? evaluate(noteId, recordFrom(relations), data) : null;

  const ids = new Set<string>();
  const rollupProperties = new Set<string>();
  const hopKeys = new Set<string>();
  const note = (resolved: ResolvedRelation, result: DerivedResult | undefined) => {
    for (const id of result?.ids ?? []) ids.add(id);
    if (resolved.via) rollupProperties.add(resolved.via.property);
    // Only the first step of a path is noted: ["a", "b"] adds "a".
    const hop = resolved.path?.[0];
    if (hop !== undefined) hopKeys.add(hop);
  };
  for (const { key, resolved } of shown.properties) note(resolved, resultOf(shown.values, key));
  for (const [key, resolved] of relations) note(resolved, resultOf(used, key));
  // With one lookup shown, no formulas and null values, `active` is true and `ready` is false.
  return {
    active: shown.properties.length > 0 || calculated > 0,
    ready: (shown.properties.length === 0 || shown.values !== null) && (relations.size === 0 || used !== null),
    ids,
    rollupProperties,
    hopKeys,
  };
}

function settle(options: DerivedOptions) {
  return {
    registry: options.registry ?? getNoteTypeRegistry(),
    defs: options.defs ?? currentPropertyDefinitions(),
    engine: options.engine === undefined ? getRelationEngine() : options.engine,
    data: options.data ?? getDerivedValueSource(),
  };
}

function sourceTypes(registry: Pick<NoteTypeRegistry, "getDescendants">) {
  return { sourceTypesFor: (type: string) => registry.getDescendants?.(type) ?? [] };
}

/** Definitions keep the kind of relation as their type. */
function relationOf(definition: PropertyDefinition): unknown {
  // `kind` comes after the spread so that it wins over a stray `kind` in the stored definition.
  return { ...definition, kind: definition.type };
}

function evaluate(
  noteId: string | null | undefined,
  relations: Readonly<Record<string, ResolvedRelation>>,
  data: DerivedValueSource | null,
): DerivedResults | null {
  // Null stands for nothing to evaluate as well as for a failure, which is why `ready` looks at
  // the number of relations first.
  if (!noteId || Object.keys(relations).length === 0) return null;
  try {
    return data?.evaluateDerived?.(noteId, relations) ?? null;
  } catch {
    // A source that throws leaves the values untold instead of breaking the rows.
    return null;
  }
}

function resultOf(values: DerivedResults | null, key: string): DerivedResult | undefined {
  // Results come as a Map or as a plain record. The cast lets null through to `ownValue` too.
  return values instanceof Map ? values.get(key) : ownValue(values as Readonly<Record<string, DerivedResult>>, key);
}
