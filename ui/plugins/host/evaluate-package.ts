/*
 * Turns one plug-in folder into a candidate with a status, and puts its content into the snapshot
 * cache once that has passed the checks. A folder with a manifest is read file by file; without
 * one, and where live content can be checked, its single bundle file is read instead. Both ways
 * gather facts in `known` as they go and end in a refusal, in an early "off" or
 * "approval-required", or in keep(). That stores the content and lets judgePackage compare its
 * identity with what this device decided. Judging needs no reading, so it can be repeated on a
 * ReadPackage when only the decision changed.
 */
import { encodeText } from "../../../shared/encode-text";
import { messageOf } from "../../../shared/error-message";
import { fileNameOf } from "../../../shared/fs/paths";
import { asPlainObject, compareText } from "../../../shared/json/values";
import { runWithConcurrency } from "../../../shared/run-with-concurrency";
import { isPluginRuntime } from "../../records/plugin-api/code-declaration";
import { checkPluginPlatformCompatibility } from "../../records/plugin-api/compatibility";
import {
  LIVE_BUNDLE_FILE,
  PLUGIN_PLATFORMS,
  type PluginPlatform,
  type PluginRuntime,
} from "../../records/plugin-api/constants";
import type { ContractIssue } from "../../records/plugin-api/issues";
import { PLUGIN_LIMITS } from "../../records/plugin-api/limits";
import {
  decodeLivePluginBundle,
  encodeLivePluginBundleInSlices,
  type LivePluginBundle,
} from "../../records/plugin-api/live-bundle";
import { LivePluginContractError } from "../../records/plugin-api/live-content";
import {
  type PackagedManifest,
  type PluginManifestV2,
  validatePluginManifestV2,
} from "../../records/plugin-api/manifest";
import {
  canonicalManifestText,
  computeSha256Digest,
  digestPluginPackage,
  listDeclaredPackagePaths,
  type PluginDigestFile,
} from "../../records/plugin-api/package-digest";
import { validateInstalledPluginPayload } from "../../records/plugin-api/payload";
import { isCanonicalPluginId } from "../../records/plugin-api/text-rules";
import type { PluginPackageEntry } from "../../vault/data-layer/operations/plugins";
import { WorkspaceScopeError } from "../../vault/data-layer/workspace-scope";
import type { PluginCandidate, PluginCandidateStatus, PluginInventoryDiagnostic } from "../contracts/inventory";
import { convertLegacyPluginManifest } from "./legacy-manifest";
import type { PersonalPluginPackageSource } from "./package-source";
import type { PluginSnapshotCache } from "./snapshot-cache";
import { type ApprovedIdentity, DEFAULT_RECORD, type PluginStateRecord } from "./state-records";

/**
 * Folders are only read through these ports; what the evaluation writes goes to the cache.
 * Decisions are looked up with stateOf and not changed here.
 */
export interface EvaluationPorts {
  readonly source: Omit<
    PersonalPluginPackageSource,
    "readLiveParent" | "cameWithSync" | "readLiveIntents" | "writeLiveIntent"
  >;
  readonly cache: Pick<PluginSnapshotCache, "findDigest" | "has" | "put">;
  readonly platform: PluginPlatform;
  /** What this device decided about a plug-in. */
  stateOf(pluginId: string): PluginStateRecord;
  /** What an entry module would load. It takes long, so it is found beside the window's thread. */
  findEntryImports(source: string): Promise<readonly string[]>;
  /** Reads the code of a live plug-in, and fails with what no such plug-in may hold. Null where none can run. */
  readonly checkLiveContent: ((bundle: LivePluginBundle) => Promise<void>) | null;
}

/** A candidate with what only the host may see. */
export interface EvaluatedPackage extends PluginCandidate {
  /** There once it is valid. */
  readonly manifest?: PluginManifestV2;
}

/** What file managers and sync leave in a folder. It is no part of a package. */
export const BYSTANDERS = /^(?:\.DS_Store|Thumbs\.db|desktop\.ini|.*\.sync-conflict\.md)$/;
/**
 * A refusal carries the first 20 findings and drops the rest.
 */
