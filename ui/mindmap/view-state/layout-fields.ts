/*
 * Turns a layout command, which may come in several shapes, into a list of field changes, and
 * writes fields into a copy of a state. Explicit fields are tried first, then named ones such as
 * the direction or viewport, and last a comparison of two whole states. The first two go through
 * one normaliser, which looks up a missing old value in the present state. `MISSING_FIELD` marks a
 * field that isn't there, which differs from one that holds null, and states are read by own
 * members only.
 */
import { isPlainJsonValue } from "../../../shared/json/bounds";
import { cloneJson, hasOwn, isPlainObject, jsonEqual, type PlainObject } from "../../../shared/json/values";
import { type LayoutFieldChange, MISSING_FIELD } from "../contracts/view-state";

const MAX_ANCHOR_KEY_LENGTH = 256;

export type FieldPath = string | readonly string[];

export interface LayoutFieldOptions {
  /** The host has made the change already, so the present state no longer tells what was there before. */
  readonly requireBefore?: boolean;
}

/**
 * One change of a field: `path`, `before` (or `from`) and `after` (or `to`). `beforeExists` or `afterExists` false stands
 * for a field that isn't there. Anything but a record is the value afterwards.
 */
export function normalizeLayoutField(
  spec: unknown,
  defaultPath: FieldPath,
  present: unknown,
  { requireBefore = false }: LayoutFieldOptions = {},
): LayoutFieldChange {
  // A plain "left" becomes `{ after: "left" }`. A record is read as a description, so a new value
  // that is itself a record has to be wrapped in `after`.
  const field: Readonly<PlainObject> = isPlainObject(spec) ? spec : { after: spec };
  const path = fieldPath((field["path"] as FieldPath | undefined) ?? defaultPath);
  if (path.length === 0) throw new TypeError("A layout field path is required");
  const key = path.join(".");
  const before = sideOf(field, "before", "from");
  const after = sideOf(field, "after", "to");
  if (requireBefore && !before.isGiven) throw new TypeError(`Missing before value for ${key}`);
  // A removal has to name the new value too, as in `after: null, afterExists: false`.
  if (!after.isGiven) throw new TypeError(`Missing after value for ${key}`);
  // `beforeExists: false` settles the old value even when no `before` is given. Otherwise the
  // present state is asked.
  const isKnown = before.isGiven || before.value === MISSING_FIELD;
  return changeOf(path, isKnown ? before.value : fieldAt(present, path), after.value);
}

/** The fields in which two states differ. A list counts as one field. */
export function diffLayoutFields(
  before: unknown,
  after: unknown,
  prefix: FieldPath = [],
  paths?: readonly FieldPath[],
): LayoutFieldChange[] {
  const wanted = paths?.map((path) => fieldPath(path).join("."));
  const changes: LayoutFieldChange[] = [];
  const visit = (path: readonly string[], left: unknown, right: unknown): void => {
    const key = path.join(".");
    // Overlap counts both ways. With "overrides.a" wanted, "overrides" must be walked to get there
    // and "overrides.a.x" is reported, while "overrides.b" is skipped. The root has an empty key
    // and is let through.
    if (wanted && key && !wanted.some((one) => fieldsOverlap(one, key))) return;
    // One record is enough to go deeper, so a new anchor with x and y gives two changes, each with
    // a missing old value.
    if (isPlainObject(left) || isPlainObject(right)) {
      const from = isPlainObject(left) ? left : {};
      const to = isPlainObject(right) ? right : {};
      for (const name of new Set([...Object.keys(from), ...Object.keys(to)])) {
        visit([...path, name], ownMember(from, name), ownMember(to, name));
      }
    } else if (path.length > 0 && !sameFieldValue(left, right)) changes.push(changeOf(path, left, right));
  };
  // The prefix only starts the paths that are reported; both states are taken as the values at
  // that place already.
  visit(fieldPath(prefix), before, after);
  return changes;
}

