import { quoteQueryValue } from "./write";

/** The query that finds what lies in a folder, and in the folders inside it unless they are left out. */
export function queryForFolder(folder: string, { includeSubfolders = true } = {}): string {
  const own = `path:${quoteQueryValue(folder)}`;
  if (!includeSubfolders) return own;
  if (folder === "") return 'path:^""';
  return `(${own} OR path:^"${folder.replace(/["\\]/g, "\\$&")}/")`;
}
