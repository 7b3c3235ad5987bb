/*
 * Turns unknown values into the checked, frozen parts of a live plug-in: its content, the
 * provenance of a revision, and a patch. The parsers copy their input through readLiveObject,
 * gather findings, and throw them together in one error; readLiveContent skips the copy for
 * callers that own the object. Ids, manifest and line ends are brought into one form here, because
 * the revision is a digest of the result.
 */
import { utf8Length } from "../../../shared/fs/paths";
import { isPlainJsonValue } from "../../../shared/json/bounds";
import { canonicalJson } from "../../../shared/json/canonical-json";
import { cloneJson, isPlainObject, type PlainObject } from "../../../shared/json/values";
import { deepFreeze } from "../../note/properties/plain-data";
import {
  LIVE_PLUGIN_AUTHOR_KINDS,
  LIVE_PLUGIN_OPERATIONS,
  type LivePluginAuthorKind,
  type LivePluginOperation,
} from "./constants";
import { type ContractIssue, checkClosedFields, contractIssue } from "./issues";
import { PLUGIN_LIMITS } from "./limits";
import { canonicalizeLiveManifest } from "./live-manifest";
import { assertPluginManifestV2, type LiveManifest } from "./manifest";
import { checkSettingsContribution, type SettingsDeclaration } from "./settings";
import { canonicalAuthorId, canonicalPluginId, isTimeText } from "./text-rules";

/** The code of a live plug-in, all of it text. */
export interface LivePluginContent {
  readonly manifest: LiveManifest;
  readonly javascript: string;
  readonly css: string;
  /** A copy of the manifest's settings, where there are any. */
  readonly settingsSchema?: SettingsDeclaration;
}

/** Who made a revision, when and how. */
export interface LivePluginProvenance {
  readonly schemaVersion: 1;
  readonly authorKind: LivePluginAuthorKind;
  readonly actorId: string;
  readonly authoredAt: string;
  readonly operation: LivePluginOperation;
  /**
   * The key is left out altogether when no tool is named.
   */
  readonly toolId?: string;
}

/** What changes of a plug-in's content. The manifest is checked when the patch is applied. */
export interface LivePluginPatch {
  /**
   * Stands for the whole manifest, not for some of its fields.
   */
  readonly manifest?: PlainObject;
  readonly javascript?: string;
  readonly css?: string;
  /** Null removes it. */
  readonly settingsSchema?: PlainObject | null;
}

/** Something of a live plug-in was refused. The message is that of the first finding. */
export class LivePluginContractError extends Error {
  override readonly name = "LivePluginContractError";
  readonly code = "live-plugin-invalid";
  readonly issues: readonly ContractIssue[];

  /**
   * Keeps a frozen copy, so findings that the caller adds to its own array later don't appear in
   * the error. An empty list gets the general sentence.
   */
  constructor(issues: readonly ContractIssue[]) {
    super(issues[0]?.message ?? "Invalid live plugin contract value.");
    this.issues = Object.freeze([...issues]);
  }
}

/**
 * Reads the content of a live plug-in into its one canonical form. `prefix` is where it stands in the document that is
 * checked.
 */
export function parseLivePluginContentV1(pluginId: unknown, value: unknown, prefix = "/content"): LivePluginContent {
  // The copy matters beyond the check, since the result is frozen deeply and the caller's object
  // should stay as it was.
  return readLiveContent(pluginId, readLiveObject(value, prefix, "Live plugin content"), prefix);
}

