import { patchNoteFile } from "../../../note/text/note-file";
import type { NoteFrontmatter } from "../../../note/text/records";
import type { IndexChangeBatch } from "../../index/changes";
import type { DataLayerInternals } from "../internals";
import type { NoteRevision } from "../operations/notes";
import { replaceText } from "../writing/replace-text";
import { parseNoteFile } from "./note-files";

/**
 * Changes a Markdown file without an id, and nothing in it but the given body and fields. `by.source` tells why the old
 * text is kept.
 */
export function reviseBareFile(
  data: DataLayerInternals,
  path: string,
  by: { readonly source: string; readonly batch: IndexChangeBatch },
  revise: (body: string, frontmatter: NoteFrontmatter) => Pick<NoteRevision, "body" | "fields"> | null,
): Promise<void> {
  return data._lockedVaultConfigWrite(path, async () => {
    const change = (text: string) => {
      const { frontmatter, content, rawText } = parseNoteFile(new TextEncoder().encode(text));
      const { body = content, fields = {} } = revise(content, frontmatter) ?? {};
      if (body === content && Object.keys(fields).length === 0) return text;
      return patchNoteFile(rawText, { ...frontmatter, ...fields }, body);
    };
    const bytes = await replaceText(data, path, by, change);
    if (!bytes) return;
    const stat = await data.fs.stat(path).catch(() => null);
    // Nothing may fail any more: the file is written. Without a time of its own, the next look reads it again.
    const modifiedAt = stat?.size === bytes.length ? stat.modifiedAt : 0;
    await data.index.reindexVaultPath(data.fs, path, "modified", by.batch, {
      authoritative: true,
      snapshot: { bytes, size: bytes.length, modifiedAt },
    });
  });
}
