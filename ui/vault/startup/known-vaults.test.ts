/*
 * Checks the list of known vaults against stores in memory, and the handle database against a fake
 * IndexedDB. The set-up returns the stores next to the object under test, so that the tests can
 * fill them beforehand and look into them afterwards. A counter stands in for the time, which
 * makes keys and order predictable.
 */
import { IDBFactory } from "fake-indexeddb";
import { describe, expect, it } from "vitest";
import { MemoryStateStore } from "../../platform/test-state-store";
import type { DeviceStore } from "./device-keys";
import { KnownVaults } from "./known-vaults";
import { memoryHandleDatabase } from "./memory-handle-database";
import { PageVault } from "./page-vault";
import { ACTIVE_FOLDER, openVaultHandleDatabase } from "./vault-handle-database";

function folder(name: string, id: string): FileSystemDirectoryHandle {
  // Identity hangs on the id alone, so a test can give two folders one name or one folder a new
  // name.
  return { name, id, isSameEntry: async (other: { id?: string }) => other.id === id } as never;
}

function setUp(stored: Record<string, string> = {}) {
  const keys = new Map(Object.entries(stored));
  const database = memoryHandleDatabase();
  const state = new MemoryStateStore();
  const forgotten: string[] = [];
  let clock = 0;
  const store: DeviceStore = {
    getItem: (key) => keys.get(key) ?? null,
    setItem: (key, value) => void keys.set(key, value),
    removeItem: (key) => void keys.delete(key),
  };
  // The page's vault gets the same store twice, so whatever it writes also shows up in the one map
  // that the tests compare.
  const vaults = new KnownVaults({
    database,
    store,
    page: new PageVault(store, store),
    state,
    async forgetSearchCache(key) {
      // This one key makes the clearing of the cache fail, for the test of an interrupted removal.
      if (key === "locked") throw new Error("cache in use");
      forgotten.push(key);
    },
    // Each reading is higher than the last, so no two vaults tie when they are sorted by time.
    now: () => ++clock,
    // Reads the clock without moving it: at 0 the first vault gets "key-1", which the test of
    // forgetting relies on.
    newKey: () => `key-${clock + 1}`,
  });
  return { vaults, database, keys, state, forgotten };
}

describe("KnownVaults", () => {
  it("keeps two folders of one name apart, and knows a folder again after it was renamed", async () => {
    const { vaults } = setUp();
    const first = await vaults.recordVault(folder("Notes", "disk/a"));
    const second = await vaults.recordVault(folder("Notes", "disk/b"), "Work");
    expect(second.key).not.toBe(first.key);
    // The id "disk/b" matches the second folder, so its key stays, and so does the name "Work"
    // although the folder is now called "Journal".
    expect(await vaults.recordVault(folder("Journal", "disk/b"))).toMatchObject({
      key: second.key,
      displayName: "Work",
    });
    expect((await vaults.listKnownVaults()).map(({ key }) => key)).toEqual([second.key, first.key]);
  });

  // Spaces around a name are cut off, a blank name falls back to the folder's "Notes" and not to
  // the earlier "Old", and 150 characters are cut to 100.
  it.each([
    ["  Home  ", "Home"],
    ["   ", "Notes"],
    ["x".repeat(150), "x".repeat(100)],
  ])("renames a vault to %j", async (name, shown) => {
    const { vaults } = setUp();
    const { key } = await vaults.recordVault(folder("Notes", "a"), "Old");
    await vaults.renameVault(key, name);
    expect((await vaults.getKnownVault(key))?.displayName).toBe(shown);
  });

  it("opens an activated vault next time", async () => {
    const { vaults, database } = setUp();
    const { key, handle } = await vaults.recordVault(folder("Notes", "a"));
    // Recorded later, this vault would lead the list; the first one can only come out on top
    // because activating it renews its time.
    await vaults.recordVault(folder("Other", "b"));
    await vaults.activateKnownVault(key);
    expect(await database.getHandle(ACTIVE_FOLDER)).toBe(handle);
    expect(vaults.getActiveVaultKey()).toBe(key);
    expect((await vaults.listKnownVaults())[0]?.key).toBe(key);
    expect(await vaults.activateKnownVault("unknown")).toBeNull();
  });

  it("forgets a vault with everything filed under it, and nothing else", async () => {
    const { vaults, keys, state, forgotten } = setUp({
      "quimbel:import-runs:key-1": "{}",
      "quimbel:file-sort:key-1": "name",
      "quimbel:import-runs:key-2": "{}",
    });
    // Both vaults get a record, so the test sees that one goes and the other stays.
    for (const key of ["key-1", "key-2"]) await state.put(key, "quimbel-sync-meta", { vaultId: "v" });
    const { key } = await vaults.recordVault(folder("Notes", "a"));
    // Activating files the key in the store too, so the comparison below also proves that
    // forgetting clears it.
    await vaults.activateKnownVault(key);
    await vaults.forgetVault(key);
    expect(Object.fromEntries(keys)).toEqual({ "quimbel:import-runs:key-2": "{}" });
    expect([forgotten, [...state.values.keys()], await vaults.listKnownVaults()]).toEqual([
      [key],
      ["key-2 quimbel-sync-meta"],
      [],
    ]);
    keys.set("quimbel-active-vault", "locked");
    await expect(vaults.forgetVault("locked")).rejects.toThrow("cache in use");
    // When the cache can't be cleared the removal stops with the error, and the active vault is
    // still set.
    expect(vaults.getActiveVaultKey()).toBe("locked");
  });
});

it("keeps folders and vaults in the browser's database", async () => {
  const factory = new IDBFactory();
  const database = openVaultHandleDatabase(factory);
  const handle = { name: "Notes" } as FileSystemDirectoryHandle;
  const record = { key: "k", handle, displayName: "Notes", lastOpened: 5 };
  await Promise.all([database.putHandle(ACTIVE_FOLDER, handle), database.putVault(record)]);
  // A second connection to the same factory stands for a later start: what it reads comes from the
  // database, not from the first object.
  const later = openVaultHandleDatabase(factory);
  // Compared by content, because IndexedDB gives back a copy and not the same object.
  expect(await later.getHandle(ACTIVE_FOLDER)).toEqual(handle);
  expect([await later.getVault("k"), await later.getVault("x"), await later.listVaults()]).toEqual([
    record,
    null,
    [record],
  ]);
  await later.deleteVault("k");
  expect(await later.listVaults()).toEqual([]);
  // A function can't be cloned into IndexedDB; the write has to reject rather than stay pending or
  // seem to succeed.
  await expect(later.putVault({ ...record, handle: (() => {}) as never })).rejects.toThrow();
});