const MAX_DIAGNOSTICS = 20;
/**
 * Files of one package that are read and hashed at the same time.
 */
const READS_AT_ONCE = 8;

/**
 * Finds out what a package's folder holds and whether it may run here, or null when it is no package. Files of what is
 * turned off are read only for somebody who acts on it (`selected`). Nothing is thrown but a change of workspace.
 */
export async function evaluatePackage(
  directoryName: string,
  ports: EvaluationPorts,
  { selected }: { readonly selected: boolean },
): Promise<EvaluatedPackage | null> {
  // Created outside the try, so that the catch can still refuse with all that was learned before
  // the failure.
  const evaluation = new Evaluation(directoryName, ports);
  try {
    const bytes = await ports.source.readManifest(directoryName, PLUGIN_LIMITS.manifestBytes);
    // A manifest wins over a bundle in the same folder. Without a manifest, and where live
    // plug-ins can't run, the result is null: no package. The await matters, since without it a
    // rejection of run() would pass by the catch below.
    if (bytes || !ports.checkLiveContent) return bytes && (await evaluation.run(bytes, selected));
    // Comes before the read, so that a bundle that can't be read is still listed with its runtime.
    evaluation.expectLive();
    const live = await ports.source.readLiveBundle(directoryName, PLUGIN_LIMITS.liveBundleBytes);
    return live && (await evaluation.runLive(live, ports.checkLiveContent, selected));
  } catch (error) {
    // This says nothing about the package, so it must not turn into an "invalid" candidate.
    if (error instanceof WorkspaceScopeError) throw error;
    return evaluation.refuse("invalid", [diagnosticOf(error)]);
  }
}

class Evaluation {
  /** What is known so far, also of a package that is refused: approved code of it may run on. */
  private known: Partial<EvaluatedPackage> = {};

  constructor(
    private readonly directoryName: string,
    private readonly ports: EvaluationPorts,
  ) {
    // With an id from the folder's name, candidate() finds this device's decision even when the
    // manifest is unreadable. Any other name leaves the id open until a manifest gives one.
    if (isCanonicalPluginId(directoryName)) this.known = { id: directoryName };
  }

  async run(bytes: Uint8Array, selected: boolean): Promise<EvaluatedPackage> {
    // Checked again on the bytes themselves, before they are decoded and parsed. A manifest of
    // exactly the limit passes.
    if (bytes.length > PLUGIN_LIMITS.manifestBytes) {
      return this.refuse("invalid", [{ code: "manifest-size-limit", message: "Manifest exceeds 256 KiB." }]);
    }
    let document: unknown;
    try {
      // With fatal, broken UTF-8 throws here instead of turning into replacement characters, and
      // is reported like broken JSON.
      document = JSON.parse(new TextDecoder("utf-8", { fatal: true }).decode(bytes));
    } catch (error) {
      const message = `The manifest is no valid JSON: ${messageOf(error)}`;
      return this.refuse("invalid", [{ code: "manifest.not-json", message, details: { file: "manifest.json" } }]);
    }
    // Before the first check of the content, so that each refusal below can show the name and
    // version.
    this.learn(document);
    const legacy = convertLegacyPluginManifest(document, { directoryName: this.directoryName });
    if (legacy.matched) {
      // Replaces the name that learn() may have found by the converted title.
      if (legacy.ok) this.known = { ...this.known, name: legacy.manifest.title };
      const message = "The package has a manifest of an earlier version, which no longer runs.";
      return this.refuse("incompatible", [{ code: "legacy.unsupported", message }]);
    }
    const checked = validatePluginManifestV2(document);
    if (!checked.ok) return this.refuse("invalid", checked.issues.map(manifestFinding));
    const { manifest } = checked;
    // Past this point the manifest is one of a package with several files, which readFiles()
    // demands by its parameter type.
    if (manifest.runtime === "live-sandboxed") {
      const message = "A package has the runtime native or sandboxed-page.";
      return this.refuse("invalid", [{ code: "package.invalid-payload", message, details: { file: "manifest.json" } }]);
    }
    // The comparison is exact. As a folder's name has to equal the id, two folders side by side
    // can't both pass with the same one.
    if (manifest.id !== this.directoryName) {
      const message = `The folder of the plugin "${manifest.id}" has to be named like it.`;
      return this.refuse("invalid", [{ code: "package.directory-mismatch", message }]);
    }
    const incompatibility = this.findIncompatibility(manifest);
    if (incompatibility) return this.refuse("incompatible", [incompatibility]);
    const state = this.ports.stateOf(manifest.id);
    // Ends before any other file is read. Such a candidate has a manifest but no digest and no
    // snapshot handle, so isReadPackage() says no to it.
    if (!state.enabled && !selected) return this.candidate("off", { manifest });
    return this.readFiles(manifest);
  }

