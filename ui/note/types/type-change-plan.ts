/*
 * Describes a change of a note's type as plain data and holds the checks around it. The validators
 * accept unknown input and throw a TypeError on a fault; a valid plan is rebuilt from its known
 * members, while options are handed back as they came. A plan's evidence keeps the frontmatter it
 * was made from, and the later comparison applies the changes to that. The remaining functions
 * walk the custom types up to "note" to find the keys that belong to a type.
 */
import { checkJsonBounds } from "../../../shared/json/bounds";
import { isPlainObject, jsonEqual } from "../../../shared/json/values";
import { copyPlain, deepFreeze, ownValue, recordFrom } from "../properties/plain-data";
import { BUILTIN_TYPE_DECLARATIONS, isBehaviouralNoteType, SOURCE_REVISION_PATTERN } from "./builtins";
import type { NoteTypeDefinitions } from "./note-type";

type Frontmatter = Readonly<Record<string, unknown>>;

export interface TypeChangeEntry {
  readonly key: string;
  /** The initial value of an addition, the captured one of a removal. */
  readonly value?: unknown;
}

/** What a plan was made from. The commit goes ahead only while all of it still holds. */
export interface TypeChangeEvidence {
  readonly oldType: string;
  readonly newType: string;
  readonly noteRevision: string;
  readonly sourceRevision: string | null;
  readonly definitionGenerations: { readonly noteTypes?: unknown; readonly propertyDefinitions?: unknown };
  readonly frontmatter: Frontmatter;
  readonly frontmatterKeys: readonly string[];
}

/** One note's change from a type to another, as plain data. */
export interface NoteTypeChangePlan {
  readonly kind: "note-type-change";
  readonly oldType: string;
  readonly newType: string;
  readonly additions: readonly TypeChangeEntry[];
  readonly emptyRemovals: readonly TypeChangeEntry[];
  readonly valuedRemovals: readonly TypeChangeEntry[];
  readonly evidence: TypeChangeEvidence;
}

export interface TypeChangeOptions {
  readonly removalPolicy: "keep" | "remove-empty" | "remove-all";
  readonly mode?: "change-type" | "additions-only";
  readonly noteRevision: (...args: never[]) => unknown;
  readonly currentDefinitionGenerations: () => unknown;
  readonly auditedProperties?: Readonly<Record<string, unknown>>;
  readonly initialValues?: Readonly<Record<string, string>>;
  readonly changeOrigin?: string;
}

const MAX_TYPE_LENGTH = 200;
const MAX_REVISION_LENGTH = 256;
const MAX_KEY_LENGTH = 200;
const MAX_ORIGIN_LENGTH = 192;
/** An audited change records at most 128 events, and the type itself is one of them. */
const MAX_PROPERTIES = 127;
const VALUE_BOUNDS = { maxBytes: 1024 * 1024, maxDepth: 32 };
/**
 * These may appear in none of the three lists, neither as additions nor as removals.
 */
const IDENTITY_KEYS: readonly string[] = ["type", "title", "id"];
/**
 * Unlike the identity keys, these may still be added; just their removal is refused.
 */
export const UNREMOVABLE_KEYS: readonly string[] = ["tags", "private"];

