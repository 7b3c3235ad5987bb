import { encodeText } from "../../../shared/encode-text";
import { canonicalJson } from "../../../shared/json/canonical-json";
import { hashInSlices, hashOf } from "../../../shared/json/digest";
import { isPlainObject } from "../../../shared/json/values";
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

/** The browser digests faster than our own steps, but holds up the caller's thread meanwhile: up to here, for 3 ms. */
const LONG_BYTES = 2 ** 20;

/**
 * The digest that names a package: of its manifest and all of its files, each with its length before it. The files may
 * come in any order.
 */
export async function digestPluginPackage(manifest: unknown, files: readonly PluginDigestFile[]): Promise<string> {
  const parts = withLengths(fieldsOf(manifest, files));
  return sizeOf(parts) > LONG_BYTES ? `sha256:${await hashInSlices(...parts)}` : computeSha256Digest(join(parts));
}

/** Each field after its length: eight bytes, the highest first. */
function withLengths(fields: readonly Uint8Array[]): readonly Uint8Array[] {
  const lengthOf = ({ length }: Uint8Array) => {
    const bytes = new Uint8Array(LENGTH_BYTES);
    new DataView(bytes.buffer).setBigUint64(0, BigInt(length));
    return bytes;
  };
  return [PREFIX, ...fields.flatMap((field) => [lengthOf(field), field])];
}

function sizeOf(parts: readonly Uint8Array[]): number {
  return parts.reduce((sum, { length }) => sum + length, 0);
}

function join(parts: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const joined = new Uint8Array(sizeOf(parts));
  let at = 0;
  for (const part of parts) {
    joined.set(part, at);
    at += part.length;
  }
  return joined;
}

/** The digest of bytes as manifests, approvals and revisions write it. */
export async function computeSha256Digest(bytes: Uint8Array): Promise<string> {
  return `sha256:${await (bytes.length > LONG_BYTES ? hashInSlices(bytes) : hashOf(bytes))}`;
}
