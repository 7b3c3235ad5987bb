import { joinPath } from "../../../../shared/fs/paths";
import { ATTACHMENTS_FOLDER } from "../../../vault/data-layer/operations/assets";
import type { VaultDataLayer } from "../../../vault/data-layer/vault-data-layer";
import { folderForNew } from "../../../vault/data-layer/workspace/workspace-policies";
import { isWithheld } from "../../../vault/index/withheld";
import { sharedFolderOf } from "../shared-folder-of";

/**
 * Where files lie that a note is to show. Of a note that others have, they lie within what others have: elsewhere, members
 * would find nothing in place of a picture. Those of a private note stay outside, since a picture may reach the owner's
 * other devices before the note that says for whom it is.
 */
export async function attachmentsFolderOf(
  vault: Pick<VaultDataLayer, "workspacePolicy" | "getFile">,
  noteId: string | null,
): Promise<string> {
  const { roots } = vault.workspacePolicy;
  const note = noteId === null ? null : vault.getFile(noteId);
  const isForOthers = note != null && !isWithheld(note);
  const shared = isForOthers ? await sharedFolderOf(roots, note.subdir ?? "") : null;
  return joinPath(shared ?? folderForNew({ roots }, ""), ATTACHMENTS_FOLDER);
}
