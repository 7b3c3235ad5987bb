/*
 * Checks a value of unknown shape against the rules of an import routine and gives back either the
 * typed record or the list of what is wrong. One checker walks the sections in turn, and each
 * section adds its issues to a shared list instead of throwing, so a single pass can report
 * several. The identity is read before the mappings and the creation, because both are compared
 * with it. The record is handed out only when the list has stayed empty. The exported helpers at
 * the end apply the same strict shape checks to single values.
 */
import { isPlainObject, type PlainObject } from "../../../shared/json/values";
import { parseTemplate } from "../preview/template";
import type { TabularValue } from "../tables/values";
import {
  MAX_HEADER_ROW,
  MAX_IMPORT_CREATE_BODY_CODE_UNITS,
  MAX_ROUTINE_MAPPINGS,
  MAX_ROUTINE_NAME,
  MAX_SCOPE_QUERY,
  MAX_TITLE_TEMPLATE,
} from "./limits";
import { foldedName, isColumnName, isDestinationFolder, isIdentifier, isPropertyName, isShownVaultPath } from "./names";
import type {
  AuditSelection,
  ImportCreation,
  ImportIdentity,
  ImportMapping,
  ImportProvenance,
  ImportRoutine,
  ImportSource,
  PropertyClassifier,
} from "./routine";

/** What is wrong with a routine, and where: "$" is all of it. */
export interface ImportRoutineIssue {
  /**
   * A fixed word for the kind of fault, such as "invalid-source". The same code can come with
   * different paths.
   */
  readonly code: string;
  /**
   * The way from the root to the value, for example "$.mappings[2].property" with indexes from 0.
   */
  readonly path: string;
}

export interface ImportRoutineCheck {
  /** Null when there is any issue. */
  readonly record: ImportRoutine | null;
  /**
   * In the order of the checks, and empty exactly when there is a record.
   */
  readonly issues: readonly ImportRoutineIssue[];
}

/** Bounds of the numbers of changes that a property's history keeps. */
const KEEP_LATEST = { min: 1, max: 500 };
/**
 * Typed as unknown so that includes() takes an unchecked value without a cast.
 */
const CONVERSIONS: readonly unknown[] = ["text", "number", "boolean", "date"];
const BLANK_POLICIES: readonly unknown[] = ["ignore", "set-empty", "clear"];
const ENCODINGS: readonly unknown[] = ["auto", "utf-8", "utf-16le", "utf-16be"];
const PROVENANCES: readonly unknown[] = ["search-view", "saved-view", "manual"];
const IDENTITY_TYPES: readonly unknown[] = ["string", "number", "boolean"];

/** Reads what may be a routine. All that is wrong is told at once. */
export function validateImportRoutine(candidate: unknown, classify: PropertyClassifier): ImportRoutineCheck {
  // The checker gathers issues for its whole life, so each candidate needs a new one.
  const check = new RoutineCheck(classify);
  const record = check.read(candidate);
  // The read record may hold null sections or refused values. This test is what makes its type
  // true.
  return { record: check.issues.length === 0 ? record : null, issues: check.issues };
}

class RoutineCheck {
  readonly issues: ImportRoutineIssue[] = [];

  constructor(private readonly classify: PropertyClassifier) {}

  read(value: unknown): ImportRoutine | null {
    if (!isPlainObject(value)) {
      // Without an object there are no fields to look at, so this is the one fault here that ends
      // the reading.
      this.refuse("invalid-version", "$");
      return null;
    }
    const { version, id, name, revision, automation } = value;
    const sections = ["source", "query", "provenance", "identity", "mappings", "create", "automation"];
    // Finds extra fields only. A missing one is undefined and is caught by the check of its value
    // below.
    this.closed(value, ["version", "id", "name", "revision", ...sections], "$");
    if (version !== 1) this.refuse("invalid-version", "$.version");
    if (!isIdentifier(id)) this.refuse("invalid-id", "$.id");
    if (!isText(name, MAX_ROUTINE_NAME) || name.trim() === "") this.refuse("invalid-name", "$.name");
    if (!isIdentifier(revision)) this.refuse("invalid-revision", "$.revision");
    const source = this.source(value["source"]);
    const query = value["query"];
    // The query is wrapped in an object of its own, and any second field in it is refused too.
    if (!hasExactly(query, ["query"]) || !isScopeQuery(query["query"])) this.refuse("invalid-query", "$.query");
    const provenance = this.provenance(value["provenance"]);
    // Must come before the mappings and the creation. If it is refused it is null, and they skip
    // their comparison with it.
    const identity = this.identity(value["identity"]);
    const mappings = this.mappings(value["mappings"], identity);
    const create = this.creation(value["create"], identity);
    const flags = ["watchSource", "autoApply"];
    if (!hasExactly(automation, flags) || !flags.every((flag) => typeof automation[flag] === "boolean")) {
      this.refuse("invalid-automation", "$.automation");
    }
    // The outer object is new, but most sections are the candidate's own objects and not copies.
    // The cast hides possible nulls, which the caller rules out by the issues.
    return { version, id, name, revision, source, query, provenance, identity, mappings, create, automation } as never;
  }

