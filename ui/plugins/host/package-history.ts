/*
 * Keeps the archive a package came from, with its record, on the snapshot entry of the same
 * digest, and marks the versions to which somebody can go back. An archive is attached first; only
 * then can its record be replaced or the version be pinned. A pin is an owner on the entry, made
 * of a prefix for vault and plug-in and the digest. Alterations run inside the change method of
 * the shared entries and store altered copies, while listing and acquiring read directly and hand
 * out copies.
 */
import { compareText, isPlainObject } from "../../../shared/json/values";
import { sameBytes } from "../../vault/data-layer/writing/file-comparison";
import {
  activeOwner,
  failed,
  historyOwnerPrefix,
  type PluginPackageRecord,
  type SnapshotEntries,
  type SnapshotEntry,
  type SnapshotResult,
  storageBytesOf,
  withOwner,
  withoutOwner,
} from "./snapshot-entries";

/** One version of a plug-in that was installed from an archive. */
export interface HistoryItem {
  readonly pluginId: string;
  readonly handle: string;
  readonly digest: string;
  readonly version: string;
  readonly runtime: string;
  /**
   * Null when the entry has no package record, as with the other fields that may be null.
   */
  readonly archiveDigest: string | null;
  readonly verification: string;
  readonly publisherId: string | null;
  readonly publisherName: string | null;
  readonly recordedAt: string | null;
  readonly action: string | null;
  readonly bytes: number;
  readonly current: boolean;
  /**
   * The opposite of current. Items that are not current are listed only with a pin, an archive and
   * a record, so there is something to go back to.
   */
  readonly rollbackEligible: boolean;
  readonly provenance: PluginPackageRecord | null;
}

/** Holds on to an archive while it is read. */
export interface PluginPackageArchiveLease {
  readonly handle: string;
  readonly digest: string;
  readonly archiveBytes: Uint8Array;
  readonly packageRecord: PluginPackageRecord;
  readonly detachedMetadata: unknown;
  /**
   * Ends the hold on the entry; whoever acquired the lease has to call it.
   */
  release(): void;
}

/**
 * Counts pinned versions, a pinned current one among them. With six pinned, the last in the order
 * of pinned() loses its pin.
 */
const MAX_HISTORY = 5;

/** The archives from which packages came, and the earlier ones to which somebody can go back. */
export class PackageHistory {
  constructor(private readonly entries: SnapshotEntries) {}

  /**
   * The first archive of a digest stays. The same bytes may be attached again, which replaces the
   * record and the metadata; metadata left out then becomes null.
   */
  attach(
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
    return this.entries.change(async () => {
      const { archiveBytes, packageRecord, detachedMetadata = null } = options;
      const entry = this.find(vaultIdentity, pluginId, digest);
      const isArchive = archiveBytes instanceof Uint8Array && archiveBytes.length > 0;
      if (!entry || !isArchive || !isPlainObject(packageRecord)) return failed("package-history-invalid");
      if (entry.archiveBytes && !sameBytes(entry.archiveBytes, archiveBytes)) return failed("digest-collision");
      // Only new bytes need room: an archive of 300 bytes asks for 300 the first time and for 0
      // when it is attached again.
      const needed = entry.archiveBytes ? 0 : archiveBytes.length;
      if (!this.entries.makeRoom(needed, entry)) return failed("cache-capacity");
      // The bytes and records are copied, so the caller can change its own afterwards without
      // altering what is stored.
      const next: SnapshotEntry = {
        ...entry,
        archiveBytes: entry.archiveBytes ?? archiveBytes.slice(),
        packageRecord: structuredClone(packageRecord),
        detachedMetadata: structuredClone(detachedMetadata),
      };
      if (!(await this.entries.store(next))) return failed("cache-persistence");
      return { ok: true, handle: digest, archiveBytes: archiveBytes.length, storageBytes: storageBytesOf(next) };
    });
  }

  /**
   * Replaces the whole record and keeps archive and metadata. Without an archive there is nothing
   * it could describe, so it fails.
   */
  record(
    vaultIdentity: string,
    pluginId: string,
    digest: string,
    packageRecord: PluginPackageRecord,
  ): Promise<SnapshotResult> {
    return this.entries.change(async () => {
      const entry = this.find(vaultIdentity, pluginId, digest);
      if (!entry?.archiveBytes || !isPlainObject(packageRecord)) return failed("package-history-invalid");
      const isStored = await this.entries.store({ ...entry, packageRecord: structuredClone(packageRecord) });
      return isStored ? { ok: true } : failed("cache-persistence");
    });
  }

