/*
 * Runs the package cache through its public calls, mostly with a budget of 30 bytes and packages
 * of 10, so that three fill it and a fourth needs another to go. Each test builds its own cache.
 * Where a restart matters, two caches share one in-memory database factory, which plays the disk.
 * The second group covers archives, the history they form and the bytes they add.
 */
import { IDBFactory } from "fake-indexeddb";
import { describe, expect, it } from "vitest";
import { packageOf } from "../../records/plugin-api/test-manifest";
import { PluginSnapshotCache } from "./snapshot-cache";
import { PluginSnapshotDatabase } from "./snapshot-database";
import type { PluginSnapshotPersistence } from "./snapshot-entries";

const VAULT = "vault";
const manifest = packageOf({ "main.js": "" });

/** A package of so many bytes; its name stands for its digest. */
function snapshotOf(name: string, size = 10, pluginId = "hello") {
  // The bytes repeat the name's character code, so package "a" is full of 97 and a test can tell
  // whose bytes it got.
  const files = [{ path: "main.js", bytes: new Uint8Array(size).fill(name.charCodeAt(0)) }];
  return { vaultIdentity: VAULT, pluginId, digest: name, manifest, files };
}

function createCache(options: ConstructorParameters<typeof PluginSnapshotCache>[0] = {}) {
  return new PluginSnapshotCache({ maxBytes: 30, ...options });
}

describe("cached packages", () => {
  it("are read as copies, and stay while somebody reads them", async () => {
    const cache = createCache();
    await cache.put(snapshotOf("a"));
    const lease = cache.acquire(VAULT, "a")!;
    // Overwrites the copy it was given. The next read must still find 97.
    lease.getFile("main.js")!.fill(0);
    expect(lease.getFile("main.js")![0]).toBe(97);
    expect([lease.paths, lease.getFile("other.js"), cache.acquire("other vault", "a")]).toEqual([
      ["main.js"],
      null,
      null,
    ]);
    // 10 bytes are held and 25 more would make 35. The open lease keeps "a" from being given up,
    // so the new package is refused.
    expect(await cache.put(snapshotOf("b", 25))).toEqual({ ok: false, code: "cache-capacity" });
    lease.release();
    // The second release must change nothing. Room is made only from entries with exactly 0
    // references, so a count of -1 would keep "a" and fail the next put.
    lease.release();
    expect(() => lease.getFile("main.js")).toThrow("released");
    expect(await cache.put(snapshotOf("b", 25))).toMatchObject({ ok: true, handle: "b" });
    expect([cache.has(VAULT, "a"), cache.usedBytes]).toEqual([false, 25]);
  });

  it("make room by how long they weren't used, but never what a plug-in runs from", async () => {
    const cache = createCache();
    for (const name of ["a", "b", "c"]) await cache.put(snapshotOf(name));
    await cache.pin(VAULT, "hello", "a");
    // Reading counts as use, so "b" is now more recent than "c". "a" is pinned, which leaves "c"
    // as the one to go when "d" would bring the total to 40.
    cache.acquire(VAULT, "b")!.release();
    await cache.put(snapshotOf("d"));
    expect(["a", "b", "c", "d"].filter((name) => cache.has(VAULT, name))).toEqual(["a", "b", "d"]);
    // 31 bytes can't fit even into an empty cache, so this is refused before anything is removed.
    expect(await cache.put(snapshotOf("e", 31))).toEqual({ ok: false, code: "cache-capacity" });
    expect(cache.size).toBe(3);
  });

  it("are one for each digest", async () => {
    const cache = createCache();
    await cache.put(snapshotOf("a"));
    expect(await cache.put(snapshotOf("a"))).toMatchObject({ ok: true, sizeBytes: 10 });
    // The digest is taken by a package of "hello", so the same digest under another plug-in is
    // refused.
    expect(await cache.put(snapshotOf("a", 10, "other"))).toEqual({ ok: false, code: "digest-collision" });
    expect(await cache.pin(VAULT, "other", "a")).toEqual({ ok: false, code: "snapshot-missing" });
    const twice = snapshotOf("b");
    // A path named twice throws at once rather than through a promise, so the call is wrapped and
    // not awaited.
    expect(() => cache.put({ ...twice, files: [...twice.files, ...twice.files] })).toThrow("unique");
  });

  it("move their pin, and can be kept for a while instead", async () => {
    let now = 100;
    const cache = createCache({ now: () => now });
    for (const name of ["a", "b"]) await cache.put(snapshotOf(name));
    const pinned = () => ["a", "b"].filter((name) => cache.metadata(VAULT, name)?.pinned);
    await cache.pin(VAULT, "hello", "a");
    // A plug-in has one active pin, so pinning "b" takes it from "a".
    await cache.pin(VAULT, "hello", "b");
    expect(pinned()).toEqual(["b"]);
    // The expiry must lie after the present. 100 equals it and is too early.
    expect(await cache.reserveRecycle(VAULT, "hello", "a", { expiresAt: 100 })).toMatchObject({
      code: "recycle-invalid-expiry",
    });
    // The reservation replaces the active pin: "b" loses its own, and "a" is held until 200.
    await cache.reserveRecycle(VAULT, "hello", "a", { expiresAt: 200 });
    expect([pinned(), cache.inspectRecycle(VAULT)]).toEqual([
      ["a"],
      [{ pluginId: "hello", digest: "a", bytes: 10, capacityBytes: 30, expiresAt: 200, expired: false }],
    ]);
    expect(await cache.acquireRecycle(VAULT, "hello")).toMatchObject({ digest: "a" });
    // At exactly 200 the reservation is over, and the pin goes with it.
    now = 200;
    expect([await cache.getRecycle(VAULT, "hello"), pinned()]).toEqual([null, []]);
  });

  it("are there again after a restart, pinned ones first", async () => {
    const factory = new IDBFactory();
    const before = createCache({ persistence: new PluginSnapshotDatabase(factory) });
    for (const name of ["a", "b", "c"]) await before.put(snapshotOf(name));
    // The archive adds one byte, so "a" now takes 11.
    await before.attachPackageArchive(VAULT, "hello", "a", { archiveBytes: new Uint8Array([7]), packageRecord: {} });
    await before.pin(VAULT, "hello", "a");
    // 21 bytes hold the pinned "a" with 11 and then "c" with 10, the one used last. "b" would make
    // it 31 and is dropped.
    const after = createCache({ maxBytes: 21, persistence: new PluginSnapshotDatabase(factory) });
    // Nothing is there until `initialize` has read the disk.
    expect(after.has(VAULT, "a")).toBe(false);
    await after.initialize();
    expect(["a", "b", "c"].filter((name) => after.has(VAULT, name))).toEqual(["a", "c"]);
    expect(after.acquire(VAULT, "a")!.getFile("main.js")).toEqual(new Uint8Array(10).fill(97));
    expect(after.acquirePackageArchive(VAULT, "hello", "a")?.archiveBytes).toEqual(new Uint8Array([7]));
    await after.unpin(VAULT, "hello");
    // The two leases taken above are still out, so 2 references remain after the pin is gone.
    expect(after.metadata(VAULT, "a")).toMatchObject({ pinned: false, references: 2 });
  });

  it("aren't there when the disk refused them", async () => {
    // A load that fails only leaves the cache empty. A put that fails is reported, and the entry
    // isn't added.
    const refuse = () => Promise.reject(new Error("full"));
    const persistence: PluginSnapshotPersistence = { load: refuse, put: refuse, delete: refuse };
    const cache = createCache({ persistence });
    expect(await cache.put(snapshotOf("a"))).toEqual({ ok: false, code: "cache-persistence" });
    expect([cache.size, cache.usedBytes]).toEqual([0, 0]);
  });
});

