import { fileNameOf } from "../../shared/fs/paths";
import type { NewFileDialogOptions } from "../records/workspace/page-context";
import { encodeForWikilink } from "../vault/references/repair-plan";

/** What a new note is made from: a file of the vault that is no note. */
export interface LinkedNoteSource {
  readonly path: string;
  readonly title?: string;
}

/** What the new-note dialog is to offer for a note that begins with a link to a file. */
export function linkedNoteDialogOptions(
  { path, title: given = "" }: LinkedNoteSource,
  { defaultType = "note" }: { readonly defaultType?: string } = {},
): NewFileDialogOptions {
  const title = given.trim() || fileNameOf(path).replace(/(?<=.)\.[^.]*$/, "") || "Untitled";
  // Brackets and bars would end the link.
  const alias = title
    .replace(/[[\]|\r\n]+/g, " ")
    .replace(/\s+/g, " ")
    .trim();
  return {
    defaultType,
    ...(defaultType === "task" && { defaultTitle: `Review ${title}` }),
    ...beginningWith(`${encodeForWikilink(path)}${alias && `|${alias}`}`),
  };
}

/** What the new-note dialog is to offer for a note that begins with a link: `inner` is what stands in its brackets. */
export function beginningWith(inner: string): NewFileDialogOptions {
  return { excludeTypes: ["canvas", "drawing", "ink"], firstLine: `[[${inner}]]` };
}
