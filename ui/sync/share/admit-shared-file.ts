import { checkAssetAdmission, checkNoteAdmission } from "../../vault/fs/admission";
import { classifyVaultPath } from "../../vault/fs/classification";
import { WithheldError } from "../engine/remote";

/** Lets a member's file into a share unless it is private, or isn't what its name says. */
export async function admitSharedFile(path: string, bytes: Uint8Array): Promise<void> {
  const { category } = classifyVaultPath(path);
  if (category === "note-sidecar") return;
  const admission = category === "ordinary-note" ? checkNoteAdmission(bytes) : checkAssetAdmission(path, bytes);
  if (!admission.ok) throw new WithheldError(admission.code);
}
