import { showToast } from "../../kit/toast";
import { shellActions } from "../../records/workspace/shell-actions";
import { getWorkspaceScope } from "../../vault/data-layer/workspace-scope";
import { getSettings } from "../../vault/settings/settings";
import { readDeviceKey, writeDeviceKey } from "../../vault/startup/device-keys";
import { editorServices } from "../kit/services";
import { openFlashcardData } from "./card-data";
import type { FlashcardPorts } from "./card-operations";

const FOLDER_KEY = "quimbel-flashcard-folder:";

/** The open vault and this window, as the making of cards uses them. */
export function flashcardPorts(): FlashcardPorts {
  const key = FOLDER_KEY + getWorkspaceScope().workspaceKey;
  const data = openFlashcardData();
  return {
    data,
    showToast,
    // Without a choice of its own, a card goes where the settings put flashcards.
    readFolder() {
      const chosen = readDeviceKey(localStorage, key) ?? (getSettings().general.flashcardFolder || null);
      return chosen === null ? null : data.getSubdirForType("flashcard", chosen);
    },
    rememberFolder: (folder) => writeDeviceKey(localStorage, key, folder),
    pickFolder: async () =>
      (await editorServices().pickFolder?.({ heading: "Folder for flashcards", confirmText: "Choose" })) ?? null,
    openCard: (noteId) => shellActions.shellNavigate?.("notes", { noteId }),
  };
}
