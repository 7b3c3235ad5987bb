/*
 * Makes, patches, encodes and verifies revisions of a live plug-in. New and received bundles both
 * end in the same naming step, which hashes the canonical JSON of everything but the revision and
 * takes the digest as the revision. A patch is laid over the current bundle and goes through
 * creation with that bundle as its parent. Decoding parses the bytes and hands the value to
 * verification, which computes the digest again and compares it with the claimed one. Verification
 * answers with a result that holds findings, while creating, patching and decoding throw.
 */
import { encodeInSlices, encodeText } from "../../../shared/encode-text";
import { nextTurnIfLong } from "../../../shared/fs/next-turn";
import { utf8Length } from "../../../shared/fs/paths";
import { canonicalJson } from "../../../shared/json/canonical-json";
import { isPlainObject, type PlainObject } from "../../../shared/json/values";
import { type ContractIssue, checkClosedFields, contractIssue } from "./issues";
import { parseJsonBytes } from "./json-bytes";
import { PLUGIN_LIMITS } from "./limits";
import {
  type LivePluginContent,
  LivePluginContractError,
  type LivePluginPatch,
  type LivePluginProvenance,
  parseLivePluginContentV1,
  parseLivePluginPatch,
  parseLivePluginProvenance,
  readLiveContent,
  readLiveObject,
} from "./live-content";
import { computeSha256Digest } from "./package-digest";
import { canonicalPluginId, isSha256Revision } from "./text-rules";

/**
 * Part of the hashed text, so another number here would give the same content another revision,
 * and bundles with the old number would be refused.
 */
export const LIVE_BUNDLE_FORMAT_VERSION = 1;

/** One revision of a live plug-in. Its name is the digest of all the rest, on every device. */
export interface LivePluginBundle extends LivePluginContent {
  readonly formatVersion: typeof LIVE_BUNDLE_FORMAT_VERSION;
  readonly pluginId: string;
  /**
   * Repeats the manifest's apiVersion; a received bundle in which the two differ is refused.
   */
  readonly apiVersion: string;
  /**
   * The revision that this one was made from, or null where there is none.
   */
  readonly parentRevision: string | null;
  readonly provenance: LivePluginProvenance;
  readonly revision: string;
}

/**
 * Exactly what the digest covers. The revision can't be in it, as it is computed from the rest.
 */
export type LiveRevisionInput = Omit<LivePluginBundle, "revision">;

export type LiveBundleResult =
  | { readonly ok: true; readonly bundle: LivePluginBundle }
  | { readonly ok: false; readonly issues: readonly ContractIssue[] };

export async function createLivePluginBundle(request: {
  readonly pluginId: unknown;
  readonly content: unknown;
  readonly parentRevision: string | null;
  readonly provenance: unknown;
}): Promise<LivePluginBundle> {
  const { parentRevision } = request;
  // The canonical id goes on from here, not the text that was passed in, so different spellings
  // with one canonical form lead to the same bundle id.
  const pluginId = canonicalPluginId(request.pluginId);
  if (pluginId === null) throw refusal("invalid-plugin-id", "/pluginId", "Expected a canonicalizable plugin ID.");
  if (!isParent(parentRevision)) {
    throw refusal("invalid-parent", "/parentRevision", "Expected a canonical SHA-256 parent revision or null.");
  }
  // Content findings have paths that begin with "/content" here, whereas a whole bundle is checked
  // with an empty prefix.
  const content = parseLivePluginContentV1(pluginId, request.content);
  const provenance = parseLivePluginProvenance(request.provenance);
  const input = revisionInput(pluginId, parentRevision, content, provenance);
  return nameRevision(input);
}

/** The revision that follows `current` when the patch is taken. */
export async function applyLivePluginPatch(request: {
  readonly current: LivePluginBundle;
  readonly patch: unknown;
  readonly provenance: unknown;
}): Promise<LivePluginBundle> {
  const { current, provenance } = request;
  const patch: LivePluginPatch = parseLivePluginPatch(request.patch);
  // Null and undefined mean different things: a patch without the field keeps the current schema,
  // one with null removes it. With `??`, null would bring the current schema back.
  const settingsSchema = patch.settingsSchema === undefined ? current.settingsSchema : patch.settingsSchema;
  // Fields are replaced whole, not merged, and an empty text counts as a change, because `??`
  // passes over only null and undefined. When a patch changes the settings in the manifest and the
  // bundle has a settings schema, the patch must change or remove that schema as well, or creation
  // refuses the two as unequal.
  const content = {
    manifest: patch.manifest ?? current.manifest,
    javascript: patch.javascript ?? current.javascript,
    css: patch.css ?? current.css,
    ...(settingsSchema && { settingsSchema }),
  };
  return createLivePluginBundle({
    pluginId: current.pluginId,
    content,
    parentRevision: current.revision,
    provenance,
  });
}

