/*
 * Judges a listing of an installed package's files against its manifest, working only on the
 * values handed in and not on the disk. The manifest is validated first, then each entry goes
 * through `checkEntry`, which shares the expected paths, the found paths and the issue list with
 * its caller. Missing files and the total size can be judged only after that loop. The gates
 * before the loop end the check at once; from there on, issues pile up so that one call reports
 * them together.
 */
import { isPlainObject } from "../../../shared/json/values";
import { type ContractIssue, contractIssue } from "./issues";
import { PLUGIN_LIMITS } from "./limits";
import { type PackagedManifest, validatePluginManifestV2 } from "./manifest";
import { isExecutableOrStyle, listDeclaredPackagePaths } from "./package-digest";
import { canonicalPluginPath } from "./package-path";

/** Something that lies in the folder of an installed package. */
export interface PluginPayloadEntry {
  /** From the package's folder. */
  readonly path: string;
  /**
   * Only "file" passes. A listed directory refuses the whole payload, even when the files in it
   * are fine.
   */
  readonly kind: "file" | "symlink" | "directory" | "other";
  readonly sizeBytes: number;
  /** Of every file but the manifest. */
  readonly sha256?: string;
  readonly escapesPackageRoot?: true;
}

export type PluginPayloadCheck =
  | { readonly ok: true; readonly declaredPaths: readonly string[]; readonly totalBytes: number }
  | { readonly ok: false; readonly issues: readonly ContractIssue[] };

/**
 * Needed in each payload, though `checkEntry` neither puts this name through `canonicalPluginPath`
 * nor expects a digest for it.
 */
const MANIFEST = "manifest.json";

/**
 * Compares what lies in a package's folder with its manifest: only the files that it names, each exactly as its digest
 * says. Takes anything, and finds everything.
 */
export function validateInstalledPluginPayload(manifestValue: unknown, payload: unknown): PluginPayloadCheck {
  const result = validatePluginManifestV2(manifestValue);
  if (!result.ok) return result;
  const { manifest } = result;
  const { packageFiles, packageBytes } = PLUGIN_LIMITS;
  // Has to come before the paths are listed: past this point the manifest is a `PackagedManifest`,
  // with the integrity map that `checkEntry` reads.
  if (manifest.runtime === "live-sandboxed") {
    const message = "live-sandboxed bundles are not installed package payloads.";
    return refused([contractIssue("package.invalid-payload", "/", message)]);
  }
  // Bounds the loop below. The manifest counts too, as one of the `packageFiles` entries.
  if (!Array.isArray(payload) || payload.length > packageFiles) {
    return refused([contractIssue("package.size-limit", "/", `Payload may contain at most ${packageFiles} files.`)]);
  }

  const declaredPaths = listDeclaredPackagePaths(manifest);
  const expected = new Set([MANIFEST, ...declaredPaths]);
  const found = new Set<string>();
  const issues: ContractIssue[] = [];
  let totalBytes = 0;
  for (const [index, entry] of payload.entries()) {
    totalBytes += checkEntry(entry, `/payload/${index}`, manifest, expected, found, issues);
  }
  for (const path of expected) {
    // A symlink or directory never gets into `found`, so an entry of that kind at a declared path
    // yields two issues: its own and a missing file.
    if (found.has(path)) continue;
    issues.push(contractIssue("package.missing-file", "/payload", `Missing required payload file "${path}".`));
  }
  if (totalBytes > packageBytes) {
    issues.push(contractIssue("package.size-limit", "/payload", "Installed payload exceeds the total byte limit."));
  }
  return issues.length > 0 ? refused(issues) : Object.freeze({ ok: true, declaredPaths, totalBytes });
}

/**
 * Freezes the very array it is given, so nothing can be pushed to it afterwards.
 */
function refused(issues: readonly ContractIssue[]): PluginPayloadCheck {
  return Object.freeze({ ok: false, issues: Object.freeze(issues) });
}

/** Gives how many bytes the entry adds to the package, and notes its path among the `found` ones. */
function checkEntry(
  entry: unknown,
  at: string,
  manifest: PackagedManifest,
  expected: ReadonlySet<string>,
  found: Set<string>,
  issues: ContractIssue[],
): number {
  // Gives 0 so that `return report(...)` ends the check with no bytes counted. Called without
  // `return`, it notes the issue and the checks go on.
  const report = (code: string, path: string, message: string) => {
    issues.push(contractIssue(`package.${code}`, path, message));
    return 0;
  };
  const path = isPlainObject(entry) ? entry["path"] : null;
  if (!isPlainObject(entry) || typeof path !== "string" || (path !== MANIFEST && canonicalPluginPath(path) === null)) {
    return report("invalid-payload", `${at}/path`, "Invalid canonical payload path.");
  }
  if (entry["kind"] === "symlink") return report("symlink", at, "Symlinks are not valid installed plugin payload.");
  if (entry["kind"] !== "file") return report("invalid-payload", at, "Payload entries must be ordinary files.");
  if (entry["escapesPackageRoot"] === true) {
    report("escape", at, "Filesystem containment evidence shows a package-root escape.");
  }
  // The first entry with a path wins; the size and digest of a second are not looked at.
  if (found.has(path)) return report("duplicate-file", `${at}/path`, `Duplicate payload file "${path}".`);
  found.add(path);
  if (!expected.has(path)) report("undeclared-file", `${at}/path`, `Undeclared payload file "${path}".`);
  // Strings, fractions and missing sizes all become -1 and fail the next test, while an empty file
  // with size 0 passes.
  const size = Number.isSafeInteger(entry["sizeBytes"]) ? Number(entry["sizeBytes"]) : -1;
  if (size < 0) return report("invalid-payload", `${at}/sizeBytes`, "Invalid payload byte size.");
  if (size > PLUGIN_LIMITS.executableOrStyleFileBytes && isExecutableOrStyle(manifest, path)) {
    report("size-limit", at, "Entry and stylesheet files have a 2 MiB per-file limit.");
  }
  if (path === MANIFEST) {
    if (size > PLUGIN_LIMITS.manifestBytes) report("size-limit", at, "Manifest exceeds its byte limit.");
    if (entry["sha256"] !== undefined) {
      report("invalid-digest", `${at}/sha256`, "manifest.json is canonicalized, not integrity-mapped.");
    }
  } else {
    // `Object.hasOwn` keeps a path such as "constructor" from finding an inherited member in place
    // of a digest.
    const digest = Object.hasOwn(manifest.integrity, path) ? manifest.integrity[path] : undefined;
    if (entry["sha256"] !== digest) {
      report("invalid-digest", `${at}/sha256`, "Payload digest does not match the closed integrity map.");
    }
  }
  return size;
}
