import { utf8Length } from "../../../shared/fs/paths";
import { canonicalJson } from "../../../shared/json/canonical-json";
import { contentRevision } from "../../../shared/json/digest";
import {
  asPlainObject,
  cloneJson,
  deepFreeze,
  isPlainObject,
  jsonEqual,
  type PlainObject,
} from "../../../shared/json/values";
import { compareNames } from "../../../shared/name-order";
import {
  MAX_IMPORT_ROUTINES,
  MAX_PASTED_ROUTINE_BYTES,
  MAX_ROUTINE_DOCUMENT_BYTES,
  MAX_ROUTINE_JSON_DEPTH,
  MAX_ROUTINE_JSON_NODES,
} from "./limits";
import { type ImportRoutine, ImportRoutineError, type PropertyClassifier } from "./routine";
import { type ImportRoutineIssue, validateImportRoutine } from "./validate-routine";

// All routines of a vault stand in one document: `__schema`, and each routine under its id. What a later version has
// added to a routine stays with it through every change.

export type ImportRoutineDocument = PlainObject;
/** A routine as the document holds it. */
export type StoredRoutine = PlainObject;

export const SCHEMA_KEY = "__schema";

/** What belongs to one device, wherever it comes from. */
const DEVICE_FIELDS = ["approval", "localRunner", "lastRun"];
/** Names the import that has been written last, and wholly, so that any device can tell. It changes no routine. */
const IMPORTED_FIELD = "imported";
/** By these a later version says that a routine does something else, which this one must not take for an import. */
const DISCRIMINATORS = ["kind", "action", "engine"];

/** The document in a file; an empty one where there is no file, or one without a byte. */
export function parseImportRoutineDocument(bytes: Uint8Array | null): ImportRoutineDocument {
  if (!bytes || bytes.length === 0) return { [SCHEMA_KEY]: 1 };
  if (bytes.length > MAX_ROUTINE_DOCUMENT_BYTES) throw documentTooLarge();
  let value: unknown;
  try {
    value = JSON.parse(new TextDecoder("utf-8", { fatal: true }).decode(bytes));
  } catch {
    throw invalidDocument("The import routine document contains malformed UTF-8 or JSON.");
  }
  return validateImportRoutineDocument(value);
}

export function documentTooLarge(): ImportRoutineError {
  return new ImportRoutineError("import-routine-limit", "The import routine document is too large.");
}

export function invalidDocument(message: string): ImportRoutineError {
  return new ImportRoutineError("import-routine-document-invalid", message);
}

export function validateImportRoutineDocument(value: unknown): ImportRoutineDocument {
  if (!isPlainObject(value)) throw invalidDocument("Import routines must be stored in a versioned JSON object.");
  const schema = value[SCHEMA_KEY];
  if (schema !== 1) {
    const isLater = typeof schema === "number" && schema > 1;
    throw new ImportRoutineError(
      isLater ? "import-routine-document-future" : "import-routine-document-invalid",
      "The import routine document version is unsupported.",
    );
  }
  assertImportRoutineJsonBounds(value, "Import routine document");
  if (routineIds(value).length > MAX_IMPORT_ROUTINES) {
    throw new ImportRoutineError("import-routine-limit", "The import routine document has too many records.");
  }
  return cloneJson(value);
}

export function routineIds(document: ImportRoutineDocument): readonly string[] {
  return Object.keys(document).filter((key) => key !== SCHEMA_KEY);
}

export function assertRoomForRoutine(document: ImportRoutineDocument): void {
  if (routineIds(document).length < MAX_IMPORT_ROUTINES) return;
  throw new ImportRoutineError("import-routine-limit", "The import routine limit has been reached.");
}

export interface ImportRoutineDiagnostic {
  readonly key: string;
  readonly code: "key-id-mismatch" | "invalid-record";
  readonly issues: readonly string[];
}

/** The routines of a document in the order of their names, and what is wrong with those that can't be used. */
export function listImportRoutineRecords(
  document: ImportRoutineDocument,
  classify: PropertyClassifier,
): { readonly routines: readonly ImportRoutine[]; readonly diagnostics: readonly ImportRoutineDiagnostic[] } {
  const routines: ImportRoutine[] = [];
  const diagnostics: ImportRoutineDiagnostic[] = [];
  for (const key of routineIds(document)) {
    const stored = document[key];
    const record = readStoredRoutine(key, stored, classify);
    if (record) {
      routines.push(record);
      continue;
    }
    const id = asPlainObject(stored)["id"];
    diagnostics.push({
      key,
      code: typeof id === "string" && id !== key ? "key-id-mismatch" : "invalid-record",
      issues: isPlainObject(stored) ? issueTexts(issuesOf(stored, classify)) : [],
    });
  }
  routines.sort((a, b) => compareNames(a.name, b.name) || (a.id < b.id ? -1 : 1));
  return { routines, diagnostics };
}

