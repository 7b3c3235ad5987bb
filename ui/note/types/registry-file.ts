/*
 * Turns the bytes of the registry file into a frozen snapshot of custom types, built-in overrides,
 * foreign members and faults, and applies the same checks to what an editor wants to save. A
 * document that can't be decoded, parsed or accepted as a root ends at once with an empty
 * malformed snapshot. Past that point types and overrides are judged one by one, so a bad one
 * drops out and the rest stay. The checks append to one list of diagnostics handed down to them,
 * and whether it ends up empty decides between valid and malformed. Nothing is remembered between
 * calls.
 */
import { contentRevision } from "../../../shared/json/digest";
import { isPlainObject, jsonEqual, type PlainObject } from "../../../shared/json/values";
import { copyPlain, deepFreeze, emptyRecord, isDeeperThan } from "../properties/plain-data";
import {
  BUILTIN_OVERRIDES_KEY,
  BUILTIN_TYPE_DECLARATIONS,
  isBehaviouralNoteType,
  REGISTRY_RESERVED_PREFIX,
} from "./builtins";
import type {
  BuiltinTypeOverride,
  BuiltinTypeOverrides,
  HeaderOptions,
  NoteTypeDefinition,
  NoteTypeDefinitions,
  NoteTypeDiagnostic,
  NoteTypeFileSnapshot,
  TypePropertyEntry,
} from "./note-type";
import { isReservedTypeName, isTypeName } from "./type-names";

/**
 * The order is that of the copied options, and so of the written file. `satisfies` catches a
 * misspelt name, but not one that was forgotten.
 */
const HEADER_OPTION_KEYS = [
  "header",
  "headerDisplay",
  "headerMaxLines",
  "headerLabel",
  "headerShowLabel",
] as const satisfies readonly (keyof HeaderOptions)[];
/**
 * A name that isn't listed counts as foreign: it's carried along unchecked and never reaches the
 * parsed entry. A new member of an entry therefore has to be added here as well as to the checks.
 */
export const PROPERTY_ENTRY_KEYS: readonly string[] = ["key", "create", ...HEADER_OPTION_KEYS];
/**
 * The writer goes through this list too, so it also sets the order in which a type's known members
 * are written.
 */
export const DEFINITION_KEYS: readonly string[] = [
  "label",
  "icon",
  "color",
  "extends",
  "properties",
  "folder",
  "template",
  "propertiesOpen",
] satisfies readonly (keyof NoteTypeDefinition)[];
/**
 * Stays a tuple of literal names, so that they can index an override with its proper types.
 */
export const OVERRIDE_KEYS = [
  "folder",
  "template",
  "icon",
  "color",
  "propertiesOpen",
  "properties",
] as const satisfies readonly (keyof BuiltinTypeOverride)[];

/**
 * This limit and the next are repeated as words in `BAD_HEADER_OPTIONS`; change them together.
 */
const MAX_HEADER_LINES = 20;
const MAX_HEADER_LABEL = 60;
/** Far more than any registry needs, and little enough to walk without exhausting the stack. */
const MAX_NESTING = 100;

/**
 * One text covers all five options, because `parseHeaderOptions` tells only that something is
 * wrong, not which option.
 */
const BAD_HEADER_OPTIONS =
  'header, headerDisplay, headerMaxLines, headerLabel and headerShowLabel must be a boolean, "chip" or "block", ' +
  "an integer from 1 to 20, a non-empty label of at most 60 characters, and a boolean.";
const BAD_OVERRIDE =
  "A built-in override must contain supported folder/template (string or null), icon/color (non-empty string), " +
  "propertiesOpen (boolean) or properties (key list) values.";

/**
 * Lifts `readonly` while a definition is put together; it's frozen before it leaves.
 */
type Mutable<T> = { -readonly [K in keyof T]: T[K] };

/**
 * `raw` holds refused types as well, so it can contain more than the snapshot. It's null too when
 * the bytes gave no usable root.
 */
export interface ParsedNoteTypeRegistry {
  readonly snapshot: NoteTypeFileSnapshot;
  /** The whole document, so that a later save keeps what it doesn't understand; null when there is none. */
  readonly raw: Readonly<PlainObject> | null;
}

