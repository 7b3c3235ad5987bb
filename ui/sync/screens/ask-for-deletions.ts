import { showConfirmDialog } from "../../shell/kit/dialogs";
import type { AskForDeletions } from "../records/deletions";

/** Stands between a folder that was emptied by mistake and all other devices. */
export const askForDeletions: AskForDeletions = async (count) => {
  const answer = await showConfirmDialog<"bring-back">({
    heading: `Delete ${count.toLocaleString()} files on all your devices?`,
    message:
      "They are gone from this vault’s folder, which is a large part of it. Your account and your other devices still have them.",
    confirmText: "Delete everywhere",
    danger: true,
    cancelText: "Decide later",
    extraChoices: [{ text: "Bring them back", value: "bring-back" }],
    safeChoice: "bring-back",
  });
  if (answer === true) return "delete";
  return answer || "later";
};
