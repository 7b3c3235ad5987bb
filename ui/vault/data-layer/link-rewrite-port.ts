import type { LinkRewritePort } from "../../note/links/ports";
import { LINK_MAINTENANCE_ORIGIN } from "../../note/links/source-rewrites";
import type { IndexChangeBatch } from "../index/changes";
import { notePath } from "../index/path-rules";
import type { DataLayerInternals } from "./internals";
import { readNoteFile } from "./note-files";
import { requireNote } from "./note-store";
import { writeWithOpenEditor } from "./open-bodies";
import type { UpdateOptions } from "./operations/notes";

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
    async writeBody(sourceId, body, { sessionId, bindingRewrites = [] }) {
      const meta = requireNote(data, sourceId);
      data._assertNoteMutation(meta, "update");
      const known = read.get(sourceId);
      read.delete(sourceId);
      const isOpen = data._openBodySession(sourceId) !== null;
      // With a condition, the file is read once more just before it is replaced, for what other programs wrote.
      const precondition = (_meta: unknown, _frontmatter: unknown, current: string) => {
        if (!isOpen && current !== known?.note.content) throw new Error("Reference source changed during refactor");
      };
      await writeWithOpenEditor(data, sourceId, body, () =>
        data._lockedWrite(sourceId, () =>
          data._doUpdate(sourceId, {}, body, changeOrigin, changeOrigin, sessionId, changeSet, {
            linkBindingRewrites: bindingRewrites,
            precondition,
            // Whatever had its turn before may have written, moved or locked the note.
            ...(known?.meta === data.index.getNoteMeta(sourceId) && { preloadedNote: known }),
          }),
        ),
      );
    },
    resolveTitleNow: (target) => data.index.lookupNoteIdByTitle(target),
    resolveWikilinkNow: (sourceId, target) =>
      data._resolveWikilinkNoteId(target, { sourceNoteId: sourceId, targetSpec: target }).noteId,
  };
}
