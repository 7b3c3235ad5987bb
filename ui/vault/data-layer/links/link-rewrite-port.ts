import { isFileChangedError } from "../../../../shared/fs/errors";
import type { LinkRewritePort } from "../../../note/links/ports";
import { LINK_MAINTENANCE_ORIGIN } from "../../../note/links/source-rewrites";
import type { IndexChangeBatch } from "../../index/changes";
import { notePath } from "../../index/path-rules";
import type { DataLayerInternals } from "../internals";
import { readNoteFile } from "../notes/note-files";
import { requireNote } from "../notes/note-store";
import { inBodyTurn, reviseNote } from "../notes/open-bodies";
import type { UpdateOptions } from "../operations/notes";

/** Reads and writes the notes whose links are kept right. Every note is written in a turn of its own. */
export function linkRewritePort(
  data: DataLayerInternals,
  changeOrigin = LINK_MAINTENANCE_ORIGIN,
  changeSet?: IndexChangeBatch,
): LinkRewritePort {
  const read = new Map<string, NonNullable<UpdateOptions["preloadedNote"]>>();
  return {
    async readBody(sourceId) {
      const meta = requireNote(data, sourceId);
      read.delete(sourceId);
      // What is typed in an open note may not be in its file yet.
      const session = data._openBodySession(sourceId);
      if (session) return session.getBody();
      const path = notePath(meta);
      const note = await readNoteFile(data.fs, path);
      read.set(sourceId, { meta, path, note });
      return note.content;
    },
    async writeBody(sourceId, newBody, { sessionId, bindingRewrites, redo }) {
      const meta = requireNote(data, sourceId);
      data._assertNoteMutation(meta, "update");
      const known = read.get(sourceId);
      read.delete(sourceId);
      try {
        await inBodyTurn(data, sourceId, () => {
          // Whatever had its turn before may have written, moved or locked the note. An editor takes in no old text.
          const isFresh = known?.meta === data.index.getNoteMeta(sourceId) && !data._openBodySession(sourceId);
          const options = {
            origin: changeOrigin,
            sessionId,
            batch: changeSet,
            ...(isFresh && { preloadedNote: known }),
          };
          return reviseNote(data, sourceId, options, (body) => {
            const change = body === known?.note.content ? { newBody, bindingRewrites } : redo(body);
            return change && { body: change.newBody, linkBindingRewrites: change.bindingRewrites };
          });
        });
      } catch (error) {
        if (isFileChangedError(error)) data.deps.onLinksLeftBehind?.(notePath(meta));
        throw error;
      }
    },
    resolveTitleNow: (target) => data.index.lookupNoteIdByTitle(target),
    resolveWikilinkNow: (sourceId, target) =>
      data._resolveWikilinkNoteId(target, { sourceNoteId: sourceId, targetSpec: target }).noteId,
  };
}
