/*
 * Reads and changes the settings that a vault stores, with a document for each concern. Simple
 * documents are edited in place through `updateDocument`, whose callback tells whether anything
 * changed. Those that need the file's exact bytes, or a comparison with what an editor began from,
 * go through `_updateSettings`, which hands over the present content and takes back the new bytes.
 * An edit can thus be merged or refused instead of replacing what was saved in between.
 */
import { asPlainObject, cloneJson, isPlainObject, jsonEqual, type PlainObject } from "../../../../shared/json/values";
import { NOTE_TYPE_REGISTRY_PATH, PROPERTY_ORDER_PATH, TAG_REGISTRY_PATH } from "../../../note/registry-files";
import type { TagRegistry } from "../../../note/tags/records";
import {
  absentNoteTypeSnapshot,
  parseNoteTypeRegistryDocument,
  unreadableNoteTypeSnapshot,
} from "../../../note/types/registry-file";
import {
  NoteTypeRegistryError,
  type NoteTypeSavePorts,
  repairNoteTypeRegistry,
  saveNoteTypeRegistry,
} from "../../../note/types/registry-save";
import { parseTasksViewConfig, serializeTasksViewConfig } from "../../../records/search/tasks-view";
import { mergeTasksViewConfig } from "../../../records/search/tasks-view-merge";
import { applyFavouritesEdit } from "../../favourites/edit";
import { emptyFavouritesDocument, parseFavourites } from "../../favourites/replica";
import { propertyDefinitionOperations } from "../audit/property-definitions";
import type { DataLayerInternals } from "../internals";
import type { FlatSettings, FlatSettingsReviser, SettingsOperations } from "../operations/settings";
import {
  AI_SECRETS_PATH,
  FAVOURITES_PATH,
  GENERAL_SETTINGS_PATH,
  STYLE_SETTINGS_PATH,
  TASKS_VIEW_PATH,
  VAULT_NAME_PATH,
} from "../vault-files";
import { noteNotFoundError } from "../workspace/workspace";
import {
  encodeDocument,
  parseJson,
  readDocument,
  readOrNull,
  unlessUnreadable,
  updateDocument,
} from "../writing/vault-documents";

const MAX_VAULT_NAME_LENGTH = 120;

/** The vault's own documents of settings. */
export function settingsOperations(data: DataLayerInternals): SettingsOperations {
  return {
    ...propertyDefinitionOperations(data),
    getTagRegistry: async () => (await readDocument(data, TAG_REGISTRY_PATH)) as TagRegistry,
    // `change` edits the registry in place and returns whether it did; the same object is then
    // handed back as the result.
    changeTagRegistry: (change) =>
      updateDocument(data, TAG_REGISTRY_PATH, (document) => {
        const registry = document as TagRegistry;
        return { changed: change(registry), value: registry };
      }),
    async getPropertyOrder(noteId) {
      const { [noteId]: order } = await unlessUnreadable(readDocument(data, PROPERTY_ORDER_PATH), {});
      // Null means that no order is kept, which differs from an empty one. Entries that aren't
      // strings are dropped: ["a", 3, "b"] is read as ["a", "b"].
      return Array.isArray(order) ? order.filter((key) => typeof key === "string") : null;
    },
    putPropertyOrder: (noteId, order) => putPropertyOrder(data, noteId, order),
    renameInPropertyOrders: (from, to) => renameInPropertyOrders(data, from, to),

    getFavourites: async () =>
      parseFavourites((await readOrNull(data.fs, FAVOURITES_PATH)) ?? emptyFavouritesDocument()),
    updateFavourites: (edit) => updateFavourites(data, edit),

    getNoteTypeDefs: () => getNoteTypeDefs(data),
    // The ports are made anew for each request, so their workspace guard dates from its start.
    // Being `async`, this turns a throw while making them into a rejection.
    putNoteTypeDefs: async (request) => saveNoteTypeRegistry(request, noteTypePorts(data)),
    repairNoteTypeDefs: async (request) => repairNoteTypeRegistry(request, noteTypePorts(data)),

    async readVaultTasksViewConfig() {
      const bytes = await readOrNull(data.fs, TASKS_VIEW_PATH);
      // A missing file passes through as null and isn't parsed.
      return bytes && parseTasksViewConfig(bytes);
    },
    updateVaultTasksViewConfig: (request) => updateTasksView(data, request),

    getVaultName: () => readVaultName(data),
    putVaultName: (name) => putVaultName(data, name),
    onVaultNameChange: (listener) => data.index.subscribeVaultFile(VAULT_NAME_PATH, listener),

    getVaultGeneralSettings: () => data._readJson(GENERAL_SETTINGS_PATH, null),
    reviseVaultGeneralSettings: (revise) => reviseFlatSettings(data, GENERAL_SETTINGS_PATH, revise),
    getVaultStyleSettings: () => data._readJson(STYLE_SETTINGS_PATH, null),
    reviseVaultStyleSettings: (revise) => reviseFlatSettings(data, STYLE_SETTINGS_PATH, revise),

    reviseVaultAiSecrets: (revise) => reviseFlatSettings(data, AI_SECRETS_PATH, revise),
    onVaultAiSecretsChange: (listener) => data.index.subscribeVaultFile(AI_SECRETS_PATH, listener),

    // The prefix keeps a shared space and a personal vault apart even if their ids are equal.
    // Encoding also covers the colon, so the first one in the key is the separator: the id "a:b"
    // gives "shared:a%3Ab".
    getLocalSettingsScopeKey() {
      const { context } = data.workspace;
      if (context.kind === "shared-workspace") return `shared:${encodeURIComponent(context.shareSpaceId)}`;
      const identity = data.getPersonalPluginVaultIdentity();
      if (!identity) throw new Error("A vault identity is required for local settings");
      return `personal:${encodeURIComponent(identity)}`;
    },
  };
}

