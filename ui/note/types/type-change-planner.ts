import { isPlainObject } from "../../../shared/json/values";
import { isEmptyValue, localDay } from "../properties/conditional-formatting";
import type { PropertyDefinition, PropertyDefinitions } from "../properties/definition";
import { isFormulaProperty } from "../properties/derived";
import { isPolicyManagedKey } from "../properties/field-class";
import { FIELD_KINDS } from "../properties/field-kinds";
import type { PropertyFieldSpec } from "../properties/field-spec";
import { startingPropertyValue } from "../properties/field-specs";
import { propertyKindOf } from "../properties/kinds";
import { copyPlain, deepFreeze, ownValue, recordFrom } from "../properties/plain-data";
import { BUILTIN_PROPERTY_FIELDS, BUILTIN_TYPE_DECLARATIONS, PROTECTED_HABIT_KEYS } from "./builtins";
import type {
  BuiltinTypeDeclaration,
  BuiltinTypeOverrides,
  NoteTypeDefinitions,
  NoteTypeRegistrySnapshot,
  ResolvedNoteType,
} from "./note-type";
import type { NoteTypeRegistry } from "./registry-contract";
import { resolveNoteType } from "./resolve";
import { getNoteTypeRegistry } from "./shared-registry";
import {
  type NoteTypeChangePlan,
  type TypeChangeEntry,
  type TypeChangeEvidence,
  typePropertyKeys,
  UNREMOVABLE_KEYS,
} from "./type-change-plan";

type Frontmatter = Readonly<Record<string, unknown>>;

/** The definitions a plan is made against. What is left out comes from the snapshot, then from the registry. */
export interface PlanTypeChangeOptions {
  readonly snapshot?: Partial<NoteTypeRegistrySnapshot>;
  readonly registry?: Pick<NoteTypeRegistry, "getSnapshot">;
  readonly definitions?: NoteTypeDefinitions;
  readonly propertyDefinitions?: PropertyDefinitions;
  readonly builtinOverrides?: BuiltinTypeOverrides;
  readonly builtinDeclarations?: Readonly<Record<string, BuiltinTypeDeclaration>>;
  readonly builtinFields?: Readonly<Record<string, PropertyFieldSpec>>;
  readonly registryGeneration?: number | null;
  readonly propertyDefinitionRevision?: number | null;
  readonly sourceRevision?: string | null;
  /** The revision of the note's properties, which the commit compares. */
  readonly noteRevision?: string | null;
  /** The day that a default of "today" stands for. */
  readonly today?: string;
}

export interface TypeChangeContext {
  readonly definitions: NoteTypeDefinitions;
  readonly propertyDefinitions: PropertyDefinitions;
  readonly builtinOverrides: BuiltinTypeOverrides;
  readonly builtinDeclarations: Readonly<Record<string, BuiltinTypeDeclaration>>;
  readonly builtinFields: Readonly<Record<string, PropertyFieldSpec>>;
  readonly registryGeneration: number | null;
  readonly propertyDefinitionRevision: number | null;
  readonly sourceRevision: string | null;
  readonly today: string;
}

/** A plan with what a dialog needs to ask the person. */
export interface PreparedTypeChange extends NoteTypeChangePlan {
  readonly oldResolution: ResolvedNoteType;
  readonly newResolution: ResolvedNoteType;
  readonly removalCandidates: readonly TypeChangeEntry[];
  readonly hasAdditions: boolean;
  readonly hasRemovals: boolean;
  readonly changed: boolean;
  readonly evidence: TypeChangeEvidence & {
    readonly registryGeneration: number | null;
    readonly propertyDefinitionRevision: number | null;
    readonly oldChain: readonly string[];
    readonly newChain: readonly string[];
  };
}

/**
 * Plans the change of a note's type: which properties the new type brings, and which only the old one had.
 * With the same type twice, the plan holds what the note lacks of it. Changes nothing and never fails.
 */
