/*
 * Keeps verified copies of plug-in packages, found by vault and digest, and decides which of them
 * are held. `put` stores a package without an owner; `pin` and `reserveRecycle` then make it the
 * active or the recyclable one of its plug-in, with at most one of each. Readers get a lease from
 * `acquire` and must release it. Changes to owners and entries run inside `entries.change`, and
 * packages with their archives share one `SnapshotEntries` with the package history.
 */
import { compareText } from "../../../shared/json/values";
import { copyInSlices } from "../../../shared/slices";
import { PLUGIN_LIMITS } from "../../records/plugin-api/limits";
import type { PluginManifestV2 } from "../../records/plugin-api/manifest";
import { sameBytes } from "../../vault/data-layer/writing/file-comparison";
import type { PluginSnapshotLease } from "../contracts/inventory";
import { type HistoryItem, PackageHistory, type PluginPackageArchiveLease } from "./package-history";
import {
  activeOwner,
  failed,
  isRecycleOwner,
  isSnapshot,
  type PluginPackageRecord,
  type PluginSnapshotPersistence,
  recycleOwner,
  SnapshotEntries,
  type SnapshotEntry,
  type SnapshotFile,
  type SnapshotResult,
  sizeOf,
  storageBytesOf,
  withOwner,
  withoutOwner,
} from "./snapshot-entries";

export interface PluginSnapshot {
  readonly vaultIdentity: string;
  readonly pluginId: string;
  readonly digest: string;
  readonly manifest: PluginManifestV2;
  /** They belong to the cache from then on: nobody else may change them. */
  readonly files: readonly SnapshotFile[];
}

/**
 * What callers learn about a stored package. The handle is the digest itself.
 */
interface StoredSnapshot {
  readonly handle: string;
  readonly digest: string;
  readonly sizeBytes: number;
}

export interface RecycledSnapshot extends StoredSnapshot {
  readonly pluginId: string;
  /**
   * In the same unit as the `now` given to the cache, which is milliseconds with the default
   * `Date.now`.
   */
  readonly expiresAt: number;
}

export interface SnapshotMetadata extends StoredSnapshot {
  readonly pluginId: string;
  readonly storageBytes: number;
  readonly archiveBytes: number;
  readonly packageRecord: PluginPackageRecord | null;
  /**
   * True for any owner, so a package that is merely reserved for recycling counts as pinned too.
   */
  readonly pinned: boolean;
  readonly references: number;
}

/** Room for eight of the largest packages. */
const DEFAULT_MAX_BYTES = 8 * PLUGIN_LIMITS.packageBytes;

/**
 * Unchangeable copies of packages on this device, from which alone their code runs: whatever happens to the files in
 * the vault, what was approved stays as it is. Until `initialize` has ended, the cache seems empty.
 */
export class PluginSnapshotCache {
  private readonly entries: SnapshotEntries;
  private readonly history: PackageHistory;

  constructor({
    maxBytes = DEFAULT_MAX_BYTES,
    persistence = null,
    now = Date.now,
  }: {
    readonly maxBytes?: number;
    readonly persistence?: PluginSnapshotPersistence | null;
    readonly now?: () => number;
  } = {}) {
    if (!Number.isSafeInteger(maxBytes) || maxBytes <= 0) {
      throw new TypeError("Plugin snapshot cache maxBytes must be a positive integer.");
    }
    this.entries = new SnapshotEntries(maxBytes, now, persistence);
    // Works on the same entries, so archives attached there belong to the packages stored here.
    this.history = new PackageHistory(this.entries);
  }

  get usedBytes(): number {
    return this.entries.usedBytes;
  }

  get size(): number {
    return this.entries.size;
  }

  get maxBytes(): number {
    return this.entries.maxBytes;
  }

  initialize(): Promise<void> {
    return this.entries.initialize();
  }

