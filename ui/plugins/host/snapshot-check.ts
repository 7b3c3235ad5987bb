/*
 * Checks a stored plug-in package again through a lease and gives back a frozen result, or throws
 * a refusal. A packaged plug-in passes its manifest, owner, list of paths, manifest bytes, files
 * and package digest in that order, each step relying on the ones before it. A live plug-in is one
 * bundle file whose id and revision must match the lease. The lease is only read here, never
 * released.
 */
import { encodeText } from "../../../shared/encode-text";
import { verifyEditorExtensionBuildProof } from "../../records/plugin-api/build-proof";
import { LIVE_BUNDLE_FILE } from "../../records/plugin-api/constants";
import { decodeLivePluginBundle, type LivePluginBundle } from "../../records/plugin-api/live-bundle";
import { type LiveManifest, type PackagedManifest, validatePluginManifestV2 } from "../../records/plugin-api/manifest";
import {
  canonicalManifestText,
  computeSha256Digest,
  digestPluginPackage,
  listDeclaredPackagePaths,
} from "../../records/plugin-api/package-digest";
import type { PackagedRuntime } from "../../records/plugin-api/package-files";
import { sameBytes } from "../../vault/data-layer/writing/file-comparison";
import { PluginHostError } from "../contracts/errors";
import type { PluginSnapshotLease } from "../contracts/inventory";

/** A package whose every byte was compared with what its digest promises. */
export interface VerifiedPluginSnapshot {
  readonly pluginId: string;
  readonly digest: string;
  readonly manifest: PackagedManifest;
  /** All but the manifest. */
  readonly files: ReadonlyMap<string, Uint8Array<ArrayBuffer>>;
}

/** Checks a stored package once more before anything of it runs: what lies on a disk can change there. */
export async function verifyPluginSnapshot(
  lease: PluginSnapshotLease,
  { runtime = "native" }: { readonly runtime?: PackagedRuntime } = {},
): Promise<VerifiedPluginSnapshot> {
  const checked = validatePluginManifestV2(lease.manifest);
  const manifest = checked.ok ? checked.manifest : null;
  // A failed validation leaves null, whose runtime reads as undefined and so equals no requested
  // runtime. A valid manifest for the other runtime is refused with the same code.
  if (manifest?.runtime !== runtime) {
    throw refusal("snapshot-invalid", "The approved packaged plugin snapshot manifest is invalid.");
  }
  if (lease.pluginId !== manifest.id) {
    throw refusal("snapshot-plugin-mismatch", "The plugin snapshot owner does not match its manifest.");
  }
  const declared = listDeclaredPackagePaths(manifest);
  const expected = new Set(["manifest.json", ...declared]);
  // With only main.js declared, two paths are expected. A third one makes the length 3, and the
  // package is refused before any of its files is read.
  if (lease.paths.length !== expected.size || !lease.paths.every((path) => expected.has(path))) {
    throw refusal("snapshot-payload-mismatch", "The immutable plugin snapshot payload is not closed.");
  }
  const manifestBytes = encodeText(canonicalManifestText(manifest));
  const stored = lease.getFile("manifest.json");
  if (!stored || !sameBytes(stored, manifestBytes)) {
    throw refusal("snapshot-corrupt", "The cached plugin manifest bytes failed verification.");
  }
  const files = new Map<string, Uint8Array<ArrayBuffer>>();
  for (const path of declared) {
    // So far only names were compared, so the bytes themselves can still be absent.
    const bytes = await lease.readFile(path);
    if (!bytes) throw refusal("snapshot-corrupt", `The cached plugin file "${path}" is missing.`);
    files.set(path, bytes);
  }
  // One pass says whether anything changed since the package was read, and only then which file it was.
  const digest = await digestPluginPackage(
    manifest,
    [...files].map(([path, bytes]) => ({ path, bytes })),
  );
  if (digest !== lease.digest) throw await findDamage(manifest, files);
  // Comes after the digest, so that the proof is taken from bytes that already matched.
  if (manifest.contributes.editorExtensions) checkBuildProof(manifest, files);
  return Object.freeze({ pluginId: manifest.id, digest, manifest, files });
}

/** A live plug-in whose text is still the one that its revision names. */
export interface VerifiedLiveSnapshot {
  readonly pluginId: string;
  readonly digest: string;
  readonly manifest: LiveManifest;
  readonly bundle: LivePluginBundle;
}

/**
 * `readFile` is called apart from its lease, so a lease has to supply one that works without
 * `this`.
 */
export async function verifyLiveSnapshot({
  pluginId,
  digest,
  readFile,
}: PluginSnapshotLease): Promise<VerifiedLiveSnapshot> {
  const bundle = await decodeLivePluginBundle(await readFile(LIVE_BUNDLE_FILE));
  if (bundle.pluginId === pluginId && bundle.revision === digest) {
    return Object.freeze({ pluginId, digest, manifest: bundle.manifest, bundle });
  }
  throw refusal("snapshot-corrupt", "The cached live plugin failed verification.");
}

/**
 * Gives the error back instead of throwing it. It names the first file whose hash differs from the
 * manifest's, and a file without an integrity entry differs too. If all of them match, only the
 * package as a whole can be blamed.
 */
async function findDamage(
  { integrity }: PackagedManifest,
  files: ReadonlyMap<string, Uint8Array>,
): Promise<PluginHostError> {
  for (const [path, bytes] of files) {
    if ((await computeSha256Digest(bytes)) === integrity[path]) continue;
    return refusal("snapshot-corrupt", `The cached plugin file "${path}" failed integrity verification.`);
  }
  return refusal("snapshot-corrupt", "The cached plugin package digest failed verification.");
}

function checkBuildProof(manifest: PackagedManifest, files: ReadonlyMap<string, Uint8Array>): void {
  const proof = files.get(manifest.editorExtensionBuild?.path ?? "");
  // Holds only while the entry is among the declared paths, since `files` was filled from those.
  const entryBytes = files.get(manifest.entry)!.length;
  const result = verifyEditorExtensionBuildProof(manifest, proof, { entryBytes });
  if (result.ok) return;
  // Only the first issue is reported, under its own code without the prefix that `refusal` adds.
  const [{ code, message }] = result.issues;
  throw new PluginHostError(code, message);
}

function refusal(code: string, message: string): PluginHostError {
  return new PluginHostError(`plugin.${code}`, message);
}
