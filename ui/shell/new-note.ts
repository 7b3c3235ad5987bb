import { messageOf } from "../../shared/error-message";
import { getNoteTypeRegistry } from "../note/types/shared-registry";
import { createRequestedNote } from "../note-actions/create-note";
import type { LinkPlace } from "../note-actions/link-place";
import { newNoteDialogOptions } from "../note-actions/new-note-options";
import { createTemplates } from "../note-actions/templates";
import type { QuickNoteResult } from "./dialogs/new-note-request";
import { keepTyping } from "./kit/keep-typing";
import { markRecentlyCreatedNote, whenNewNoteSettles } from "./kit/new-note-focus";
import { showToast } from "./kit/toast";
import type { NewFileDialogOptions } from "./workspace-renderer/records/page-context";
import { workspaceState } from "./workspace-renderer/records/workspace-state";
import { openVaultData } from "./workspace-vault";

/** Asks what note to make, makes it, and opens it unless the caller does something else with it. */
export async function createNoteFromShell(
  options: NewFileDialogOptions = {},
  open: (noteId: string) => void,
): Promise<void> {
  const { subdir, onCreated, showInsertLinkOption, ...given } = options;
  const data = openVaultData();
  if (!data) return;
  const templates = createTemplates(data);
  const writingIn = showInsertLinkOption ? document.activeElement : null;
  // Whoever knows the key types the title at once.
  const handOverTyping = keepTyping();
  let linkPlace: LinkPlace | null;
  let asking: Promise<QuickNoteResult | null>;
  try {
    const [{ showQuickNoteDialog }, { findLinkPlace }] = await Promise.all([
      import("./dialogs/new-note-dialog"),
      import("../note-actions/link-place"),
      getNoteTypeRegistry().ensureLoaded(),
    ]);
    linkPlace = findLinkPlace(writingIn);
    const hasPage = (id: string) => workspaceState.pages.some((page) => page.id === id);
    asking = showQuickNoteDialog({
      ...newNoteDialogOptions(data, templates, hasPage),
      ...given,
      ...(subdir !== undefined && { defaultSubdir: subdir }),
      showInsertLinkOption: linkPlace !== null,
    });
  } finally {
    handOverTyping();
  }
  const request = await asking;
  // The focus is back in the note from before, but the first words are meant for the new one.
  const handOverWords = keepTyping();
  try {
    if (!request) return;
    if (openVaultData() !== data) throw new Error("Another vault was opened meanwhile.");
    const { id, cursorOffset } = await createRequestedNote(data, templates, request);
    const meta = request.insertLink ? data.getDerivedReadableMetaById(id) : null;
    // Whoever leaves a link goes on writing where they are.
    if (meta && linkPlace?.insert(meta)) {
      onCreated?.({ id });
      return;
    }
    markRecentlyCreatedNote(id, Date.now(), cursorOffset ?? 0);
    const settled = whenNewNoteSettles();
    if (onCreated) onCreated({ id });
    else open(id);
    await settled;
  } catch (error) {
    showToast({ message: `Could not create “${request?.title}”: ${messageOf(error)}` });
  } finally {
    linkPlace?.release();
    handOverWords();
  }
}