/** Reads the registry file. Bad content never fails it: what is usable is used, and every fault is listed. */
export function parseNoteTypeRegistryDocument(bytes: Uint8Array): ParsedNoteTypeRegistry {
  // Taken from the bytes before anything is decoded, so even a file that is no text has a revision
  // that a repair can name.
  const sourceRevision = contentRevision(bytes);
  const broken = (code: string, message: string): ParsedNoteTypeRegistry => ({
    snapshot: snapshotOf("malformed", sourceRevision, { diagnostics: [{ code, path: "$", message }] }),
    raw: null,
  });

  let text: string;
  try {
    // Without `fatal`, bad bytes would silently become replacement characters, and a later save
    // would write those back. The decoder drops a leading byte order mark, though it counts
    // towards the revision.
    text = new TextDecoder("utf-8", { fatal: true }).decode(bytes);
  } catch {
    return broken("invalid-utf8", "The file with your types is no text.");
  }
  let root: unknown;
  try {
    // Of members with the same name `JSON.parse` keeps the last, so a type listed twice causes no
    // fault.
    root = JSON.parse(text);
  } catch {
    return broken("invalid-json", "The file with your types can't be read.");
  }
  // The depth is checked before `copyPlain` gets to the content. `JSON.parse` can accept nesting
  // that is far too deep for that, such as 20,000 brackets.
  if (!isPlainObject(root) || isDeeperThan(root, MAX_NESTING)) {
    return broken("invalid-root", "The file with your types holds something else.");
  }

  const diagnostics: NoteTypeDiagnostic[] = [];
  const overrides = Object.hasOwn(root, BUILTIN_OVERRIDES_KEY) ? root[BUILTIN_OVERRIDES_KEY] : undefined;
  const builtinOverrides = parseBuiltinOverrides(overrides, BUILTIN_OVERRIDES_KEY, diagnostics);
  const definitions = emptyRecord<NoteTypeDefinition>();
  const inert = emptyRecord<unknown>();
  for (const [name, entry] of Object.entries(root)) {
    if (name === BUILTIN_OVERRIDES_KEY) continue;
    // Other reserved names are no types and no faults: `$later-version` is set aside unjudged.
    if (name.startsWith(REGISTRY_RESERVED_PREFIX)) {
      inert[name] = copyPlain(entry);
      continue;
    }
    const parsed = parseNamedType(name, entry, diagnostics);
    // A refused type enters neither record; it remains only in `raw` and through its diagnostics.
    if (!parsed) continue;
    definitions[name] = parsed.definition;
    // Types and reserved names can share this record, since every name with the prefix was taken
    // out above.
    if (parsed.inert) inert[name] = parsed.inert;
  }
  // Malformed doesn't mean empty. With `a` as `{}` and a good `b`, the snapshot holds `b` and two
  // faults of `a`, for its label and its list.
  return {
    snapshot: snapshotOf(diagnostics.length === 0 ? "valid" : "malformed", sourceRevision, {
      definitions,
      builtinOverrides,
      inert,
      diagnostics,
    }),
    raw: copyPlain(root),
  };
}

/** The view of a vault without the file. */
export function absentNoteTypeSnapshot(): NoteTypeFileSnapshot {
  // The null revision is what a first save gives as its base.
  return snapshotOf("absent", null, {});
}

/** The view of a file that is there and can't be read. */
export function unreadableNoteTypeSnapshot(): NoteTypeFileSnapshot {
  // Differs from an absent file only in its state; the revision is null here too, and no
  // diagnostic is added.
  return snapshotOf("unreadable", null, {});
}

/** Checks the definitions an editor wants to save, by the same rules as the file's. */
export function validateNoteTypeDefinitions(map: unknown): {
  readonly definitions: NoteTypeDefinitions;
  readonly diagnostics: readonly NoteTypeDiagnostic[];
} {
  const definitions = emptyRecord<NoteTypeDefinition>();
  const diagnostics: NoteTypeDiagnostic[] = [];
  if (!isPlainObject(map)) {
    diagnostics.push({ code: "invalid-root", path: "$", message: "Definitions must be a flat object map." });
    return { definitions, diagnostics };
  }
  // Reserved names aren't passed over here as they are in a file, but judged as type names.
  for (const [name, entry] of Object.entries(map)) {
    const parsed = parseNamedType(name, entry, diagnostics);
    // Foreign members in the editor's map are dropped; the writer takes them from the previous
    // document instead.
    if (parsed) definitions[name] = parsed.definition;
  }
  return { definitions, diagnostics };
}

