import type { DataLayerInternals } from "../../vault/data-layer/internals";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { changedBy, isFromHere } from "../../vault/index/changed-by";
import { fileChangesOf, newKeysOf } from "../../vault/index/file-changes";
import { fileKeyOf, notePath } from "../../vault/index/path-rules";
import { refreshBacklinkOccurrences } from "../../vault/references/backlink-occurrences";
import { whatPrivateMeans } from "../kit/agree-to-carry";
import type { BlockBacklinks } from "../kit/contracts/block-backlinks";
import { editorServices } from "../kit/services";
import { whenVaultChanges } from "../live-preview/vault-changes";
import type { PaneData } from "./contracts";
import { setNoteTags } from "./note-tags";
import { renameNoteWithLinkUpdates } from "./rename-note";

type OpenVault = VaultDataLayer & Pick<DataLayerInternals, "index">;

/**
 * Another program may only have given a note another name, and the file that is gone is often told before the new one:
 * nobody who writes in the note is to read that it was deleted.
 */
const RENAMED_WITHIN_MS = 1500;

/** The open vault as panes read and write it. */
export function createPaneData(vault: VaultDataLayer): PaneData {
  const data = vault as OpenVault;
  return {
    get: (noteId) => data.getForEditor(noteId),
    getMeta: (noteId) => data.getFile(noteId) ?? null,
    update: (noteId, fields, body, source) =>
      data.getFile(noteId)?.locked
        ? data.updateFromEditor(noteId, fields, body)
        : data.update(noteId, fields, body, source),
    setValues: (noteId, revise, by) => data.setValues(noteId, revise, by),
    addTag: (noteId, tag) => setNoteTags(data, noteId, { added: [tag], removed: [] }, "manual"),
    removeTag: (noteId, tag) => setNoteTags(data, noteId, { added: [], removed: [tag] }, "manual"),
    commitNoteTypeChange: (noteId, plan, options) => data.commitNoteTypeChange(noteId, plan, options),
    completeTaskOccurrence: (noteId, options) => data.completeTaskOccurrence(noteId, options),
    setMealStatus: (...args) => data.setMealStatus(...args),
    resumeHabit: (...args) => data.resumeHabit(...args),
    listTaskOccurrences: (noteId) => data.listTaskOccurrences(noteId),
    updateTaskRepeat: (noteId, rule, options) => data.updateTaskRepeat(noteId, rule, options),
    async allowWriting(noteId) {
      const meta = data.getFile(noteId);
      if (meta) await data.allowWriting(notePath(meta));
    },
    async saveAsUtf8(noteId) {
      const meta = data.getFile(noteId);
      if (meta) await data.saveAsUtf8(notePath(meta));
    },
    whatPrivateMeans: (noteId) => whatPrivateMeans(data, noteId),
    onAudienceChange(listener) {
      const stopFolders = editorServices().onSharedFoldersChange?.(listener);
      const stopChanges = whenVaultChanges(data, listener);
      return () => {
        stopFolders?.();
        stopChanges();
      };
    },
    getPropertyOrder: (noteId) => data.getPropertyOrder(noteId),
    putPropertyOrder: (noteId, keys) => data.putPropertyOrder(noteId, keys),
    async countBacklinks(noteId) {
      // The count needs the references of the whole vault, and is not worth holding up a start for.
      await data.reconcileStartupSources().catch(() => {});
      const { sourceCount } = await data.getFileReferences([{ kind: "note", id: noteId }], {
        limit: 0,
        withoutOwn: true,
      });
      return sourceCount;
    },
    onBacklinksChange(noteId, listener) {
      // Links change note by note, but the references that are counted follow only when all of a batch is written.
      let mayBeBehind = false;
      const stopLinks = data.index.links.watchBacklinks(noteId, () => {
        mayBeBehind = true;
        listener();
      });
      const stopChanges = data.onVaultChange(() => {
        if (mayBeBehind) listener();
        mayBeBehind = false;
      });
      return () => {
        stopLinks();
        stopChanges();
      };
    },
    onNoteDeleted(noteId, listener) {
      let key = noteId;
      let formerPath: string | null = null;
      let timer: ReturnType<typeof setTimeout> | undefined;
      const stop = data.onVaultChange((event) => {
        key = newKeysOf(event).get(key) ?? key;
        const change = fileChangesOf(event).findLast(({ id }) => id === key);
        const isDeleted = change?.kind === "deleted";
        const internal = isDeleted && isFromHere(change.origin);
        const isElsewhere = changedBy(change?.origin).kind === "device";
        if (change) formerPath = isDeleted && !internal && change.meta ? notePath(change.meta) : null;
        const tell = () => {
          if (!isDeleted) return;
          const deletion = { internal, isElsewhere, copy: data.copyOutsideOf(key), isUnshared: data.isUnshared(key) };
          clearTimeout(timer);
          if (internal || isElsewhere || deletion.isUnshared) listener(deletion);
          else timer = setTimeout(() => !data.getFile(key) && listener(deletion), RENAMED_WITHIN_MS);
        };
        const file = formerPath === null ? null : data.getFile(fileKeyOf(formerPath));
        if (!file) return void tell();
        // A program that had the file open from before it was a note here has saved it without the id.
        formerPath = null;
        data.ensureId(file.id).then((id) => id !== key && tell(), tell);
      });
      return () => {
        stop();
        clearTimeout(timer);
      };
    },
  };
}

/** Renames notes of the vault, and lets links follow. */
export function createNoteRename(vault: VaultDataLayer): (noteId: string, title: string) => Promise<void> {
  const data = vault as OpenVault;
  const ports = {
    getMeta: (id: string) => data.getFile(id),
    rename: data.rename.bind(data),
    // A failed look is told, and tried again, by whoever else waits for it.
    whenLinksKnown: () => data.reconcileStartupSources().catch(() => {}),
    countRenameLinkUpdates: (id: string) => data.index.links.countBacklinks(id),
    countTellingNotes: async (id: string, title: string) => (await data.findNotesTelling([id], { title })).length,
  };
  return (noteId, title) => renameNoteWithLinkUpdates(ports, noteId, title);
}

/** Which notes link to single blocks. */
export function createBlockBacklinks(vault: VaultDataLayer): BlockBacklinks {
  const data = vault as OpenVault;
  const { links } = data.index;
  const readable = {
    links,
    get: (id: string) => data.get(id),
    isReadable: (id: string) => Boolean(data.getFile(id)),
  };
  return {
    list: (noteId, blockId) => links.listFragmentBacklinks(noteId, "block", blockId),
    load: (noteId, blockId) => refreshBacklinkOccurrences(() => readable, noteId, { blockId }),
    watch: (noteId, listener) => links.watchBacklinks(noteId, listener),
  };
}
