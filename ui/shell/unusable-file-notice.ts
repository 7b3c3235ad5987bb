import { showToast } from "./kit/toast";

const told = new Set<string>();

/** Says once what a file of the vault that can't be read leaves out, such as "favourites aren't shown". */
export function tellOfUnusableFile(path: string, consequence: string, error: unknown): void {
  console.warn(`[shell] ${path} can't be used:`, error);
  if (told.has(path)) return;
  told.add(path);
  showToast({ message: `“${path}” can't be used. Until it is repaired, ${consequence}.`, duration: 0 });
}