/** As `parseLivePluginContentV1`, of an object that is known to be plain JSON and the caller's own. */
export function readLiveContent(pluginId: unknown, content: PlainObject, prefix: string): LivePluginContent {
  const issues: ContractIssue[] = [];
  // Paths are relative to the content: with the prefix "/content", "/css" becomes "/content/css",
  // and "" is the content itself.
  const report = (code: string, at: string, message: string) =>
    issues.push(contractIssue(`live.${code}`, prefix + at, message));
  checkClosedFields(content, ["manifest", "javascript", "css"], ["settingsSchema"], prefix, issues, "live");
  const id = canonicalPluginId(pluginId);
  if (id === null) report("invalid-plugin-id", "/pluginId", "Expected a canonicalizable plugin ID.");

  // Null means that the manifest was refused and reported; the comparisons below that need one are
  // then skipped.
  const manifest = readManifest(content["manifest"], report);
  if (manifest && id !== null && manifest.id !== id) {
    const message = "Bundle pluginId and manifest.id must agree after canonicalization.";
    report("identity-mismatch", "/manifest/id", message);
  }
  // One finding stands for both sources, placed at the content as a whole.
  if (typeof content["javascript"] !== "string" || typeof content["css"] !== "string") {
    report("invalid-source", "", "JavaScript and CSS must be strings.");
  }
  const { settingsSchema } = content;
  if (settingsSchema !== undefined) {
    // A list of its own, because the details of a bad schema are not passed on; they are replaced
    // by one finding.
    const found: ContractIssue[] = [];
    checkSettingsContribution(settingsSchema, "", found);
    if (found.length > 0) {
      report("settings-mismatch", "/settingsSchema", "Invalid settings schema.");
    } else if (manifest && !isSameJson(manifest.contributes.settings, settingsSchema)) {
      const message = "The duplicate settings schema must equal manifest.contributes.settings.";
      report("settings-mismatch", "/settingsSchema", message);
    }
  }
  // A source that is no string becomes "", so the size checks can run after it was reported. Sizes
  // are measured after normalising: "a\r\nb" counts as 3 bytes, not 4.
  const [javascript, css] = [normalizeSource(content["javascript"]), normalizeSource(content["css"])];
  if (utf8Length(javascript) > PLUGIN_LIMITS.liveJavaScriptBytes) {
    report("size-limit", "/javascript", "Live JavaScript exceeds its byte limit.");
  }
  if (utf8Length(css) > PLUGIN_LIMITS.liveCssBytes) report("size-limit", "/css", "Live CSS exceeds its byte limit.");
  // A missing manifest has a finding already; testing it here narrows the type for the result.
  if (issues.length > 0 || !manifest) throw new LivePluginContractError(issues);
  return deepFreeze({
    manifest,
    javascript,
    css,
    ...(settingsSchema !== undefined && { settingsSchema: settingsSchema as SettingsDeclaration }),
  });
}

function readManifest(
  value: unknown,
  report: (code: string, at: string, message: string) => void,
): LiveManifest | null {
  // Both steps may throw, and either error becomes a finding with its own message, so the rest of
  // the content is still checked.
  try {
    const manifest = assertPluginManifestV2(canonicalizeLiveManifest(value));
    // A manifest can be valid and yet be meant for another runtime, which a live bundle may not
    // have.
    if (manifest.runtime === "live-sandboxed") return manifest;
    report("invalid-manifest", "/manifest/runtime", "Live bundles require live-sandboxed runtime.");
  } catch (error) {
    const message = error instanceof Error && error.message !== "" ? error.message : "Invalid live plugin manifest.";
    report("invalid-manifest", "/manifest", message);
  }
  return null;
}

function isSameJson(a: unknown, b: unknown): boolean {
  // Where the manifest has no settings, a separate copy of them can't match. The rest is compared
  // by canonical text, since the two are separate objects even when they say the same.
  return a !== undefined && canonicalJson(a) === canonicalJson(b);
}

/** One kind of line ends, so that a file that another system wrote keeps its revision. */
function normalizeSource(source: unknown): string {
  // The pair has to match as one: "a\r\nb\rc" becomes "a\nb\nc", while replacing each "\r" alone
  // would make two line ends of the first. A value that is no string gives "".
  return typeof source === "string" ? source.replace(/\r\n?/g, "\n") : "";
}