/** Checks a plan that may come from anywhere and gives a frozen copy that holds nothing else. */
export function validateTypeChangePlan(plan: unknown): NoteTypeChangePlan {
  // Anything but a plain object yields no members, so a null plan fails the check of `kind` below
  // instead of breaking the destructuring.
  const { kind, oldType, newType, additions, emptyRemovals, valuedRemovals, evidence } = ownMembers(plan);
  if (
    kind !== "note-type-change" ||
    !isText(oldType, MAX_TYPE_LENGTH) ||
    !isText(newType, MAX_TYPE_LENGTH) ||
    !isPlainObject(evidence)
  ) {
    throw new TypeError("A coordinated type change requires a valid pure plan.");
  }
  const { noteRevision, sourceRevision, definitionGenerations, frontmatter, frontmatterKeys } = ownMembers(evidence);
  // The evidence repeats both types and must agree with the plan. The note's revision can't be
  // empty, whereas a source revision may be null.
  if (
    evidence["oldType"] !== oldType ||
    evidence["newType"] !== newType ||
    !isText(noteRevision, MAX_REVISION_LENGTH) ||
    !(
      sourceRevision === null ||
      (typeof sourceRevision === "string" && SOURCE_REVISION_PATTERN.test(sourceRevision))
    ) ||
    !isPlainObject(definitionGenerations) ||
    !isPlainObject(frontmatter) ||
    !Array.isArray(frontmatterKeys) ||
    !frontmatterKeys.every((key) => typeof key === "string")
  ) {
    throw new TypeError("Type-change plan revision evidence is invalid.");
  }

  const lists = {
    additions: validateTypeChangeEntries(additions, "additions", false),
    emptyRemovals: validateTypeChangeEntries(emptyRemovals, "empty removals", true),
    valuedRemovals: validateTypeChangeEntries(valuedRemovals, "valued removals", true),
  };
  const removals = [...lists.emptyRemovals, ...lists.valuedRemovals];
  // Each list has already refused its own duplicates, so this finds keys shared between lists:
  // "due" among both additions and empty removals makes two keys but a set of one. A key in both
  // kinds of removal is caught too.
  const keys = [...lists.additions, ...removals].map((entry) => entry.key);
  if (new Set(keys).size !== keys.length) {
    throw new TypeError("A type-change property cannot be added and removed together.");
  }
  // The limit covers the three lists together: 100 additions and 28 removals make 128 and are
  // refused.
  if (keys.length > MAX_PROPERTIES) throw new TypeError("A coordinated type change contains too many properties.");
  if (removals.some((entry) => UNREMOVABLE_KEYS.includes(entry.key))) {
    throw new TypeError("Protected note properties cannot be removed by a type change.");
  }
  // Just these two generations go into the copy; other members are left behind.
  const { noteTypes, propertyDefinitions } = definitionGenerations;
  return deepFreeze({
    kind,
    oldType,
    newType,
    ...lists,
    evidence: {
      oldType,
      newType,
      noteRevision,
      sourceRevision,
      definitionGenerations: copyPlain({ noteTypes, propertyDefinitions }),
      frontmatter: copyPlain(frontmatter),
      frontmatterKeys: [...frontmatterKeys],
    },
  });
}

export function validateTypeChangeEntries(
  list: unknown,
  name: "additions" | "empty removals" | "valued removals",
  valuesOptional: boolean,
): readonly TypeChangeEntry[] {
  if (!Array.isArray(list)) throw new TypeError(`Type-change ${name} must be an array.`);
  // Belongs to one list; the caller compares the lists with each other.
  const seen = new Set<string>();
  return deepFreeze(
    list.map((entry: unknown) => {
      // An unexpected member makes the entry invalid; it isn't quietly dropped, as it would be on
      // the plan itself.
      const { key, value, ...others } = ownMembers(entry);
      // The value may be missing from a removal but not from an addition. Null counts as a value
      // and goes through the bounds check like the others.
      const valid =
        isPlainObject(entry) &&
        Object.keys(others).length === 0 &&
        isPropertyKey(key) &&
        !IDENTITY_KEYS.includes(key) &&
        !seen.has(key) &&
        (value === undefined ? valuesOptional : checkJsonBounds(value, VALUE_BOUNDS).ok);
      if (!valid) throw new TypeError(`Type-change ${name} contains an invalid property entry.`);
      seen.add(key);
      // A missing value leaves the member out altogether, so the entry has no `value` key holding
      // undefined.
      return value === undefined ? { key } : { key, value: copyPlain(value) };
    }),
  );
}