  private source(value: unknown): ImportSource | null {
    const path = "$.source";
    // The kind decides which other fields are allowed, so nothing else can be judged before it is
    // known.
    if (!isPlainObject(value) || (value["kind"] !== "csv" && value["kind"] !== "xlsx")) {
      return this.refuse("invalid-source", path);
    }
    const { kind, assetPath, filePerRun, headerRow, encoding, delimiter, sheet } = value;
    const isCsv = kind === "csv";
    // A sheet in a CSV source, or a delimiter in a workbook, counts as an unknown field.
    this.closed(
      value,
      ["kind", "assetPath", "filePerRun", "headerRow", ...(isCsv ? ["encoding", "delimiter"] : ["sheet"])],
      path,
    );
    // Without a stored path a file has to be given for each run, so null goes only with filePerRun
    // true. With a path, either boolean will do. The delimiter is exactly one character, and never
    // a quote or a line break, which CSV needs for itself.
    const isSound =
      (assetPath === null ? filePerRun === true : isShownVaultPath(assetPath)) &&
      typeof filePerRun === "boolean" &&
      isWhole(headerRow, 1, MAX_HEADER_ROW) &&
      (!isCsv || (ENCODINGS.includes(encoding) && typeof delimiter === "string" && /^[^"\r\n]$/.test(delimiter)));
    if (!isSound) return this.refuse("invalid-source", path);
    // Told apart from the other faults by its path, so that the sheet itself can be pointed at.
    if (!isCsv && !isText(sheet, 128)) return this.refuse("invalid-source", "$.source.sheet");
    return value as unknown as ImportSource;
  }

  private provenance(value: unknown): ImportProvenance | null {
    // Null is a valid answer here and adds no issue, unlike the null that refuse() returns.
    if (value === null) return null;
    const isSound =
      hasExactly(value, ["label", "sourceKind"]) &&
      isText(value["label"], 256) &&
      PROVENANCES.includes(value["sourceKind"]);
    return isSound ? (value as unknown as ImportProvenance) : this.refuse("invalid-provenance", "$.provenance");
  }

  private identity(value: unknown): ImportIdentity | null {
    const isSound =
      hasExactly(value, ["sourceField", "property", "type"]) &&
      isColumnName(value["sourceField"]) &&
      isPropertyName(value["property"]) &&
      IDENTITY_TYPES.includes(value["type"]);
    if (!isSound) return this.refuse("invalid-identity", "$.identity");
    const identity = value as unknown as ImportIdentity;
    // Notes may be found by what no import may change, such as their titles.
    const found = this.classify(identity.property);
    // The identity is returned even so, and the mappings are still compared with it. A property
    // that is merely not writable passes.
    if (found?.secret || found?.calculated) this.refuse("identity-property-policy", "$.identity.property");
    return identity;
  }

  private mappings(value: unknown, identity: ImportIdentity | null): readonly ImportMapping[] | null {
    const path = "$.mappings";
    if (!Array.isArray(value) || value.length > MAX_ROUTINE_MAPPINGS) return this.refuse("invalid-mappings", path);
    // A refused entry becomes an empty list and drops out, while the index in the path stays that
    // of the given list. With entry 1 refused out of three, the twins are sought among entries 0
    // and 2.
    const mappings = value.flatMap((entry, index) => this.mapping(entry, `${path}[${index}]`, identity) ?? []);
    const refuseTwins = (code: string, keyOf: (mapping: ImportMapping) => string) => {
      // A set keeps equal names once, so it is smaller than the list when any two fold alike:
      // three mappings with two alike give 2 < 3. However many twins there are, each kind gives
      // one issue, for the whole list.
      if (new Set(mappings.map((mapping) => foldedName(keyOf(mapping)))).size < mappings.length)
        this.refuse(code, path);
    };
    refuseTwins("duplicate-mapping-id", ({ id }) => id);
    refuseTwins("duplicate-source-field", ({ sourceField }) => sourceField);
    refuseTwins("duplicate-target-property", ({ property }) => property);
    return mappings;
  }

  private mapping(value: unknown, path: string, identity: ImportIdentity | null): ImportMapping | null {
    const isSound =
      isPlainObject(value) &&
      isIdentifier(value["id"]) &&
      isColumnName(value["sourceField"]) &&
      isPropertyName(value["property"]);
    // Without a sound id, column and property the entry can't take part in the search for twins.
    // The faults further down are only noted, and the entry stays in.
    if (!isSound) return this.refuse("invalid-mappings", path);
    const { property, conversion, blank, audit } = value;
    this.closed(value, ["id", "sourceField", "property", "conversion", "blank", "audit"], path);
    this.target(property as string, `${path}.property`, identity);
    if (!CONVERSIONS.includes(conversion)) this.refuse("invalid-conversion", `${path}.conversion`);
    if (!BLANK_POLICIES.includes(blank)) this.refuse("invalid-blank-policy", `${path}.blank`);
    // Null means that no audit is chosen. A missing field is undefined and is refused.
    if (audit !== null && !isAuditSelection(audit)) this.refuse("invalid-audit", `${path}.audit`);
    return value as unknown as ImportMapping;
  }

  private creation(value: unknown, identity: ImportIdentity | null): ImportCreation | null {
    const path = "$.create";
    const names = ["enabled", "folder", "titleTemplate", "templateId", "bodyTemplate", "defaults"];
    // Routines of the first days have no template.
    const given: PlainObject | null = isPlainObject(value) ? { templateId: null, ...value } : null;
    // Tests the filled-in copy, so a missing templateId passes as null, while any other missing or
    // extra field fails.
    const isSound =
      hasExactly(given, names) &&
      typeof given["enabled"] === "boolean" &&
      isDestinationFolder(given["folder"]) &&
      isTemplate(given["titleTemplate"], MAX_TITLE_TEMPLATE) &&
      (given["templateId"] === null || isIdentifier(given["templateId"])) &&
      (given["bodyTemplate"] === null || isTemplate(given["bodyTemplate"], MAX_IMPORT_CREATE_BODY_CODE_UNITS)) &&
      isPlainObject(given["defaults"]) &&
      Object.keys(given["defaults"]).every(isPropertyName);
    if (!isSound) return this.refuse("invalid-create", path);
    // Defaults write to properties just as mappings do, so their names are held to the same
    // policy.
    for (const name of Object.keys(given["defaults"] as Readonly<Record<string, TabularValue>>)) {
      this.target(name, `${path}.defaults.${name}`, identity);
    }
    return given as unknown as ImportCreation;
  }

  /** What isn't defined yet may be on its way from another device. The preview looks again. */
  private target(property: string, path: string, identity: ImportIdentity | null): void {
    // Only an explicit false refuses. A property that the classifier doesn't know gives undefined
    // and passes.
    if (this.classify(property)?.writable === false) this.refuse("mapping-property-policy", path);
    // Compared in folded form, as twins are. Writing to the identity would change what a note is
    // found by.
    if (identity && foldedName(identity.property) === foldedName(property)) {
      this.refuse("identity-output-property", path);
    }
  }

  private closed(value: PlainObject, names: readonly string[], path: string): void {
    // Each extra field gives an issue of its own, with its name in the path.
    for (const name of Object.keys(value)) if (!names.includes(name)) this.refuse("unknown-field", `${path}.${name}`);
  }

  /**
   * Returns null so that a caller can note the fault and give up its section in one expression.
   */
  private refuse(code: string, path: string): null {
    this.issues.push({ code, path });
    return null;
  }
}

/**
 * Both bounds count: a keepLatest of 1 or 500 passes, while 0, 501 and 2.5 don't.
 */
export function isAuditSelection(value: unknown): value is AuditSelection {
  return (
    hasExactly(value, ["policyId", "keepLatest"]) &&
    isIdentifier(value["policyId"]) &&
    isWhole(value["keepLatest"], KEEP_LATEST.min, KEEP_LATEST.max)
  );
}

/** Whether a text can be a scope: the form in which it is compared later. */
export function isScopeQuery(value: unknown): value is string {
  // Refuses what isn't in that form already instead of changing it, so " a" fails where "a"
  // passes.
  return isText(value, MAX_SCOPE_QUERY) && value === value.trim() && value === value.normalize("NFC");
}

/** An object with these members, all of them and no other. */
export function hasExactly(value: unknown, names: readonly string[]): value is PlainObject {
  if (!isPlainObject(value)) return false;
  const own = Object.keys(value);
  // Keys are distinct, so an equal count with every key known means that none is missing. For
  // ["query"], two keys fail by the count and one other key by its name.
  return own.length === names.length && own.every((name) => names.includes(name));
}

function isText(value: unknown, maxLength: number): value is string {
  // The length counts UTF-16 code units, so an emoji takes two or more. Empty text is refused.
  return typeof value === "string" && value !== "" && value.length <= maxLength;
}

function isWhole(value: unknown, min: number, max: number): value is number {
  // Also turns away numeric strings, NaN and fractions, none of which is a safe integer.
  return Number.isSafeInteger(value) && (value as number) >= min && (value as number) <= max;
}

function isTemplate(value: unknown, maxLength: number): value is string {
  // The length is tested first, so an overlong text is never parsed.
  return typeof value === "string" && value.length <= maxLength && parseTemplate(value) !== null;
}
