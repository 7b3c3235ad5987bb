import { lstat, mkdir, realpath, rm } from "node:fs/promises";
import path from "node:path";
import type { VaultWriterGrant } from "../types";

/**
 * Every native client of a vault takes its writer grant on this file, so it keeps its place and is never removed.
 * It holds no data, only its lock counts: one that holds any isn't ours.
 */
export const NATIVE_WRITER_GRANT_PATH = ".quimbel/state/ink-writer-v1.sqlite";

/**
 * Becomes the vault's single writer, or gives `null` while another process or another grant of this one is. The
 * system frees the lock when the process ends, however it ends; nobody else can take it over.
 */
export async function acquireSqliteWriterGrant(root: string): Promise<VaultWriterGrant | null> {
  const { default: Database } = await import("better-sqlite3");
  const file = await lockFile(await realpath(root));
  let database: InstanceType<typeof Database> | null = null;
  try {
    database = new Database(file, { timeout: 0 });
    database.exec("PRAGMA journal_mode=MEMORY; BEGIN EXCLUSIVE;");
  } catch (error) {
    database?.close();
    const { code } = error as { code?: unknown };
    if (typeof code === "string" && /^SQLITE_(BUSY|LOCKED)/.test(code)) return null;
    throw error;
  }
  return new SqliteWriterGrant(database);
}

class SqliteWriterGrant implements VaultWriterGrant {
  private released = false;

  constructor(private readonly database: { inTransaction: boolean; exec(sql: string): unknown; close(): unknown }) {}

  async release(): Promise<void> {
    if (this.released) return;
    // What fails here can be tried again: until both steps have succeeded, the grant counts as held.
    if (this.database.inTransaction) this.database.exec("ROLLBACK");
    this.database.close();
    this.released = true;
  }
}

/** The lock file's path, once its folders exist and nothing on the way is a link to somewhere else. */
async function lockFile(root: string): Promise<string> {
  let folder = root;
  for (const name of path.posix.dirname(NATIVE_WRITER_GRANT_PATH).split("/")) {
    folder = path.join(folder, name);
    await mkdir(folder).catch((error) => {
      if (error.code !== "EEXIST") throw error;
    });
    if (!(await lstat(folder)).isDirectory()) throw new Error("Writer grant directory identity is unsafe");
  }
  const file = path.join(folder, path.posix.basename(NATIVE_WRITER_GRANT_PATH));
  const stats = await lstat(file).catch((error) => {
    if (error.code === "ENOENT") return null;
    throw error;
  });
  if (stats && !stats.isFile()) throw new Error("Writer grant file identity is unsafe");
  // The vault may come from a stranger, and a prepared journal beside a database has SQLite delete any file that it
  // names. Beside an empty one SQLite believes nothing. Emptied in place, it could be another name of somebody's file.
  if (stats && stats.size > 0) await rm(file);
  return file;
}
