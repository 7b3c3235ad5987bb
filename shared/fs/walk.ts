import { isMissingEntryError, VaultStorageUnavailableError } from "./errors";
import { nextTurn } from "./next-turn";
import type { IVaultFs, StorageAvailability, VaultFsEntry } from "./types";

/** After so many entries everybody else gets a turn. */
const ENTRIES_PER_TURN = 64;
/** How many folders are listed at once, so that the walk doesn't wait for the storage's answer to each. */
const FOLDERS_AT_ONCE = 16;

export interface WalkVaultFilesOptions {
  readonly fs: Pick<IVaultFs, "list" | "listMany" | "probeStorageAvailability" | "storageAvailability">;
  readonly roots: readonly string[];
  /** Leaves out a file, or a folder with all below it. */
  readonly ignored: (path: string, entry: VaultFsEntry) => boolean;
  readonly signal?: AbortSignal;
  /** Throws once the result is of no use any more. */
  readonly checkActive?: () => void;
}

/**
 * The files below some folders, without symbolic links. Fails at once when the storage isn't available, so that
 * a vault out of reach never looks like an empty one.
 */
export async function* walkVaultFiles(options: WalkVaultFilesOptions): AsyncGenerator<VaultFsEntry, void, void> {
  const { fs, ignored, signal, checkActive } = options;
  const check = () => {
    signal?.throwIfAborted();
    checkActive?.();
  };
  check();
  const availability = await knownAvailability(fs);
  check();
  if (availability && availability.kind !== "available") throw new VaultStorageUnavailableError(availability);

  let passedOn = 0;
  async function* passOn(entries: Iterable<VaultFsEntry>, folders: string[]) {
    for (const entry of entries) {
      check();
      if (entry.symbolicLink || ignored(entry.path, entry)) continue;
      if (entry.kind === "dir") folders.push(entry.path);
      else yield entry;
      if (++passedOn % ENTRIES_PER_TURN === 0) {
        await nextTurn();
        check();
      }
    }
  }

  if (fs.listMany) {
    for (let level = options.roots; level.length > 0; ) {
      const below: string[] = [];
      for (let start = 0; start < level.length; start += FOLDERS_AT_ONCE) {
        check();
        const listings = await fs.listMany(level.slice(start, start + FOLDERS_AT_ONCE));
        for (const entries of listings) yield* passOn(entries, below);
      }
      level = below;
    }
  } else {
    const stack = options.roots.map((folder) => new Listing(fs, folder, true)).reverse();
    while (stack.length > 0) {
      check();
      for (const listing of stack.slice(-FOLDERS_AT_ONCE)) listing.start();
      const below: string[] = [];
      yield* passOn(await stack.pop()!.start(), below);
      for (const folder of below) stack.push(new Listing(fs, folder, false));
    }
  }
  check();
}

/** The entries of one folder, asked for before they are needed. */
class Listing {
  private entries: Promise<VaultFsEntry[]> | null = null;

  constructor(
    private readonly fs: Pick<IVaultFs, "list">,
    private readonly folder: string,
    private readonly mustExist: boolean,
  ) {}

  start(): Promise<VaultFsEntry[]> {
    if (!this.entries) {
      this.entries = this.collect();
      // Nobody may come for it any more; whoever does still gets the failure.
      this.entries.catch(() => {});
    }
    return this.entries;
  }

  private async collect(): Promise<VaultFsEntry[]> {
    const entries: VaultFsEntry[] = [];
    try {
      for await (const entry of this.fs.list(this.folder)) entries.push(entry);
    } catch (error) {
      // A folder that went away after it was found holds nothing.
      if (this.mustExist || !isMissingEntryError(error)) throw error;
    }
    return entries;
  }
}

async function knownAvailability(fs: WalkVaultFilesOptions["fs"]): Promise<StorageAvailability | undefined> {
  return fs.probeStorageAvailability ? fs.probeStorageAvailability() : fs.storageAvailability?.();
}
