/*
 * Gathers the sharing operations of one data layer into a single object that mostly hands each
 * call on. Half of the calls go to functions that get `data` as their first argument, the rest to
 * helpers that are made once per call of `sharingOperations` and keep their state between
 * operations. Questions about secret files, the coming along of files, links and note editors thus
 * each have one helper behind them. The preview of a share is put together here from several of
 * these.
 */
import { notePath } from "../../index/path-rules";
import type { DataLayerInternals } from "../internals";
import type { SharingOperations } from "../operations/sharing";
import { isNoteForOthers, isPersonalInbox } from "./audience";
import { ComingAlong, warnOfFiles } from "./coming-along";
import { NamedByOthers } from "./named-by-others";
import { NoteEditors } from "./note-editors";
import { findNoteOf, SecretFiles } from "./secret-files";
import { seenFolders } from "./seen-folders";
import {
  acceptsFromMember,
  buildOwnerShareScopeLinkProjection,
  prepareOwnerSharePublication,
  prepareSharedWorkspacePublication,
  previewOwnerShare,
} from "./share-publication";
import { SharedLinks } from "./shared-links";
import { UnseenNotes } from "./unseen-notes";

/** What leaves for shared folders, and what comes from them. */
export function sharingOperations(data: DataLayerInternals): SharingOperations {
  const links = new SharedLinks(data);
  const editors = new NoteEditors();
  const theirs = new NamedByOthers(data);
  // Shares `theirs` with the operations below, so that a name noted by `heedPrivateFile` or asked
  // for by `isOthersWish` is in the same record that `files` works with.
  const files = new ComingAlong(data, theirs);
  const secrets = new SecretFiles(data);
  const unseen = new UnseenNotes(data);
  data.sharedScope = links;
  return {
    prepareOwnerSharePublication: (...args) => prepareOwnerSharePublication(data, ...args),
    acceptsFromMember: (...args) => acceptsFromMember(data, ...args),
    isSecretFile: (...args) => secrets.has(...args),
    findPrivateFiles: () => secrets.findAll(),
    _isUnseenByOthers: (...args) => secrets.isUnseen(...args),
    findFilesOnlyIn: (noteId) => secrets.onlyIn(noteId),
    keepAsSecret: (...file) => secrets.takeOver(...file),
    _leaveNameTo: (...file) => secrets.leaveName(...file),
    filesShownIn: (...args) => secrets.shownIn(...args),
    findNoteOf: (path) => findNoteOf(data, path),
    fileMeantBy: (...link) => secrets.fileMeantBy(...link),
    namesInNotes: (path) => secrets.namesInNotes(path),
    setFileMarks: (marks) => secrets.follow(marks),
    isForOthers(key) {
      const file = data.getFile(key);
      // A key without a file counts as not for others. The folders are read anew at each call, so
      // a folder shared later is heeded.
      return file !== null && isNoteForOthers(data, seenFolders(data).current, file);
    },
    isPersonalInbox: (path) => isPersonalInbox(data, path),
    async previewOwnerShare(roots, options) {
      // Has to come first, since `previewOwnerShare` takes the files that come along as input.
      // What either step holds back ends up in one list, with the files' entries in front.
      const shown = await Promise.all(roots.map((root) => files.preview(root)));
      const comingAlong = shown.flatMap((each) => each.files);
      const preview = await previewOwnerShare(data, roots, comingAlong, options);
      const heldBack = [...shown.flatMap((each) => each.heldBack), ...preview.heldBack];
      return { ...preview, unshown: await secrets.besidesPages(preview.unshown), heldBack };
    },
    bringShownFiles: (folder, paths) => files.share(folder, paths),
    findFilesComingAlong: (paths, folder) => files.previewMove(paths, folder),
    findMissingFiles: (folder) => files.findMissing(folder),
    heedPrivateFile: (...file) => theirs.heedPrivate(...file),
    isOthersWish: (...file) => theirs.has(...file),
    heedMembersText: (path, bytes) => files.heed(path, bytes),
    _mayNoteBeThere: unseen.mayBeThere,
    // A failure to foresee ends in a warning, so that it doesn't reject the promise the caller
    // waits for.
    _foreseeAudience: (note) => files.foresee(note).catch(warnOfFiles),
    _takeOwnText: (...args) => files.wrote(...args),
    _takeAudienceChanges: (changes) => files.take(changes),
    buildOwnerShareScopeLinkProjection: (roots) => buildOwnerShareScopeLinkProjection(data, roots),
    prepareSharedWorkspacePublication: (...args) => prepareSharedWorkspacePublication(data, ...args),
    validateSharedIncomingSidecar: (path, bytes) => links.accepts(path, bytes),
    applyOwnerShareLinkProjection: (bytes) => links.applyProjection(bytes),
    setSharePresenceProvider: (provider) => editors.follow(provider),
    listNoteEditors(noteId) {
      // Editors are looked up by path while callers know the id. An id without meta yields an
      // empty list.
      const meta = data.index.getNoteMeta(noteId);
      return meta ? editors.of(notePath(meta)) : [];
    },
    onNoteEditorsChange: (listener) => editors.onChange(listener),
  };
}
