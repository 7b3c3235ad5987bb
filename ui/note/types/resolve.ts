/*
 * Merges a note type's declaration or definition, its ancestors and the vault's settings into one
 * frozen answer. Control forks on the name: built-in, custom or neither; the paths meet again in
 * `finish`. Until then they share a mutable collector, where stored and derived properties go to
 * separate maps and problems pile up in one list. Ancestors are applied root first because later
 * entries refine earlier ones. Derived properties are checked last, against the finished map of
 * stored ones.
 */
import { folderInVault } from "../../../shared/fs/paths";
import { isPlainObject } from "../../../shared/json/values";
import type { PropertyDefinitions } from "../properties/definition";
import { isDerivedPropertyDefinition, relationTypeOf } from "../properties/derived";
import type { PropertyFieldSpec } from "../properties/field-spec";
import { propertyKindOf } from "../properties/kinds";
import { deepFreeze, ownValue } from "../properties/plain-data";
import {
  BUILTIN_PROPERTY_FIELDS,
  BUILTIN_TYPE_DECLARATIONS,
  DEFAULT_TYPE_COLOR,
  DEFAULT_TYPE_ICON,
  HEADER_KEYS_WITH_LABEL,
  TYPE_RESOLUTION_LIMIT,
} from "./builtins";
import { pickHeaderOptions } from "./header-options";
import type {
  BuiltinTypeDeclaration,
  BuiltinTypeOverride,
  BuiltinTypeOverrides,
  DerivedTypeProperty,
  NoteTypeDefinition,
  NoteTypeDefinitions,
  NoteTypeProblem,
  NoteTypeProblemCode,
  NoteTypePropertyEntry,
  ResolvedNoteType,
  TypePropertyEntry,
} from "./note-type";
import type { NoteTypeContext } from "./registry-contract";

/**
 * Everything the application asks of a type, its ancestors merged in. Bad data never fails it: each fault
 * becomes a problem of the answer, and the type works without the faulty thing.
 */
export function resolveNoteType(name: unknown = "note", context: NoteTypeContext = {}): ResolvedNoteType {
  // The parameter default covers undefined alone; this line also turns null, a number or an empty
  // name into "note".
  const type = typeof name === "string" && name !== "" ? name : "note";
  const sources = sourcesOf(context);
  // Declarations are asked first, so a custom definition under a built-in name has no effect.
  if (Object.hasOwn(sources.declarations, type)) return resolveBuiltinNoteType(type, sources);
  const definition = ownValue(sources.definitions, type);
  return isPlainObject(definition) ? resolveCustomNoteType(type, definition, sources) : resolveUnknownNoteType(type);
}

interface TypeSources {
  readonly definitions: NoteTypeDefinitions;
  readonly propertyDefinitions: PropertyDefinitions;
  readonly overrides: BuiltinTypeOverrides;
  readonly declarations: Readonly<Record<string, BuiltinTypeDeclaration>>;
  readonly fields: Readonly<Record<string, PropertyFieldSpec>>;
}

/**
 * `??` passes over null and undefined but not over an empty record: a caller that hands in
 * `definitions: {}` gets no custom types, even if the snapshot has some.
 */
function sourcesOf(context: NoteTypeContext): TypeSources {
  const { snapshot } = context;
  return {
    definitions: context.definitions ?? context.noteTypes ?? snapshot?.definitions ?? {},
    propertyDefinitions: context.propertyDefinitions ?? context.propertyDefs ?? snapshot?.propertyDefinitions ?? {},
    overrides: context.builtinOverrides ?? snapshot?.builtinOverrides ?? {},
    declarations: context.builtinDeclarations ?? BUILTIN_TYPE_DECLARATIONS,
    fields: context.builtinFields ?? BUILTIN_PROPERTY_FIELDS,
  };
}