  private findIncompatibility(manifest: PluginManifestV2): PluginInventoryDiagnostic | null {
    const { platform } = this.ports;
    // Small tools run wherever the application does. They were all said to be for the desktop.
    const isSmallTool = manifest.runtime === "live-sandboxed" && manifest.platforms.includes("desktop");
    // The wider list is used for this check only. The manifest stays as it was, and so do its
    // digest and what an approval says of it.
    const platforms = isSmallTool ? PLUGIN_PLATFORMS : manifest.platforms;
    const compatibility = checkPluginPlatformCompatibility({ ...manifest, platforms }, platform);
    if (compatibility.ok) return null;
    const { code, requestedRange, supportedVersions } = compatibility;
    const message =
      code === "platform.unsupported"
        ? `The plugin doesn't run on this platform (${platform}).`
        : `The plugin needs version ${requestedRange} of the plugin interface. Here is ${supportedVersions.join(", ")}.`;
    return { code, message };
  }

  /** What can't be read then is a live plug-in too, and can be removed as one. */
  expectLive(): void {
    this.known = { ...this.known, runtime: "live-sandboxed" };
  }

  /** A plug-in that is one file. Its revision is the digest of all that it holds. */
  async runLive(
    bytes: Uint8Array,
    check: NonNullable<EvaluationPorts["checkLiveContent"]>,
    selected: boolean,
  ): Promise<EvaluatedPackage> {
    let bundle: LivePluginBundle;
    try {
      // A broken contract brings a list of issues, each of which becomes a finding. Any other
      // error is passed on to evaluatePackage, which makes a single diagnostic of it.
      bundle = await decodeLivePluginBundle(bytes);
    } catch (error) {
      if (!(error instanceof LivePluginContractError)) throw error;
      return this.refuse("invalid", error.issues.map(liveFinding));
    }
    const { manifest, revision: digest } = bundle;
    this.learn(manifest);
    if (manifest.id !== this.directoryName) {
      const message = `The folder of the plugin "${manifest.id}" has to be named like it.`;
      return this.refuse("invalid", [{ code: "package.directory-mismatch", message }]);
    }
    const incompatibility = this.findIncompatibility(manifest);
    if (incompatibility) return this.refuse("incompatible", [incompatibility]);
    const state = this.ports.stateOf(manifest.id);
    // Unlike a package of several files, a bundle has its digest as soon as it is decoded, so it
    // is given even when nothing more is done. The snapshot handle is still missing.
    if (!state.enabled && !selected) return this.candidate(statusWhenOff(manifest, state), { manifest, digest });
    const { source, cache } = this.ports;
    // What the cache holds was read before it came there.
    if (!cache.has(source.vaultIdentity, digest)) {
      try {
        // Has to come before keep(): once the digest is in the cache, the check is skipped, so
        // content that failed must not get there.
        await check(bundle);
      } catch (error) {
        return this.refuse("invalid", [placedFinding(error, LIVE_BUNDLE_FILE)]);
      }
    }
    // What is stored is encoded anew from the decoded bundle, not the bytes that lay in the
    // folder.
    const stored = await encodeLivePluginBundleInSlices(bundle);
    return this.keep(manifest, digest, [{ path: LIVE_BUNDLE_FILE, bytes: stored }]);
  }

