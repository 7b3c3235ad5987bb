import { isMissingEntryError, VaultStorageUnavailableError } from "../../../shared/fs/errors";
import type { IVaultFs, VaultFsEntry } from "../../../shared/fs/types";
import type { IgnorePredicate } from "./ports";

const FOLDERS_AT_ONCE = 16;

type WalkedFs = Pick<IVaultFs, "list" | "listMany" | "probeStorageAvailability" | "storageAvailability">;

/** The entries of one folder, or why they can't be told. */
export type WalkedFolder =
  | { readonly folder: string; readonly entries: readonly VaultFsEntry[] }
  | { readonly folder: string; readonly error: unknown };

/**
 * Goes through the vault folder by folder, but not into those that are ignored. A folder that can't be listed is
 * told and passed over; nothing is known then of what it holds. Only when the first one fails does the walk.
 */
export async function* walkVaultTree(
  fs: WalkedFs,
  start: string,
  isIgnored: IgnorePredicate,
): AsyncGenerator<WalkedFolder, void, void> {
  await requireStorage(fs);
  const waiting = [start];
  const listNext = () => listFolders(fs, waiting.splice(0, FOLDERS_AT_ONCE));
  const isShown = (entry: VaultFsEntry) => !entry.symbolicLink && (entry.kind !== "dir" || !isIgnored(entry.path));
  for (let listed = await listNext(); listed.length > 0; ) {
    const folders = listed.map((walked) => {
      if (!("error" in walked)) return { folder: walked.folder, entries: walked.entries.filter(isShown) };
      if (walked.folder === start) throw walked.error;
      return walked;
    });
    for (const walked of folders) {
      if ("entries" in walked) for (const entry of walked.entries) if (entry.kind === "dir") waiting.push(entry.path);
    }
    // The storage lists the next folders while the caller goes through these.
    const next = listNext();
    yield* folders;
    listed = await next;
  }
}

/** Fails when the storage is out of reach, so that it never looks like an empty vault. */
async function requireStorage(fs: WalkedFs): Promise<void> {
  const availability = fs.probeStorageAvailability ? await fs.probeStorageAvailability() : fs.storageAvailability?.();
  if (availability && availability.kind !== "available") throw new VaultStorageUnavailableError(availability);
}

async function listFolders(fs: WalkedFs, folders: readonly string[]): Promise<WalkedFolder[]> {
  if (fs.listMany && folders.length > 1) {
    try {
      const listings = await fs.listMany(folders);
      return folders.map((folder, index) => ({ folder, entries: listings[index] ?? [] }));
    } catch {
      // One folder that can't be listed fails them all: ask for each alone.
    }
  }
  return Promise.all(folders.map((folder) => listFolder(fs, folder)));
}

async function listFolder(fs: WalkedFs, folder: string): Promise<WalkedFolder> {
  const entries: VaultFsEntry[] = [];
  try {
    for await (const entry of fs.list(folder)) entries.push(entry);
    return { folder, entries };
  } catch (error) {
    // A folder that went away after it was found holds nothing.
    return folder !== "" && isMissingEntryError(error) ? { folder, entries: [] } : { folder, error };
  }
}