/** Checks the overrides of built-in types an editor wants to save. */
export function validateBuiltinTypeOverrides(map: unknown): {
  readonly builtinOverrides: BuiltinTypeOverrides;
  readonly diagnostics: readonly NoteTypeDiagnostic[];
} {
  const diagnostics: NoteTypeDiagnostic[] = [];
  // Passing the file's own key makes the paths of faults read the same as after a load. An
  // undefined map gives no overrides and no fault.
  return { builtinOverrides: parseBuiltinOverrides(map, BUILTIN_OVERRIDES_KEY, diagnostics), diagnostics };
}

export function noteTypeDefinitionsEqual(a: NoteTypeDefinitions, b: NoteTypeDefinitions): boolean {
  return jsonEqual(a, b);
}

export function builtinOverridesEqual(a: BuiltinTypeOverrides, b: BuiltinTypeOverrides): boolean {
  return jsonEqual(a, b);
}

interface ParsedType {
  readonly definition: NoteTypeDefinition;
  readonly inert: PlainObject | null;
}

/**
 * The form of the name is checked first, so a bad name gets one fault and its entry isn't looked
 * at. `ta-sk` has a good form and fails as reserved.
 */
function parseNamedType(name: string, entry: unknown, diagnostics: NoteTypeDiagnostic[]): ParsedType | null {
  if (!isTypeName(name)) {
    const message = `Type name “${name}” must use only lower-case letters, digits, and hyphens.`;
    diagnostics.push({ code: "invalid-slug", path: `$.${name}`, message });
    return null;
  }
  if (isReservedTypeName(name)) {
    const message = `Type name “${name}” is reserved by a built-in type.`;
    diagnostics.push({ code: "reserved-name", path: `$.${name}`, message });
    return null;
  }
  return parseNoteTypeEntry(name, entry, diagnostics);
}

/** One custom type, or null with everything that is wrong with it among the diagnostics. */
export function parseNoteTypeEntry(name: string, entry: unknown, diagnostics: NoteTypeDiagnostic[]): ParsedType | null {
  const path = `$.${name}`;
  // Collected apart, so that one pass finds everything wrong with the type before it's refused.
  const faults: NoteTypeDiagnostic[] = [];
  const fault = (field: string, message: string, code = "invalid-field") => {
    faults.push({ code, path: `${path}.${field}`, message });
  };
  if (!isPlainObject(entry)) {
    diagnostics.push({ code: "invalid-entry", path, message: `Type “${name}” must be an object.` });
    return null;
  }

  // An absent member and an undefined one are treated alike. JSON has no undefined, but an
  // editor's map can.
  const own = (field: string) => (Object.hasOwn(entry, field) ? entry[field] : undefined);
  const label = own("label");
  if (typeof label !== "string" || label.trim() === "") fault("label", "label must be a non-empty string.");
  const listed = own("properties");
  if (!Array.isArray(listed)) fault("properties", "properties must be an array.");
  // An empty string passes here, unlike in an override of a built-in type.
  for (const field of ["icon", "color"]) {
    if (own(field) !== undefined && typeof own(field) !== "string") fault(field, `${field} must be a string.`);
  }
  const parent = own("extends");
  // Whether the parent exists isn't checked here, so a type may name one that is nowhere in the
  // file.
  if (parent !== undefined && (typeof parent !== "string" || parent === "")) {
    fault("extends", "extends must be a string when present.");
  }
  // Null is a value of its own: it stays in the definition, while an absent member stays absent.
  for (const field of ["folder", "template"]) {
    if (own(field) !== undefined && !isTextOrNull(own(field))) {
      fault(field, `${field} must be a string or null when present.`);
    }
  }
  const open = own("propertiesOpen");
  if (open !== undefined && typeof open !== "boolean") {
    fault("propertiesOpen", "propertiesOpen must be a boolean when present.");
  }

  const properties: TypePropertyEntry[] = [];
  const inertProperties: PlainObject[] = [];
  const seen = new Set<string>();
  // Without a list there is nothing to walk, but the remaining checks still run.
  (Array.isArray(listed) ? listed : []).forEach((item: unknown, index) => {
    const parsed = parsePropertyEntry(item, seen);
    if ("message" in parsed) {
      // A fault without a field points at the entry, as in `$.a.properties[3]`; one of the key
      // ends in `.key`.
      const { code = "invalid-field", field = "", message } = parsed;
      faults.push({ code, path: `${path}.properties[${index}]${field}`, message });
      return;
    }
    properties.push(parsed.entry);
    const inert = inertMembers(item as PlainObject, PROPERTY_ENTRY_KEYS);
    // The key goes along so that the foreign members can be matched to their entry without relying
    // on its position. Entries without any are left out: of three properties, where only `isbn`
    // has a `unit`, one record remains.
    if (inert) inertProperties.push(Object.assign(emptyRecord<unknown>(), { key: parsed.entry.key }, inert));
  });

  if (typeof parent === "string" && isBehaviouralNoteType(parent)) {
    const message = `Custom note types may extend “note” or another custom type, not behavioural built-in “${parent}”.`;
    fault("extends", message, "behavioural-parent");
  }
  // One fault is enough to refuse the whole type; a partly read definition never gets out.
  if (faults.length > 0) {
    diagnostics.push(...faults);
    return null;
  }

  // The cast holds because a label that isn't text has led to a fault above. Outer blanks are
  // forgiven here: ` Book ` becomes `Book`.
  const definition: Mutable<NoteTypeDefinition> = { label: (label as string).trim(), properties };
  for (const field of ["icon", "color", "extends", "folder", "template", "propertiesOpen"] as const) {
    if (own(field) !== undefined) Object.assign(definition, { [field]: own(field) });
  }
  let inert = inertMembers(entry, DEFINITION_KEYS);
  // `properties` is a known member, so `inertMembers` has left it out and this adds it without
  // overwriting anything.
  if (inertProperties.length > 0) inert = Object.assign(inert ?? emptyRecord(), { properties: inertProperties });
  return { definition: deepFreeze(definition), inert };
}