function revisionInput(
  pluginId: string,
  parentRevision: string | null,
  content: LivePluginContent,
  provenance: LivePluginProvenance,
): LiveRevisionInput {
  // Taken from the checked manifest, so the two versions agree in whatever is built here.
  const { apiVersion } = content.manifest;
  return { formatVersion: LIVE_BUNDLE_FORMAT_VERSION, pluginId, apiVersion, parentRevision, ...content, provenance };
}

/** The bundle with its name. Large ones are written out only once for that and for their size. */
async function nameRevision(input: LiveRevisionInput): Promise<LivePluginBundle> {
  // Gives way before the canonical text is made, which then runs in one piece.
  await nextTurnIfLong(input.javascript);
  const text = canonicalJson(input);
  await nextTurnIfLong(text);
  const bytes = await encodeInSlices(text);
  const revision = await computeSha256Digest(bytes);
  // The stored bundle is the hashed text plus one member, so its size follows without writing it
  // out again. The member takes 14 characters for the name, quotes, colon and comma, plus the
  // digest; counting characters as bytes works because they are all ASCII.
  checkLivePluginBundleSize(input, bytes.length + `"revision":"${revision}",`.length);
  // Freezes only the outer object; the content and the provenance were frozen when they were
  // parsed.
  return Object.freeze({ ...input, revision });
}

/** The bytes in which a revision is stored and travels. */
export function encodeLivePluginBundle(bundle: LivePluginBundle): Uint8Array<ArrayBuffer> {
  return encodeText(canonicalJson(bundle));
}

/** The same, while the window goes on. */
export async function encodeLivePluginBundleInSlices(bundle: LivePluginBundle): Promise<Uint8Array<ArrayBuffer>> {
  await nextTurnIfLong(bundle.javascript);
  return encodeInSlices(canonicalJson(bundle));
}

function checkLivePluginBundleSize(input: LiveRevisionInput, bundleBytes: number): void {
  // The two sources are taken out because they have limits of their own; the metadata limit is for
  // what remains.
  const { javascript: _javascript, css: _css, ...metadata } = input;
  const issues: ContractIssue[] = [];
  // A size equal to the limit passes. Both sizes are checked before anything is thrown, so one
  // error can name both.
  const check = (bytes: number, max: number, message: string) => {
    if (bytes > max) issues.push(contractIssue("live.size-limit", "/", message));
  };
  const { liveMetadataBytes, liveBundleBytes } = PLUGIN_LIMITS;
  const metadataBytes = utf8Length(canonicalJson(metadata));
  check(metadataBytes, liveMetadataBytes, "Live manifest, settings, and provenance exceed their byte limit.");
  check(bundleBytes, liveBundleBytes, TOO_LARGE);
  if (issues.length > 0) throw new LivePluginContractError(issues);
}

const TOO_LARGE = "Canonical live bundle exceeds its byte limit.";

/**
 * Checks a bundle that came from anywhere, and gives it made anew from its canonical values. What was just parsed is plain
 * JSON, and nobody else's: to look for that again takes longer than all the rest.
 */
export async function verifyLivePluginBundle(
  value: unknown,
  { isParsed = false }: { readonly isParsed?: boolean } = {},
): Promise<LiveBundleResult> {
  try {
    // The caller's word counts only for a plain object. Anything else goes through readLiveObject,
    // which refuses it with a proper finding.
    const isKnown = isParsed && isPlainObject(value);
    if (isKnown && typeof value["javascript"] === "string") await nextTurnIfLong(value["javascript"]);
    const { input, claimed } = parseBundle(isKnown ? value : readLiveObject(value, "/", "Live plugin bundle"));
    const bundle = await nameRevision(input);
    // The digest is of the normalised content. A bundle whose JavaScript has "\r\n" is hashed with
    // "\n", so its claimed revision must have been made from that form.
    if (bundle.revision !== claimed) {
      const message = "Revision does not match the canonical authoritative bundle.";
      throw refusal("invalid-revision", "/revision", message);
    }
    return { ok: true, bundle };
  } catch (error) {
    // An error of any other class becomes one general finding, so callers get a result and need
    // not catch.
    if (error instanceof LivePluginContractError) return { ok: false, issues: error.issues };
    const issue = contractIssue("live.not-object", "/", "Live plugin bundle could not be validated.");
    return { ok: false, issues: Object.freeze([issue]) };
  }
}