/** Settings that belong to the whole vault are their owner's, in a shared workspace too. */
function assertCanChangeSettings(data: DataLayerInternals): void {
  if (!data.workspace.isPersonal) data._assertWorkspaceMetadataMutation("metadata");
}

async function putPropertyOrder(data: DataLayerInternals, noteId: string, order: readonly string[]): Promise<void> {
  const meta = data.index.getNoteMeta(noteId);
  // A note in the index is judged by its own rule. One that isn't there counts as not found in a
  // shared workspace, while in a personal one its order is stored all the same.
  if (meta) data._assertNoteMutation(meta, "metadata");
  else if (!data.workspace.isPersonal) throw noteNotFoundError(noteId);
  if (meta?.locked) throw new Error("The names of a locked note's properties are kept in the note alone.");
  await replacePropertyOrder(data, noteId, order);
}

/** Without an order, forgets the one that the note had. */
export async function replacePropertyOrder(
  data: DataLayerInternals,
  noteId: string,
  order: readonly string[] | null,
): Promise<void> {
  await updateDocument(data, PROPERTY_ORDER_PATH, (orders) => {
    // Worked out before the edit below. A missing entry is taken as null, so forgetting an order
    // that was never kept is no change.
    const changed = !jsonEqual(orders[noteId] ?? null, order);
    // An empty array is still an order and is stored; only null removes the entry.
    if (order) orders[noteId] = order;
    else delete orders[noteId];
    return { changed, value: undefined };
  });
}

async function renameInPropertyOrders(data: DataLayerInternals, from: string, to: string): Promise<void> {
  assertCanChangeSettings(data);
  await updateDocument(data, PROPERTY_ORDER_PATH, (orders) => {
    let changed = false;
    for (const [id, order] of Object.entries(orders)) {
      if (!Array.isArray(order) || !order.includes(from)) continue;
      // An existing `to` is dropped first, so the name can't occur twice, and the renamed key
      // keeps the place of `from`. Renaming a to b in ["a", "b", "c"] leaves ["a", "c"], then
      // gives ["b", "c"].
      orders[id] = order.filter((key) => key !== to).map((key) => (key === from ? to : key));
      changed = true;
    }
    return { changed, value: undefined };
  });
}

async function updateFavourites(
  data: DataLayerInternals,
  given: Parameters<SettingsOperations["updateFavourites"]>[0],
): ReturnType<SettingsOperations["updateFavourites"]> {
  assertCanChangeSettings(data);
  // Copied before the update begins, so that later changes to the caller's object don't reach it.
  const edit = cloneJson(given);
  return data._updateSettings(FAVOURITES_PATH, (current) => {
    const empty = emptyFavouritesDocument();
    // The revision is compared with the text of the empty document, which is what a reader gets
    // when there is no file. Only an edit begun from that may create the file; any other had seen
    // content that is now gone.
    if (!current && edit.baseRevision !== new TextDecoder().decode(empty)) {
      throw new Error("Favourites disappeared after editing began; recover the existing settings before saving");
    }
    const bytes = applyFavouritesEdit(current ?? empty, edit);
    return { bytes, value: parseFavourites(bytes) };
  });
}

async function getNoteTypeDefs(data: DataLayerInternals): ReturnType<SettingsOperations["getNoteTypeDefs"]> {
  // Taken before the read and called after it on both ways out, so that neither a result nor a
  // failure is reported once the guard refuses.
  const check = data.workspace.guard();
  let bytes: Uint8Array | null;
  try {
    bytes = await readNoteTypeFile(data);
  } catch {
    check();
    return unreadableNoteTypeSnapshot();
  }
  check();
  return bytes ? parseNoteTypeRegistryDocument(bytes).snapshot : absentNoteTypeSnapshot();
}

