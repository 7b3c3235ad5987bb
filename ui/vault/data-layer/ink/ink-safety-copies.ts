/*
 * Restores a handwritten page either into the note that still owns it or as a note file with the
 * page beside it. The sheet id inside the page decides: a match in the index goes through
 * `putInkBack`, and otherwise both files are written while holding the ink writer.
 */
import { patchNoteFile, serializeNoteFile } from "../../../note/text/note-file";
import { COMPANION_ENDINGS } from "../../../records/files/companions";
import { encodeInkDocument, parseInkDocumentInSlices } from "../../../records/ink/ink-document";
import { inkSheetId } from "../../../records/ink/note-paths";
import { baseNameOf, notePath } from "../../index/path-rules";
import type { DataLayerInternals } from "../internals";
import { parseNoteFile } from "../notes/note-files";
import { copyOf } from "./ink-copies";
import { putInkBack } from "./ink-versions";
import { withInkWriter } from "./ink-writer";

/** See `InkNotes.restoreCopy`. */
export async function restoreInkCopy(
  data: DataLayerInternals,
  path: string,
  wrapper: Uint8Array | null,
  files: ReadonlyMap<string, Uint8Array>,
): Promise<string> {
  const page = files.get(COMPANION_ENDINGS.ink)!;
  const sheet = await parseInkDocumentInSlices(page);
  const note = data.index.listNoteMetaOfType("ink").find(({ id }) => inkSheetId(id) === sheet.id);
  if (note) {
    await putInkBack(data, note.id, sheet, page);
    return notePath(note);
  }
  const known = wrapper && parseNoteFile(wrapper);
  const id = known?.frontmatter["id"];
  // Any other note may have the id by now.
  const wanted = typeof id === "string" && inkSheetId(id) === sheet.id ? id : sheet.id;
  // The wrapper's id counts only if it leads to this page's sheet id; a taken id gives way to a
  // fresh one.
  const noteId = data.index.getNoteMeta(wanted) ? data.createId() : wanted;
  const text = known
    ? new TextEncoder().encode(
        patchNoteFile(known.rawText, { ...known.frontmatter, inkFile: undefined }, known.content),
      )
    : serializeNoteFile({ id: noteId, title: baseNameOf(path), type: "ink" }, "");
  // A fresh id no longer matches the sheet, so the page is encoded anew as a copy; otherwise its
  // bytes stay as they were.
  const own = inkSheetId(noteId) === sheet.id ? page : encodeInkDocument(copyOf(sheet, noteId));
  // The last entry for a key wins in a `Map`, so `own` takes the page's place and other companions
  // pass through.
  const beside = new Map([...files, [COMPANION_ENDINGS.ink, own]]);
  return withInkWriter(data, () => data._restoreNoteBytes(noteId, text, undefined, path, beside));
}
