import Database from "better-sqlite3";

/**
 * Has a server's folder to itself until the answer is called; null while another process has it. The system frees the
 * lock when the process ends, however it ends.
 */
export function lockFolder(file: string): (() => void) | null {
  const database = new Database(file, { timeout: 0 });
  try {
    database.exec("BEGIN EXCLUSIVE");
    return () => void database.close();
  } catch (error) {
    database.close();
    if ((error as { readonly code?: unknown }).code === "SQLITE_BUSY") return null;
    throw error;
  }
}