/** Collects the properties of a type while its chain is walked from the root down. */
interface PropertyCollector {
  readonly type: string;
  readonly sources: TypeSources;
  readonly problems: NoteTypeProblem[];
  /**
   * A Map keeps the place of a key that is set again. If an ancestor lists a and b and a
   * descendant lists a once more, the order stays a, b.
   */
  readonly stored: Map<string, NoteTypePropertyEntry>;
  readonly derived: Map<string, DerivedTypeProperty>;
}

function collectorFor(type: string, sources: TypeSources): PropertyCollector {
  return { type, sources, problems: [], stored: new Map(), derived: new Map() };
}

function resolveCustomNoteType(type: string, own: NoteTypeDefinition, sources: TypeSources): ResolvedNoteType {
  const collector = collectorFor(type, sources);
  // The chain reports into the collector's own list, so its problems stand before those of the
  // properties.
  const chain = resolveTypeChain(type, sources.definitions, sources.declarations, collector.problems);
  let folder: string | null = null;
  let template: string | null = null;
  let propertiesOpen: boolean | null = null;
  // The slice drops "note", which has nothing to merge. The type itself comes last, so its
  // settings win over inherited ones.
  for (const ancestor of chain.slice(1)) {
    const definition: Partial<NoteTypeDefinition> = asDefinition(ownValue(sources.definitions, ancestor));
    if (Object.hasOwn(definition, "folder")) folder = folderInVault(definition.folder, true);
    // The presence of the key decides, not its value: a descendant with `template: null` clears
    // the inherited template, while one without the key keeps it.
    if (Object.hasOwn(definition, "template")) template = textOrNull(definition.template);
    // Here anything but a boolean leaves the inherited setting alone.
    if (typeof definition.propertiesOpen === "boolean") propertiesOpen = definition.propertiesOpen;
    for (const entry of entriesOf(definition.properties)) addTypeProperty(collector, ancestor, entry);
  }
  // Label, icon and colour come from the type's own definition and are not inherited. A blank
  // label gives way to the type's name; `||` is needed for icon and colour because `textOrNull`
  // lets an empty string through.
  return finish(collector, {
    label: typeof own.label === "string" && own.label.trim() !== "" ? own.label : type,
    chain,
    folder,
    template,
    propertiesOpen,
    icon: textOrNull(own.icon) || DEFAULT_TYPE_ICON,
    color: textOrNull(own.color) || DEFAULT_TYPE_COLOR,
    kind: "custom",
    creatable: true,
  });
}

function resolveBuiltinNoteType(type: string, sources: TypeSources): ResolvedNoteType {
  const declaration = ownValue(sources.declarations, type);
  const override: BuiltinTypeOverride = asDefinition(ownValue(sources.overrides, type));
  const collector = collectorFor(type, sources);
  const { stored } = collector;
  for (const key of new Set(declaration?.materialisable ?? [])) {
    // Hidden and read-only fields are skipped before the check below, which would report them as
    // problems.
    if (isIneligibleField(ownValue(sources.fields, key))) continue;
    if (!checkTypePropertyKey(type, key, sources.propertyDefinitions, sources.fields, collector.problems)) continue;
    const shown = declaration?.headerKeys?.includes(key)
      ? { header: true, headerShowLabel: HEADER_KEYS_WITH_LABEL.has(key) }
      : {};
    // `create` is false here, and the override loop doesn't read it for these keys, unlike for
    // properties that go through `addTypeProperty`.
    stored.set(key, { key, create: false, from: type, ...shown });
  }
  // Taken before the loop adds to `stored`. Asking `stored` itself would treat the second entry of
  // a newly added property as a fixed one and ignore its `create`.
  const fixed = new Set(stored.keys());
  for (const entry of entriesOf(override.properties)) {
    const own = fixed.has(entry.key) ? stored.get(entry.key) : undefined;
    if (own) stored.set(entry.key, { ...own, ...pickHeaderOptions(entry) });
    else addTypeProperty(collector, type, entry);
  }
  // The chain holds the type alone, without "note" in front. An override's `folder` key replaces
  // the declared folder whenever it is present, and a missing icon falls back to the type's name.
  return finish(collector, {
    label: declaration?.label ?? type,
    chain: [type],
    folder: Object.hasOwn(override, "folder") ? folderInVault(override.folder, true) : (declaration?.folder ?? null),
    template: textOrNull(override.template),
    propertiesOpen: typeof override.propertiesOpen === "boolean" ? override.propertiesOpen : null,
    icon: textOrNull(override.icon) || type,
    color: textOrNull(override.color) || DEFAULT_TYPE_COLOR,
    kind: "builtin",
    creatable: declaration?.creatable === true,
  });
}

