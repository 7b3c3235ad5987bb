import { isMissingEntryError } from "../../../shared/fs/errors";
import type { IVaultFs, VaultFsStat } from "../../../shared/fs/types";
import type { ManifestEntry } from "../../records/sync/manifest";
import { syncedFileKind } from "../../records/sync/path-kinds";
import { type FileTimes, timesOf } from "../apply/local-files";
import { hashLongContent } from "../safety/long-content";
import type { SealedContent } from "../safety/payload";
import { Lanes } from "./lanes";
import type { SyncRemote } from "./remote";
import type { Sight } from "./sight";

export interface LongFilesPorts {
  readonly fs: Pick<IVaultFs, "read">;
  readonly remote: Pick<SyncRemote, "travelsAsBlob" | "sealLongContent">;
  now(): number;
  /** Has the engine look into these files before anything else happens. */
  lookNow(paths: readonly string[]): void;
  couldNotRead(path: string, error: unknown): void;
  /** Does something for one file, and lets it rest for a while after a failure. */
  guard(file: string, work: () => Promise<void>): Promise<unknown>;
  /** There is something to fetch, or nothing to wait for any more. */
  wake(): void;
}

/**
 * Reads and seals videos and the like while everything else goes on: a note never waits for them. What comes of it is
 * fetched in the engine's own turn, and counts only if the file still is as it was then.
 */
export class LongFiles {
  /** Each is in memory as a whole. */
  private readonly lane = new Lanes(1);
  /** By path, with the file's size. */
  private readonly reading = new Map<string, number>();
  private readonly sights = new Map<string, Sight>();
  /** By the file's number. */
  private readonly sealing = new Set<string>();
  private readonly sealed = new Map<string, SealedContent>();
  private isOver = false;

  constructor(private readonly ports: LongFilesPorts) {}

  /** How many files are being read or sealed. */
  get size(): number {
    return this.reading.size + this.sealing.size;
  }

  /** How many of them nobody has seen yet. */
  get unseen(): number {
    return this.reading.size;
  }

  /** Files that merge are never long: their versions must be at hand. */
  isLong(path: string, size: number): boolean {
    return syncedFileKind(path) === "opaque" && this.ports.remote.travelsAsBlob(path, size);
  }

  /** What a file holds. Undefined while it is being read; the path is looked at again afterwards. */
  sightOf(path: string, stat: VaultFsStat): Sight | undefined {
    const times = timesOf(stat);
    const sight = this.sights.get(path);
    this.sights.delete(path);
    if (sight?.size === stat.size && sight.mtime === times.mtime && sight.changedAt === times.changedAt) return sight;
    if (!this.reading.has(path)) {
      this.reading.set(path, stat.size);
      void this.lane.run(() => this.read(path, times));
    }
    return undefined;
  }

  isReading(path: string): boolean {
    return this.reading.has(path);
  }

  /** Whether a file that isn't where it was may be the one that is being read at another place. */
  mayBeReading({ path, size, baseSize }: ManifestEntry): boolean {
    return this.reading.size > 0 && [...this.reading.values()].includes(path === null ? baseSize : size);
  }

  /** A file's sealed content. Null while it is being sealed. */
  takeSealed({ file, path, contentHash }: ManifestEntry): SealedContent | null {
    const sealed = this.sealed.get(file);
    if (sealed?.contentHash === contentHash) return sealed;
    this.sealed.delete(file);
    if (!this.sealing.has(file)) {
      this.sealing.add(file);
      void this.lane.run(() => this.seal(file, path!, contentHash!));
    }
    return null;
  }

  /** The file's content is on its way. */
  forget(file: string): void {
    this.sealed.delete(file);
  }

  dispose(): void {
    this.isOver = true;
    this.sights.clear();
    this.sealed.clear();
  }

  private async read(path: string, times: FileTimes): Promise<void> {
    if (this.isOver) return;
    const { ports } = this;
    const readAt = ports.now();
    try {
      const bytes = await ports.fs.read(path);
      const size = bytes.length;
      this.sights.set(path, { contentHash: await hashLongContent(bytes), size, ...times, noteId: null, readAt });
      this.reading.delete(path);
      ports.lookNow([path]);
    } catch (error) {
      this.reading.delete(path);
      if (isMissingEntryError(error)) return ports.lookNow([path]);
      ports.couldNotRead(path, error);
    }
  }

  private async seal(file: string, path: string, contentHash: string): Promise<void> {
    if (this.isOver) return;
    const { ports } = this;
    await ports.guard(file, async () => {
      const bytes = await ports.fs.read(path).catch((error: unknown) => {
        if (isMissingEntryError(error)) return null;
        throw error;
      });
      const sealed = bytes && (await ports.remote.sealLongContent({ file, path, bytes }));
      if (sealed?.contentHash === contentHash) this.sealed.set(file, sealed);
      else ports.lookNow([path]);
    });
    this.sealing.delete(file);
    ports.wake();
  }
}
