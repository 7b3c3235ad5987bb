import { isMissingEntryError } from "../../../shared/fs/errors";
import { isMarkdownPath } from "../../../shared/fs/paths";
import { checkNoteAdmission } from "../../vault/fs/admission";
import type { RemoteApplyContext } from "../records/apply";

/** Whether its owner has said that nobody else may see it. */
export function isHiddenNote(path: string, bytes: Uint8Array): boolean {
  if (!isMarkdownPath(path)) return false;
  const admission = checkNoteAdmission(bytes);
  return !admission.ok && admission.code === "private-note";
}

/**
 * Whether a note never goes to those who share its folder. Such a note keeps its name, whatever they do: a program that
 * still writes to the old one would write private words into the file that has it then.
 */
export function isPrivateNote({ addressing }: Pick<RemoteApplyContext, "addressing">, path: string, bytes: Uint8Array) {
  return addressing === "by-file" && isMarkdownPath(path) && !checkNoteAdmission(bytes).ok;
}

/** The same for whatever lies at a path now. */
export async function hasPrivateNoteAt(
  context: Pick<RemoteApplyContext, "addressing" | "vault">,
  path: string,
): Promise<boolean> {
  if (context.addressing !== "by-file" || !isMarkdownPath(path)) return false;
  try {
    return isPrivateNote(context, path, await context.vault.fs.read(path));
  } catch (error) {
    if (isMissingEntryError(error)) return false;
    throw error;
  }
}