function resolveUnknownNoteType(type: string): ResolvedNoteType {
  // Nothing is collected on this path, so the default sources will do.
  const collector = collectorFor(type, sourcesOf({}));
  // A "note" that is neither declared nor defined also ends up here, as the plain type and without
  // a problem.
  if (type !== "note") report(collector.problems, type, "unknown-type", `The note type “${type}” is not defined.`);
  return finish(collector, {
    label: type,
    chain: ["note"],
    folder: null,
    template: null,
    propertiesOpen: null,
    icon: DEFAULT_TYPE_ICON,
    color: DEFAULT_TYPE_COLOR,
    kind: type === "note" ? "plain" : "unknown",
    creatable: false,
  });
}

/**
 * The ancestors of a custom type, root first and the type itself last. A chain that goes wrong ends there,
 * with a problem.
 */
export function resolveTypeChain(
  type: string,
  definitions: NoteTypeDefinitions,
  declarations: Readonly<Record<string, BuiltinTypeDeclaration>>,
  problems: NoteTypeProblem[],
): string[] {
  // Filled from the type upwards; it serves as the result, the cycle check and the count for the
  // limit.
  const seen = new Set<string>();
  let current: unknown = type;
  // An `extends` that is empty or not a string ends the loop without a problem, as "note" does.
  while (seen.size < TYPE_RESOLUTION_LIMIT && typeof current === "string" && current !== "" && current !== "note") {
    const parent: string = current;
    if (Object.hasOwn(declarations, parent)) {
      const message = `It is based on “${parent}”, on which no other type can be based yet.`;
      report(problems, type, "behavioural-parent", message, { parent });
      break;
    }
    const definition = ownValue(definitions, parent);
    // This also catches a starting type that has no definition, as the first round looks up `type`
    // itself.
    if (!definition) {
      report(problems, type, "unknown-parent", `It is based on “${parent}”, which is gone.`, { parent });
      break;
    }
    // If a extends b and b extends a, the third round meets a again: the problem names a as the
    // parent, and the chain comes out as note, b, a.
    if (seen.has(parent)) {
      const message = `It is based on “${parent}”, and that one on it.`;
      report(problems, type, "cycle", message, { parent });
      break;
    }
    seen.add(parent);
    current = Object.hasOwn(definition, "extends") ? definition.extends : "note";
  }
  // Reaching the limit is enough to be reported, and the types found so far are still returned.
  // The breaks above happen below the limit, so one call adds at most one problem.
  if (seen.size >= TYPE_RESOLUTION_LIMIT) {
    report(problems, type, "resolution-limit", "Too many types are based on each other.");
  }
  return ["note", ...[...seen].reverse()];
}

/**
 * Whether a type may have the property: null when not, with the reason among the problems. A calculated
 * property is refused silently, since it shows on notes by itself.
 */
