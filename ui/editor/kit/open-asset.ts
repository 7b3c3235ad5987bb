import { showToast } from "../../kit/toast";
import type { AssetReferenceOptions } from "../../vault/data-layer/operations/assets";
import { openImageViewer } from "./image-viewer";
import { isImageTarget } from "./preview/asset-links";
import { previewServices } from "./preview/services";

/** What the opener of files may want to know: who asks, and how the file is named there. */
export type OpenAssetOptions = Readonly<Record<string, unknown>>;

/** Finds the files that texts name. */
export interface AssetVault {
  resolveAssetPath?(reference: string, options?: AssetReferenceOptions): Promise<string | null>;
  /** An address under which the window can show a file. */
  getAssetUrl?(reference: string, options?: AssetReferenceOptions): Promise<string | null>;
}

/** Opens a file that a link or an embed names. The workspace comes first: it shows files in a pane of their own. */
export async function openAssetTarget(
  vault: AssetVault | null,
  target: string,
  options: OpenAssetOptions = {},
): Promise<boolean> {
  let path: string | null = null;
  try {
    const { sourceNoteId, besideNote } = options;
    // A wikilink counts from the vault's root, unless it says otherwise.
    const isFromNote = typeof sourceNoteId === "string" && (besideNote === true || target.startsWith("."));
    const standsIn = typeof sourceNoteId === "string" ? { standsIn: sourceNoteId } : {};
    const from = isFromNote ? { sourceNoteId } : standsIn;
    path = (await vault?.resolveAssetPath?.(target, from)) ?? null;
  } catch {
    // The opener may know better where the file is.
  }
  if (path !== null) {
    const request = new CustomEvent("quimbel:openAsset", { cancelable: true, detail: { path, floating: true } });
    if (!window.dispatchEvent(request)) return true;
  }
  if (await previewServices().openAsset?.(path ?? target, options)) return true;
  if (path !== null && (await showImage(vault, path))) return true;
  showToast({ message: path === null ? `“${target}” is not in the vault.` : `Quimbel can't show “${path}”.` });
  return false;
}

/** A picture needs no page to be shown. */
async function showImage(vault: AssetVault | null, path: string): Promise<boolean> {
  const address = isImageTarget(path) && (await vault?.getAssetUrl?.(path));
  if (address) openImageViewer(address, { title: path, path });
  return Boolean(address);
}
