import type { LinkRewritePort } from "../../note/links/ports";
import { LINK_MAINTENANCE_ORIGIN } from "../../note/links/source-rewrites";
import type { IndexChangeBatch } from "../index/changes";
import { notePath } from "../index/path-rules";
import type { DataLayerInternals } from "./internals";
import { readNoteFile } from "./note-files";
import { requireNote } from "./note-store";
import { writeWithOpenEditor } from "./open-bodies";

/** Reads and writes the notes whose links are kept right. Every note is written in a turn of its own. */
export function linkRewritePort(
  data: DataLayerInternals,
  changeOrigin = LINK_MAINTENANCE_ORIGIN,
  changeSet?: IndexChangeBatch,
): LinkRewritePort {
  const read = new Map<string, string>();
  return {
    async readBody(sourceId) {
      const meta = requireNote(data, sourceId);
      // What is typed in an open note may not be in its file yet.
      const body = data._openBodySession(sourceId)?.getBody() ?? (await readNoteFile(data.fs, notePath(meta))).content;
      read.set(sourceId, body);
      return body;
    },
    async writeBody(sourceId, body, { sessionId, bindingRewrites = [] }) {
      const meta = requireNote(data, sourceId);
      data._assertNoteMutation(meta, "update");
      const isOpen = data._openBodySession(sourceId) !== null;
      const precondition = (_meta: unknown, _frontmatter: unknown, current: string) => {
        if (!isOpen && current !== read.get(sourceId)) throw new Error("Reference source changed during refactor");
      };
      await writeWithOpenEditor(data, sourceId, body, () =>
        data._lockedWrite(sourceId, () =>
          data._doUpdate(sourceId, {}, body, changeOrigin, changeOrigin, sessionId, changeSet, {
            linkBindingRewrites: bindingRewrites,
            precondition,
          }),
        ),
      );
    },
    resolveTitleNow: (target) => data.index.lookupNoteIdByTitle(target),
    resolveWikilinkNow: (sourceId, target) =>
      data._resolveWikilinkNoteId(target, { sourceNoteId: sourceId, targetSpec: target }).noteId,
  };
}