export function checkTypePropertyKey(
  type: string,
  key: unknown,
  propertyDefinitions: PropertyDefinitions,
  fields: Readonly<Record<string, PropertyFieldSpec>>,
  problems: NoteTypeProblem[],
): { readonly builtin: boolean; readonly calculated: false } | null {
  if (typeof key !== "string" || key === "") {
    report(problems, type, "invalid-property", "One of its properties has no name.");
    return null;
  }
  // Returns null so that a refusal can be reported and answered in one expression.
  const refuse = (code: NoteTypeProblemCode, message: string) => {
    report(problems, type, code, message, { property: key });
    return null;
  };
  const field = ownValue(fields, key);
  // A built-in field hides a custom definition with the same key, which is then not looked at.
  if (field) {
    return isIneligibleField(field)
      ? refuse("ineligible-property", `Types can't have the property “${key}”.`)
      : { builtin: true, calculated: false };
  }
  // Tells a key that is absent from one that is present with a damaged value, such as null; the
  // latter gets its own problem below.
  if (!Object.hasOwn(propertyDefinitions, key)) {
    return refuse("missing-property-definition", `There is no property “${key}” any more.`);
  }
  const definition = ownValue(propertyDefinitions, key);
  if (!isPlainObject(definition)) {
    return refuse("invalid-property-definition", `The settings of the property “${key}” are damaged.`);
  }
  if (isIneligibleField(definition)) {
    return refuse("ineligible-property", `Types can't have the property “${key}”.`);
  }
  return isDerivedPropertyDefinition(definition) ? null : { builtin: false, calculated: false };
}

function addTypeProperty(collector: PropertyCollector, from: string, entry: TypePropertyEntry): void {
  // Comes first because the check below turns derived definitions away without a word, and a
  // lookup or rollup would be lost.
  if (addDerivedTypeProperty(collector, from, entry)) return;
  const { type, sources, problems, stored } = collector;
  if (!checkTypePropertyKey(type, entry.key, sources.propertyDefinitions, sources.fields, problems)) return;
  const inherited = stored.get(entry.key);
  const create = typeof entry.create === "boolean" ? { create: entry.create } : {};
  // Repeated entries refine the first one. If a lists "due" with `create: true` and its child b
  // lists it without `create`, it stays true; with false it becomes false. In both cases `from`
  // remains a.
  stored.set(entry.key, {
    ...(inherited ?? { key: entry.key, create: false, from }),
    ...create,
    ...pickHeaderOptions(entry),
  });
}

/** Takes a lookup or rollup entry; false leaves the entry to the stored properties. */
function addDerivedTypeProperty(collector: PropertyCollector, from: string, entry: TypePropertyEntry): boolean {
  const { type, sources, problems, derived } = collector;
  const { key } = entry;
  // A key that isn't a string goes back to `addTypeProperty`, whose check reports it. Built-in
  // fields count as stored, whatever a custom definition of that key says.
  if (typeof key !== "string" || Object.hasOwn(sources.fields, key)) return false;
  const kind = relationTypeOf(ownValue(sources.propertyDefinitions, key));
  if (!kind) return false;
  // The wish to create is reported and dropped, but the property itself still joins the type.
  if (entry.create === true) {
    const message = `“${key}” is worked out by itself, so new notes can't ask for it.`;
    report(problems, type, "derived-create-not-allowed", message, { property: key });
  }
  derived.set(key, { ...(derived.get(key) ?? { key, kind, from }), ...pickHeaderOptions(entry) });
  return true;
}

/** Finds lookups and rollups that can never have a value on a note of this type. */
function checkDerivedTypeProperties(collector: PropertyCollector, chain: readonly string[]): void {
  const { type, sources, problems, stored, derived } = collector;
  for (const { key, kind } of derived.values()) {
    const definition = ownValue(sources.propertyDefinitions, key);
    if (kind === "rollup") {
      // A rollup is judged by the reference property it goes through: the type which that
      // property's query asks for must be in this type's chain.
      const relation = ownValue(sources.propertyDefinitions, definition?.via?.property ?? "");
      const target =
        relation && propertyKindOf(relation).refersTo === "note" ? referencedNoteType(relation.query) : null;
      // Without a single known target nothing can be said, so no problem is raised. With the chain
      // note, task, bug, the target "task" passes and "person" is reported.
      if (target === null || chain.includes(target)) continue;
      const message = `“${key}” counts notes that lead to notes of the type “${target}”, not “${type}”.`;
      report(problems, type, "derived-type-mismatch", message, { property: key });
    } else {
      // The first step of a lookup's path has to be a stored property of this type. For the path
      // author, country, "author" is looked for and "country" is not examined.
      const hop = Array.isArray(definition?.path) ? definition.path[0] : undefined;
      if (hop === undefined || stored.has(hop)) continue;
      const message = `“${key}” takes its value by way of “${hop}”, which “${type}” doesn't have.`;
      report(problems, type, "derived-type-mismatch", message, { property: key });
    }
  }
}