export function parseLivePluginProvenance(value: unknown): LivePluginProvenance {
  const at = "/provenance";
  // A value that is no object is refused at once, with the code for provenance instead of the
  // general one.
  const provenance = readLiveObject(value, at, "Provenance", "live.invalid-provenance");
  const issues: ContractIssue[] = [];
  const required = ["schemaVersion", "authorKind", "actorId", "authoredAt", "operation"];
  checkClosedFields(provenance, required, ["toolId"], at, issues, "live");
  const { schemaVersion, authorKind, authoredAt, operation } = provenance;
  const actorId = canonicalAuthorId(provenance["actorId"]);
  // Undefined means that no tool was named, null that the name was refused. The two must stay
  // apart, because only null is an error below.
  const toolId = provenance["toolId"] === undefined ? undefined : canonicalAuthorId(provenance["toolId"]);
  const isKnown =
    schemaVersion === 1 &&
    LIVE_PLUGIN_AUTHOR_KINDS.includes(authorKind as LivePluginAuthorKind) &&
    LIVE_PLUGIN_OPERATIONS.includes(operation as LivePluginOperation);
  // Whichever value is wrong, there is a single finding at the provenance itself.
  if (!isKnown || actorId === null || toolId === null || !isTimeText(authoredAt)) {
    const message = "Provenance has an unsupported schema, author, identifier, timestamp, or operation.";
    issues.push(contractIssue("live.invalid-provenance", at, message));
  }
  if (issues.length > 0) throw new LivePluginContractError(issues);
  const known = { schemaVersion, authorKind, actorId, authoredAt, operation } as LivePluginProvenance;
  // Null can't arrive here any more, so this leaves the key out only when no tool was named.
  return Object.freeze(toolId == null ? known : { ...known, toolId });
}

/**
 * Checks only the form of a patch. Whether its manifest and settings are valid and fit together
 * shows when it is laid over a bundle and the whole is parsed.
 */
export function parseLivePluginPatch(value: unknown): LivePluginPatch {
  const at = "/patch";
  const patch = readLiveObject(value, at, "Live plugin patch");
  const issues: ContractIssue[] = [];
  const report = (code: string, path: string, message: string) =>
    issues.push(contractIssue(`live.${code}`, path, message));
  checkClosedFields(patch, [], ["manifest", "javascript", "css", "settingsSchema"], at, issues, "live");
  const { manifest, javascript, css, settingsSchema } = patch;
  // Counts the keys, so {"settingsSchema": null} is a change, namely a removal. A patch with only
  // unknown fields is refused for those instead.
  if (Object.keys(patch).length === 0) report("empty-patch", at, "A live plugin patch must change at least one field.");
  // Undefined passes, as it means that the source stays as it is.
  const isText = (source: unknown) => source === undefined || typeof source === "string";
  if (!isText(javascript)) report("invalid-source", `${at}/javascript`, "JavaScript must be a string.");
  if (!isText(css)) report("invalid-source", `${at}/css`, "CSS must be a string.");
  if (settingsSchema !== undefined && settingsSchema !== null && !isPlainObject(settingsSchema)) {
    report("settings-mismatch", `${at}/settingsSchema`, "Settings schema must be an object or null.");
  }
  if (manifest !== undefined && !isPlainObject(manifest)) {
    report("invalid-manifest", `${at}/manifest`, "Manifest must be an object.");
  }
  if (issues.length > 0) throw new LivePluginContractError(issues);
  // Sources are added only where the patch has them. Normalising an absent one would give "", and
  // applying the patch would then wipe the current source.
  return deepFreeze({
    ...patch,
    ...(javascript !== undefined && { javascript: normalizeSource(javascript) }),
    ...(css !== undefined && { css: normalizeSource(css) }),
  });
}

/** A copy of a value that must be an object of plain JSON. `name` begins the sentence that refuses any other. */
export function readLiveObject(value: unknown, path: string, name: string, code = "live.not-object"): PlainObject {
  const refuse = (what: string) => new LivePluginContractError([contractIssue(code, path, `${name} must be ${what}.`)]);
  // The test for plain JSON comes first, so a list such as [1] passes it and is refused by the
  // next line, with the sentence about objects.
  if (!isPlainJsonValue(value)) throw refuse("finite plain JSON data");
  if (!isPlainObject(value)) throw refuse("an object");
  // From here on the value is the reader's own, and later changes to the caller's object can't
  // reach what was checked.
  return cloneJson(value);
}
