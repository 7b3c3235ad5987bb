/*
 * Wires the handling of locked notes into the data layer: it builds one locker for the password
 * key and one service over it, and returns the operations that the rest of the data layer calls.
 * The service reaches the vault through the port made here, whose commits go to commitLockedFile
 * and whose snapshots depend on what was committed before. Listeners on phases, index changes and
 * the locker's folder reload the keys and remove readable texts that remain after a lock made
 * elsewhere. A separate follower handles moved files: it writes the moves into the readable header
 * of a locked note, because the sealed text can't be changed without the key.
 */
import { messageOf } from "../../../../shared/error-message";
import { readJsonText } from "../../../../shared/json/bounds";
import { parseLocalLinkDestination } from "../../../note/links/link-destinations";
import { decodeNoteText } from "../../../note/text/decode-utf8";
import { collectTemplateTitles } from "../../../note/types/type-names";
import { namesStoredBlock } from "../../../records/editor/block-anchors";
import { NOTE_BLOCKS_BOUNDS } from "../../../records/editor/constants";
import { historyVersionPath } from "../../../records/history/version-name";
import { describeLockedNoteError } from "../../../records/locked-notes/locked-note-error";
import {
  isLockedNoteHeader,
  parseLockedNoteFile,
  serializeLockedNoteFile,
} from "../../../records/locked-notes/locked-note-file";
import { notePath } from "../../index/path-rules";
import type { NoteMeta } from "../../index/records";
import { ASSET_MOVES_KEY, readAssetMoves, writeAssetMoves } from "../../locked/asset-moves";
import { LockedNoteService } from "../../locked/locked-note-service";
import { LOCKER_FOLDER } from "../../locked/locker-record";
import { type LockerFs, NoteLocker } from "../../locked/note-locker";
import { derivePasswordKey } from "../../locked/password-key";
import type { LockedNotesPort } from "../../locked/ports";
import { pathAfterMoves } from "../../references/repair-plan";
import { wholePaths } from "../../references/written-path";
import { followPropertyNames } from "../audit/followed-names";
import type { DataLayerInternals } from "../internals";
import { readLink } from "../links/wikilink-resolution";
import { parseNoteFile } from "../notes/note-files";
import type { FileFollower, FileMove } from "../operations/file-operations";
import type { LockedNoteOperations } from "../operations/locked";
import { SIDECAR_KINDS } from "../vault-files";
import { untilReplaced } from "../writing/replacing";
import { readOrNull } from "../writing/vault-documents";
import { deleteForGood, forgetWords } from "./forget-words";
import { commitLockedFile, LOCKED_NOTES_ORIGIN, replaceDamagedFile } from "./locked-commit";
import { lockedEditing } from "./locked-editing";
import { hasOpenHistory, keepPromises, promiseRemoval, removePlaintextCopies } from "./plaintext-copies";

