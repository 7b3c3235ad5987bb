/*
 * Keeps one setting in memory and in a small JSON file. It is read once, synchronously, at
 * creation; later reads come from memory, and a change is written to disk before memory follows.
 */
import { randomUUID } from "node:crypto";
import { readFileSync } from "node:fs";
import { mkdir, rename, rm, writeFile } from "node:fs/promises";
import path from "node:path";

export interface UpdatePreferences {
  getAutoDownload(): boolean;
  /** Gives the value now stored. */
  setAutoDownload(enabled: boolean): Promise<boolean>;
}

/** Whether updates are downloaded unasked, kept in a file of its own. A damaged file means yes. */
export function createUpdatePreferences(file: string): UpdatePreferences {
  let autoDownload = readAutoDownload(file);
  return Object.freeze({
    getAutoDownload: () => autoDownload,
    async setAutoDownload(enabled: boolean) {
      await mkdir(path.dirname(file), { recursive: true });
      // Written beside the target, so that the rename stays on one file system and readers find
      // either the old file or the new one. The random part keeps two writes from sharing a file.
      const temporary = `${file}.${randomUUID()}.tmp`;
      try {
        await writeFile(temporary, `${JSON.stringify({ autoDownload: enabled })}\n`, { mode: 0o600 });
        await rename(temporary, file);
      } catch (error) {
        // A failed cleanup is swallowed so that the caller gets the error that caused it.
        await rm(temporary, { force: true }).catch(() => {});
        throw error;
      }
      // Reached only after the rename, so a failed write leaves the old value in force.
      autoDownload = enabled;
      return autoDownload;
    },
  });
}

function readAutoDownload(file: string): boolean {
  try {
    const stored = JSON.parse(readFileSync(file, "utf8")) as { autoDownload?: unknown } | null;
    // Only a real boolean counts: a stored "false" in quotes gives true, as does a file that is
    // missing.
    return typeof stored?.autoDownload === "boolean" ? stored.autoDownload : true;
  } catch {
    return true;
  }
}
