import { splitPath } from "../../shared/fs/paths";
import { showConfirmDialog } from "../kit/dialogs";
import type { AskForDeletions, AskForLeftovers } from "../records/sync/deletions";

/** Stands between a folder that was emptied by mistake and all other devices. */
export const askForDeletions: AskForDeletions = async (count, sharedFolder) => {
  const answer = await showConfirmDialog<"bring-back">({
    ...(sharedFolder === undefined ? aboutVault(count) : aboutSharedFolder(count, sharedFolder)),
    danger: true,
    cancelText: "Decide later",
    extraChoices: [{ text: "Bring them back", value: "bring-back" }],
    safeChoice: "bring-back",
    careful: true,
  });
  if (answer === true) return "delete";
  return answer || "later";
};

/** Nothing is lost either way: what goes lies in the trash. */
export const askForLeftovers: AskForLeftovers = async (count, sharedFolder) => {
  const [files, them] = count === 1 ? ["one file", "it"] : [`${count.toLocaleString()} files`, "them"];
  const [where, forWhom] = sharedFolder
    ? [`from ${splitPath(sharedFolder).filename}`, "for everyone who shares that folder"]
    : ["on your other devices", "on all your devices"];
  const answer = await showConfirmDialog<"keep">({
    heading: `Keep ${files} deleted ${where}?`,
    message: `This folder is an older copy of your vault and still has ${them}. “Keep” brings ${them} back ${forWhom}. “Delete” puts ${them} into the trash here.`,
    confirmText: "Delete",
    danger: true,
    cancelText: "Later",
    extraChoices: [{ text: "Keep", value: "keep" }],
    safeChoice: "keep",
    careful: true,
  });
  if (answer === true) return "delete";
  return answer || "later";
};

const aboutVault = (count: number) => ({
  heading: `Delete ${count.toLocaleString()} files on all your devices?`,
  message:
    "They are gone from this vault’s folder, which is a large part of it. Your account and your other devices still have them.",
  confirmText: "Delete everywhere",
});

const aboutSharedFolder = (count: number, folder: string) => ({
  heading: `Delete the files of ${splitPath(folder).filename} for everyone?`,
  message: `The shared folder is gone from this vault, with ${count === 1 ? "one file" : `${count.toLocaleString()} files`}. The people you share it with still have them.`,
  confirmText: "Delete for everyone",
});
