import { folderOf } from "../../../shared/fs/paths";

/** What a person trusted: exactly the files that a folder held then. */
export interface FolderTrust {
  readonly fingerprint: string;
  readonly fileCount: number;
  readonly totalBytes: number;
}

type TrustRecords = Record<string, FolderTrust>;

/** Kept on this device only: trust given here says nothing about what another device holds. */
const STORAGE_KEY = "quimbel-trusted-html-folders";

// Folders of the same name in two vaults are two folders, so each of these asks for the key of the workspace first.

/** False when the device can't keep it. */
export function saveFolderTrust(
  workspaceKey: string,
  folder: string,
  { fingerprint, fileCount, totalBytes }: FolderTrust,
): boolean {
  const trust = { fingerprint, fileCount, totalBytes };
  return folder !== "" && write(workspaceKey, { ...read(workspaceKey), [folder]: trust });
}

/** The trusted folder that is this one or holds it; the nearest, where one lies in another. */
export function findTrustedFolder(workspaceKey: string, folder: string): string | null {
  const records = read(workspaceKey);
  for (let path = folder; path !== ""; path = folderOf(path)) {
    if (Object.hasOwn(records, path)) return path;
  }
  return null;
}

export function checkFolderTrust(workspaceKey: string, folder: string, fingerprint: string): "trusted" | "changed" {
  const records = read(workspaceKey);
  return Object.hasOwn(records, folder) && records[folder]?.fingerprint === fingerprint ? "trusted" : "changed";
}

export function forgetFolderTrust(workspaceKey: string, folder: string): void {
  const { [folder]: _, ...others } = read(workspaceKey);
  write(workspaceKey, others);
}

export function listTrustedFolders(workspaceKey: string): string[] {
  return Object.keys(read(workspaceKey)).sort();
}

function readAll(): Record<string, TrustRecords> {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(STORAGE_KEY) ?? "{}");
    return typeof stored === "object" && stored !== null ? (stored as Record<string, TrustRecords>) : {};
  } catch {
    return {};
  }
}

function read(workspaceKey: string): TrustRecords {
  const all = readAll();
  return Object.hasOwn(all, workspaceKey) ? all[workspaceKey]! : {};
}

function write(workspaceKey: string, records: TrustRecords): boolean {
  try {
    localStorage.setItem(STORAGE_KEY, JSON.stringify({ ...readAll(), [workspaceKey]: records }));
    return true;
  } catch {
    return false;
  }
}
