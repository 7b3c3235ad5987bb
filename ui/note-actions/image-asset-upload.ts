import { assetLinkText } from "../editor/kit/autocomplete/wikilink-candidates";
import type { LinkCandidate } from "../editor/kit/contracts/link-policy";
import { showImageNameDialog } from "../editor/kit/paste/image-name-dialog";
import { saveNewFile } from "../editor/kit/paste/insert-images";
import { getExtensionFromMime } from "../editor/kit/paste/transfers";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import type { AssetMeta } from "../vault/index/records";

export interface UploadedImage {
  /** Where the file is in the vault. */
  readonly path: string;
  /** How properties and notes refer to it. */
  readonly value: string;
}

const ACCEPTED = /^image\/(png|jpeg|gif|webp|bmp|avif|svg\+xml)$/i;

/** What storing a picture asks of the vault. */
export type PictureVault = Pick<
  VaultDataLayer,
  "listAssets" | "saveAsset" | "resolveAssetPath" | "statFile" | "workspacePolicy" | "getFile"
>;

/** Stores a picture for a note under a name that the person confirms. Null when it isn't stored. */
export async function uploadImageAsset(
  data: PictureVault,
  file: File | null | undefined,
  options: {
    /** The note that is to show it. Without one, it goes to the vault's attachments. */
    readonly noteId?: string | undefined;
    readonly promptForName?: boolean;
    readonly suggestedName?: string | null;
    readonly heading?: string;
    readonly subtitle?: string;
  } = {},
): Promise<UploadedImage | null> {
  if (!file || !ACCEPTED.test(file.type)) return null;
  const { promptForName = true, suggestedName, heading, subtitle } = options;
  const extension = getExtensionFromMime(file.type);
  const now = new Date().toISOString().slice(0, 19).replace(/[:.]/g, "-");
  const base = suggestedName || file.name.replace(/\.[^.]*$/, "").trim() || `image-${now}`;
  const chosen = promptForName
    ? await showImageNameDialog(null, base, extension, { heading, subtitle })
    : `${base}.${extension}`;
  if (!chosen) return null;

  const { path } = await saveNewFile(data, chosen, file, options.noteId ?? null);
  const assets = (await data.listAssets()).map(candidateOf);
  return { path, value: assetLinkText(assets.find(({ id }) => id === path) ?? candidateOf({ path }), assets) };
}

function candidateOf({ path }: Pick<AssetMeta, "path">): LinkCandidate {
  const at = path.lastIndexOf("/");
  const filename = path.slice(at + 1);
  return { id: path, title: filename, kind: "asset", filename, subdir: path.slice(0, Math.max(0, at)) };
}