/** What a layout command changes, in whichever way it says so. Throws a `TypeError` when it says so badly. */
export function planLayoutFields(
  command: Readonly<PlainObject>,
  present: unknown,
  options: LayoutFieldOptions = {},
): LayoutFieldChange[] {
  const fields = command["fields"] ?? command["changes"];
  // The default path is empty here, so an entry of a list that names no path throws.
  if (Array.isArray(fields)) return fields.map((field) => normalizeLayoutField(field, [], present, options));
  if (isPlainObject(fields)) {
    // In a record each key is the path, unless the entry brings a path of its own.
    return Object.entries(fields).map(([path, field]) => normalizeLayoutField(field, path, present, options));
  }
  const changes = namedFields(command).map(({ path, ...sides }) => normalizeLayoutField(sides, path, present, options));
  // Whole states are compared only when no named field was found. If one of the two is absent as
  // well, the plan is empty and nothing is thrown.
  if (changes.length > 0 || !hasOwn(command, "before") || !hasOwn(command, "after")) return changes;
  const paths = command["paths"];
  return diffLayoutFields(
    command["before"],
    command["after"],
    [],
    Array.isArray(paths) ? (paths as readonly FieldPath[]) : undefined,
  );
}

/**
 * "overrides.a" and ["overrides", "a"] give the same parts. Empty parts are dropped, so "" is the
 * empty path. The parts of a list aren't split at dots, so a name that contains one has to come in
 * a list.
 */
export function fieldPath(path: FieldPath): readonly string[] {
  const parts = typeof path === "string" ? path.split(".") : Array.isArray(path) ? path.map(String) : [];
  return Object.freeze(parts.filter((part) => part !== ""));
}

/** Whether one of two keys is the other, or lies inside it. */
export function fieldsOverlap(a: string, b: string): boolean {
  // The dot keeps "overrides.ab" from counting as part of "overrides.a".
  return a === b || a.startsWith(`${b}.`) || b.startsWith(`${a}.`);
}

/** The value of a field, or `MISSING_FIELD`. */
export function fieldAt(state: unknown, path: readonly string[]): unknown {
  let value = state;
  for (const name of path) {
    // A path that leads on through something other than a record ends as missing. An empty path
    // returns the state itself.
    if (!isPlainObject(value)) return MISSING_FIELD;
    value = ownMember(value, name);
  }
  return value;
}

export function sameFieldValue(a: unknown, b: unknown): boolean {
  // The mark equals only itself and is settled before values are compared as JSON.
  return a === MISSING_FIELD || b === MISSING_FIELD ? a === b : jsonEqual(a, b);
}

/** A copy of a state in which the fields have their new values. */
export function withLayoutFields<State>(
  state: State,
  fields: readonly { readonly path: FieldPath; readonly value?: unknown; readonly exists: boolean }[],
): State {
  // All writing happens in this copy, so the levels below can be changed in place without touching
  // the given state.
  const next = cloneJson(state) as PlainObject;
  for (const { path, value, exists } of fields) {
    const parts = fieldPath(path);
    const name = parts.at(-1);
    // An empty path names no member that could be set.
    if (name === undefined) continue;
    let level = next;
    for (const part of parts.slice(0, -1)) {
      const inner = ownMember(level, part);
      // A level that is absent, or isn't a record, is replaced by an empty one, so "overrides.b.x"
      // can be written before "b" exists.
      const open = isPlainObject(inner) ? inner : {};
      setMember(level, part, open);
      level = open;
    }
    if (exists) setMember(level, name, cloneJson(value));
    else delete level[name];
  }
  return next as State;
}

function ownMember(record: Readonly<PlainObject>, name: string): unknown {
  // Anchors may be called "constructor".
  const value = hasOwn(record, name) ? record[name] : undefined;
  // A member that holds undefined counts as missing too, while null is a value.
  return value === undefined ? MISSING_FIELD : value;
}

/** Also a member called `__proto__`, which plain assignment would take for something else. */
function setMember(record: PlainObject, name: string, value: unknown): void {
  // The three flags make the member behave like an assigned one. Without them it would be hidden
  // from `Object.keys`, and could be neither overwritten nor deleted.
  Object.defineProperty(record, name, { value, configurable: true, enumerable: true, writable: true });
}

/**
 * Copies both values, so later edits to the command or the state don't reach the change. The
 * freeze covers the change and its path, not the inside of the values.
 */
function changeOf(path: readonly string[], before: unknown, after: unknown): LayoutFieldChange {
  const key = path.join(".");
  return Object.freeze({
    path: Object.freeze([...path]),
    key,
    before: copyOf(before, key),
    after: copyOf(after, key),
  });
}

function copyOf(value: unknown, key: string): unknown {
  // The mark is passed on as it is, because it is recognised by identity.
  if (value === MISSING_FIELD) return value;
  if (!isPlainJsonValue(value)) throw new TypeError(`The value of ${key} is not plain data`);
  return cloneJson(value);
}