/** Notes that only their owner can read. */
export function lockedNoteOperations(data: DataLayerInternals): LockedNoteOperations {
  const locker = new NoteLocker(lockerFs(data), { derive: data.deps.derivePasswordKey ?? derivePasswordKey });
  const service = new LockedNoteService(lockedNotesPort(data, locker), data.now);
  const reload = () => {
    locker.load().catch((error) => console.warn("The keys of locked notes could not be read:", messageOf(error)));
  };
  // Promises come first: they cover locks and deletions that this device began and did not finish.
  // The loop then finds notes that are locked in the index but whose oldest version is still
  // readable, and treats them like a lock that has just arrived from another device. Notes are
  // taken one after the other, and an error ends the whole pass; the caller logs it.
  const finishRemovals = async () => {
    await keepPromises(data);
    for (const meta of data.index.listNoteMeta()) {
      if (meta.locked && (await hasOpenHistory(data, meta.id))) await service.handleRemoteLock(meta.id, notePath(meta));
    }
  };
  // The end of the phase closes the locker, so the key isn't held beyond it. Loading keys and
  // finishing removals both start without being awaited, so neither delays the phase change, and a
  // failure in one doesn't stop the other.
  data.phases.onChange((phase) => {
    if (phase === "ended") locker.lock();
    if (phase !== "active") return;
    reload();
    finishRemovals().catch((error) => {
      console.warn("Old texts of a locked note could not be removed:", messageOf(error));
    });
  });
  // Another device has locked a note: what this one still holds of it in the clear goes, too.
  data.index.onVaultIndexChange(({ changes }) => {
    for (const { id, meta, origin, changedKeys } of changes) {
      // Changes with the origin of this module's own commits are skipped, or a lock made here
      // would be handled a second time as a remote one. The changed keys must include "locked", so
      // a later edit of a note that was locked already doesn't start the removal again.
      const isLockedElsewhere = meta?.locked && origin !== LOCKED_NOTES_ORIGIN && changedKeys?.includes("locked");
      if (isLockedElsewhere) void service.handleRemoteLock(id, notePath(meta));
    }
  });
  // Another device has set a password, or changed it.
  data.index.subscribeVaultFilePrefix(`${LOCKER_FOLDER}/`, reload);
  return {
    getLockerStatus: () => locker.status(),
    setupLocker: (password) => locker.setup(password),
    unlockLocker: (password) => locker.unlock(password),
    unlockLockerWithKey: (key) => locker.unlockWithKey(key),
    exportLockerKey: () => locker.exportKey(),
    changeLockerPassword: (oldPassword, newPassword) => locker.changePassword(oldPassword, newPassword),
    onLockerChange: (listener) => locker.onChange(listener),
    lockAllNotes: () => locker.lock(),
    lockedWritesSettled: () => data._writesSettled(),
    getLockEligibility: (noteId) => service.eligibility(noteId),
    lockNote: (noteId) => service.lock(noteId),
    removeNoteLock: (noteId) => service.removeLock(noteId),
    readLockedNote: (noteId) => service.read(noteId),
    writeLockedNote: (...args) => service.write(...args),
    describeLockedNoteError,
    async readVersionText(noteId, filename) {
      return service.openVersion(decodeNoteText(await data.fs.read(historyVersionPath(noteId, filename))));
    },
    sealNoteText: (noteId, text) => service.sealText(noteId, text),
    // Sealing comes before anything is written: if it fails, the error reaches the caller and no
    // file with the readable text is created.
    async recreateLockedNote(noteId, path, text) {
      const sealed = await service.sealText(noteId, text);
      await data._restoreNoteBytes(noteId, new TextEncoder().encode(sealed), undefined, path);
    },
    _replaceDamagedNote: (...args) => replaceDamagedFile(data, ...args),
    deleteForGood: (...args) => deleteForGood(data, ...args),
    forgetWords: (...args) => forgetWords(data, ...args),
    openLockedText: (text) => service.openVersion(text),
    ...lockedEditing(data, service),
    _recordLockedAssetMoves: (noteId, moves) => recordAssetMoves(data, noteId, moves),
  };
}

/** The locker's files travel with sync, like every other file that is written here. */
function lockerFs(data: DataLayerInternals): LockerFs {
  const { fs } = data;
  return {
    read: (path) => fs.read(path),
    stat: (path) => fs.stat(path),
    list: (folder) => fs.list(folder),
    // Replacing a file runs inside the locked config write for its path, with the synced mutation
    // within it. Creating one with writeNew takes the synced mutation alone.
    write: (path, bytes) =>
      data._lockedVaultConfigWrite(path, () => data._mutateSynced([path], () => fs.write(path, bytes))),
    writeNew: (path, bytes) => data._mutateSynced([path], () => fs.writeNew(path, bytes)),
  };
}