  /**
   * The new pin is stored before older ones are let go, so a failure at the first step costs no
   * earlier version.
   */
  pin(vaultIdentity: string, pluginId: string, digest: string): Promise<SnapshotResult> {
    return this.entries.change(async () => {
      const entry = this.find(vaultIdentity, pluginId, digest);
      if (!entry?.archiveBytes || !entry.packageRecord) return failed("package-history-missing");
      const prefix = historyOwnerPrefix(vaultIdentity, pluginId);
      const owner = prefix + digest;
      if (!(await this.entries.store(withOwner(entry, owner)))) return failed("cache-persistence");
      for (const old of this.pinned(prefix).slice(MAX_HISTORY)) {
        if (await this.entries.store(withoutOwner(old, prefix + old.digest))) continue;
        // Keeping both would exceed the limit, so the new pin is taken back. The entry is looked
        // up again because the one read above doesn't have the new owner yet.
        await this.entries.update(withoutOwner(this.find(vaultIdentity, pluginId, digest)!, owner));
        return failed("cache-persistence");
      }
      return { ok: true };
    });
  }

  /** The newest first. */
  private pinned(prefix: string): readonly SnapshotEntry[] {
    // The entries of other vaults and plug-ins drop out by the prefix. Dates are compared as text,
    // so they need a format that sorts by time; a missing one counts as empty and comes last.
    // Equal dates go by last use, then by digest to keep the order fixed.
    return this.entries
      .all()
      .filter(({ owners, digest }) => owners.has(prefix + digest))
      .sort(
        (a, b) =>
          compareText(recordedAt(b), recordedAt(a)) ||
          this.entries.lastUsedOf(b) - this.entries.lastUsedOf(a) ||
          compareText(a.digest, b.digest),
      );
  }

  /**
   * Does nothing when there is no such pin. The entry itself stays, with its archive and other
   * owners.
   */
  unpin(vaultIdentity: string, pluginId: string, digest: string): Promise<void> {
    return this.entries.change(async () => {
      const owner = historyOwnerPrefix(vaultIdentity, pluginId) + digest;
      const entry = this.entries.ownedBy(owner);
      if (entry) await this.entries.update(withoutOwner(entry, owner));
    });
  }

  inspect(vaultIdentity: string, pluginId: string): readonly HistoryItem[] {
    const active = activeOwner(vaultIdentity, pluginId);
    const prefix = historyOwnerPrefix(vaultIdentity, pluginId);
    const items = this.entries.all().flatMap((entry): HistoryItem[] => {
      const { owners, digest, archiveBytes, packageRecord, manifest } = entry;
      const isCurrent = owners.has(active);
      // A pin alone isn't enough here, whereas the current version is listed even without archive
      // or record, with "unrecorded" as its verification.
      const isKept = owners.has(prefix + digest) && archiveBytes !== null && packageRecord !== null;
      if (!isCurrent && !isKept) return [];
      const item: HistoryItem = {
        pluginId,
        handle: digest,
        digest,
        version: packageRecord?.version ?? manifest.version ?? "",
        runtime: packageRecord?.runtime ?? manifest.runtime ?? "",
        archiveDigest: packageRecord?.archiveDigest ?? null,
        verification: packageRecord?.verification ?? "unrecorded",
        publisherId: packageRecord?.publisherId ?? null,
        publisherName: packageRecord?.publisherName ?? null,
        recordedAt: packageRecord?.recordedAt ?? null,
        action: packageRecord?.action ?? null,
        bytes: storageBytesOf(entry),
        current: isCurrent,
        rollbackEligible: !isCurrent,
        provenance: structuredClone(packageRecord),
      };
      return [Object.freeze(item)];
    });
    // The current version comes first even if a pinned one was recorded later.
    return Object.freeze(
      items.sort(
        (a, b) =>
          Number(b.current) - Number(a.current) ||
          compareText(b.recordedAt ?? "", a.recordedAt ?? "") ||
          compareText(b.digest, a.digest),
      ),
    );
  }

  /**
   * With historyOnly, a version without a pin gives null, even if it is the current one and has
   * its archive.
   */
  acquire(
    vaultIdentity: string,
    pluginId: string,
    digest: string,
    historyOnly: boolean,
  ): PluginPackageArchiveLease | null {
    const entry = this.find(vaultIdentity, pluginId, digest);
    if (!entry?.archiveBytes || !entry.packageRecord) return null;
    if (historyOnly && !entry.owners.has(historyOwnerPrefix(vaultIdentity, pluginId) + digest)) return null;
    // The hold is taken after the copies are made, so a failure in copying leaves nothing held.
    return Object.freeze({
      handle: digest,
      digest,
      archiveBytes: entry.archiveBytes.slice(),
      packageRecord: structuredClone(entry.packageRecord),
      detachedMetadata: structuredClone(entry.detachedMetadata),
      release: this.entries.hold(entry),
    });
  }

  /**
   * A digest that belongs to another plug-in of the vault counts as not found, so no method here
   * can alter or lease it under the wrong id.
   */
  private find(vaultIdentity: string, pluginId: string, digest: string): SnapshotEntry | null {
    const entry = this.entries.get(vaultIdentity, digest);
    return entry?.pluginId === pluginId ? entry : null;
  }
}

function recordedAt({ packageRecord }: SnapshotEntry): string {
  return packageRecord?.recordedAt ?? "";
}
