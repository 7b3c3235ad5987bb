import { showTitleDialog } from "./kit/dialogs";
import { markRecentlyCreatedNote } from "./kit/new-note-focus";
import { showToast } from "./kit/toast";
import type { NewFileDialogOptions } from "./workspace-renderer/records/page-context";
import { openVaultData } from "./workspace-vault";

/** Asks for a title, makes the note, and opens it unless the caller does something else with it. */
export async function createNoteFromShell(
  options: NewFileDialogOptions = {},
  open: (noteId: string) => void,
): Promise<void> {
  const { defaultType = "note", defaultTitle, subdir, onCreated } = options;
  const title = await showTitleDialog({
    heading: defaultType === "task" ? "New task" : "New note",
    initialValue: defaultTitle,
  });
  const data = openVaultData();
  if (title === null || !data) return;
  try {
    const id = await data.create(defaultType, { title }, "", subdir);
    markRecentlyCreatedNote(id);
    if (onCreated) onCreated({ id });
    else open(id);
  } catch (error) {
    showToast({ message: `Could not create “${title}”: ${error instanceof Error ? error.message : error}` });
  }
}
