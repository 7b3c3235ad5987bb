import { type GuardedData, whatPrivateMeans } from "../editor/kit/agree-to-carry";
import { showConfirmDialog } from "../kit/dialogs";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";

export type RestoringData = GuardedData &
  Pick<VaultDataLayer, "findFilesOnlyIn" | "isSecretFile" | "restoreVersion" | "wasPrivate">;

/**
 * Gives a note a version. Where others have its folder, and the version was private, it asks who may see it from now on. False if
 * the note is to stay as it is.
 */
export async function restoreAgreedVersion(data: RestoringData, noteId: string, filename: string): Promise<boolean> {
  const loss = (await data.wasPrivate(noteId, filename)) ? await whatPrivateMeans(data, noteId) : null;
  const answer = loss === null || (await askWhoSees(data.getFile(noteId)?.title ?? "", loss));
  if (answer === false) return false;
  await data.restoreVersion(noteId, filename, ...(answer === true ? [] : [answer]));
  return true;
}

function askWhoSees(title: string, loss: string): Promise<boolean | "for-others"> {
  return showConfirmDialog({
    heading: "This version was private",
    message: `With it, “${title}” becomes private again, unless you share it. ${loss}`,
    confirmText: "Keep it private",
    extraChoices: [{ text: "Share it", value: "for-others" }],
    cancelText: "Cancel",
    careful: true,
  });
}