  /**
   * Malformed input throws at once, before any change begins. Foreseeable failures, such as a lack
   * of room, come back as a result instead.
   */
  put(snapshot: PluginSnapshot): Promise<SnapshotResult<StoredSnapshot>> {
    if (!isSnapshot(snapshot)) throw new TypeError("Invalid plugin snapshot.");
    const { vaultIdentity, pluginId, digest, manifest, files } = snapshot;
    // Two files with one path would become a single one in the map of a lease, and the other would
    // silently vanish.
    if (new Set(files.map(({ path }) => path)).size !== files.length) {
      throw new TypeError("Plugin snapshot paths must be unique.");
    }
    const sizeBytes = sizeOf(files);
    return this.entries.change(async () => {
      // Comes before the search for room, so that a package held just by an overdue reservation no
      // longer counts as owned.
      await this.expire();
      const known = this.entries.get(vaultIdentity, digest);
      if (known) {
        // The same digest must mean the same package. A different plug-in or size is refused, and
        // the entry already here stays as it was.
        if (known.pluginId !== pluginId || known.sizeBytes !== sizeBytes) return failed("digest-collision");
        // Storing a known package again refreshes its use and keeps its owners and archive. The
        // files just passed in aren't taken over.
        this.entries.touch(known);
        await this.entries.update(known);
        return stored(known);
      }
      if (!this.entries.makeRoom(sizeBytes)) return failed("cache-capacity");
      // A new package has no owner yet; the caller has to pin or reserve it to hold it here.
      const rest = { archiveBytes: null, packageRecord: null, detachedMetadata: null, owners: new Map() };
      const entry: SnapshotEntry = { vaultIdentity, pluginId, digest, manifest, files, sizeBytes, ...rest };
      return (await this.entries.store(entry)) ? stored(entry) : failed("cache-persistence");
    });
  }

  /** Gives up a package, whoever pins it. */
  discard(vaultIdentity: string, digest: string): Promise<void> {
    return this.entries.change(async () => this.entries.remove(vaultIdentity, digest));
  }

  has(vaultIdentity: string, digest: string): boolean {
    return this.entries.get(vaultIdentity, digest) !== null;
  }

  /** The digest of the package with this manifest, if it is here: a manifest names what each of its files holds. */
  findDigest(vaultIdentity: string, pluginId: string, manifest: Uint8Array): string | null {
    const isSame = (entry: SnapshotEntry) =>
      entry.vaultIdentity === vaultIdentity &&
      entry.pluginId === pluginId &&
      entry.files.some(({ path, bytes }) => path === "manifest.json" && sameBytes(bytes, manifest));
    return this.entries.all().find(isSame)?.digest ?? null;
  }

  metadata(vaultIdentity: string, digest: string): SnapshotMetadata | null {
    const entry = this.entries.get(vaultIdentity, digest);
    if (!entry) return null;
    const { pluginId, archiveBytes, packageRecord } = entry;
    // The record is cloned so that a caller can't alter the entry through it. Without an archive,
    // `archiveBytes` is 0.
    return Object.freeze({
      ...described(entry),
      pluginId,
      storageBytes: storageBytesOf(entry),
      archiveBytes: archiveBytes?.length ?? 0,
      packageRecord: structuredClone(packageRecord),
      pinned: entry.owners.size > 0,
      references: this.entries.refsOf(entry),
    });
  }

  /**
   * Null if the package isn't here. The caller must release the lease, as it holds the entry until
   * then.
   */
  acquire(vaultIdentity: string, digest: string): PluginSnapshotLease | null {
    const entry = this.entries.get(vaultIdentity, digest);
    return entry && this.lease(entry);
  }

  private lease(entry: SnapshotEntry): PluginSnapshotLease {
    const letGo = this.entries.hold(entry);
    // Maps paths to the cache's own arrays, so bytes must be copied before they leave the lease.
    // Null marks a released lease.
    let files: ReadonlyMap<string, Uint8Array> | null = new Map(entry.files.map(({ path, bytes }) => [path, bytes]));
    const find = (path: string) => {
      // Reading after the release is an error, unlike asking for an unknown path, which gives
      // null.
      if (!files) throw new Error("Plugin snapshot lease has been released.");
      return files.get(path);
    };
    return Object.freeze<PluginSnapshotLease>({
      ...described(entry),
      pluginId: entry.pluginId,
      manifest: structuredClone(entry.manifest),
      paths: Object.freeze([...files.keys()].sort(compareText)),
      getFile: (path) => find(path)?.slice() ?? null,
      // The bytes are looked up before any waiting, so a release during the copying doesn't break
      // a read that has begun. On a released lease the promise rejects, whereas `getFile` throws.
      async readFile(path) {
        const bytes = find(path);
        return bytes ? copyInSlices(bytes) : null;
      },
      release() {
        // Ends further reading through this lease; its manifest and paths stay readable.
        files = null;
        letGo();
      },
    });
  }

