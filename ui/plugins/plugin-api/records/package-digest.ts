import { encodeText } from "../../../../shared/encode-text";
import { nextTurn } from "../../../../shared/fs/next-turn";
import { canonicalJson } from "../../../../shared/json/canonical-json";
import { hashOf } from "../../../../shared/json/digest";
import { isPlainObject } from "../../../../shared/json/values";
import { atOnce, inSlices, partsOf } from "../../../../shared/slices";
import { PLUGIN_LIMITS } from "./limits";
import { assertPluginManifestV2, type PackagedManifest, type PluginManifestV2 } from "./manifest";
import { canonicalPluginPath } from "./package-path";

/** A file that a package's manifest names, with what it holds. */
export interface PluginDigestFile {
  readonly path: string;
  readonly bytes: Uint8Array;
}

/** What every digested package begins with, so that its digest is never that of anything else. */
const PREFIX = encodeText("quimbel-plugin-package-v2\0");
const LENGTH_BYTES = 8;
const EXECUTABLE_OR_STYLE = /\.(?:m?js|html?|css|wasm)$/;

/** The files that a package consists of beside its manifest, in the order in which they are digested. */
export function listDeclaredPackagePaths(manifest: PackagedManifest): readonly string[] {
  const { entry, styles = [], assets = [], editorExtensionBuild: build } = manifest;
  return Object.freeze([entry, ...styles, ...assets, ...(build ? [build.path] : [])]);
}

/** The one text of a manifest, whatever its author's spacing and order. */
export function canonicalManifestText(manifest: PluginManifestV2): string {
  return canonicalJson(manifest);
}

/** Whether a file runs or styles something, for which there is a limit of its own. */
export function isExecutableOrStyle(manifest: PackagedManifest, path: string): boolean {
  return path === manifest.entry || manifest.styles?.includes(path) === true || EXECUTABLE_OR_STYLE.test(path);
}

/**
 * The bytes whose SHA-256 names a package: its manifest and all of its files, each with its length before it. The files
 * may come in any order.
 */
export function computePluginPackageDigest(
  manifest: unknown,
  files: readonly PluginDigestFile[],
): Uint8Array<ArrayBuffer> {
  return atOnce(joinFields(fieldsOf(manifest, files)));
}

function fieldsOf(value: unknown, files: readonly PluginDigestFile[]): readonly Uint8Array[] {
  const manifest = assertPluginManifestV2(value);
  if (manifest.runtime === "live-sandboxed") {
    throw new TypeError("live-sandboxed bundles do not have packaged digest input.");
  }
  const paths = listDeclaredPackagePaths(manifest);
  const mismatch = "Package digest files must exactly match declared package paths.";
  if (!Array.isArray(files) || files.length !== paths.length) throw new TypeError(mismatch);
  const bytesOf = new Map<string, Uint8Array>();
  let size = 0;
  for (const file of files) {
    const isFile =
      isPlainObject(file) && canonicalPluginPath(file["path"]) !== null && file["bytes"] instanceof Uint8Array;
    const { path, bytes } = file as PluginDigestFile;
    if (!isFile || bytesOf.has(path)) throw new TypeError("Invalid or duplicate package digest file.");
    if (bytes.length > PLUGIN_LIMITS.executableOrStyleFileBytes && isExecutableOrStyle(manifest, path)) {
      throw new RangeError("Executable and stylesheet files exceed their per-file byte limit.");
    }
    bytesOf.set(path, bytes);
    size += bytes.length;
  }
  if (!paths.every((path) => bytesOf.has(path))) throw new TypeError(mismatch);
  const manifestBytes = encodeText(canonicalManifestText(manifest));
  if (size + manifestBytes.length > PLUGIN_LIMITS.packageBytes) {
    throw new RangeError("Package digest input exceeds package byte limit.");
  }
  return [manifestBytes, ...paths.flatMap((path) => [encodeText(path), bytesOf.get(path)!])];
}

/** The digest that names a package. */
export async function digestPluginPackage(manifest: unknown, files: readonly PluginDigestFile[]): Promise<string> {
  // A package may be large: joining its files and handing them over each take a while.
  const input = await inSlices(joinFields(fieldsOf(manifest, files)));
  await nextTurn();
  return computeSha256Digest(input);
}

/** Each field after its length: eight bytes, the highest first. */
function* joinFields(fields: readonly Uint8Array[]): Generator<void, Uint8Array<ArrayBuffer>> {
  const size = fields.reduce((sum, field) => sum + LENGTH_BYTES + field.length, PREFIX.length);
  const joined = new Uint8Array(size);
  const view = new DataView(joined.buffer);
  joined.set(PREFIX);
  let at = PREFIX.length;
  for (const field of fields) {
    view.setBigUint64(at, BigInt(field.length));
    const start = at + LENGTH_BYTES;
    yield* partsOf(field, (part, offset) => joined.set(part, start + offset));
    at = start + field.length;
  }
  return joined;
}

/** The digest of bytes as manifests, approvals and revisions write it. */
export async function computeSha256Digest(bytes: Uint8Array): Promise<string> {
  return `sha256:${await hashOf(bytes)}`;
}