export function validateTypeChangeOptions(options: unknown): TypeChangeOptions {
  const {
    removalPolicy,
    mode,
    noteRevision,
    currentDefinitionGenerations,
    auditedProperties,
    initialValues,
    changeOrigin,
  } = ownMembers(options);
  // Initial values may set neither "type" nor "title", and each has to be text. An absent `mode`
  // is accepted and stays absent.
  const valid =
    ["keep", "remove-empty", "remove-all"].includes(removalPolicy as string) &&
    [undefined, "change-type", "additions-only"].includes(mode as string | undefined) &&
    typeof noteRevision === "function" &&
    typeof currentDefinitionGenerations === "function" &&
    (auditedProperties === undefined || isPlainObject(auditedProperties)) &&
    (initialValues === undefined ||
      (isPlainObject(initialValues) &&
        Object.entries(initialValues).every(
          ([key, value]) => key !== "type" && key !== "title" && typeof value === "string",
        ))) &&
    (changeOrigin === undefined || (typeof changeOrigin === "string" && changeOrigin.length <= MAX_ORIGIN_LENGTH));
  if (!valid) throw new TypeError("Coordinated type-change options are invalid.");
  // The same object goes back, neither copied nor frozen, so a caller that changes it later
  // changes what was checked.
  return options as TypeChangeOptions;
}

/** Whether a note already shows what the plan would bring. `changes` gives undefined for what goes. */
export function frontmatterMatchesTypeChangeEvidence(
  current: Frontmatter,
  plan: Pick<NoteTypeChangePlan, "evidence">,
  changes: Frontmatter | ReadonlyMap<string, unknown>,
): boolean {
  // Starts from the captured properties and applies the changes. With type "a" and an empty "due",
  // changing type to "b" and "due" to undefined leaves type "b" alone. The equal count together
  // with the test of each expected key rules out extra properties on the note.
  const expected = new Map(Object.entries(plan.evidence.frontmatter));
  for (const [key, value] of changes instanceof Map ? changes : Object.entries(changes)) {
    if (value === undefined) expected.delete(key);
    else expected.set(key, value);
  }
  // The time of the last change differs by nature.
  return (
    Object.keys(current).length === expected.size &&
    [...expected].every(
      ([key, value]) => Object.hasOwn(current, key) && (key === "updated" || jsonEqual(current[key], value)),
    )
  );
}

/** Whether a type descends from "note" by custom types alone. */
export function hasValidTypeChain(definitions: NoteTypeDefinitions, type: string): boolean {
  // For "note" itself the chain is empty rather than null, so the answer is true.
  return customChain(definitions, type) !== null;
}

/** The property keys that belong to a type and its ancestors; null when its chain is broken. */
export function typePropertyKeys(definitions: NoteTypeDefinitions, type: string): ReadonlySet<string> | null {
  const builtin = BUILTIN_TYPE_DECLARATIONS[type];
  // Reads the declaration alone; properties that a vault adds by an override are not among these
  // keys.
  if (builtin) return new Set(builtin.materialisable);
  const chain = customChain(definitions, type);
  // An empty chain is still truthy, so "note" without a declaration gives an empty set and not
  // null. Reversing puts the keys of the topmost ancestor first.
  return (
    chain &&
    new Set(
      chain
        .reverse()
        .flatMap((name) => ownValue(definitions, name)?.properties ?? [])
        .map((entry) => entry.key)
        .filter((key) => typeof key === "string"),
    )
  );
}

/** The custom types from this one up to "note", which is left out. */
function customChain(definitions: NoteTypeDefinitions, type: string): string[] | null {
  const chain = new Set<string>();
  for (let current = type; current !== "note"; ) {
    const definition = ownValue(definitions, current);
    // A cycle, a missing definition or a behavioural type voids the whole chain, where
    // `resolveTypeChain` would return the part it had. The cycle test is also what guarantees that
    // the loop ends.
    if (chain.has(current) || !definition || isBehaviouralNoteType(current)) return null;
    chain.add(current);
    current = definition.extends ?? "note";
  }
  return [...chain];
}

function ownMembers(value: unknown): Record<string, unknown> {
  return isPlainObject(value) ? recordFrom(Object.entries(value)) : {};
}

function isText(value: unknown, maxLength: number): value is string {
  return typeof value === "string" && value !== "" && value.length <= maxLength;
}

function isPropertyKey(key: unknown): key is string {
  // Refuses blanks at either end, colons and control characters: "due date" passes, " due" and
  // "a:b" don't.
  return isText(key, MAX_KEY_LENGTH) && key === key.trim() && !/[:\u0000-\u001f\u007f]/.test(key);
}