  /** Keeps the package from which a plug-in runs, in place of an earlier one. */
  pin(vaultIdentity: string, pluginId: string, digest: string): Promise<SnapshotResult> {
    return this.entries.change(async () => {
      const target = this.entries.get(vaultIdentity, digest);
      // Also catches a missing package, whose `pluginId` is undefined here. It comes before any
      // owner changes, so a failed pin leaves the earlier one in force.
      if (target?.pluginId !== pluginId) return failed("snapshot-missing");
      // Running a plug-in again ends its recycling, whichever package was reserved. If A is active
      // and B reserved, pinning B takes the reservation from B and the active mark from A, then
      // marks B as active.
      await this.disown(recycleOwner(vaultIdentity, pluginId));
      const owner = activeOwner(vaultIdentity, pluginId);
      if (this.entries.ownedBy(owner)?.digest !== digest) await this.disown(owner);
      this.entries.touch(target);
      // Read anew, because `disown` may just have replaced this entry. Building on `target` would
      // bring the removed reservation back.
      await this.entries.update(withOwner(this.entries.get(vaultIdentity, digest)!, owner));
      return { ok: true };
    });
  }

  /**
   * Takes away the active mark but doesn't remove the package. Nothing happens if the plug-in has
   * none.
   */
  unpin(vaultIdentity: string, pluginId: string): Promise<void> {
    return this.entries.change(() => this.disown(activeOwner(vaultIdentity, pluginId)));
  }

  /**
   * Does nothing if nobody holds this owner. It doesn't open a change of its own, so call it from
   * within `entries.change`.
   */
  private async disown(owner: string): Promise<void> {
    const entry = this.entries.ownedBy(owner);
    if (entry) await this.entries.update(withoutOwner(entry, owner));
  }

  /** Keeps a package for a while in place of the active one, so that it can be brought back. */
  reserveRecycle(
    vaultIdentity: string,
    pluginId: string,
    digest: string,
    { expiresAt }: { readonly expiresAt: number },
  ): Promise<SnapshotResult<StoredSnapshot & { readonly expiresAt: number }>> {
    return this.entries.change(async () => {
      await this.expire();
      // The end must be a finite time that still lies ahead; an end equal to the present moment is
      // refused.
      if (!Number.isFinite(expiresAt) || expiresAt <= this.entries.now()) return failed("recycle-invalid-expiry");
      const entry = this.entries.get(vaultIdentity, digest);
      if (entry?.pluginId !== pluginId) return failed("snapshot-missing");
      const owner = recycleOwner(vaultIdentity, pluginId);
      const earlier = this.entries.ownedBy(owner);
      // The new reservation is stored before the old owners are touched. If storing fails, the
      // earlier reservation and the active package remain as they were.
      if (!(await this.entries.store(withOwner(entry, owner, expiresAt)))) return failed("cache-persistence");
      // A plug-in has one reservation at a time. If the same package was already reserved, the
      // store above has simply given it the new end, and taking the owner away here would undo
      // that.
      if (earlier && earlier.digest !== digest) await this.entries.update(withoutOwner(earlier, owner));
      // Last, so the package keeps an owner throughout when the active one is the one being
      // reserved.
      await this.disown(activeOwner(vaultIdentity, pluginId));
      return { ...stored(entry), expiresAt };
    });
  }

  /**
   * Runs as a change although it reads, because overdue reservations are removed first and so are
   * never returned.
   */
  getRecycle(vaultIdentity: string, pluginId: string): Promise<RecycledSnapshot | null> {
    return this.entries.change(async () => {
      await this.expire();
      const owner = recycleOwner(vaultIdentity, pluginId);
      const entry = this.entries.ownedBy(owner);
      return entry && Object.freeze({ ...described(entry), pluginId, expiresAt: entry.owners.get(owner)! });
    });
  }

