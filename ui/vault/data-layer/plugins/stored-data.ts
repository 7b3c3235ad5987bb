/*
 * Keeps what plug-ins store in a vault: one JSON document for each plugin ID, and one bundle of
 * secrets for the whole vault. Reading turns bytes into documents, and a missing file is handed to
 * the decoders as null. Changes run as callbacks of `data.reviseDocument`, which get the current
 * bytes and answer with new ones, while whole documents are deleted under the lock for vault
 * configuration. Reads, changes and removals begin by making sure that the workspace is personal.
 */
import { isMissingEntryError } from "../../../../shared/fs/errors";
import { PLUGIN_LIMITS } from "../../../records/plugin-api/limits";
import { isCanonicalPluginId } from "../../../records/plugin-api/text-rules";
import {
  decodePluginSecretBundle,
  serializePluginSecretBundle,
  setPluginSecretRecord,
} from "../../../records/plugin-services/secret-bundle";
import {
  applyPluginStorageMutations,
  assertReviewed,
  choicesInPluginStorage,
  decodePluginStorageDocument,
  encodePluginStorageDocument,
  inspectPluginStorage,
  PluginStorageError,
} from "../../../records/plugin-services/storage-document";
import type { DataLayerInternals } from "../internals";
import type { PluginOperations } from "../operations/plugins";
import { PLUGIN_DATA_FOLDER, PLUGIN_SECRETS_PATH } from "../vault-files";
import { WorkspacePolicyError } from "../workspace/workspace-context";
import { isPlainFile } from "../writing/file-comparison";
import { ifStill, untilReplaced } from "../writing/replacing";
import { readOrNull } from "../writing/vault-documents";

type StoredDataOperations = Pick<
  PluginOperations,
  | "getPluginData"
  | "updatePluginData"
  | "onPluginDataChange"
  | "listPluginDataNamespaces"
  | "inspectPluginDataNamespace"
  | "removePluginDataNamespace"
  | "getVaultPluginSecrets"
  | "updateVaultPluginSecretRecord"
  | "onVaultPluginSecretsChange"
>;

export function storedDataOperations(data: DataLayerInternals): StoredDataOperations {
  // The ID becomes a file name here, so the workspace and the ID are both checked before there is
  // a path to read or write.
  const pathOf = (pluginId: string) => {
    assertPersonal(data);
    if (!isCanonicalPluginId(pluginId)) throw new TypeError("Plugin data belongs to a canonical plugin ID.");
    return `${PLUGIN_DATA_FOLDER}/${pluginId}.json`;
  };
  return {
    getPluginData: async (pluginId) => decodePluginStorageDocument(await readOrNull(data.fs, pathOf(pluginId))),
    updatePluginData: async (pluginId, mutations) =>
      data.reviseDocument(pathOf(pluginId), (current) => {
        const { document, changedKeys } = applyPluginStorageMutations(decodePluginStorageDocument(current), mutations);
        // Mutations that change no key give null in place of bytes, so nothing is encoded, and the
        // caller gets an empty list of keys.
        const bytes = changedKeys.length > 0 ? encodePluginStorageDocument(document) : null;
        return { bytes, value: changedKeys };
      }),
    // This one isn't async: a bad ID or another workspace throws at once here, where the methods
    // above reject their promise.
    onPluginDataChange: (pluginId, listener) => data.index.subscribeVaultFile(pathOf(pluginId), listener),
    listPluginDataNamespaces: () => listDocuments(data),
    inspectPluginDataNamespace: async (pluginId) => inspectPluginStorage(await readOrNull(data.fs, pathOf(pluginId))),
    async removePluginDataNamespace(pluginId, revision, { keepsChoices = false } = {}) {
      const path = pathOf(pluginId);
      // This read only chooses the way. Without choices to keep, the whole file goes; otherwise it
      // is rewritten. Both ways compare the revision again with the bytes they find, since the
      // file may change in between.
      if (!keepsChoices || !choicesInPluginStorage(await readOrNull(data.fs, path))) {
        await removeDocument(data, path, revision);
        return;
      }
      await data.reviseDocument(path, (current) => {
        // The revision is checked against the same bytes that the choices are taken from, so
        // nothing unseen is dropped.
        assertReviewed(current, revision);
        return { bytes: choicesInPluginStorage(current), value: undefined };
      });
    },

    async getVaultPluginSecrets() {
      assertPersonal(data);
      return decodePluginSecretBundle(await readSecrets(data));
    },
    async updateVaultPluginSecretRecord(name, record) {
      assertPersonal(data);
      const read = () => readSecrets(data);
      const revise = (current: Uint8Array | null) => {
        const bundle = decodePluginSecretBundle(current);
        // Taking away a record that the bundle doesn't have is no change, so null is returned and
        // no bundle is serialized.
        const isGone = record === null && !bundle.has(name);
        const next = isGone ? null : serializePluginSecretBundle(setPluginSecretRecord(bundle, name, record));
        return { bytes: next, value: undefined };
      };
      // The bounded read goes along, so that a revision keeps to the same size limit as
      // `getVaultPluginSecrets`.
      await data.reviseDocument(PLUGIN_SECRETS_PATH, revise, read);
    },
    onVaultPluginSecretsChange: (listener) => data.index.subscribeVaultFile(PLUGIN_SECRETS_PATH, listener),
  };
}

