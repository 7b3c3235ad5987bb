/*
 * Creates a note titled with the current moment in the default folder and opens it in a floating
 * pane. The template is worked out first, then the note is created from its result, and only then
 * are the template's blocks copied, since that step needs the new note's id. The first function
 * touches just the data; the second adds the vault check, the pane and the caret.
 */
import { copyTemplateBlocks, type NoteBlocksData } from "../../editor/kit/copy-blocks";
import { markRecentlyCreatedNote, whenNewNoteSettles } from "../../kit/new-note-focus";
import { showToast } from "../../kit/toast";
import { headerOfTemplate } from "../../note-actions/create-note";
import { defaultNoteFolder } from "../../note-actions/new-note-plan";
import { createTemplates, type NoteTemplates } from "../../note-actions/templates";
import { shellActions } from "../../records/workspace/shell-actions";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { getSettings } from "../../vault/settings/settings";
import { captureTimeText } from "../../viewers/capture/capture-url";
import { makeNote } from "../make-note";

export interface QuickCaptureOptions {
  readonly data: NoteBlocksData & Pick<VaultDataLayer, "create" | "get">;
  readonly templates: Pick<NoteTemplates, "resolveAndApply">;
  /**
   * One moment serves both the title and the template, so the two can't disagree.
   */
  readonly now?: Date;
}

/** Makes a note named after the moment, from the template for such notes, and asks nothing. */
export async function createQuickCaptureNote({ data, templates, now = new Date() }: QuickCaptureOptions) {
  const subdir = defaultNoteFolder();
  const title = captureTimeText(now);
  const templateId = getSettings().templates.quickCapture;
  const { applied, fields, body, cursorOffset } = await templates.resolveAndApply({
    templateId,
    existingFields: { title },
    title,
    folder: subdir,
    now,
    // The template mustn't make something else of it.
    protect: ["type"],
  });
  // When the template wasn't applied, null goes in instead of its id, even if the settings name
  // one.
  const options = await headerOfTemplate(data, applied ? templateId : null);
  // The title comes after the spread, so a title among the template's fields can't replace the
  // time.
  const id = await data.create("note", { ...fields, title }, body ?? "", subdir, "quick-capture", options);
  await copyTemplateBlocks(data, templateId, id, body ?? "");
  return { id, title, subdir, cursorOffset };
}

/** The same for the open vault, with the caret in the note, in a pane above what one reads. */
export async function captureQuickly(data: VaultDataLayer): Promise<void> {
  await makeNote("Quick Capture", async () => {
    // Checked before anything is created, so a refusal leaves no note behind.
    if (data.workspacePolicy.kind !== "personal") {
      showToast({ message: "Quick Capture is available only in a personal vault." });
      return false;
    }
    const { id, title, cursorOffset } = await createQuickCaptureNote({ data, templates: createTemplates(data) });
    // The mark and the wait are both in place before the pane opens; without a cursor offset the
    // caret goes to 0.
    markRecentlyCreatedNote(id, Date.now(), cursorOffset ?? 0);
    const settled = whenNewNoteSettles();
    shellActions.openFloat?.("notes", { noteId: id }, title);
    return settled;
  });
}