  async acquireRecycle(vaultIdentity: string, pluginId: string): Promise<PluginSnapshotLease | null> {
    const recycled = await this.getRecycle(vaultIdentity, pluginId);
    // The lease is taken after that change has ended, so this can still be null if the package has
    // gone in between.
    return recycled && this.acquire(vaultIdentity, recycled.digest);
  }

  /**
   * Just looks and removes nothing, so overdue reservations are listed too, marked as expired.
   * With an end of 1000 and `now` at 1000, `expired` is true, which agrees with the rule in
   * `expire`.
   */
  inspectRecycle(vaultIdentity: string, now = this.entries.now()) {
    const items = this.entries.all().flatMap((entry) =>
      [...entry.owners].flatMap(([owner, until]) => {
        // Active and other owners, and packages of other vaults, add nothing to the list.
        if (!isRecycleOwner(owner) || entry.vaultIdentity !== vaultIdentity) return [];
        const { pluginId, digest, sizeBytes: bytes } = entry;
        const expiresAt = until ?? 0;
        const item = { pluginId, digest, bytes, capacityBytes: this.maxBytes, expiresAt, expired: expiresAt <= now };
        return [Object.freeze(item)];
      }),
    );
    return Object.freeze(items.sort((a, b) => compareText(a.pluginId, b.pluginId)));
  }

  clearRecycle(vaultIdentity: string, pluginId: string): Promise<void> {
    return this.entries.change(() => this.disown(recycleOwner(vaultIdentity, pluginId)));
  }

  /** Ends reservations whose time is over. */
  private async expire(): Promise<void> {
    const now = this.entries.now();
    for (const entry of this.entries.all()) {
      // An owner with null has no end and stays. At a time of 1000, a reservation until 1001 stays
      // and one until 1000 goes.
      const owners = new Map([...entry.owners].filter(([, until]) => until === null || until > now));
      // Writes just the entries that lost an owner. The package itself stays in the cache, though
      // without that hold on it.
      if (owners.size < entry.owners.size) await this.entries.update({ ...entry, owners });
    }
  }

  /**
   * This and the methods below for archives and history pass straight on to `PackageHistory`,
   * which does its own checks and gives its own results.
   */
  attachPackageArchive(
    vaultIdentity: string,
    pluginId: string,
    digest: string,
    options: {
      readonly archiveBytes: Uint8Array;
      readonly packageRecord: PluginPackageRecord;
      readonly detachedMetadata?: unknown;
    },
  ): Promise<
    SnapshotResult<{ readonly handle: string; readonly archiveBytes: number; readonly storageBytes: number }>
  > {
    return this.history.attach(vaultIdentity, pluginId, digest, options);
  }

  recordPackageAction(
    vaultIdentity: string,
    pluginId: string,
    digest: string,
    packageRecord: PluginPackageRecord,
  ): Promise<SnapshotResult> {
    return this.history.record(vaultIdentity, pluginId, digest, packageRecord);
  }

  pinPackageHistory(vaultIdentity: string, pluginId: string, digest: string): Promise<SnapshotResult> {
    return this.history.pin(vaultIdentity, pluginId, digest);
  }

  clearPackageHistoryPin(vaultIdentity: string, pluginId: string, digest: string): Promise<void> {
    return this.history.unpin(vaultIdentity, pluginId, digest);
  }

  inspectPackageHistory(vaultIdentity: string, pluginId: string): readonly HistoryItem[] {
    return this.history.inspect(vaultIdentity, pluginId);
  }

  acquirePackageArchive(
    vaultIdentity: string,
    pluginId: string,
    digest: string,
    { historyOnly = false }: { readonly historyOnly?: boolean } = {},
  ): PluginPackageArchiveLease | null {
    return this.history.acquire(vaultIdentity, pluginId, digest, historyOnly);
  }
}

function described({ digest, sizeBytes }: SnapshotEntry): StoredSnapshot {
  return { handle: digest, digest, sizeBytes };
}

function stored(entry: SnapshotEntry): { readonly ok: true } & StoredSnapshot {
  return Object.freeze({ ok: true, ...described(entry) });
}
