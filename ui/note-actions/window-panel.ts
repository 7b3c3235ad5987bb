/** What of the file panel others can ask for. */
interface WindowPanel {
  revealFile(noteId: string): Promise<void>;
  revealItem(key: string): Promise<void>;
  revealFolder(path: string): Promise<void>;
}

let panel: WindowPanel | null = null;

/** Makes a panel the one of this window, for everything that has something to show in it. */
export function installFilePanel(installed: WindowPanel): void {
  panel = installed;
}

/** Shows a note in its folder and selects it. Fails with a sentence for the user when it can't be shown. */
export async function revealFileInFilePanel(noteId: string): Promise<void> {
  if (!panel) throw new Error("The file browser isn't there yet.");
  await panel.revealFile(noteId);
}

/** Shows a file that is no note, by the key that the tree knows it by. */
export async function revealItemInFilePanel(key: string): Promise<void> {
  if (!panel) throw new Error("The file browser isn't there yet.");
  await panel.revealItem(key);
}

/** Shows a folder, or with "" the whole vault. */
export async function revealFolderInFilePanel(path: string): Promise<void> {
  if (!panel) throw new Error("The file browser isn't there yet.");
  await panel.revealFolder(path);
}
