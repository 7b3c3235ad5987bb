import { folderOf } from "../../../shared/fs/paths";
import { getWorkspaceScope } from "../../vault/data-layer/workspace-scope";

/** What a person trusted: exactly the files that a folder held then. */
export interface FolderTrust {
  readonly fingerprint: string;
  readonly fileCount: number;
  readonly totalBytes: number;
}

type TrustRecords = Record<string, FolderTrust>;

/** Kept on this device only: trust given here says nothing about what another device holds. */
const STORAGE_KEY = "quimbel-trusted-html-folders";

/** False when the device can't keep it. */
export function saveFolderTrust(folder: string, { fingerprint, fileCount, totalBytes }: FolderTrust): boolean {
  return folder !== "" && write({ ...read(), [folder]: { fingerprint, fileCount, totalBytes } });
}

/** The trusted folder that is this one or holds it; the nearest, where one lies in another. */
export function findTrustedFolder(folder: string): string | null {
  const records = read();
  for (let path = folder; path !== ""; path = folderOf(path)) {
    if (Object.hasOwn(records, path)) return path;
  }
  return null;
}

export function checkFolderTrust(folder: string, fingerprint: string): "trusted" | "changed" {
  const records = read();
  return Object.hasOwn(records, folder) && records[folder]?.fingerprint === fingerprint ? "trusted" : "changed";
}

export function forgetFolderTrust(folder: string): void {
  const { [folder]: _, ...others } = read();
  write(others);
}

export function listTrustedFolders(): string[] {
  return Object.keys(read()).sort();
}

/** Folders of the same name in two vaults are two folders. */
function readAll(): Record<string, TrustRecords> {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(STORAGE_KEY) ?? "{}");
    return typeof stored === "object" && stored !== null ? (stored as Record<string, TrustRecords>) : {};
  } catch {
    return {};
  }
}

function read(): TrustRecords {
  const all = readAll();
  const { workspaceKey } = getWorkspaceScope();
  return Object.hasOwn(all, workspaceKey) ? all[workspaceKey]! : {};
}

function write(records: TrustRecords): boolean {
  try {
    localStorage.setItem(STORAGE_KEY, JSON.stringify({ ...readAll(), [getWorkspaceScope().workspaceKey]: records }));
    return true;
  } catch {
    return false;
  }
}
