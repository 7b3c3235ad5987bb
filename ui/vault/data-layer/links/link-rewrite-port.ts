import { isFileChangedError } from "../../../../shared/fs/errors";
import type { LinkBindingRewrite, LinkRewritePort } from "../../../note/links/ports";
import { linkTextsOf, rewritePropertyTexts } from "../../../note/links/property-links";
import { LINK_MAINTENANCE_ORIGIN } from "../../../note/links/source-rewrites";
import type { NoteFrontmatter } from "../../../note/text/records";
import { createIndexChangeBatch } from "../../index/change-batch";
import type { IndexChangeBatch } from "../../index/changes";
import { notePath, pathOfFileKey } from "../../index/path-rules";
import { isCustomPropertyEntry } from "../../index/property-rules";
import type { DataLayerInternals } from "../internals";
import { reviseBareFile } from "../notes/bare-files";
import { readNoteFile } from "../notes/note-files";
import { requireNote } from "../notes/note-store";
import { inBodyTurn, reviseNote } from "../notes/open-bodies";
import type { NoteRevision, UpdateOptions } from "../operations/notes";

/**
 * Reads and writes the files whose links are kept right. Every note is written in a turn of its own. Files without an id
 * go by their `fileKeyOf`; one that got an id meanwhile is a note like others.
 */
export function linkRewritePort(
  data: DataLayerInternals,
  changeOrigin = LINK_MAINTENANCE_ORIGIN,
  changeSet?: IndexChangeBatch,
): LinkRewritePort {
  const { index } = data;
  const read = new Map<string, NonNullable<UpdateOptions["preloadedNote"]>>();
  /** The path of a file without an id. */
  const barePathOf = (source: string) => {
    const path = index.getNoteMeta(source) ? null : pathOfFileKey(source);
    return path !== null && index.getBareFile(path) ? path : null;
  };
  const noteOf = (source: string) => {
    const path = pathOfFileKey(source);
    return (path === null ? null : index.getNoteMetaByPath(path)) ?? requireNote(data, source);
  };
  return {
    async readBody(source) {
      const barePath = barePathOf(source);
      if (barePath !== null) return (await readNoteFile(data.backgroundFs, barePath)).content;
      const meta = noteOf(source);
      read.delete(meta.id);
      // What is typed in an open note may not be in its file yet.
      const session = data._openBodySession(meta.id);
      if (session) return session.getBody();
      const path = notePath(meta);
      const note = await readNoteFile(data.backgroundFs, path);
      read.set(meta.id, { meta, path, note });
      return note.content;
    },
    readPropertyTexts: (source) => linkTextsOf(index.getFile(source)?.custom),
    async writeBody(source, newBody, { sessionId, redo, bindingRewrites: given = [] }) {
      let known: NonNullable<UpdateOptions["preloadedNote"]> | undefined;
      const revise = (body: string, frontmatter: NoteFrontmatter): NoteRevision | null => {
        const bindingRewrites: LinkBindingRewrite[] = [...given];
        const change = (text: string) => {
          const changed = redo(text);
          bindingRewrites.push(...(changed?.bindingRewrites ?? []));
          return changed?.newBody ?? null;
        };
        const next = body === known?.note.content ? newBody : (change(body) ?? body);
        const own = Object.entries(frontmatter).filter(([key, value]) => isCustomPropertyEntry(key, value));
        const fields = rewritePropertyTexts(Object.fromEntries(own), change);
        if (next === body && Object.keys(fields).length === 0) return null;
        return {
          fields,
          ...(next !== body && { body: next }),
          linkBindingRewrites: bindingRewrites,
        };
      };
      const barePath = barePathOf(source);
      const meta = barePath === null ? noteOf(source) : null;
      const path = meta ? notePath(meta) : barePath!;
      try {
        if (!meta) {
          const batch = changeSet ?? createIndexChangeBatch(changeOrigin);
          await reviseBareFile(data, path, { source: changeOrigin, batch }, revise);
          if (!changeSet) await index.commitAndSaveIndexChanges(batch, { deferSave: true });
          return;
        }
        const { id } = meta;
        data._assertNoteMutation(meta, "update");
        known = read.get(id);
        read.delete(id);
        await inBodyTurn(data, id, () => {
          // Whatever had its turn before may have written, moved or locked the note. An editor takes in no old text.
          const isFresh = known?.meta === index.getNoteMeta(id) && !data._openBodySession(id);
          const options = {
            origin: changeOrigin,
            sessionId,
            batch: changeSet,
            ...(isFresh && { preloadedNote: known }),
          };
          return reviseNote(data, id, options, revise);
        });
      } catch (error) {
        if (isFileChangedError(error)) data.deps.onLinksLeftBehind?.(path);
        throw error;
      }
    },
    resolveTitleNow: (target) => index.lookupFile(target),
    resolveWikilinkNow: (source, target) => data._resolveLinkedFile(source, target),
  };
}