/**
 * Told apart from a parsed entry by `message`, which only a fault has. Code and field may be
 * missing, and the caller fills them in.
 */
type EntryFault = { readonly message: string; readonly code?: string; readonly field?: string };

/** Checks one entry of a property list against those before it; the first fault counts. */
function parsePropertyEntry(item: unknown, seen: Set<string>): { readonly entry: TypePropertyEntry } | EntryFault {
  if (!isPlainObject(item)) return { message: "A property entry must be an object." };
  const { key, create } = { ...item };
  // Blanks around a key are refused rather than trimmed, unlike those around a label.
  if (typeof key !== "string" || key === "" || key !== key.trim()) {
    return { field: ".key", message: "Property keys must be non-empty trimmed strings." };
  }
  if (seen.has(key)) {
    return { code: "duplicate-property-key", field: ".key", message: `Property key “${key}” is duplicated.` };
  }
  // Noted before the other checks, so a later entry with this key is a duplicate even if this one
  // fails below.
  seen.add(key);
  if (create !== undefined && typeof create !== "boolean") {
    return { field: ".create", message: "create must be a boolean when present." };
  }
  const header = parseHeaderOptions(item);
  if (!header) return { message: BAD_HEADER_OPTIONS };
  // `create` is left out when it isn't set, so an entry with a bare key comes back as just that
  // key.
  return { entry: { key, ...(create === undefined ? {} : { create }), ...header } };
}

/** The header options of an entry, or null when one of them is invalid. */
export function parseHeaderOptions(entry: Readonly<PlainObject>): HeaderOptions | null {
  // Copying first limits the checks to known options, so a foreign member can't make an entry
  // invalid.
  const options = copyHeaderOptions(entry as HeaderOptions);
  const { header, headerDisplay, headerMaxLines, headerLabel, headerShowLabel } = options as PlainObject;
  const valid =
    isOptionalBoolean(header) &&
    (headerDisplay === undefined || headerDisplay === "chip" || headerDisplay === "block") &&
    (headerMaxLines === undefined || isLineCount(headerMaxLines)) &&
    (headerLabel === undefined || isHeaderLabel(headerLabel)) &&
    isOptionalBoolean(headerShowLabel);
  // An entry without any options gives an empty object, which is valid; callers test only for
  // null.
  return valid ? options : null;
}

/** The header options that are set, in the order in which files hold them. */
export function copyHeaderOptions(entry: HeaderOptions): HeaderOptions {
  const options: Record<string, unknown> = {};
  for (const key of HEADER_OPTION_KEYS) {
    // False is kept as a setting. Null is copied too, and `parseHeaderOptions` then refuses it.
    if (Object.hasOwn(entry, key) && entry[key] !== undefined) options[key] = entry[key];
  }
  return options;
}

/**
 * Faults go to the given list, one for each bad type, and the good overrides are returned all the
 * same. `overridesKey` serves only to build the paths.
 */