describe("archives of packages", () => {
  const record = (day: number) => ({ version: `1.0.${day}`, recordedAt: `2025-01-0${day}` });
  const archiveBytes = new Uint8Array([1, 2]);

  it("keep the newest versions to which somebody can go back", async () => {
    const cache = createCache({ maxBytes: 1000 });
    for (let day = 1; day <= 7; day++) {
      await cache.put(snapshotOf(`${day}`));
      await cache.attachPackageArchive(VAULT, "hello", `${day}`, { archiveBytes, packageRecord: record(day) });
      // Version 7 stays out of the history, because it becomes the active one after the loop.
      if (day < 7) expect(await cache.pinPackageHistory(VAULT, "hello", `${day}`)).toEqual({ ok: true });
    }
    await cache.pin(VAULT, "hello", "7");
    const history = cache.inspectPackageHistory(VAULT, "hello");
    // Six versions were pinned and five remain, so 1 has dropped out. 7 is listed but can't be
    // gone back to, since it is active.
    expect(history.map(({ digest, rollbackEligible }) => `${digest} ${rollbackEligible}`)).toEqual([
      ...["7 false", "6 true", "5 true", "4 true", "3 true", "2 true"],
    ]);
    await cache.clearPackageHistoryPin(VAULT, "hello", "6");
    // Without its history pin, 6 is no longer found as history, though its archive is still there
    // to be read.
    expect(cache.acquirePackageArchive(VAULT, "hello", "6", { historyOnly: true })).toBe(null);
    expect(cache.acquirePackageArchive(VAULT, "hello", "6")).toMatchObject({ archiveBytes, packageRecord: record(6) });
  });

  it("belong to one package, and count", async () => {
    const cache = createCache();
    await cache.put(snapshotOf("a"));
    const attach = (bytes: Uint8Array) =>
      cache.attachPackageArchive(VAULT, "hello", "a", { archiveBytes: bytes, packageRecord: record(1) });
    expect(await cache.recordPackageAction(VAULT, "hello", "a", {})).toEqual({
      ok: false,
      code: "package-history-invalid",
    });
    // 10 and 21 make 31, one byte too many. Nothing of this archive may stay, or the next one
    // would collide with it.
    expect(await attach(new Uint8Array(21))).toEqual({ ok: false, code: "cache-capacity" });
    expect(await attach(archiveBytes)).toEqual({ ok: true, handle: "a", archiveBytes: 2, storageBytes: 12 });
    // Other bytes for a package that has its archive are refused, and the total stays at 12.
    expect(await attach(new Uint8Array([1]))).toEqual({ ok: false, code: "digest-collision" });
    expect(cache.usedBytes).toBe(12);
  });
});