/** One side of a change as its description has it. */
function sideOf(field: Readonly<PlainObject>, name: string, otherName: string) {
  const exists = field[`${name}Exists`] ?? field[`${otherName}Exists`];
  const found = [name, otherName].find((one) => hasOwn(field, one));
  const value = found === undefined ? undefined : field[found];
  // Only an exact false makes the side missing, and it then outweighs a value given beside it.
  // Whether a side is given depends on the member being there, whatever it holds.
  return { isGiven: found !== undefined, value: exists === false ? MISSING_FIELD : value };
}

interface NamedField {
  readonly path: FieldPath;
  readonly after: unknown;
  readonly before?: unknown;
}

/** The changes of commands that name what they change: a position, the direction, the size, the viewport. */
function namedFields(command: Readonly<PlainObject>): NamedField[] {
  // By default the size lies at the top of the state, as its empty path leaves just "width", while
  // the zoom becomes "viewport.zoom".
  return [
    ...overrideFields(command),
    ...singleField(command, "direction", "beforeDirection", "directionPath", "layout.direction"),
    ...singleField(command, "showBlocks", "beforeShowBlocks", "showBlocksPath", "showBlocks"),
    ...recordFields(["width", "height"], {
      spec: command["dimensions"] ?? command["container"],
      before: command["beforeDimensions"],
      path: command["dimensionPath"] ?? "",
    }),
    ...recordFields(["x", "y", "zoom"], {
      spec: command["viewport"],
      before: command["beforeViewport"],
      path: command["viewportPath"] ?? "viewport",
    }),
  ];
}

function overrideFields(command: Readonly<PlainObject>): NamedField[] {
  const nested = isPlainObject(command["override"]) ? command["override"] : {};
  // Members of the command itself win over those of the nested `override`.
  const { anchorKey, overridePath, after, before } = { ...nested, ...command } as Readonly<PlainObject>;
  if (anchorKey === undefined && overridePath === undefined) return [];
  if (!isPlainObject(after)) return [];
  if (overridePath === undefined) assertAnchorKey(anchorKey);
  // The anchor key goes in as one part of a list, so a key such as "a.b" stays a single name.
  const prefix = fieldPath((overridePath as FieldPath | undefined) ?? ["overrides", anchorKey as string]);
  const from = isPlainObject(before) ? before : {};
  // An axis counts when either side has it. From `{ x: 1, y: 2 }` to `{ x: 3 }`, x changes from 1
  // to 3 and y is removed.
  return ["x", "y"]
    .filter((axis) => hasOwn(after, axis) || hasOwn(from, axis))
    .map((axis) => ({
      path: [...prefix, axis],
      after: ownMember(after, axis),
      ...(hasOwn(from, axis) && { before: from[axis] }),
    }));
}

function assertAnchorKey(key: unknown): void {
  if (typeof key !== "string" || key.length === 0 || key.length > MAX_ANCHOR_KEY_LENGTH) {
    throw new TypeError(`Anchor key must be a text of 1 to ${MAX_ANCHOR_KEY_LENGTH} characters`);
  }
}

function singleField(
  command: Readonly<PlainObject>,
  name: string,
  beforeName: string,
  pathName: string,
  defaultPath: string,
): NamedField[] {
  // Being there is what counts, so `showBlocks: false` is a change as well. The old value is added
  // only when given, which lets the normaliser look it up or refuse.
  if (!hasOwn(command, name)) return [];
  return [
    {
      path: (command[pathName] as FieldPath | undefined) ?? defaultPath,
      after: command[name],
      ...(hasOwn(command, beforeName) && { before: command[beforeName] }),
    },
  ];
}

function recordFields(
  names: readonly string[],
  { spec, before, path }: { readonly spec: unknown; readonly before: unknown; readonly path: unknown },
): NamedField[] {
  if (!isPlainObject(spec)) return [];
  // The values may stand directly in the record, as in `{ x: 5 }`, or under `after`, as in `{
  // after: { x: 5 }, before: { x: 0 } }`.
  const after = isPlainObject(spec["after"]) ? spec["after"] : spec;
  // A separate record of old values, such as `beforeViewport`, wins over a nested `before`.
  const from = isPlainObject(before) ? before : isPlainObject(spec["before"]) ? spec["before"] : {};
  // Unlike a position, a name absent from the new values is left alone and not removed, even if
  // the old ones have it.
  return names
    .filter((name) => hasOwn(after, name))
    .map((name) => ({
      path: [...fieldPath(path as FieldPath), name],
      after: after[name],
      ...(hasOwn(from, name) && { before: from[name] }),
    }));
}
