import type { IVaultFs } from "../../../shared/fs/types";
import { Slices } from "../../../shared/slices";
import { prepareAhead } from "../index/prepare-ahead";
import { readSliced, writeSliced } from "../index/sliced-json";
import { MAX_CACHE_FILE_BYTES, MAX_PENDING_JSON_LENGTH, MAX_PENDING_PATH_LENGTH, MAX_PENDING_PATHS } from "./limits";
import type { ReferenceSourceRecord } from "./records";
import { readReferenceRecords } from "./stored-records";

const REFERENCE_CACHE_FOLDER = ".quimbel/state/file-references-v1";
const SHARDS = 128;
/** Each write waits for the disk, and whoever asks for references waits for all of them. */
const SAVED_AT_ONCE = 8;
const PROGRESS_PATH = `${REFERENCE_CACHE_FOLDER}/progress.json`;

/** New records by their paths; null for one that is gone. */
type ShardChanges = Map<string, ReferenceSourceRecord | null>;

export interface ReferenceCachePorts {
  readonly fs: Pick<IVaultFs, "stat" | "statMany" | "readBounded">;
  write(path: string, bytes: Uint8Array): Promise<void>;
  /** Another number for every workspace: what belongs to an earlier one is no longer written. */
  epoch(): number;
}

/** The records of references as files of the vault, spread so that a change rewrites few of them. */
export class ReferenceCacheFiles {
  constructor(private readonly ports: ReferenceCachePorts) {}

  async *loadRecords(): AsyncGenerator<ReferenceSourceRecord, void, void> {
    // A small vault has few of these files, and some storages take long to look at each.
    const paths = Array.from({ length: SHARDS }, (_, shard) => shardPath(shard));
    for (const path of (await this.ports.fs.statMany(paths)).keys()) {
      const document = await this.readJson(path, "Reference cache shard exceeds its limit");
      if (document !== undefined) yield* readReferenceRecords(document);
    }
  }

  /** Stops halfway, and says nothing, when the workspace changes. */
  async save(records: readonly ReferenceSourceRecord[], deletedPaths: readonly string[]): Promise<void> {
    const epoch = this.ports.epoch();
    const changes = new Map<number, ShardChanges>();
    const change = (path: string, record: ReferenceSourceRecord | null) => {
      const shard = referenceShard(path);
      const paths = changes.get(shard) ?? new Map<string, ReferenceSourceRecord | null>();
      changes.set(shard, paths.set(path, record));
    };
    const slices = new Slices();
    for (const record of records) {
      change(record.source.path, record);
      if (slices.due()) await slices.rest();
    }
    for (const path of deletedPaths) change(path, null);

    const saves = prepareAhead(changes, SAVED_AT_ONCE, ([shard, changed]) => this.saveShard(shard, changed, epoch));
    const results: Promise<void>[] = [];
    for await (const { result } of saves) {
      results.push(result);
      // A failure is told once all have ended, or the next save could meet a write of this one.
      await result.catch(() => {});
    }
    await Promise.all(results);
  }

  private async saveShard(shard: number, changed: ShardChanges, epoch: number): Promise<void> {
    if (this.ports.epoch() !== epoch) return;
    const kept = await this.readShard(shard);
    for (const [path, record] of changed) {
      if (record) kept.set(path, record);
      else kept.delete(path);
    }
    const bytes = await writeSliced([
      { name: "version", value: 1 },
      { name: "records", items: [...kept.values()] },
    ]);
    if (this.ports.epoch() === epoch) await this.ports.write(shardPath(shard), bytes);
  }

  async loadProgress(): Promise<{ readonly pending: readonly string[] } | null> {
    const bytes = await this.readFile(PROGRESS_PATH, "Reference progress exceeds its limit");
    if (!bytes) return null;
    const document = await readSliced(bytes).catch(() => null);
    const pending = document?.["version"] === 1 ? document["pending"] : null;
    if (!Array.isArray(pending) || pending.length > MAX_PENDING_PATHS || !pending.every(isPendingPath)) {
      throw new Error("Invalid reference progress");
    }
    return { pending };
  }

  async saveProgress(pending: readonly string[]): Promise<void> {
    if (pending.length > MAX_PENDING_PATHS || (await jsonLength(pending)) > MAX_PENDING_JSON_LENGTH) {
      throw new Error("Reference progress exceeds its limit");
    }
    const bytes = await writeSliced([
      { name: "version", value: 1 },
      { name: "pending", items: pending },
    ]);
    await this.ports.write(PROGRESS_PATH, bytes);
  }

  /** What can't be read makes room: its sources are found anew, and saved again. */
  private async readShard(shard: number): Promise<Map<string, ReferenceSourceRecord>> {
    try {
      const document = await this.readJson(shardPath(shard), "");
      const records = document === undefined ? [] : readReferenceRecords(document);
      return new Map(records.map((record) => [record.source.path, record]));
    } catch {
      return new Map();
    }
  }

  private async readJson(path: string, tooLarge: string): Promise<unknown> {
    const bytes = await this.readFile(path, tooLarge);
    return bytes ? readSliced(bytes) : undefined;
  }

  private async readFile(path: string, tooLarge: string): Promise<Uint8Array | null> {
    const { fs } = this.ports;
    const stat = await fs.stat(path);
    if (!stat) return null;
    if (stat.size > MAX_CACHE_FILE_BYTES) throw new Error(tooLarge);
    return fs.readBounded(path, MAX_CACHE_FILE_BYTES);
  }
}

/**
 * The file that holds a source's record: FNV-1a over the path's UTF-16 units, not its bytes. Stored vaults rely on it.
 */
export function referenceShard(path: string): number {
  let hash = 2166136261;
  for (let index = 0; index < path.length; index += 1) hash = Math.imul(hash ^ path.charCodeAt(index), 16777619);
  return (hash >>> 0) % SHARDS;
}

function shardPath(shard: number): string {
  return `${REFERENCE_CACHE_FOLDER}/${shard}.json`;
}

/** Of the list as JSON without spaces. */
async function jsonLength(texts: readonly string[]): Promise<number> {
  const slices = new Slices();
  let length = 1;
  for (const text of texts) {
    length += JSON.stringify(text).length + 1;
    if (slices.due()) await slices.rest();
  }
  return length;
}

function isPendingPath(path: unknown): boolean {
  return typeof path === "string" && path !== "" && path.length <= MAX_PENDING_PATH_LENGTH;
}
