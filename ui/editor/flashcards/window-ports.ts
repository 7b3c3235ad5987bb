import { showToast } from "../../kit/toast";
import { shellActions } from "../../records/workspace/shell-actions";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { workspaceKeyOf } from "../../vault/data-layer/workspace-scope";
import { getSettings } from "../../vault/settings/settings";
import { readDeviceKey, writeDeviceKey } from "../../vault/startup/device-keys";
import { editorServices } from "../kit/services";
import type { FlashcardPorts } from "./card-operations";

const FOLDER_KEY = "quimbel-flashcard-folder:";

/** A vault and this window, as the making of cards uses them. */
export function flashcardPorts(data: VaultDataLayer): FlashcardPorts {
  const key = FOLDER_KEY + workspaceKeyOf(data);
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