export function parseBuiltinOverrides(
  value: unknown,
  overridesKey: string,
  diagnostics: NoteTypeDiagnostic[],
): BuiltinTypeOverrides {
  const overrides = emptyRecord<BuiltinTypeOverride>();
  const fault = (path: string, message: string) => {
    diagnostics.push({ code: "invalid-builtin-override", path, message });
  };
  if (value === undefined) return overrides;
  if (!isPlainObject(value)) {
    fault(`$.${overridesKey}`, "Built-in type overrides must be an object map.");
    return overrides;
  }
  for (const [type, entry] of Object.entries(value)) {
    const path = `$.${overridesKey}.${type}`;
    if (!BUILTIN_TYPE_DECLARATIONS[type]) {
      fault(path, `Built-in type “${type}” does not support an override.`);
      continue;
    }
    const override = parseBuiltinOverride(type, entry);
    if (override) overrides[type] = override;
    else fault(path, BAD_OVERRIDE);
  }
  return overrides;
}

/** The override of one built-in type, or null when anything about it is invalid. */
export function parseBuiltinOverride(type: string, entry: unknown): BuiltinTypeOverride | null {
  const declaration = BUILTIN_TYPE_DECLARATIONS[type];
  if (!declaration || !isPlainObject(entry)) return null;
  // Unknown members such as `sound` are ignored here: they cause no fault and don't reach the
  // result.
  const present = OVERRIDE_KEYS.filter((key) => Object.hasOwn(entry, key) && entry[key] !== undefined);
  const override: Record<string, unknown> = {};
  for (const key of present) {
    const value = entry[key];
    if (key === "properties") {
      const properties = parseOverrideProperties(value);
      if (!properties) return null;
      override[key] = properties;
      continue;
    }
    // Folder and template also depend on the declaration of the type. Where it doesn't allow them,
    // even null is refused.
    const valid =
      key === "folder"
        ? declaration.overridesFolder && isTextOrNull(value)
        : key === "template"
          ? declaration.overridesTemplate && isTextOrNull(value)
          : key === "propertiesOpen"
            ? typeof value === "boolean"
            : typeof value === "string" && value !== "";
    if (!valid) return null;
    override[key] = value;
  }
  // An override that sets nothing known is invalid, so `task: {}` is reported rather than dropped
  // in silence.
  return present.length === 0 ? null : deepFreeze(override);
}

/** The property list of an override, or null when any entry is bad. */
export function parseOverrideProperties(value: unknown): readonly TypePropertyEntry[] | null {
  // An empty list is a valid value and differs from null, which stands for a bad one. Duplicate
  // keys make the list bad as well.
  if (!Array.isArray(value)) return null;
  const seen = new Set<string>();
  const entries: TypePropertyEntry[] = [];
  for (const item of value) {
    const parsed = parsePropertyEntry(item, seen);
    if ("message" in parsed) return null;
    entries.push(parsed.entry);
  }
  return entries;
}

/** What a record holds beside the members the application knows, or null. */
export function inertMembers(record: Readonly<PlainObject>, known: readonly string[]): PlainObject | null {
  // Null instead of an empty record lets callers leave out what has nothing foreign. The values
  // are copied, so the result doesn't share them with the document.
  const names = Object.keys(record).filter((name) => !known.includes(name));
  if (names.length === 0) return null;
  const inert = emptyRecord<unknown>();
  for (const name of names) inert[name] = copyPlain(record[name]);
  return inert;
}

function snapshotOf(
  state: NoteTypeFileSnapshot["state"],
  sourceRevision: string | null,
  found: Partial<NoteTypeFileSnapshot>,
): NoteTypeFileSnapshot {
  // The lists and records passed in are frozen along with the snapshot, so all faults must have
  // been collected by now.
  return deepFreeze({
    state,
    definitions: found.definitions ?? emptyRecord(),
    builtinOverrides: found.builtinOverrides ?? emptyRecord(),
    inert: found.inert ?? emptyRecord(),
    diagnostics: found.diagnostics ?? [],
    sourceRevision,
  });
}

function isTextOrNull(value: unknown): boolean {
  return value === null || typeof value === "string";
}

function isOptionalBoolean(value: unknown): boolean {
  return value === undefined || typeof value === "boolean";
}

function isLineCount(value: unknown): boolean {
  // `Number.isInteger` is false for anything that isn't a number, and for fractions, so the casts
  // hold.
  return Number.isInteger(value) && (value as number) >= 1 && (value as number) <= MAX_HEADER_LINES;
}

function isHeaderLabel(value: unknown): boolean {
  // `length` counts UTF-16 units, so an emoji uses up at least two of the 60.
  return typeof value === "string" && value !== "" && value === value.trim() && value.length <= MAX_HEADER_LABEL;
}
