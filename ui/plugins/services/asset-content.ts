import { decodeUtf8 } from "../../note/text/decode-utf8";
import type { FileViewerDeclaration } from "../../records/plugin-api/file-viewers";
import { PLUGIN_LIMITS } from "../../records/plugin-api/limits";
import { VaultReadError } from "../../vault/data-layer/operations/assets";
import { assetMimeTypeForPath, checkAssetAdmission } from "../../vault/fs/admission";
import { extensionOf } from "../../vault/fs/classification";
import { pluginError } from "./errors";

/** A file as the viewer of a plug-in gets it. */
export interface ViewerAssetContent {
  readonly extension: string;
  readonly mediaType: string;
  readonly content:
    | { readonly kind: "text"; readonly text: string }
    | { readonly kind: "bytes"; readonly bytes: Uint8Array };
}

/** Types that are text without saying so by their names. */
const TEXT_TYPES: readonly string[] = [
  ...["application/json", "application/xml", "application/yaml"],
  ...["application/x-subrip", "application/x-bibtex", "image/svg+xml"],
];

/** Refuses what can't name a file of the vault, whether or not there is one. */
export function requireAssetPath(path: string): void {
  const isInside = !path.includes("\\") && path.split("/").every((step) => !["", ".", ".."].includes(step));
  if (!isInside) throw pluginError("invalid-input", "The asset path is invalid.");
}

/** The text of a file that is one by its name and by its bytes. */
export function decodeIndexedTextAsset(path: string, bytes: Uint8Array): string {
  const mediaType = assetMimeTypeForPath(path);
  if (!mediaType?.startsWith("text/") && !TEXT_TYPES.includes(mediaType ?? "")) {
    throw mismatch("The indexed asset extension does not identify UTF-8 text.");
  }
  const text = bytes.includes(0) ? null : decodeUtf8(bytes);
  if (text === null) throw mismatch("The indexed text asset does not contain valid UTF-8 text.");
  if (!checkAssetAdmission(path, bytes, PLUGIN_LIMITS.assetReadMaxBytes).ok) {
    throw mismatch("The indexed text asset bytes do not match its extension.");
  }
  return text.startsWith("\ufeff") ? text.slice(1) : text;
}

/** Gives a file to the viewer that declared its kind, if its content is of that kind as well. */
export function admitViewerAssetContent(
  path: string,
  bytes: Uint8Array,
  viewer: Pick<FileViewerDeclaration, "extensions" | "mediaTypes" | "maxBytes" | "content">,
): ViewerAssetContent {
  const extension = extensionOf(path);
  if (!viewer.extensions.includes(extension)) {
    throw mismatch("The indexed asset extension is not declared by this viewer.");
  }
  if (bytes.byteLength > viewer.maxBytes) {
    throw new VaultReadError("size-limit", "The indexed asset exceeds this viewer declaration.");
  }
  const admission = checkAssetAdmission(path, bytes, viewer.maxBytes);
  if (!admission.ok || !viewer.mediaTypes.includes(admission.mime)) {
    throw mismatch("The indexed asset bytes, extension, and declared MIME type do not agree.");
  }
  const content =
    viewer.content === "text"
      ? ({ kind: "text", text: decodeIndexedTextAsset(path, bytes) } as const)
      : ({ kind: "bytes", bytes: bytes.slice() } as const);
  return Object.freeze({ extension, mediaType: admission.mime, content: Object.freeze(content) });
}

function mismatch(message: string): VaultReadError {
  return new VaultReadError("type-mismatch", message);
}
