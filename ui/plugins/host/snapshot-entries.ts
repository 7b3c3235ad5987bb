import { compareText, isPlainObject } from "../../../shared/json/values";
import { WriteQueues } from "../../../shared/write-queues";
import type { PluginManifestV2 } from "../../records/plugin-api/manifest";

export interface SnapshotFile {
  readonly path: string;
  readonly bytes: Uint8Array;
}

/** Where the archive of a package came from. The cache keeps all of it and reads these members. */
export interface PluginPackageRecord {
  readonly version?: string;
  readonly runtime?: string;
  readonly archiveDigest?: string;
  readonly verification?: string;
  readonly publisherId?: string;
  readonly publisherName?: string;
  /** A time that sorts as text. */
  readonly recordedAt?: string;
  readonly action?: string;
}

/** A package's bytes as they are stored on this device. */
export interface PluginSnapshotRecord {
  readonly vaultIdentity: string;
  readonly pluginId: string;
  readonly digest: string;
  readonly manifest: PluginManifestV2;
  readonly files: readonly SnapshotFile[];
  readonly sizeBytes: number;
  readonly storageBytes: number;
  readonly archiveBytes: Uint8Array | null;
  readonly packageRecord: PluginPackageRecord | null;
  readonly detachedMetadata: unknown;
  readonly lastUsed: number;
  readonly pinOwners: readonly string[];
  readonly recycleExpirations: Readonly<Record<string, number>>;
}

export interface PluginSnapshotPersistence {
  load(): Promise<readonly PluginSnapshotRecord[]>;
  put(record: PluginSnapshotRecord): Promise<void>;
  delete(vaultIdentity: string, digest: string): Promise<void>;
}

/** Why the cache refused something. */
export type SnapshotFailure =
  | "cache-capacity"
  | "cache-persistence"
  | "digest-collision"
  | "snapshot-missing"
  | "recycle-invalid-expiry"
  | "package-history-invalid"
  | "package-history-missing";

export type SnapshotResult<T = object> =
  ({ readonly ok: true } & T) | { readonly ok: false; readonly code: SnapshotFailure };

export function failed(code: SnapshotFailure): { readonly ok: false; readonly code: SnapshotFailure } {
  return Object.freeze({ ok: false, code });
}

/** One package's bytes. Who pins them is noted with the time until which that holds, or null for as long as it wants. */
export interface SnapshotEntry
  extends Omit<PluginSnapshotRecord, "pinOwners" | "recycleExpirations" | "lastUsed" | "storageBytes"> {
  readonly owners: ReadonlyMap<string, number | null>;
}

interface Held {
  entry: SnapshotEntry;
  lastUsed: number;
  /** How many leases are out. */
  refs: number;
}

/**
 * The packages whose bytes this device keeps, within a budget. Those that nobody pins or reads go first, the least
 * recently used before others. Changes happen one after another, and what is to last is on the disk before it counts.
 */
export class SnapshotEntries {
  private readonly held = new Map<string, Held>();
  private readonly queue = new WriteQueues();
  private loading: Promise<void> | null = null;
  private uses = 0;

  constructor(
    readonly maxBytes: number,
    readonly now: () => number,
    private readonly persistence: PluginSnapshotPersistence | null,
  ) {}

  /** Loads what the disk holds, once. */
  initialize(): Promise<void> {
    this.loading ??= this.load();
    return this.loading;
  }

  /** Runs a change when all earlier ones are done. */
  async change<T>(work: () => Promise<T>): Promise<T> {
    await this.initialize();
    return this.queue.run("", work);
  }

  private async load(): Promise<void> {
    let records: readonly PluginSnapshotRecord[] = [];
    try {
      records = (await this.persistence?.load()) ?? [];
    } catch {
      // Packages are read again from the vault.
    }
    const now = this.now();
    const lastUseOf = ({ lastUsed }: PluginSnapshotRecord) => (Number.isFinite(lastUsed) ? lastUsed : 0);
    const isPinned = ({ pinOwners }: PluginSnapshotRecord) => Number((pinOwners?.length ?? 0) > 0);
    const inOrder = records
      .filter(isSnapshot)
      .sort((a, b) => isPinned(b) - isPinned(a) || lastUseOf(b) - lastUseOf(a) || compareText(a.digest, b.digest));
    const seen = new Set<string>();
    for (const record of inOrder) {
      const { pinOwners = [], recycleExpirations = {}, lastUsed: _lastUsed, storageBytes, ...rest } = record;
      const owners = new Map<string, number | null>();
      for (const owner of pinOwners) {
        const until = isRecycleOwner(owner) ? (recycleExpirations[owner] ?? 0) : null;
        // After a write that failed, two may name one owner. The one used last is right.
        if (!seen.has(owner) && (until === null || until > now)) owners.set(owner, until);
        seen.add(owner);
      }
      const entry: SnapshotEntry = { ...rest, owners };
      const isWhole = sizeOf(entry.files) === entry.sizeBytes && storageBytesOf(entry) === storageBytes;
      if (!isWhole || this.usedBytes + storageBytesOf(entry) > this.maxBytes) {
        this.remove(entry.vaultIdentity, entry.digest);
        continue;
      }
      this.held.set(keyOf(entry.vaultIdentity, entry.digest), { entry, lastUsed: lastUseOf(record), refs: 0 });
      this.uses = Math.max(this.uses, lastUseOf(record));
    }
  }

  get size(): number {
    return this.held.size;
  }

  get usedBytes(): number {
    let total = 0;
    for (const { entry } of this.held.values()) total += storageBytesOf(entry);
    return total;
  }

