import { folderOf } from "../../../../shared/fs/paths";
import type { IVaultFs, VaultFsStat } from "../../../../shared/fs/types";

/** Somebody who asks for more files of a folder than this gets them from one listing. */
const SINGLE_STATS = 32;
/** A listing is good for so long, if nobody tells of a change before. */
const LISTING_MS = 2000;

interface FolderStats {
  readonly since: number;
  asked: number;
  listing: Promise<ReadonlyMap<string, VaultFsStat>> | null;
}

/** Tells what is at very many paths, most of which hold nothing, without a question to the storage for each. */
export class BulkStats {
  private readonly folders = new Map<string, FolderStats>();

  constructor(
    private readonly fs: Pick<IVaultFs, "stat" | "list">,
    private readonly now: () => number,
  ) {}

  async stat(path: string): Promise<VaultFsStat | null> {
    const folder = folderOf(path);
    let stats = this.folders.get(folder);
    if (!stats || this.now() - stats.since > LISTING_MS) {
      stats = { since: this.now(), asked: 0, listing: null };
      this.folders.set(folder, stats);
    }
    stats.asked += 1;
    if (stats.asked <= SINGLE_STATS) return this.fs.stat(path);
    stats.listing ??= this.list(folder);
    return (await stats.listing).get(path) ?? null;
  }

  /** Something has changed at the path. */
  forget(path: string): void {
    this.folders.delete(folderOf(path));
  }

  clear(): void {
    this.folders.clear();
  }

  private async list(folder: string): Promise<ReadonlyMap<string, VaultFsStat>> {
    const found = new Map<string, VaultFsStat>();
    for await (const entry of this.fs.list(folder)) found.set(entry.path, entry);
    return found;
  }
}
