/*
 * Gives link rewriting its access to the files of one data layer: bodies and property texts come
 * from here, go back through here, and targets are resolved against the index as it stands. A body
 * read from a closed note is kept by file id until the next write of that file, which takes it out
 * and hands it on as the preloaded note. The write is a revision that computes its result from the
 * body it is given, so text that changed since the read is rewritten again, not replaced.
 */
import { isFileChangedError } from "../../../../shared/fs/errors";
import type { LinkBindingRewrite, LinkRewritePort } from "../../../note/links/ports";
import { linkTextsOf, rewritePropertyTexts } from "../../../note/links/property-links";
import { LINK_MAINTENANCE_ORIGIN } from "../../../note/links/source-rewrites";
import type { NoteFrontmatter } from "../../../note/text/records";
import type { IndexChangeBatch } from "../../index/changes";
import { notePath } from "../../index/path-rules";
import { isCustomPropertyEntry } from "../../index/property-rules";
import type { DataLayerInternals } from "../internals";
import { readNoteFile } from "../notes/note-files";
import { requireNote } from "../notes/note-store";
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
  const fileOf = (source: string) => index.getFile(index.currentKeyOf(source)) ?? requireNote(data, source);
  return {
    async readBody(source) {
      const meta = fileOf(source);
      // An earlier read must not outlive this one: if the note is open by now or the reading
      // fails, the next write finds nothing kept instead of an old body.
      read.delete(meta.id);
      const text = data._text(meta.id);
      if (text.isOpen) return (await text.read()) ?? "";
      const path = notePath(meta);
      const note = await readNoteFile(data.backgroundFs, path);
      read.set(meta.id, { meta, path, note });
      return note.content;
    },
    readPropertyTexts: (source) => linkTextsOf(index.getFile(source)?.custom),
    async writeBody(source, newBody, { sessionId, redo, bindingRewrites: given = [] }) {
      let known: NonNullable<UpdateOptions["preloadedNote"]> | undefined;
      const revise = (body: string, frontmatter: NoteFrontmatter): NoteRevision | null => {
        // A copy, so that what `change` adds in one run of `revise` never ends up in `given`.
        const bindingRewrites: LinkBindingRewrite[] = [...given];
        const change = (text: string) => {
          const changed = redo(text);
          bindingRewrites.push(...(changed?.bindingRewrites ?? []));
          return changed?.newBody ?? null;
        };
        // `newBody` belongs to the body that was read. If that was "[[Plan]]" and the note now
        // says "[[Plan]] and more", `redo` works on the longer text; its null leaves the body as
        // it is.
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
      const meta = fileOf(source);
      known = read.get(meta.id);
      read.delete(meta.id);
      const by = { origin: changeOrigin, sessionId, batch: changeSet, preloadedNote: known };
      try {
        await data._text(meta.id).revise(revise, by);
      } catch (error) {
        // `rewriteAll` doesn't try a changed file again, so its path is reported here. The error
        // still goes on to the caller.
        if (isFileChangedError(error)) data.deps.onLinksLeftBehind?.(notePath(meta));
        throw error;
      }
    },
    resolveTitleNow: (target) => index.lookupFile(target),
    resolveWikilinkNow: (source, target) => data._resolveLinkedFile(source, target),
  };
}