/** The routine under a key of the document; null for one that this version can't use. */
export function readStoredRoutine(id: string, stored: unknown, classify: PropertyClassifier): ImportRoutine | null {
  if (!isPlainObject(stored) || stored["id"] !== id || isOfAnotherKind(stored)) return null;
  const revision = contentRevision(canonicalJson(withoutFields(stored, [IMPORTED_FIELD])));
  const { record } = validateImportRoutine(projectStoredImportRoutine(stored, revision), classify);
  return record && deepFreeze(cloneJson(record));
}

function isOfAnotherKind(stored: StoredRoutine): boolean {
  return DISCRIMINATORS.some((name) => Object.hasOwn(stored, name));
}

function issuesOf(stored: StoredRoutine, classify: PropertyClassifier): readonly ImportRoutineIssue[] {
  if (isOfAnotherKind(stored)) return [{ code: "unknown-executable-discriminator", path: "$" }];
  return validateImportRoutine(projectStoredImportRoutine(stored, "unknown"), classify).issues;
}

const issueTexts = (issues: readonly ImportRoutineIssue[]) => issues.map(({ code, path }) => `${code}:${path}`);

const SECTIONS = {
  query: ["query"],
  provenance: ["label", "sourceKind"],
  identity: ["sourceField", "property", "type"],
  create: ["enabled", "folder", "titleTemplate", "templateId", "bodyTemplate", "defaults"],
  automation: ["watchSource", "autoApply"],
} as const;
const SOURCE_FIELDS = ["kind", "assetPath", "filePerRun", "headerRow"];
const MAPPING_FIELDS = ["id", "sourceField", "property", "conversion", "blank", "audit"];

/** A stored routine without what this version doesn't know. */
export function projectStoredImportRoutine(stored: StoredRoutine, revision: string): unknown {
  const { version, id, name, source, mappings } = stored;
  const sections = Object.entries(SECTIONS).map(([section, names]) => [section, pick(stored[section], names)]);
  const ofKind = asPlainObject(source)["kind"] === "csv" ? ["encoding", "delimiter"] : ["sheet"];
  return {
    version,
    id,
    name,
    revision,
    source: pick(source, [...SOURCE_FIELDS, ...ofKind]),
    ...Object.fromEntries(sections),
    mappings: Array.isArray(mappings)
      ? mappings.map((mapping) => {
          const known = pick(mapping, MAPPING_FIELDS);
          return isPlainObject(known) ? { ...known, audit: pick(known["audit"], ["policyId", "keepLatest"]) } : known;
        })
      : mappings,
  };
}

function pick(value: unknown, names: readonly string[]): unknown {
  if (!isPlainObject(value)) return value;
  return Object.fromEntries(names.filter((name) => Object.hasOwn(value, name)).map((name) => [name, value[name]]));
}

export interface PreparedRoutine {
  readonly raw: StoredRoutine;
  readonly record: ImportRoutine;
}

/** The stored form of a new routine. */
export function prepareImportRoutineCreate(id: string, input: unknown, classify: PropertyClassifier): PreparedRoutine {
  if (!isPlainObject(input)) throw invalidRoutine("Import routine input must be an object.");
  return prepared(id, { ...cloneJson(input), version: 1, id }, classify, "Import routine configuration is invalid.");
}

/** The stored form of a changed routine. The update names what changes; the rest stays. */
export function prepareImportRoutineUpdate(
  id: string,
  stored: StoredRoutine,
  update: unknown,
  classify: PropertyClassifier,
): PreparedRoutine & { readonly changed: boolean } {
  if (!isPlainObject(update)) throw invalidRoutine("Import routine update must be an object.");
  if (update["id"] !== undefined && update["id"] !== id) throw invalidRoutine("Import routine IDs cannot be changed.");
  if (update["version"] !== undefined && update["version"] !== 1) {
    throw invalidRoutine("Import routine versions cannot be changed.");
  }
  const next: Record<string, unknown> = { ...cloneJson(stored), ...cloneJson(update), id, version: 1 };
  for (const section of ["source", "query", "provenance", "identity", "create", "automation"]) {
    if (isPlainObject(update[section])) next[section] = overlay(stored[section], update[section]);
  }
  if (Object.hasOwn(update, "mappings")) {
    next["mappings"] = mergeImportRoutineMappings(stored["mappings"], update["mappings"]);
  }
  const result = prepared(id, next, classify, "Import routine update is invalid.");
  return { ...result, changed: canonicalJson(result.raw) !== canonicalJson(stored) };
}

