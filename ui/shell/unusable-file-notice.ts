import { messageOf } from "../../shared/error-message";
import { showToast } from "../kit/toast";

const told = new Set<string>();

/** Says once what a file of the vault that can't be read leaves out, such as "favourites aren't shown". */
export function tellOfUnusableFile(path: string, consequence: string, error: unknown): void {
  console.warn(`[shell] ${path} can't be used:`, error);
  if (told.has(path)) return;
  told.add(path);
  const message = `“${path}” can't be used. Until it is repaired, ${consequence}.`;
  showToast({ message, detail: { label: "Why?", text: messageOf(error) }, duration: 0 });
}