export function planNoteTypeChange(
  from: string,
  to: string,
  given: Frontmatter | null | undefined,
  options: PlanTypeChangeOptions = {},
): PreparedTypeChange {
  const context = typeChangeContext(options);
  const oldType = from || "note";
  const newType = to || "note";
  const frontmatter = recordFrom(Object.entries(given ?? {}).filter(([, value]) => value !== undefined));
  const oldResolution = resolveNoteType(oldType, context);
  const newResolution = newType === oldType ? oldResolution : resolveNoteType(newType, context);

  // A built-in type works without its optional properties, so a note gets them when they are filled in.
  const additions = (newResolution.custom ? newResolution.properties : [])
    .filter(({ key }) => !Object.hasOwn(frontmatter, key) && isTypeChangeEligible(key, frontmatter, context))
    .map(({ key }): TypeChangeEntry => ({ key, value: typeChangeDefaultValue(key, context) }));
  const kept = new Set([
    ...newResolution.properties.map((entry) => entry.key),
    ...(typePropertyKeys(context.definitions, newType) ?? []),
    ...UNREMOVABLE_KEYS,
  ]);
  // The commit knows a type by these keys alone. What a vault added to a built-in type stays on the note.
  const oldKeys = typePropertyKeys(context.definitions, oldType) ?? new Set();
  const concernsHabit = oldType === "habit" || newType === "habit";
  const removals = oldResolution.properties
    .filter(
      ({ key }) =>
        oldKeys.has(key) &&
        !kept.has(key) &&
        Object.hasOwn(frontmatter, key) &&
        !(concernsHabit && PROTECTED_HABIT_KEYS.has(key)) &&
        isTypeChangeEligible(key, frontmatter, context),
    )
    .map(({ key }): TypeChangeEntry => ({ key, value: copyPlain(frontmatter[key]) }));
  const emptyRemovals = removals.filter((entry) => isEmptyValue(entry.value));
  const valuedRemovals = removals.filter((entry) => !isEmptyValue(entry.value));

  const { registryGeneration, propertyDefinitionRevision, sourceRevision } = context;
  const ownRevision = typeof frontmatter["revision"] === "string" ? frontmatter["revision"] : null;
  return deepFreeze({
    kind: "note-type-change",
    oldType,
    newType,
    oldResolution,
    newResolution,
    additions,
    emptyRemovals,
    valuedRemovals,
    removalCandidates: [...emptyRemovals, ...valuedRemovals],
    evidence: {
      oldType,
      newType,
      // Without a revision the commit refuses the plan.
      noteRevision: options.noteRevision ?? ownRevision ?? "",
      sourceRevision,
      registryGeneration,
      propertyDefinitionRevision,
      definitionGenerations: { noteTypes: registryGeneration, propertyDefinitions: propertyDefinitionRevision },
      frontmatter: copyPlain(frontmatter),
      frontmatterKeys: Object.keys(frontmatter),
      oldChain: oldResolution.chain,
      newChain: newResolution.chain,
    },
    hasAdditions: additions.length > 0,
    hasRemovals: removals.length > 0,
    changed: oldType !== newType || additions.length > 0 || removals.length > 0,
  });
}

export function typeChangeContext(options: PlanTypeChangeOptions = {}): TypeChangeContext {
  const snapshot = options.snapshot ?? (options.registry ?? getNoteTypeRegistry()).getSnapshot();
  return {
    definitions: options.definitions ?? snapshot.definitions ?? {},
    propertyDefinitions: options.propertyDefinitions ?? snapshot.propertyDefinitions ?? {},
    builtinOverrides: options.builtinOverrides ?? snapshot.builtinOverrides ?? {},
    builtinDeclarations: options.builtinDeclarations ?? BUILTIN_TYPE_DECLARATIONS,
    builtinFields: options.builtinFields ?? BUILTIN_PROPERTY_FIELDS,
    registryGeneration: options.registryGeneration ?? snapshot.generation ?? null,
    propertyDefinitionRevision: options.propertyDefinitionRevision ?? snapshot.propertyGeneration ?? null,
    sourceRevision: options.sourceRevision ?? snapshot.sourceRevision ?? null,
    today: options.today ?? localDay(),
  };
}

/** Whether a change of type may add or remove the property. */
export function isTypeChangeEligible(
  key: string,
  frontmatter: Frontmatter,
  context: Pick<TypeChangeContext, "builtinFields" | "propertyDefinitions">,
): boolean {
  const { field, definition } = typeChangeField(key, context);
  return (
    key !== "title" &&
    key !== "type" &&
    isPlainObject(field) &&
    field.hidden !== true &&
    field.readOnly !== true &&
    !isFormulaProperty(definition) &&
    !isPolicyManagedKey(key, frontmatter)
  );
}

/** The value that an added property starts with. */
export function typeChangeDefaultValue(
  key: string,
  context: Pick<TypeChangeContext, "builtinFields" | "propertyDefinitions" | "today">,
): unknown {
  const builtin = ownValue(context.builtinFields, key);
  if (builtin) return copyPlain(builtin.default ?? FIELD_KINDS[builtin.type].empty);
  const definition = ownValue(context.propertyDefinitions, key) ?? {};
  const value = startingPropertyValue(definition, context.today);
  return value === "" && propertyKindOf(definition).hasOptions ? [] : copyPlain(value);
}

/** What is known of a property: its built-in row, or its custom definition. */
export function typeChangeField(
  key: string,
  context: Pick<TypeChangeContext, "builtinFields" | "propertyDefinitions">,
): {
  readonly field: PropertyFieldSpec | PropertyDefinition | null;
  readonly definition: PropertyDefinition | null;
  readonly builtin: boolean;
} {
  const builtin = ownValue(context.builtinFields, key);
  if (builtin) return { field: builtin, definition: null, builtin: true };
  const definition = ownValue(context.propertyDefinitions, key) ?? null;
  return { field: definition, definition, builtin: false };
}