  /** What even a refused manifest says of itself. */
  private learn(document: unknown): void {
    // Runs on input that hasn't been validated, so each member is checked on its own: text is cut
    // to its limit, and what has the wrong type is left out.
    const { id, name, version, description, runtime } = asPlainObject(document);
    const text = (value: unknown, max: number) => (typeof value === "string" ? value.slice(0, max) : undefined);
    // Later spreads win, so members without a value must be absent rather than undefined. After
    // expectLive(), for example, a manifest without a usable runtime leaves "live-sandboxed" in
    // place, and an id that isn't canonical leaves the one from the folder's name.
    this.known = {
      ...this.known,
      ...(isCanonicalPluginId(id) && { id }),
      ...withoutMissing({
        name: text(name, PLUGIN_LIMITS.displayNameCharacters),
        description: text(description, PLUGIN_LIMITS.descriptionCharacters),
        version: text(version, PLUGIN_LIMITS.identityCharacters),
        runtime: isPluginRuntime(runtime) ? runtime : undefined,
      }),
    };
  }

  private async readFiles(manifest: PackagedManifest): Promise<EvaluatedPackage> {
    const { source, cache } = this.ports;
    const { packageFiles: maxEntries, packageBytes: maxBytes } = PLUGIN_LIMITS;
    const listing = await source.listPackageEntries(this.directoryName, { maxEntries, maxBytes });
    // Decided from the listing alone, before the content of any file is read.
    if (listing.overflow) {
      const message = `A package holds at most ${maxEntries} files and ${maxBytes / 1024 / 1024} MiB.`;
      return this.refuse("invalid", [{ code: "package.size-limit", message }]);
    }
    const declared = new Set(listDeclaredPackagePaths(manifest));
    const files: PluginDigestFile[] = [];
    // Each entry gets an outcome of its own, also when its read fails. Directories and bystanders
    // are left out beforehand, so they can't make a package invalid.
    const outcomes = await runWithConcurrency(
      listing.entries.filter(({ kind, path }) => kind !== "directory" && !BYSTANDERS.test(fileNameOf(path))),
      READS_AT_ONCE,
      async (entry: PluginPackageEntry) => {
        // Entries that are no plain files, lead out of the folder or aren't declared are passed on
        // unread, without size or hash of their content. The payload check below gets to see them
        // too.
        if (entry.kind !== "file" || entry.escapesPackageRoot || !declared.has(entry.path)) return entry;
        const bytes = await source.readPackageFile(this.directoryName, entry.path, maxBytes);
        // Pushed as the reads finish, so the order of `files` can differ from run to run. Look
        // files up by path, as findEntryProblem() does.
        files.push({ path: entry.path, bytes });
        // Size and hash come from the bytes just read and replace what the listing said, in case
        // the file changed in between.
        return { ...entry, sizeBytes: bytes.length, sha256: await computeSha256Digest(bytes) };
      },
    );
    const payload = outcomes.map((outcome) => {
      // One failed read fails the whole package: the error goes up to evaluatePackage, which
      // refuses it.
      if (outcome.status === "rejected") throw outcome.reason;
      return outcome.value;
    });
    // Issues point at entries by their index in this array, so payloadFinding() has to get the
    // very same one.
    const checked = validateInstalledPluginPayload(manifest, payload);
    if (!checked.ok)
      return this.refuse(
        "invalid",
        checked.issues.map((issue) => payloadFinding(issue, payload)),
      );

    // Made from the validated manifest rather than taken from the folder. These bytes serve both
    // to look up the digest and as the stored manifest.json.
    const manifestBytes = encodeText(canonicalManifestText(manifest));
    // A digest that the cache knows for this manifest saves hashing the package again and
    // searching its entry. The payload check above has run in either case.
    const known = cache.findDigest(source.vaultIdentity, manifest.id, manifestBytes);
    const digest = known ?? (await digestPluginPackage(manifest, files));
    // What the cache holds was searched before it came there.
    if (manifest.runtime === "native" && !known) {
      const problem = await this.findEntryProblem(manifest.entry, files);
      if (problem) return this.refuse("invalid", [problem]);
    }
    return this.keep(manifest, digest, [{ path: "manifest.json", bytes: manifestBytes }, ...files]);
  }