function lockedNotesPort(data: DataLayerInternals, session: NoteLocker): LockedNotesPort {
  // An editor saves every few words. What it replaces of its own is kept once for each time the notes are opened.
  let opening = crypto.randomUUID();
  session.onChange(() => {
    opening = crypto.randomUUID();
  });
  // The text last committed for each note while it was locked, by note id. It lives in memory
  // only, so after a restart the first save finds no entry and takes an ordinary snapshot.
  const ownTexts = new Map<string, string>();
  return {
    fs: data.fs,
    session,
    getMeta: (noteId) => data.index.getNoteMeta(noteId),
    assertRead: (meta) => data._assertNoteRead(meta),
    assertMutable: (meta) => data._assertNoteMutation(meta, "update"),
    withNoteLock: (noteId, work) => data._lockedWrite(noteId, work),
    isOpenInEditor: (noteId) => data._isOpenInEditor(noteId),
    async hasAttachedSidecar(meta) {
      const { blocks } = SIDECAR_KINDS;
      const sidecars = await data._readAttachedSidecars(meta);
      // Only the entry in the map is taken out, so that blocks which the note no longer shows
      // don't count as attached. The file itself isn't deleted here.
      const stored = sidecars.get(blocks);
      // What nothing shows any more goes with the lock.
      if (stored && !(await showsBlocks(data, meta, stored))) sidecars.delete(blocks);
      return sidecars.size > 0;
    },
    isInConflict(meta) {
      // Without a sync hook, or before conflicts are known, the answer is false.
      const { inkConflictsKnown = false, hasInkConflict } = data.syncHook ?? {};
      return inkConflictsKnown && hasInkConflict?.(notePath(meta)) === true;
    },
    async findReadableCopy(noteId) {
      for (const { id, path } of data.listHiddenCopies()) {
        // A copy that has vanished since it was listed reads as null and is passed over, as is one
        // that is sealed. The first readable copy ends the search.
        const bytes = id === noteId ? await readOrNull(data.fs, path) : null;
        if (bytes && !isLockedNoteHeader(parseNoteFile(bytes).frontmatter)) return path;
      }
      return null;
    },
    isPersonalWorkspace: () => data.workspace.isPersonal,
    typeTemplateRefs: async () => new Set(collectTemplateTitles(await data.getNoteTypeDefs())),
    async resolveAssetPath(reference, sourceNoteId) {
      // Signs that begin an anchor elsewhere may be part of a file's name.
      for (const path of [...wholePaths(reference), parseLocalLinkDestination(reference)?.path]) {
        const found = path ? await data.resolveAssetPath(path, { sourceNoteId }) : null;
        if (found !== null) return found;
      }
      return null;
    },
    followPropertyNames: (text) => followPropertyNames(data, text),
    resolveLink: (link) => data.index.lookupFile(readLink(data, link).target),
    getLinkText: (noteId) => data.getLinkText(noteId),
    collectLinkBindings: async (noteId) =>
      data.getLinkBindings().records.filter((binding) => binding.sourceNoteId === noteId),
    bindLinks: async (noteId, body, known) => data._bindNoteLinks(noteId, body, known),
    dropLinkBindings: (noteId) => data._dropLinkBindings(noteId),
    restoreLinkBindings: (bindings) => data._restoreLinkBindings(bindings),
    // The session snapshot is used only while typing and only if the text being replaced is
    // exactly what this port committed last. Text that came from elsewhere, such as another
    // device, differs from that entry and gets a snapshot of its own.
    snapshot: (noteId, meta, source, text, isTyping = false) =>
      isTyping && ownTexts.get(noteId) === text
        ? data._snapshotNoteForSession(noteId, meta, source, opening, text)
        : data._snapshotNote(noteId, meta, source, text),
    async commit(noteId, meta, bytes, replaced) {
      await commitLockedFile(data, noteId, meta, bytes, replaced);
      // Remembered only after the commit has succeeded, and judged by the index as it stands then.
      // A commit that removes the lock drops the entry, so no text of an unlocked note stays here.
      if (data.index.getNoteMeta(noteId)?.locked) ownTexts.set(noteId, new TextDecoder().decode(bytes));
      else ownTexts.delete(noteId);
    },
    copies: {
      promise: (noteId, path) => promiseRemoval(data, noteId, path),
      remove: (noteId, path) => removePlaintextCopies(data, noteId, path),
    },
  };
}