export async function decodeLivePluginBundle(bytes: unknown): Promise<LivePluginBundle> {
  // The length is tested before parsing, so too large an input costs no decoding. A value that is
  // not a Uint8Array gets the same finding.
  if (!(bytes instanceof Uint8Array) || bytes.length > PLUGIN_LIMITS.liveBundleBytes) {
    throw refusal("size-limit", "/", TOO_LARGE);
  }
  const value = parseJsonBytes(bytes);
  // JSON has no undefined, so this can only mean damaged bytes. The text "null" parses, and is
  // refused later for not being an object.
  if (value === undefined) {
    throw refusal("not-object", "/", "Live plugin bundle contains malformed UTF-8 or JSON.");
  }
  const result = await verifyLivePluginBundle(value, { isParsed: true });
  if (!result.ok) throw new LivePluginContractError(result.issues);
  return result.bundle;
}

/**
 * The optional settingsSchema is not here; it is named where the fields are checked.
 */
const REQUIRED = [
  ...["formatVersion", "pluginId", "apiVersion", "revision", "parentRevision"],
  ...["manifest", "javascript", "css", "provenance"],
];

/**
 * Gathers findings from all parts before it throws, where creation stops at the first part that is
 * refused.
 */
function parseBundle(bundle: PlainObject): { readonly input: LiveRevisionInput; readonly claimed: unknown } {
  const issues: ContractIssue[] = [];
  const report = (code: string, path: string, message: string) =>
    issues.push(contractIssue(`live.${code}`, path, message));
  const { formatVersion, apiVersion, revision, parentRevision, manifest, javascript, css, settingsSchema } = bundle;
  checkClosedFields(bundle, REQUIRED, ["settingsSchema"], "", issues, "live");
  if (formatVersion !== LIVE_BUNDLE_FORMAT_VERSION) {
    report("invalid-format", "/formatVersion", `Expected formatVersion ${LIVE_BUNDLE_FORMAT_VERSION}.`);
  }
  const pluginId = canonicalPluginId(bundle["pluginId"]);
  if (pluginId === null) report("invalid-plugin-id", "/pluginId", "Invalid plugin ID.");
  // Looks only at the form of the claimed revision; whether it is the right one is known once the
  // digest has been computed.
  if (!isSha256Revision(revision)) report("invalid-revision", "/revision", "Invalid SHA-256 revision.");
  if (!isParent(parentRevision)) report("invalid-parent", "/parentRevision", "Invalid SHA-256 parent revision.");

  /** What a part of the bundle says, or null when it is refused. */
  const read = <T>(parse: () => T): T | null => {
    try {
      return parse();
    } catch (error) {
      // Only refusals become findings. Other errors go on to the caller, which turns them into its
      // general finding.
      if (!(error instanceof LivePluginContractError)) throw error;
      issues.push(...error.issues);
      return null;
    }
  };
  // Picks out the content, because its own check of closed fields would refuse the other members
  // of a bundle. A missing manifest or source stands here as undefined, so it isn't reported a
  // second time as a missing field.
  const parts = { manifest, javascript, css, ...(settingsSchema !== undefined && { settingsSchema }) };
  // The manifest's id has to be compared with the bundle's, so without a valid id the content is
  // not read and its findings don't appear.
  const content = pluginId === null ? null : read(() => readLiveContent(pluginId, parts, ""));
  const provenance = read(() => parseLivePluginProvenance(bundle["provenance"]));
  if (content && apiVersion !== content.manifest.apiVersion) {
    report("identity-mismatch", "/apiVersion", "Bundle apiVersion and manifest.apiVersion must agree.");
  }
  // A part that is null has left a finding behind; the further tests narrow the types for the line
  // below.
  if (issues.length > 0 || pluginId === null || !content || !provenance) throw new LivePluginContractError(issues);
  return { input: revisionInput(pluginId, parentRevision as string | null, content, provenance), claimed: revision };
}

/**
 * Undefined is no parent: a first revision has to say null.
 */
function isParent(value: unknown): value is string | null {
  return value === null || isSha256Revision(value);
}

function refusal(code: string, path: string, message: string): LivePluginContractError {
  return new LivePluginContractError([contractIssue(`live.${code}`, path, message)]);
}
