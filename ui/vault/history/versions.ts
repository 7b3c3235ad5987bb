import { isMissingEntryError } from "../../../shared/fs/errors";
import { fileNameOf } from "../../../shared/fs/paths";
import type { IVaultFs } from "../../../shared/fs/types";
import { DAY_MS, HISTORY_FOLDER, normalizeVersionHistoryRetentionDays } from "../../records/history/constants";
import {
  type HistoryVersionName,
  historyFolder,
  historyVersionPath,
  parseHistoryVersionName,
} from "../../records/history/version-name";
import { agreedTime } from "./retention-clock";

export interface ListedHistoryVersion {
  readonly name: string;
  readonly path: string;
  readonly parsed: HistoryVersionName;
}

export interface HistoryRetention {
  readonly retentionDays?: number;
  /** The present time in milliseconds. */
  readonly now?: number;
}

/** The versions of a note, in no particular order. Other files in its folder don't count. */
export async function listHistoryVersions(fs: IVaultFs, noteId: string): Promise<ListedHistoryVersion[]> {
  const folder = historyFolder(noteId);
  const stat = await fs.stat(folder);
  if (!stat) return [];
  if (stat.kind !== "dir") throw new Error("History destination is not a directory.");
  try {
    return await versionsIn(fs, folder);
  } catch (error) {
    if (isMissingEntryError(error)) return []; // removed meanwhile
    throw error;
  }
}

/** Gives the versions of a note to the one that its file is now. */
export async function moveHistoryVersions(fs: IVaultFs, from: string, to: string): Promise<void> {
  for (const { name, path } of await listHistoryVersions(fs, from)) {
    const target = historyVersionPath(to, name);
    if (!(await fs.stat(target))) await fs.rename(path, target);
  }
}

/** However old they are. A note that nobody touched for a year may lose its text tomorrow. */
const VERSIONS_THAT_STAY = 3;

/** The files beside a note have versions among its own. Whoever draws all day must not lose the text for it. */
const OF_FILE_BESIDE = /^(?:blocks|canvas|drawing|ink|links)-/;

/** Deletes the versions of a note that are older than the retention, but for the last ones; gives how many. */
export function pruneHistoryVersions(fs: IVaultFs, noteId: string, retention: HistoryRetention): Promise<number> {
  return pruneFolder(fs, historyFolder(noteId), retention);
}

/** `pruneHistoryVersions` for every note, also for those that are gone. */
export async function pruneAllHistoryVersions(fs: IVaultFs, retention: HistoryRetention): Promise<number> {
  let deleted = 0;
  for (const folder of await historyFolders(fs)) deleted += await pruneFolder(fs, folder, retention);
  return deleted;
}

/** How many versions that would delete. */
export async function countExpiredVersions(fs: IVaultFs, retention: HistoryRetention): Promise<number> {
  let expired = 0;
  for (const folder of await historyFolders(fs)) expired += (await expiredIn(fs, folder, retention)).length;
  return expired;
}

async function historyFolders(fs: IVaultFs): Promise<readonly string[]> {
  const folders: string[] = [];
  try {
    for await (const entry of fs.list(HISTORY_FOLDER)) if (entry.kind === "dir") folders.push(entry.path);
  } catch {
    // Mostly there is none yet.
  }
  return folders;
}

async function pruneFolder(fs: IVaultFs, folder: string, retention: HistoryRetention): Promise<number> {
  let deleted = 0;
  for (const path of await expiredIn(fs, folder, retention)) {
    try {
      await fs.delete(path);
      deleted += 1;
    } catch (error) {
      console.warn("Failed to delete version file", path, error);
    }
  }
  return deleted;
}

/** The versions of a folder that are older than the retention, but for the last ones. */
async function expiredIn(fs: IVaultFs, folder: string, retention: HistoryRetention): Promise<readonly string[]> {
  const days = normalizeVersionHistoryRetentionDays(retention.retentionDays);
  const cutOff = (await agreedTime(fs, retention.now ?? Date.now())) - days * DAY_MS;
  let versions: ListedHistoryVersion[];
  try {
    versions = await versionsIn(fs, folder);
  } catch {
    return [];
  }
  const byAge = versions.sort((a, b) => b.parsed.timestamp - a.parsed.timestamp);
  const counts = new Map<string, number>();
  const expired = byAge.filter(({ parsed }) => {
    const [kind = ""] = OF_FILE_BESIDE.exec(parsed.source) ?? [];
    const count = (counts.get(kind) ?? 0) + 1;
    counts.set(kind, count);
    return count > VERSIONS_THAT_STAY && parsed.timestamp < cutOff;
  });
  return expired.map(({ path }) => path);
}

async function versionsIn(fs: IVaultFs, folder: string): Promise<ListedHistoryVersion[]> {
  const versions: ListedHistoryVersion[] = [];
  for await (const { kind, path } of fs.list(folder)) {
    const name = fileNameOf(path);
    const parsed = kind === "file" ? parseHistoryVersionName(name) : null;
    if (parsed) versions.push({ name, path, parsed });
  }
  return versions;
}
