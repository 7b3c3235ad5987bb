import { fileNameOf } from "../../../shared/fs/paths";
import { listNames } from "../../../shared/list-names";
import { showConfirmDialog } from "../../kit/dialogs";
import type { NewNotePlace, TextCarriage, WordGuard } from "../../vault/data-layer/operations/links";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { FileKey } from "../../vault/index/records";
import { isWithheld } from "../../vault/index/withheld";
import { sharedFolderOf } from "./shared-folder-of";

export type GuardedData = Pick<VaultDataLayer, "getFile" | "guardLost" | "workspacePolicy">;

/**
 * Asks before words go where more people or programs can read them than in their note. Gives what `carryText` wants to
 * know; null when they are to stay.
 */
export async function agreeToCarry(
  data: GuardedData,
  from: FileKey | null,
  to: FileKey | NewNotePlace,
): Promise<Pick<TextCarriage, "agreed"> | null> {
  const agreed = from === null ? null : data.guardLost(from, to);
  if (from === null || agreed === null) return { agreed };
  const isSure = await showConfirmDialog({
    heading: HEADINGS[agreed],
    message: await whatWordsLose(data, agreed, from, to),
    confirmText: "Move them",
    cancelText: "Cancel",
    careful: true,
  });
  return isSure ? { agreed } : null;
}

const HEADINGS: Readonly<Record<WordGuard, string>> = {
  locked: "Move words out of a locked note?",
  private: "Move words out of a private note?",
  "kept-here": "Move words that stay on this device?",
};

/** Says who can read words of a note in another place, and couldn't before. */
export async function whatWordsLose(
  data: GuardedData,
  lost: WordGuard,
  from: FileKey,
  to: FileKey | NewNotePlace,
): Promise<string> {
  const { title = "" } = data.getFile(from) ?? {};
  const target = typeof to === "string" ? data.getFile(to) : null;
  const place = target ? `In “${target.title}”` : "In a new note";
  const folder = typeof to === "string" ? (target?.subdir ?? "") : to.folder;
  const isHidden = typeof to === "string" ? isWithheld(target ?? {}) : to.private;
  const others = isHidden ? null : await othersIn(data, folder);
  switch (lost) {
    case "locked":
      return `“${title}” is locked. ${place}, these words can be read without its password${others ? `, also by ${others}` : ""}.`;
    case "private":
      return `“${title}” is private. ${place}, ${others ?? "the assistant and plug-ins"} can read these words and see what they show.`;
    case "kept-here":
      return `“${title}” stays on this device. ${place}, these words go to your other devices${others ? ` and to ${others}` : ""}.`;
  }
}

/** Says what happens once a note becomes private with words of another one. Empty for one that is already. */
export async function whatHidingDoes(
  data: GuardedData,
  noteId: FileKey,
): Promise<{ readonly message: string; readonly isShared: boolean }> {
  const note = data.getFile(noteId);
  if (!note || isWithheld(note)) return { message: "", isShared: false };
  const others = await othersIn(data, note.subdir);
  const loss = others ? ` It is no longer shared: ${others} will keep what they have of it, and get no more.` : "";
  return { message: `“${note.title}” becomes private, too.${loss}`, isShared: others !== null };
}

/** Says what it means that a note is private or locked where others have its folder, too. Null where nobody has. */
export async function whatPrivateMeans(
  data: GuardedData & Pick<VaultDataLayer, "findFilesOnlyIn" | "isSecretFile">,
  noteId: FileKey,
  state: "private" | "locked" = "private",
): Promise<string | null> {
  const note = data.getFile(noteId);
  const others = note ? await othersIn(data, note.subdir) : null;
  // Only the owner of the folder can take a note back.
  const isOwner = data.workspacePolicy.kind === "personal";
  const rest = isOwner ? "nobody gets more" : "get nothing that you change from now on";
  if (others === null) return null;
  const text = `A ${state} note isn’t shared: ${others} will keep what they have of it, and ${rest}.`;
  const shown = await data.findFilesOnlyIn(noteId);
  // Nobody else has ever had those that are private already.
  const ownFiles = await Promise.all(shown.map((path) => data.isSecretFile(path).catch(() => true)));
  const files = listNames(shown.filter((_, index) => !ownFiles[index]).map(fileNameOf));
  if (files === "") return text;
  return isOwner
    ? `${text} The same goes for ${files}, which no other shared note shows.`
    : `${text} What you change in ${files} still goes to them.`;
}

/** Says who else gets what comes into a folder. Null where nobody does. */
export async function whoGets(
  data: Pick<GuardedData, "workspacePolicy">,
  folder: string,
  what = "it",
): Promise<string | null> {
  const others = await othersIn(data, folder);
  return others && `${others.charAt(0).toUpperCase()}${others.slice(1)} gets ${what}.`;
}

/** Who else has the notes of a folder. */
export async function othersIn(
  { workspacePolicy }: Pick<GuardedData, "workspacePolicy">,
  folder: string,
): Promise<string | null> {
  const shared = await sharedFolderOf(workspacePolicy.roots, folder);
  if (shared === null) return null;
  return `everybody with whom ${shared === "" ? "this vault" : `“${fileNameOf(shared)}”`} is shared`;
}
