import { type SavingVault, saveBeside } from "../../vault/fs/save-beside";
import type { EmailAttachment } from "./message";

/** Saves an attachment beside its message. Gives its path. */
export async function saveEmailAttachment(
  vault: SavingVault,
  emailPath: string,
  { filename, content }: Pick<EmailAttachment, "filename" | "content">,
): Promise<string> {
  if (!content) throw new Error("The attachment has no content.");
  return saveBeside(vault, emailPath, filename, content);
}