  /** Copies what was read, from which alone it will run, and says whether it may. */
  private async keep(
    manifest: PluginManifestV2,
    digest: string,
    files: readonly PluginDigestFile[],
  ): Promise<EvaluatedPackage> {
    const { source, cache } = this.ports;
    const { vaultIdentity } = source;
    const stored = await cache.put({ vaultIdentity, pluginId: manifest.id, digest, manifest, files });
    const read = { manifest, digest };
    // Without a stored copy there is nothing to run, so the package counts as failed whatever was
    // decided about it. It keeps its digest but gets no handle.
    if (!stored.ok) {
      const message = "This device has no room to keep the package, from which it would run.";
      return this.candidate("failed", { ...read, diagnostics: [{ code: stored.code, message }] });
    }
    // The "off" is only a start: judgePackage sets status, enabled and executable anew. The call
    // is there for the members that both share, such as the directory name and permissions.
    const whole = this.candidate("off", read);
    return judgePackage({ ...whole, ...read, snapshotHandle: stored.handle }, this.ports.stateOf(manifest.id));
  }

  /** Somebody approves the files of a package, so that its entry may load no others. */
  private async findEntryProblem(
    entry: string,
    files: readonly PluginDigestFile[],
  ): Promise<PluginInventoryDiagnostic | null> {
    const { bytes } = files.find(({ path }) => path === entry)!;
    try {
      const imports = await this.ports.findEntryImports(new TextDecoder().decode(bytes));
      if (imports.length === 0) return null;
      const message = "The entry module loads other modules. Build the plugin into one file.";
      // Names at most the first three finds.
      return { code: "package.entry-imports", message, details: { file: entry, found: imports.slice(0, 3) } };
    } catch (error) {
      // An entry that can't be searched is refused just like one with imports, so a failing search
      // never lets a package through.
      return placedFinding(error, entry);
    }
  }

  /**
   * Passes no manifest on, so a refused candidate has no permissions and can't be executed. What
   * `known` holds is still shown.
   */
  refuse(status: "invalid" | "incompatible", diagnostics: readonly PluginInventoryDiagnostic[]): EvaluatedPackage {
    return this.candidate(status, { diagnostics: diagnostics.slice(0, MAX_DIAGNOSTICS) });
  }

  /**
   * The order of the spreads decides: `found` may replace the empty diagnostics and what is known,
   * while status, enabled and the failure come after it and can't be replaced by it.
   */
  private candidate(status: PluginCandidateStatus, found: Partial<EvaluatedPackage>): EvaluatedPackage {
    const { manifest } = found;
    const id = manifest?.id ?? this.known.id;
    // Without any id there is no decision to look up, and the candidate counts as not enabled.
    const state = id === undefined ? null : this.ports.stateOf(id);
    const activeSnapshot = state?.activeSnapshot;
    // When the folder no longer tells its runtime, that of the approved snapshot stands in.
    const runtime = this.known.runtime ?? (activeSnapshot?.runtime as PluginRuntime | undefined);
    return {
      directoryName: this.directoryName,
      ...this.known,
      ...(runtime && { runtime }),
      ...(manifest && { permissions: manifest.permissions }),
      diagnostics: [],
      executable: false,
      ...found,
      status,
      enabled: state?.enabled ?? false,
      ...(activeSnapshot && { activeSnapshot }),
      ...(state && failureOf(state)),
    };
  }
}

/** A package whose every file was read. */
export type ReadPackage = EvaluatedPackage & Required<Pick<EvaluatedPackage, "manifest" | "digest" | "snapshotHandle">>;

/**
 * All three are needed. A manifest alone is there for packages that were turned off, and a live
 * one then has its digest too; only keep() adds the handle.
 */
export function isReadPackage(found: EvaluatedPackage): found is ReadPackage {
  return found.manifest !== undefined && found.digest !== undefined && found.snapshotHandle !== undefined;
}

