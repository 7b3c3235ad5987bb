import { isErrorNamed } from "../../../shared/fs/errors";
import { folderOf, joinPath } from "../../../shared/fs/paths";
import type { VaultDataLayer } from "../../vault/data-layer/internals";
import type { EmailAttachment } from "./message";
import { numberedNames } from "./note-plan";

export type AttachmentVault = Pick<VaultDataLayer, "statFile" | "writeFileNew">;

const MAX_NAMES = 999;

/** Saves an attachment beside its message, under a name that no other file has. Gives its path. */
export async function saveEmailAttachment(
  vault: AttachmentVault,
  emailPath: string,
  { filename, content }: Pick<EmailAttachment, "filename" | "content">,
): Promise<string> {
  if (!content) throw new Error("The attachment has no content.");
  const folder = folderOf(emailPath);
  let tried = 0;
  for (const name of numberedNames(filename)) {
    if (tried++ >= MAX_NAMES) break;
    const path = joinPath(folder, name);
    // A failure to look says nothing about the name, and ends this. So does any other failure to write.
    if (await vault.statFile(path)) continue;
    try {
      await vault.writeFileNew(path, content);
      return path;
    } catch (error) {
      // Somebody else took the name in the meantime.
      if (!isErrorNamed(error, "AlreadyExistsError")) throw error;
    }
  }
  throw new Error("No free file name is available.");
}
