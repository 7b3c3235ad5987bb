/*
 * Changes a note's tags or its folder, with the vault and the dialogs reached only through the
 * ports it is given. Each command finds its note from the event target and the active pane, stops
 * if there is none or the note may not be changed, then asks in a dialog and writes the answer. A
 * dialog or write that fails ends in a toast.
 */
import { messageOf } from "../../shared/error-message";
import type { FolderPickerOptions } from "../kit/folder-picker";
import { openWhenLoaded } from "../kit/keep-typing";
import type { ToastOptions } from "../kit/toast";
import type { PageParams } from "../records/workspace/layout";
import type { FolderTreeNode } from "../vault/index/listings";
import { meantNote } from "./meant-note";

interface NoteSummary {
  readonly title?: string;
  readonly filename?: string;
  readonly tags?: readonly unknown[];
}

export interface NoteCommandPorts {
  /** What the active pane shows. */
  activeParams(): PageParams;
  getMeta(noteId: string): NoteSummary | null | undefined;
  /** Tells whoever may not change a note, and answers true. */
  isRefused(noteId: string): boolean;
  folderTree(): Promise<FolderTreeNode>;
  moveFile(noteId: string, folder: string): Promise<void>;
  /** Changes a property unless it has another value than `current` by now. */
  writeNoteProperty(noteId: string, key: string, value: unknown, options: { readonly current: unknown }): Promise<void>;
  /** Null when cancelled. */
  showNoteTagsDialog(options: { readonly title: string; readonly tags: readonly string[] }): Promise<string[] | null>;
  showFolderPickerDialog(options: FolderPickerOptions<FolderTreeNode>): Promise<string | null>;
  showToast(options: ToastOptions): void;
}

/** Changes to a note that a key starts wherever the user is. */
export function createNoteCommands(ports: NoteCommandPorts) {
  const noteOf = (target: EventTarget | null) => meantNote(target, ports.activeParams());

  return {
    async editNoteTags(target: EventTarget | null): Promise<void> {
      const noteId = noteOf(target);
      if (!noteId) ports.showToast({ message: "Choose a note first. Nothing else has tags." });
      // `isRefused` shows its own message, so nothing is added here; the test before it keeps a
      // missing id from reaching it.
      if (!noteId || ports.isRefused(noteId)) return;
      const meta = ports.getMeta(noteId);
      // Both the dialog's starting list and the `current` of the write, so tags that changed while
      // the dialog was open aren't overwritten.
      const tags = (meta?.tags ?? []).map(String);
      let chosen: string[] | null = null;
      const write = async (): Promise<void> => {
        try {
          // Asks only while nothing is chosen: trying again after a failed write reuses the
          // answer, after a failed dialog it asks anew.
          chosen ??= await ports.showNoteTagsDialog({ title: meta?.title ?? "", tags });
          // An empty array is truthy, so taking away the last tag is written, while null writes
          // nothing.
          if (chosen) await ports.writeNoteProperty(noteId, "tags", chosen, { current: tags });
        } catch (error) {
          ports.showToast({
            message: `Could not update tags: ${messageOf(error)}`,
            // What was chosen is nowhere else.
            duration: 0,
            action: { label: "Try again", onClick: () => void write() },
          });
        }
      };
      await write();
    },

    async moveNoteToFolder(target: EventTarget | null): Promise<void> {
      const noteId = noteOf(target);
      if (!noteId || ports.isRefused(noteId)) return;
      const meta = ports.getMeta(noteId);
      // An empty filename falls through to the title, which `??` would not do.
      const name = meta?.filename || meta?.title;
      try {
        const folder = await openWhenLoaded(ports.folderTree(), (tree) =>
          ports.showFolderPickerDialog({
            heading: "Move file",
            message: name ? `Choose a destination folder for “${name}”` : "Choose a destination folder",
            getFolderTree: () => tree,
          }),
        );
        // Compared with null because an empty path is an answer, too.
        if (folder !== null) await ports.moveFile(noteId, folder);
      } catch (error) {
        ports.showToast({ message: `Could not move file: ${messageOf(error)}` });
      }
    },
  };
}