async function readNoteTypeFile(data: DataLayerInternals): Promise<Uint8Array | null> {
  try {
    const stat = await data.fs.stat(NOTE_TYPE_REGISTRY_PATH);
    if (!stat) return null;
    // The `await` matters: without it a failed read would reject outside this `try` and miss the
    // error below. A folder or a symbolic link isn't read and ends in that error too.
    if (stat.kind === "file" && !stat.symbolicLink) return await data.fs.read(NOTE_TYPE_REGISTRY_PATH);
  } catch {
    // Told below, as for a folder of that name.
  }
  // Null is returned only when nothing is at the path. Everything else that prevents reading
  // throws, so a save can't take an unreadable registry for an absent one.
  const snapshot = unreadableNoteTypeSnapshot();
  throw new NoteTypeRegistryError("note-type-defs-unreadable", "The note-type registry could not be read.", snapshot);
}

function noteTypePorts(data: DataLayerInternals): NoteTypeSavePorts {
  const check = data.workspace.guard();
  return {
    // Reads through `readNoteTypeFile`, so that a save, too, tells an absent file from an
    // unreadable one. The guard is called again after `change`, because the workspace may have
    // changed while that was awaited.
    updateFile: (change) =>
      data._updateSettings(
        NOTE_TYPE_REGISTRY_PATH,
        async (current) => {
          check();
          const changed = await change(current);
          check();
          return changed;
        },
        () => readNoteTypeFile(data),
      ),
    keepCopy: (bytes) =>
      data.preserveSyncPreimage({
        path: NOTE_TYPE_REGISTRY_PATH,
        bytes,
        source: "live-edit",
        reason: "before explicit note-type registry repair",
        retention: "safety-trash",
      }),
    async findLockedTemplate(titles) {
      // A title can resolve to several notes, and one locked note among them is enough. The first
      // such title is returned, or null.
      const isLocked = (title: string) =>
        data.resolveAllForTitle(title).some(({ id }) => data.index.getNoteMeta(id)?.locked);
      return titles.find(isLocked) ?? null;
    },
  };
}

async function updateTasksView(
  data: DataLayerInternals,
  given: Parameters<SettingsOperations["updateVaultTasksViewConfig"]>[0],
): ReturnType<SettingsOperations["updateVaultTasksViewConfig"]> {
  assertCanChangeSettings(data);
  const { base, next } = cloneJson(given);
  return data._updateSettings(TASKS_VIEW_PATH, (current) => {
    // Without a file, a base means that the editor had seen settings which are now gone. If both
    // are missing, `next` is taken as it is; if there is a file, its content is merged with `base`
    // and `next`.
    if (!current && base) throw new Error("Tasks settings disappeared after editing began");
    const value = current ? mergeTasksViewConfig(base, parseTasksViewConfig(current), next) : next;
    return { bytes: serializeTasksViewConfig(value), value };
  });
}

async function readVaultName(data: DataLayerInternals): Promise<string | null> {
  const document = await data._readJson<unknown>(VAULT_NAME_PATH, null);
  const name = isPlainObject(document) ? document["name"] : null;
  // A blank name counts as none; any other is returned as stored, without trimming.
  return typeof name === "string" && name.trim() !== "" ? name : null;
}

async function putVaultName(data: DataLayerInternals, given: string): Promise<void> {
  assertCanChangeSettings(data);
  // Trimmed first, then cut: 130 letters keep the first 120, and a name of spaces alone becomes
  // empty, which removes the stored name.
  const name = given.trim().slice(0, MAX_VAULT_NAME_LENGTH);
  await data.reviseDocument(VAULT_NAME_PATH, (current) => {
    const { name: present, ...others } = readNameDocument(current);
    const isSame = name === (typeof present === "string" ? present.trim() : "");
    // The file's other fields are kept, and its own `version` wins over the 1 given here. An empty
    // name spreads to nothing, so "Home" replaced by "" leaves the document without a `name`.
    const document = { version: 1, ...others, ...(name && { name }) };
    return { bytes: isSame ? null : encodeDocument(document), value: undefined };
  });
}

/** A file that can't be read says nothing worth keeping: the name is being given anew. */
function readNameDocument(bytes: Uint8Array | null): Readonly<PlainObject> {
  try {
    return asPlainObject(parseJson(bytes));
  } catch {
    return {};
  }
}

async function reviseFlatSettings(data: DataLayerInternals, path: string, revise: FlatSettingsReviser): Promise<void> {
  await data._updateSettings(path, async (current) => {
    const next = await revise(parseJson(current) as FlatSettings | null);
    // Asked only when there is something to write, so a `revise` that looks at the present
    // settings and returns null needs no right to change them. An empty object still counts as
    // something to write.
    if (next) assertCanChangeSettings(data);
    return { bytes: next && encodeDocument(next), value: undefined };
  });
}