/** Whether a package may run, by what this device decided about it. */
export function judgePackage(read: ReadPackage, state: PluginStateRecord): ReadPackage {
  // Both are taken out of the earlier result, because they are added below only if the state has
  // them. Otherwise a failure since cleared would live on.
  const { activeSnapshot: _activeSnapshot, failedAt: _failedAt, ...known } = read;
  const { enabled, failure, approval, activeSnapshot } = state;
  const judged = {
    ...{ ...known, enabled, executable: false, diagnostics: [] },
    ...(activeSnapshot && { activeSnapshot }),
    ...failureOf(state),
  };
  // Comes before the look at failures, so a failed plug-in that is turned off has the status
  // "off", though failedAt still tells of the failure.
  if (!enabled) return { ...judged, status: statusWhenOff(read.manifest, state) };
  const isApproved = approval !== undefined && isSameIdentity(approval, identityOf(read.manifest, read.digest));
  // A mended version is none the worse for what the one before did, and asks like any update.
  if (failure && (isApproved || (failure.digest ?? read.digest) === read.digest)) {
    return { ...judged, status: "failed", diagnostics: [{ code: failure.code, message: failure.message }] };
  }
  // The one place where executable can become true, and only together with "admitted".
  return { ...judged, status: isApproved ? "admitted" : "approval-required", executable: isApproved };
}

function failureOf({ failure }: PluginStateRecord): Pick<PluginCandidate, "failedAt"> {
  return failure ? { failedAt: failure.hadStarted ? "work" : "start" } : {};
}

/** A live plug-in comes from another device of the person, and waits until they have decided about it here as well. */
function statusWhenOff({ runtime }: PluginManifestV2, state: PluginStateRecord): "off" | "approval-required" {
  // Compares by identity: only the shared default object means that nothing was decided. An equal
  // copy would count as a decision and give "off".
  return runtime === "live-sandboxed" && state === DEFAULT_RECORD ? "approval-required" : "off";
}

/** What an approval of these bytes says. */
export function identityOf({ id, runtime, version, permissions }: PluginManifestV2, digest: string): ApprovedIdentity {
  // Sorted in a copy, so that the manifest keeps its order and ["b", "a"] gives the same identity
  // as ["a", "b"].
  return { pluginId: id, runtime, version, digest, permissions: [...permissions].sort(compareText) };
}

/**
 * Permissions are compared place by place, so both lists have to be sorted as identityOf() does
 * it. Any change of version, bytes or permissions makes an approval void.
 */
export function isSameIdentity(a: ApprovedIdentity, b: ApprovedIdentity): boolean {
  return (
    a.pluginId === b.pluginId &&
    a.runtime === b.runtime &&
    a.version === b.version &&
    a.digest === b.digest &&
    a.permissions.length === b.permissions.length &&
    a.permissions.every((permission, index) => permission === b.permissions[index])
  );
}

function diagnosticOf(error: unknown): PluginInventoryDiagnostic {
  // The spread copies the error's own fields into a plain object, and gives an empty one for null
  // or undefined, so anything thrown can be looked at.
  const { code } = asPlainObject({ ...(error as object) });
  return { code: typeof code === "string" ? code : "package.unreadable", message: messageOf(error) };
}

/** With the place in the file that a parser named. */
function placedFinding(error: unknown, file: string): PluginInventoryDiagnostic {
  const { place } = error as { readonly place?: string };
  return { ...diagnosticOf(error), details: { file, path: place } };
}

function liveFinding({ code, path, message }: ContractIssue): PluginInventoryDiagnostic {
  return { code, message, details: { file: LIVE_BUNDLE_FILE, path } };
}

function manifestFinding({ code, path, message }: ContractIssue): PluginInventoryDiagnostic {
  return { code, message, details: { file: "manifest.json", path } };
}

/** Names the file at which a check of the payload pointed by its number. */
function payloadFinding(
  { code, path, message }: ContractIssue,
  payload: readonly { readonly path: string }[],
): PluginInventoryDiagnostic {
  // For "/payload/2/sha256" this takes payload[2] and its path. A path of another form gives the
  // index -1, which finds nothing, and the finding then names no file.
  const file = payload[Number(/^\/payload\/(\d+)/.exec(path)?.[1] ?? -1)]?.path;
  return { code, message, ...(file !== undefined && { details: { file } }) };
}

/**
 * Drops only undefined, so that spreading the result can't wipe out a value set earlier. Empty
 * texts stay.
 */
function withoutMissing<T extends object>(members: T): Partial<T> {
  return Object.fromEntries(Object.entries(members).filter(([, value]) => value !== undefined)) as Partial<T>;
}
