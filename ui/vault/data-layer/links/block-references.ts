/*
 * Gives block anchors and link targets one way into a note's text, its ink bookmarks and the
 * titles of the vault. An edit through an open body source tells whether such a source took it,
 * while reviseBody goes through the data layer's own turn for the note. Questions about titles are
 * passed straight on.
 */
import type { LinkTargetPort } from "../../../note/links/resolve-link-target";
import { BLOCK_ANCHOR_ORIGIN, type BlockAnchorPort } from "../../../note/structure/block-anchor-port";
import type { DataLayerInternals } from "../internals";

/** How blocks are found and get their ids, whoever has the note's text at the moment. */
export function blockReferencePort(data: DataLayerInternals): BlockAnchorPort & LinkTargetPort {
  return {
    withMutationLock: (noteId, work) =>
      data._text(noteId).pause(() =>
        data._lockedWrite(noteId, () => {
          // Checked once the pause and the lock are held, so that the answer still counts when the
          // work starts.
          data.assertCanMutateNoteById(noteId, "update");
          return work();
        }),
      ),
    readRegisteredBody: (noteId) => data._openBodySource(noteId)?.getSnapshot().body ?? null,
    async applyRegisteredBodyEdit(noteId, { expectedRevision, origin }, mutate) {
      const source = data._openBodySource(noteId);
      if (!source?.applyEdit) return { handled: false };
      const options = { origin, ...(expectedRevision && { revisionGuard: expectedRevision }) };
      return { handled: true, value: source.applyEdit(options, mutate) };
    },
    readBody: (noteId) => data._text(noteId).read(),
    async reviseBody(noteId, change) {
      const edit = (body: string) => {
        const next = change(body);
        return next === body ? null : { body: next };
      };
      await data._reviseInTurn(noteId, edit, { origin: BLOCK_ANCHOR_ORIGIN });
    },
    async readInkBookmarks(noteId) {
      if (data.getFile(noteId)?.type !== "ink") return null;
      // A read that fails gives null, as does a file that is no ink; a ready sheet without
      // bookmarks gives an empty list.
      const ink = await data.readInk(noteId).catch(() => null);
      return ink?.status === "ready" ? Object.values(ink.sheet.bookmarks ?? {}) : null;
    },
    resolveNoteIdByTitle: (target) => data.resolveTitle(target),
    isLinkName: (name) => data.isLinkName(name),
    resolveNoteIdForWikilink: (target, options) => data.resolveNoteIdForWikilink(target, options),
  };
}
