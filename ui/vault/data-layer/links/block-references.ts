import type { LinkTargetPort } from "../../../note/links/resolve-link-target";
import { BLOCK_ANCHOR_ORIGIN, type BlockAnchorPort } from "../../../note/structure/block-anchor-port";
import type { DataLayerInternals } from "../internals";
import { editLiveBody, reviseBody } from "../notes/open-bodies";
import { currentBody } from "../notes/structural-bodies";

/** How blocks are found and get their ids, whoever has the note's text at the moment. */
export function blockReferencePort(data: DataLayerInternals): BlockAnchorPort & LinkTargetPort {
  return {
    async withMutationLock(noteId, work) {
      const write = () =>
        data._lockedWrite(noteId, () => {
          data.assertCanMutateNoteById(noteId, "update");
          return work();
        });
      const session = data._openBodySource(noteId) ? null : data._openBodySession(noteId);
      return session ? session.withPersistencePaused(write) : write();
    },
    readRegisteredBody: (noteId) => data._openBodySource(noteId)?.getSnapshot().body ?? null,
    async applyRegisteredBodyEdit(noteId, { expectedRevision, origin }, mutate) {
      const source = data._openBodySource(noteId);
      if (!source?.applyEdit) return { handled: false };
      const options = { origin, ...(expectedRevision && { revisionGuard: expectedRevision }) };
      return { handled: true, value: source.applyEdit(options, mutate) };
    },
    readBody: (noteId) => currentBody(data, noteId),
    isOpen: (noteId) => data.live.isNoteOpenLive(noteId),
    async insertIntoLiveBody(noteId, offset, text) {
      const insert = (body: string) => body.slice(0, offset) + text + body.slice(offset);
      if (!(await editLiveBody(data, noteId, insert, BLOCK_ANCHOR_ORIGIN))) throw new Error("The note is not open.");
    },
    writeClosedBody: (noteId, change) => reviseBody(data, noteId, change, BLOCK_ANCHOR_ORIGIN),
    async readInkBookmarks(noteId) {
      if (data.getDerivedReadableMetaById(noteId)?.type !== "ink") return null;
      const ink = await data.readInk(noteId).catch(() => null);
      return ink?.status === "ready" ? Object.values(ink.sheet.bookmarks ?? {}) : null;
    },
    resolveNoteIdByTitle: (target) => data.resolveTitle(target),
    isNoteTitle: (title) => data.isNoteTitle(title),
    resolveNoteIdForWikilink: (target, options) => data._resolveWikilinkNoteId(target, options),
  };
}