/** Code of a plug-in runs in the person's own vault alone, and so does what it keeps. */
export function assertPersonal(data: DataLayerInternals): void {
  if (data.workspace.context.kind !== "personal" || !data.workspace.isPersonal) {
    throw new WorkspacePolicyError("owner-controlled-metadata", "metadata");
  }
}

async function listDocuments(data: DataLayerInternals): Promise<readonly string[]> {
  assertPersonal(data);
  const ids: string[] = [];
  try {
    for await (const { kind, path } of data.fs.list(PLUGIN_DATA_FOLDER)) {
      // The added 1 drops the slash after the folder: what is left of the path is "abc.json", and
      // the ID is "abc". A name without that ending stays as it is, which is why the next line
      // tests the ending, too.
      const id = path.slice(PLUGIN_DATA_FOLDER.length + 1).replace(/\.json$/, "");
      if (kind === "file" && path.endsWith(".json") && isCanonicalPluginId(id)) ids.push(id);
    }
  } catch (error) {
    // Without the folder, no plug-in has stored anything yet, and the list is empty. Other
    // failures go on to the caller.
    if (!isMissingEntryError(error)) throw error;
  }
  return ids;
}

/** A larger file than there can be isn't read at all. */
async function readSecrets({ fs }: DataLayerInternals): Promise<Uint8Array | null> {
  try {
    return await fs.readBounded(PLUGIN_SECRETS_PATH, PLUGIN_LIMITS.secretBundleBytes);
  } catch (error) {
    if (isMissingEntryError(error)) return null;
    throw error;
  }
}

/** Somebody has seen what goes. Whatever came since then stays. */
function removeDocument(data: DataLayerInternals, path: string, revision: string): Promise<void> {
  return data._lockedVaultConfigWrite(path, async () => {
    const stat = await data.fs.stat(path);
    // A path with nothing there passes, and the revision check below decides about it.
    if (stat && !isPlainFile(stat)) {
      throw new PluginStorageError("plugin-data.invalid", "Plugin data is not an ordinary file.");
    }
    await untilReplaced(path, async () => {
      // Read inside the callback, so that each run of it compares the revision with what is there
      // by then.
      const bytes = await readOrNull(data.fs, path);
      assertReviewed(bytes, revision);
      if (!bytes) return;
      // The condition is made from the bytes just checked, which ties the deletion to them and not
      // to whatever has the path later.
      const condition = await ifStill(bytes);
      await data._mutateSynced([path], () => data.fs.delete(path, condition));
    });
    // Listeners hear of it after the deletion, and also if there was no file left to delete.
    data.index.notifyVaultFileChanged(path, "deleted");
  });
}