/** Whether a note shows something of the file of its blocks, or may: one that can't be read tells nothing. */
async function showsBlocks(data: DataLayerInternals, meta: NoteMeta, bytes: Uint8Array): Promise<boolean> {
  const stored = readJsonText(decodeNoteText(bytes), NOTE_BLOCKS_BOUNDS);
  // Unreadable blocks count as shown, so they are kept as an attached file and not dismissed as
  // unused.
  if (!stored.ok) return true;
  return namesStoredBlock(decodeNoteText(await data.fs.read(notePath(meta))), stored.value);
}

/** Files that a locked note shows may move, and so may the note: its text can't follow before it is opened. */
export function lockedNoteFollower(data: DataLayerInternals): FileFollower<object> {
  // The slash keeps folders apart from names that merely begin alike: a move from "img" touches
  // "img/a.png" but not "img2/a.png".
  const touches = ({ from }: FileMove, path: string) => path === from || path.startsWith(`${from}/`);
  return {
    name: "locked-notes",
    planAfter: async () => ({}),
    // Null when every move ends where it began. Otherwise the plan is empty, since apply works
    // from the moves alone.
    plan: async ({ moves }) => (moves.some(({ from, to }) => from !== to) ? {} : null),
    async apply({ moves }) {
      for (const meta of data.index.listNoteMeta()) {
        if (!meta.locked) continue;
        const paths = meta.lockedAssets ?? [];
        // The note's path is compared with the target of the move, by swapping both ends. With a
        // move from "a" to "b", a note now at "b/n.md" counts as moved.
        const isNoteMoved = moves.some(
          ({ from, to }) => from !== to && touches({ from: to, to: from }, notePath(meta)),
        );
        if (isNoteMoved || moves.some((move) => paths.some((path) => touches(move, path)))) {
          await data._recordLockedAssetMoves(meta.id, moves);
        }
      }
    },
  };
}

async function recordAssetMoves(data: DataLayerInternals, noteId: string, moves: readonly FileMove[]): Promise<void> {
  await data._lockedWrite(noteId, async () => {
    // Looked up again inside the note's write, since the lock may have been removed after the
    // follower chose this note.
    const meta = data.index.getNoteMeta(noteId);
    if (!meta?.locked) return;
    const path = notePath(meta);
    await untilReplaced(path, async () => {
      // The byte order mark is kept in the text, which also serves below as the text that the
      // commit replaces; dropping it would make the two differ.
      const text = new TextDecoder("utf-8", { ignoreBOM: true }).decode(await data.fs.read(path));
      const locked = parseLockedNoteFile(text);
      if (!locked?.ciphertext) return;
      const { lockedAssets } = locked.header;
      const own = [...lockedAssets, path];
      const known = readAssetMoves(locked.extraHeader);
      // A move concerns the note if it would carry one of its files away, or if the file already
      // stands at the target, which the reversed move shows. For "a" to "b", both "a/x.png" and
      // "b/x.png" match. Moves already noted with the same ends are left out, so repeating the
      // same call writes nothing.
      const concerning = moves.filter(
        ({ from, to }) =>
          from !== to &&
          own.some(
            (file) =>
              pathAfterMoves(file, [{ from, to }]) !== file || pathAfterMoves(file, [{ from: to, to: from }]) !== file,
          ) &&
          !known.some((other) => other.from === from && other.to === to),
      );
      if (concerning.length === 0) return;
      // Only the header changes and the ciphertext is carried over as it is, so this works while
      // the locker is closed. The asset paths are brought up to date at once, while the moves are
      // appended after the known ones, in order, for the text to follow later.
      const next = serializeLockedNoteFile({
        ...locked,
        header: { ...locked.header, lockedAssets: lockedAssets.map((file) => pathAfterMoves(file, moves)) },
        extraHeader: { ...locked.extraHeader, [ASSET_MOVES_KEY]: writeAssetMoves([...known, ...concerning]) },
      });
      await commitLockedFile(data, noteId, meta, new TextEncoder().encode(next), text);
    });
  });
}
