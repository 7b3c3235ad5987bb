/*
 * Saves, deletes and shows small pictures in a folder of the vault's configuration. Saving returns
 * the path, which the other two operations accept only if it fits one strict pattern, so they
 * can't be led to other files.
 */
import { VAULT_CONFIG_FOLDER } from "../../../note/registry-files";
import type { DataLayerInternals } from "../internals";
import type { AssetOperations } from "../operations/assets";
import type { AssetUrls } from "./asset-urls";

const IMAGES_FOLDER = `${VAULT_CONFIG_FOLDER}/property-images`;
/**
 * 2,097,152 bytes, and a file of exactly that size is still accepted.
 */
const MAX_IMAGE_BYTES = 2 * 1024 * 1024;
const EXTENSIONS: Readonly<Record<string, string>> = {
  "image/png": "png",
  "image/jpeg": "jpg",
  "image/gif": "gif",
  "image/webp": "webp",
  "image/bmp": "bmp",
  "image/avif": "avif",
};
const MIME_TYPES = new Map(Object.entries(EXTENSIONS).map(([type, extension]) => [extension, type]));
/**
 * Has to agree with the folder and the extensions above. The name has 1 to 100 characters and
 * can't start with a hyphen, and the group captures the extension.
 */
const IMAGE_PATH = /^\.quimbel\/property-images\/[a-z0-9][a-z0-9-]{0,99}\.(png|jpg|gif|webp|bmp|avif)$/;

type PropertyImageOperations = Pick<
  AssetOperations,
  "saveBooleanPropertyImage" | "deleteBooleanPropertyImage" | "getBooleanPropertyImageUrl"
>;

/** The pictures that stand for the values of yes-or-no properties. */
export function propertyImageOperations(data: DataLayerInternals, urls: AssetUrls): PropertyImageOperations {
  return {
    async saveBooleanPropertyImage(file) {
      if (file.size < 1 || file.size > MAX_IMAGE_BYTES) {
        throw new Error(`Boolean property images must be between 1 and ${MAX_IMAGE_BYTES} bytes.`);
      }
      // Asks for own keys only, because a type such as "constructor" would otherwise find an
      // inherited member.
      const extension = Object.hasOwn(EXTENSIONS, file.type) ? EXTENSIONS[file.type] : null;
      if (!extension) throw new Error("Boolean property images must be PNG, JPEG, GIF, WebP, BMP, or AVIF files.");
      const path = `${IMAGES_FOLDER}/${data.createId()}.${extension}`;
      // An id outside the pattern would make a file that could be neither shown nor deleted here,
      // so it fails before writing.
      if (!IMAGE_PATH.test(path)) throw new Error("Could not create a Boolean property image path.");
      await data.writeFileNew(path, new Uint8Array(await file.arrayBuffer()));
      return path;
    },
    async deleteBooleanPropertyImage(path) {
      if (!IMAGE_PATH.test(path)) throw new Error("Invalid Boolean property image path.");
      data.workspace.policy.assertCanMutate(path, "delete");
      const stat = await data.fs.stat(path);
      if (stat && stat.kind !== "file") throw new Error("Boolean property image is not a file.");
      const remove = () => data._mutateSynced([path], () => data.fs.delete(path));
      // A missing file isn't an error: its URL is still forgotten, but no deletion is announced.
      if (stat) await data._lockedVaultConfigWrite(path, remove);
      urls.forget(path);
      if (stat) data.index.notifyVaultFileChanged(path, "deleted");
    },
    async getBooleanPropertyImageUrl(path) {
      const extension = IMAGE_PATH.exec(path)?.[1];
      if (!extension) return null;
      data.workspace.policy.assertCanRead(path, "asset");
      // A picture that can't be loaded gives null like a malformed path, while a refusal by the
      // policy above is thrown.
      return urls.get(path, MIME_TYPES.get(extension)).catch(() => null);
    },
  };
}