/** The update's list says which mappings there are, and in which order. */
export function mergeImportRoutineMappings(stored: unknown, update: unknown): unknown {
  if (!Array.isArray(update)) return update;
  const known = new Map(
    (Array.isArray(stored) ? stored : []).map((mapping) => [asPlainObject(mapping)["id"], mapping]),
  );
  return update.map((entry: unknown) => {
    if (!isPlainObject(entry) || typeof entry["id"] !== "string") return cloneJson(entry);
    const before = asPlainObject(known.get(entry["id"]));
    const { audit } = entry;
    return {
      ...overlay(before, entry),
      audit: isPlainObject(audit)
        ? overlay(before["audit"], audit)
        : audit === undefined
          ? (before["audit"] ?? null)
          : audit,
    };
  });
}

/** The members that are given, over those that are stored. */
function overlay(stored: unknown, given: PlainObject): PlainObject {
  return { ...cloneJson(asPlainObject(stored)), ...cloneJson(given) };
}

/** A routine that somebody pasted, as it may be stored once it is checked. */
export function parseImportedRoutineJson(text: unknown): StoredRoutine {
  if (typeof text !== "string") throw invalidRoutine("Imported routine JSON must be text.");
  if (utf8Length(text) > MAX_PASTED_ROUTINE_BYTES) {
    throw new ImportRoutineError("import-routine-limit", "The imported routine is too large.");
  }
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    throw invalidRoutine("The imported routine contains malformed JSON.");
  }
  if (!isPlainObject(value)) throw invalidRoutine("The imported routine must be a JSON object.");
  // The notes of this vault may never have had what the routine has written elsewhere.
  const raw = withoutFields(value, [...DEVICE_FIELDS, IMPORTED_FIELD]);
  assertImportRoutineJsonBounds(raw, "Imported routine");
  return raw;
}

function prepared(id: string, given: StoredRoutine, classify: PropertyClassifier, message: string): PreparedRoutine {
  const raw = withoutFields(given, DEVICE_FIELDS);
  assertImportRoutineJsonBounds(raw, "Import routine");
  const record = readStoredRoutine(id, raw, classify);
  if (record) return { raw, record };
  throw invalidRoutine(`${message} ${issueTexts(issuesOf(raw, classify)).join(", ")}`.trim());
}

function withoutFields(routine: StoredRoutine, fields: readonly string[]): StoredRoutine {
  return Object.fromEntries(Object.entries(cloneJson(routine)).filter(([name]) => !fields.includes(name)));
}

/** Whether `workId` names the import that was written last, and nothing of another one was written since. */
export function isImported(stored: StoredRoutine, workId: string): boolean {
  return jsonEqual(stored[IMPORTED_FIELD], { [workId]: true });
}

/** Null while an import is being written. A member for each, so that those of two devices are no conflict. */
export function withImported(stored: StoredRoutine, workId: string | null): StoredRoutine {
  const imported = workId === null ? {} : { [workId]: true };
  // Where the file is chosen for each run, none runs by itself.
  const isByHand = asPlainObject(stored["source"])["filePerRun"] === true;
  if (isByHand || jsonEqual(stored[IMPORTED_FIELD] ?? {}, imported)) return stored;
  return { ...stored, [IMPORTED_FIELD]: imported };
}

function invalidRoutine(message: string): ImportRoutineError {
  return new ImportRoutineError("import-routine-invalid", message);
}

/** Refuses a value that would take too long to walk, and names that no reader of the document gets back as they are. */
export function assertImportRoutineJsonBounds(value: unknown, label: string): void {
  const pending: (readonly [value: unknown, depth: number])[] = [[value, 0]];
  let nodes = 0;
  for (let next = pending.pop(); next; next = pending.pop()) {
    const [node, depth] = next;
    nodes += 1;
    if (nodes > MAX_ROUTINE_JSON_NODES || depth > MAX_ROUTINE_JSON_DEPTH) {
      throw new ImportRoutineError("import-routine-limit", `${label} exceeds the JSON allocation limits.`);
    }
    if (typeof node !== "object" || node === null) {
      if (node === null || ["string", "boolean"].includes(typeof node) || Number.isFinite(node)) continue;
      throw invalidRoutine(`${label} must contain finite JSON values only.`);
    }
    if (!Array.isArray(node) && !isPlainObject(node)) {
      throw invalidRoutine(`${label} must contain finite JSON values only.`);
    }
    for (const [name, member] of Object.entries(node)) {
      if (name !== name.normalize("NFC") || /\p{Cc}/u.test(name)) {
        throw invalidRoutine(`${label} contains an invalid JSON field name.`);
      }
      pending.push([member, depth + 1]);
    }
  }
}
