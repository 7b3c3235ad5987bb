/*
 * Registers the commands for notes in the command table: capturing, tagging, moving, listing
 * unresolved links and importing recipes. The table asks `isAvailable` and calls `run`, and both
 * look up the open vault at that moment, so the commands needn't be registered again when another
 * vault opens. Tagging and moving go through `createNoteCommands`, which gets its access to the
 * vault, the file panel and the dialogs from here. Dialogs and editor parts are imported only when
 * a command needs them.
 */
import { afterKeptTyping, openWhenLoaded } from "../kit/keep-typing";
import { showToast } from "../kit/toast";
import { nativeFetchCapabilities } from "../meals/import/native-fetch";
import type { FrontmatterValue } from "../note/text/records";
import { isRefused, offersNewNotes } from "../note-actions/may-write";
import { showFolderPickerDialog } from "../note-actions/places/placement-picker";
import type { PageParams } from "../records/workspace/layout";
import { shellActions } from "../records/workspace/shell-actions";
import { requireVaultData } from "../vault/data-layer/workspace-scope";
import { notePath } from "../vault/index/path-rules";
import type { CommandTable } from "./commands";
import type { FilePanel } from "./navigation-drawer/file-panel";
import { createNoteCommands } from "./note-commands";
import { onceVaultIsOpen } from "./vault-opening";
import { openVaultData } from "./workspace-vault";

/** Adds the commands that change a note of the open vault from wherever the user is. */
export function provideNoteCommands(
  table: CommandTable,
  activeParams: () => PageParams,
  openNote: (noteId: string) => void,
  panel: () => Pick<FilePanel, "moveFocused" | "moveNote"> | null,
): void {
  const commands = createNoteCommands({
    activeParams,
    getMeta: (noteId) => openVaultData()?.getFile(noteId),
    // Without an open vault or a known file this answers false: nothing is refused then, which
    // doesn't mean that the note can be written.
    isRefused(noteId) {
      const data = openVaultData();
      const meta = data?.getFile(noteId);
      return data != null && meta != null && isRefused(data, notePath(meta), "update");
    },
    folderTree: () => requireVaultData().listFolderTree(),
    // Without a file panel nothing is moved, and the promise still resolves.
    moveFile: async (noteId, folder) => panel()?.moveNote(noteId, folder),
    async writeNoteProperty(noteId, key, value, { current }) {
      const { writeNoteProperty } = await import("../editor/pane/note-property-write");
      const { createPaneData } = await import("../editor/pane/vault-pane-data");
      const data = createPaneData(requireVaultData());
      // `current` is the value the caller started from. It goes along so that a change made
      // elsewhere can come back as a conflict.
      const context = { data, currentValue: current as FrontmatterValue };
      const result = await writeNoteProperty(noteId, key, value as FrontmatterValue, context);
      // A conflict is a result and not an error, so it is thrown here. Otherwise the caller would
      // take the write for done.
      if (result.status === "conflict") throw new Error("They were changed elsewhere meanwhile.");
    },
    showNoteTagsDialog: (options) =>
      openWhenLoaded(import("../editor/pane/note-tags-dialog"), ({ showNoteTagsDialog }) =>
        showNoteTagsDialog(options),
      ),
    showFolderPickerDialog,
    showToast,
  });
  const isAvailable = () => openVaultData() !== null;
  const offersChanges = () => isAvailable() && offersNewNotes(openVaultData());
  const capture = async () => {
    // Whoever knows the key writes at once.
    await openWhenLoaded(import("./capture/quick-capture"), ({ captureQuickly }) => captureQuickly(requireVaultData()));
  };
  table.provide("quick-capture", {
    // Without an open vault the kind is undefined, so this is false as well.
    isAvailable: () => openVaultData()?.workspacePolicy.kind === "personal",
    run() {
      // The words that follow the key must not go into the note that is shown while the vault is still being opened.
      if (shellActions.newNoteAhead?.()) return;
      // The command may have to wait for the vault. Whether one is open is asked again when its
      // turn comes, because `capture` needs it.
      onceVaultIsOpen(() => {
        if (isAvailable()) afterKeptTyping(() => void capture());
      });
    },
  });
  table.provide("edit-tags", {
    isAvailable: offersChanges,
    run: ({ target }) => void commands.editNoteTags(target),
  });
  table.provide("move-note", {
    isAvailable: offersChanges,
    // The panel goes first and answers whether it moved what has the focus. If it didn't, or there
    // is no panel, the target is moved as a note.
    run({ target }) {
      // What has the focus there needn't be a note.
      if (!panel()?.moveFocused(target)) void commands.moveNoteToFolder(target);
    },
  });
  table.provide("unresolved-links", {
    isAvailable,
    async run() {
      const dialog = import("../note-actions/dialogs/unresolved-links-dialog");
      await openWhenLoaded(dialog, ({ showUnresolvedLinksDialog }) => showUnresolvedLinksDialog(requireVaultData()));
    },
  });
  // The import dialogs answer with the id of the new note, or with null, and then the page stays
  // as it is.
  const openNew = (noteId: string | null) => {
    if (noteId !== null) openNote(noteId);
  };
  table.provide("import-recipe", {
    // Needs a platform that can fetch recipe pages, besides a vault that takes new notes.
    // Extracting a recipe, below, asks only for the vault.
    isAvailable: () => offersChanges() && nativeFetchCapabilities().fetchRecipePages,
    async run() {
      const dialog = import("../meals/import/recipe-url-import-dialog");
      openNew(
        await openWhenLoaded(dialog, ({ showRecipeUrlImportDialog }) =>
          showRecipeUrlImportDialog({ data: requireVaultData() }),
        ),
      );
    },
  });
  table.provide("extract-recipe", {
    isAvailable: offersChanges,
    async run() {
      const dialog = import("../meals/import/recipe-extract-dialog");
      openNew(
        await openWhenLoaded(dialog, ({ showRecipeExtractDialog }) =>
          showRecipeExtractDialog({ data: requireVaultData() }),
        ),
      );
    },
  });
}
