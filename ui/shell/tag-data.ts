/*
 * Adapts the open vault to the interface through which the tag registry reads and writes. Most
 * calls go straight to the data layer. The search index is imported in the background, and until
 * it has come its two methods answer with undefined and a "loading" state, so callers can work
 * without it. A registry that can't be read is told to the user here and still fails for the
 * caller.
 */
import { isPlainObject } from "../../shared/json/values";
import { editorServices } from "../editor/kit/services";
import { TAG_REGISTRY_PATH } from "../note/registry-files";
import type { TagData } from "../note/tags/records";
import type { DataLayerInternals } from "../vault/data-layer/internals";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import { INLINE_TAGS_PATH } from "../vault/data-layer/vault-files";
import { keyedChangesOf } from "../vault/index/file-changes";
import { tellOfUnusableFile } from "./unusable-file-notice";

export type TaggedDocuments = VaultDataLayer & Pick<DataLayerInternals, "_readJson" | "fs">;

/** What the registry of tags reads of the open vault. */
export function tagDataOf(data: TaggedDocuments): TagData {
  let index: typeof import("../search/index/installed") | null = null;
  void import("../search/index/installed").then((loaded) => {
    index = loaded;
  });
  return {
    getTagRegistry: () =>
      data.getTagRegistry().catch((error: unknown) => {
        tellOfUnusableFile({
          path: TAG_REGISTRY_PATH,
          consequence: "tags have no colours",
          error,
          // The file is read first: if that fails again, the retry rejects and the editor's tags
          // aren't reloaded.
          async retry() {
            await data.getTagRegistry();
            await editorServices().tags?.()?.loadTagRegistry();
          },
        });
        // Thrown on, so that the caller learns of the failure and doesn't take it for an empty
        // registry.
        throw error;
      }),
    changeTagRegistry: (change) => data.changeTagRegistry(change),
    // Each device counts for itself.
    async getInlineTags() {
      // Null stands for no stored counts, be it that the file holds something other than a plain
      // object or that the fallback was used.
      const stored = await data._readJson<unknown>(INLINE_TAGS_PATH, null);
      return isPlainObject(stored) ? (stored as Record<string, number>) : null;
    },
    putInlineTags: (counts) => data.fs.write(INLINE_TAGS_PATH, new TextEncoder().encode(JSON.stringify(counts))),
    listFiles: () => data.listFiles(),
    get: async (noteId) => ({ content: await data.readNoteBody(noteId) }),
    subscribeChanges: (listener) => data.onVaultChange((event) => listener(keyedChangesOf(event))),
    onRegistryChange: (listener) => data.onVaultFileChange(TAG_REGISTRY_PATH, listener),
    getNoteInlineTags: (noteId) => index?.getNoteInlineTags(noteId),
    getSearchIndexStatus: () => index?.getSearchIndexStatus() ?? { state: "loading" },
  };
}