/**
 * The one note type a reference property's candidate query asks for, or null when it admits several or the
 * query says more than a plain list of terms.
 */
function referencedNoteType(query: unknown): string | null {
  // Quotes, brackets, bars, commas and the capitalised words OR and NOT make a query more than a
  // plain list.
  if (typeof query !== "string" || /["()|,]|\b(?:OR|NOT)\b/.test(query)) return null;
  // The lookbehind wants the term to start a word, so "-type:book" and "subtype:book" don't match.
  const types = query.match(/(?<!\S)type:\S+/gi) ?? [];
  // "type:Book tag:x" gives "book"; "type:a type:b" gives null, as does a query without such a
  // term.
  return types.length === 1 ? types[0]!.slice("type:".length).toLowerCase() : null;
}

interface ResolvedParts {
  readonly label: string;
  readonly chain: readonly string[];
  readonly folder: string | null;
  readonly template: string | null;
  readonly propertiesOpen: boolean | null;
  readonly icon: string;
  readonly color: string;
  readonly kind: "builtin" | "custom" | "plain" | "unknown";
  readonly creatable: boolean;
}

function finish(collector: PropertyCollector, { kind, ...parts }: ResolvedParts): ResolvedNoteType {
  const { type } = collector;
  // Has to run before the answer is built and frozen, since it may still add problems.
  checkDerivedTypeProperties(collector, parts.chain);
  const properties = [...collector.stored.values()];
  const derivedProperties = [...collector.derived.values()];
  // Custom and unknown types behave as plain notes; a built-in type behaves as itself.
  const behaviour = kind === "builtin" ? type : "note";
  return deepFreeze({
    name: type,
    declaredType: type,
    ...parts,
    properties,
    derivedProperties,
    headerProperties: [...properties, ...derivedProperties].filter((entry) => entry.header === true),
    createFields: properties.filter((entry) => entry.create),
    builtin: kind === "builtin",
    custom: kind === "custom",
    unknown: kind === "unknown",
    behavioralType: behaviour,
    behaviouralType: behaviour,
    problems: collector.problems,
  });
}

function report(
  problems: NoteTypeProblem[],
  type: string,
  code: NoteTypeProblemCode,
  message: string,
  at: Pick<NoteTypeProblem, "property" | "parent"> = {},
): void {
  // `type` is the type being resolved, even when the faulty entry belongs to an ancestor.
  problems.push({ type, code, message, ...at });
}

function isIneligibleField(field: { readonly hidden?: boolean; readonly readOnly?: boolean } | undefined): boolean {
  // Strict comparison: a damaged flag such as "yes" doesn't exclude a field. A missing field isn't
  // excluded either, which leaves it to `checkTypePropertyKey` to report.
  return field?.hidden === true || field?.readOnly === true;
}

/**
 * Entries that aren't objects vanish without a problem. The cast proves nothing about `key` or
 * `create`, so users of the entries test these themselves.
 */
function entriesOf(properties: unknown): TypePropertyEntry[] {
  return Array.isArray(properties)
    ? properties.filter(isPlainObject).map((entry) => entry as unknown as TypePropertyEntry)
    : [];
}

/**
 * The empty object lets callers use `Object.hasOwn`, which throws on undefined.
 */
function asDefinition<T extends object>(value: T | undefined): Partial<T> {
  return isPlainObject(value) ? value : {};
}

function textOrNull(value: unknown): string | null {
  return typeof value === "string" ? value : null;
}
