/*
 * Asks in a dialog what shall become of files that one side has lost and the other still has. One
 * question is about files gone from this device, the other about files that lie here but were
 * deleted elsewhere. Both list the names through the same helper and turn the dialog's answer into
 * "delete", the value of the extra choice, or "later".
 */
import { countOf } from "../../shared/count-of";
import { isHiddenVaultPath, splitPath } from "../../shared/fs/paths";
import { compareText } from "../../shared/json/values";
import { buildElement } from "../kit/build-element";
import { showConfirmDialog } from "../kit/dialogs";
import { FEW_DELETIONS } from "../records/sync/constants";
import type { AskForDeletions, AskForLeftovers, SharedFolderLoss } from "../records/sync/deletions";
import "./dialogs.css";

/** Stands between a folder that was emptied by mistake and all other devices. */
export const askForDeletions: AskForDeletions = async (paths, shared, signal) => {
  const answer = await showConfirmDialog<"bring-back">({
    ...(signal && { signal }),
    ...(shared ? aboutShared(paths.length, shared) : aboutVault(paths.length)),
    bodyNode: createFileNames(paths),
    danger: true,
    cancelText: "Decide later",
    extraChoices: [{ text: "Bring them back", value: "bring-back" }],
    safeChoice: "bring-back",
    careful: true,
  });
  // The confirm button answers true, and the extra choice answers its own value. Whatever is
  // falsy, such as a dismissed dialog, becomes "later", so that nothing is deleted without a plain
  // yes.
  if (answer === true) return "delete";
  return answer || "later";
};

/** Nothing is lost either way: what goes lies in the trash. */
export const askForLeftovers: AskForLeftovers = async (paths, sharedFolder) => {
  const [files, them] = paths.length === 1 ? ["one file", "it"] : [`${paths.length.toLocaleString()} files`, "them"];
  // Only the last part of the folder's path is named: "Work/Team" reads as "from Team".
  const [where, forWhom] = sharedFolder
    ? [`from ${splitPath(sharedFolder).filename}`, "for everyone who shares that folder"]
    : ["on your other devices", "on all your devices"];
  const answer = await showConfirmDialog<"keep">({
    heading: `Keep ${files} deleted ${where}?`,
    message: `This folder is an older copy of your vault and still has ${them}. “Keep” brings ${them} back ${forWhom}. “Delete” puts ${them} into the trash here.`,
    bodyNode: createFileNames(paths),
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

/** Nobody reads more, and thousands would hold up the window. */
const MAX_NAMED = 200;

/**
 * Lists visible files before hidden ones, each sorted by compareText. Of 250 paths 200 are named,
 * and a last entry says that there are 50 more.
 */
function createFileNames(paths: readonly string[]): HTMLElement {
  // People know nothing of what the application keeps in hidden folders.
  const order = (a: string, b: string) =>
    Number(isHiddenVaultPath(a)) - Number(isHiddenVaultPath(b)) || compareText(a, b);
  // Sorted before the cut, so hidden files are the first to fall out of a long list. toSorted
  // makes a copy and leaves the caller's list as it was.
  const named = paths.toSorted(order).slice(0, MAX_NAMED);
  const rest = paths.length - named.length;
  // The tabindex lets the keyboard reach the list, which holds nothing else that takes focus.
  return buildElement("ul", { class: "sync-named-files", tabindex: 0, "aria-label": "Files" }, [
    ...named.map((path) => buildElement("li", { text: path.replace(/\.md$/i, "") })),
    ...(rest > 0 ? [buildElement("li", { text: `…and ${rest.toLocaleString()} more` })] : []),
  ]);
}

/** Few of them are left of more that were gone. */
const aboutVault = (count: number) => ({
  heading: `Delete ${countOf(count, "file")} on all your devices?`,
  message: `${aboutGone(count)} Your account and your other devices still have ${count === 1 ? "it" : "them"}.`,
  confirmText: "Delete everywhere",
});

function aboutGone(count: number): string {
  if (count === 1) return "It is gone from this vault’s folder.";
  // The warning comes only above the limit: a count equal to FEW_DELETIONS goes without it.
  return `They are gone from this vault’s folder${count > FEW_DELETIONS ? ", which is a large part of it" : ""}.`;
}

/**
 * Tells two losses apart: with isGone the whole shared folder is missing, and the heading speaks
 * of all its files; otherwise single files are missing from a folder that is still there.
 */
function aboutShared(count: number, { folder, isGone }: SharedFolderLoss) {
  const name = splitPath(folder).filename;
  const [files, are, them] = count === 1 ? ["one file", "It is", "it"] : [countOf(count, "file"), "They are", "them"];
  return isGone
    ? {
        heading: `Delete the files of ${name} for everyone?`,
        message: `The shared folder is gone from this vault, with ${files}. The people you share it with still have ${them}.`,
        confirmText: "Delete for everyone",
      }
    : {
        heading: `Remove ${files} from ${name} for everyone?`,
        message: `${are} no longer in this shared folder here. Everyone else who has the folder still has ${them}, and would lose ${them}.`,
        confirmText: "Remove for everyone",
      };
}