  get(vaultIdentity: string, digest: string): SnapshotEntry | null {
    return this.held.get(keyOf(vaultIdentity, digest))?.entry ?? null;
  }

  all(): readonly SnapshotEntry[] {
    return [...this.held.values()].map(({ entry }) => entry);
  }

  ownedBy(owner: string): SnapshotEntry | null {
    return this.all().find(({ owners }) => owners.has(owner)) ?? null;
  }

  refsOf(entry: SnapshotEntry): number {
    return this.heldOf(entry)?.refs ?? 0;
  }

  lastUsedOf(entry: SnapshotEntry): number {
    return this.heldOf(entry)?.lastUsed ?? 0;
  }

  touch(entry: SnapshotEntry): void {
    const held = this.heldOf(entry);
    if (held) held.lastUsed = ++this.uses;
  }

  /** Keeps an entry from being given up. The answer ends that, once. */
  hold(entry: SnapshotEntry): () => void {
    const held = this.heldOf(entry);
    if (!held) return () => undefined;
    held.refs += 1;
    this.touch(entry);
    let isReleased = false;
    return () => {
      if (!isReleased) held.refs -= 1;
      isReleased = true;
    };
  }

  /** Stores an entry in the place of its earlier form. Gives whether the disk took it; nothing changed if not. */
  async store(entry: SnapshotEntry): Promise<boolean> {
    const lastUsed = ++this.uses;
    const held = this.heldOf(entry);
    if (held) held.lastUsed = lastUsed;
    try {
      await this.persistence?.put(recordOf(entry, lastUsed));
    } catch {
      return false;
    }
    if (held) held.entry = entry;
    else this.held.set(keyOf(entry.vaultIdentity, entry.digest), { entry, lastUsed, refs: 0 });
    return true;
  }

  /** Changes an entry whatever the disk says. A later write brings both level. */
  async update(entry: SnapshotEntry): Promise<void> {
    const held = this.heldOf(entry);
    if (!held) return;
    held.entry = entry;
    await this.persistence?.put(recordOf(entry, held.lastUsed)).catch(() => undefined);
  }

  /** Makes room for so many bytes, without giving up `spared`. */
  makeRoom(needed: number, spared: SnapshotEntry | null = null): boolean {
    if (needed > this.maxBytes) return false;
    const kept = spared && this.heldOf(spared);
    const free = [...this.held.values()]
      .filter((held) => held.refs === 0 && held.entry.owners.size === 0 && held !== kept)
      .sort((a, b) => a.lastUsed - b.lastUsed);
    for (const { entry } of free) {
      if (this.usedBytes + needed <= this.maxBytes) break;
      this.remove(entry.vaultIdentity, entry.digest);
    }
    return this.usedBytes + needed <= this.maxBytes;
  }

  remove(vaultIdentity: string, digest: string): void {
    this.held.delete(keyOf(vaultIdentity, digest));
    void this.persistence?.delete(vaultIdentity, digest).catch(() => undefined);
  }

  private heldOf({ vaultIdentity, digest }: SnapshotEntry): Held | undefined {
    return this.held.get(keyOf(vaultIdentity, digest));
  }
}

// Who pins: a plug-in its active package, and each package of its history. A reservation ends by itself.

export function activeOwner(vaultIdentity: string, pluginId: string): string {
  return `${vaultIdentity}\0${pluginId}\0active`;
}

export function recycleOwner(vaultIdentity: string, pluginId: string): string {
  return `${vaultIdentity}\0${pluginId}\0recycle`;
}

export function historyOwnerPrefix(vaultIdentity: string, pluginId: string): string {
  return `${vaultIdentity}\0${pluginId}\0history\0`;
}

export function isRecycleOwner(owner: string): boolean {
  return owner.endsWith("\0recycle");
}

/** The one name of a package in one vault. */
export function keyOf(vaultIdentity: string, digest: string): string {
  return `${vaultIdentity}\0${digest}`;
}

export function withOwner(entry: SnapshotEntry, owner: string, until: number | null = null): SnapshotEntry {
  return { ...entry, owners: new Map([...entry.owners, [owner, until]]) };
}

export function withoutOwner(entry: SnapshotEntry, owner: string): SnapshotEntry {
  return { ...entry, owners: new Map([...entry.owners].filter(([name]) => name !== owner)) };
}

export function isSnapshot(value: {
  readonly vaultIdentity: unknown;
  readonly pluginId: unknown;
  readonly digest: unknown;
  readonly files: unknown;
}): boolean {
  const { vaultIdentity, pluginId, digest, files } = value;
  const isName = (text: unknown) => typeof text === "string" && text !== "";
  const isFile = (file: unknown) => isPlainObject(file) && isName(file["path"]) && file["bytes"] instanceof Uint8Array;
  return (
    isName(vaultIdentity) &&
    isName(pluginId) &&
    typeof digest === "string" &&
    Array.isArray(files) &&
    files.every(isFile)
  );
}

export function sizeOf(files: readonly SnapshotFile[]): number {
  return files.reduce((sum, { bytes }) => sum + bytes.length, 0);
}

export function storageBytesOf({ sizeBytes, archiveBytes }: SnapshotEntry): number {
  return sizeBytes + (archiveBytes?.length ?? 0);
}

function recordOf({ owners, ...entry }: SnapshotEntry, lastUsed: number): PluginSnapshotRecord {
  return {
    ...entry,
    storageBytes: storageBytesOf({ owners, ...entry }),
    lastUsed,
    pinOwners: [...owners.keys()],
    recycleExpirations: Object.fromEntries(
      [...owners].flatMap(([owner, until]) => (until === null ? [] : [[owner, until]])),
    ),
  };
}
