/*
 * Runs the encrypted store against an IndexedDB in memory that is new for each test. Secrets go in
 * and out through the store's own calls, while readAll opens the same database beside it to see
 * the raw records. The later tests bring about what ordinary use seldom does: an opening that
 * fails, a database closed underneath the store, and an install key kept as plain bytes.
 */
import { IDBFactory } from "fake-indexeddb";
import { beforeEach, expect, it, vi } from "vitest";
import { EncryptedKeyValueStore } from "./encrypted-key-value-store";

beforeEach(() => {
  vi.stubGlobal("indexedDB", new IDBFactory());
  // Vitest runs a function returned from beforeEach as the cleanup after the test.
  return () => vi.unstubAllGlobals();
});

const bytes = (text: string) => new TextEncoder().encode(text);

async function readAll(): Promise<{ key: string; value: unknown }[]> {
  // Needs a store to have been opened before, since without a version this would create an empty
  // database that has no "secrets" to read.
  const opening = indexedDB.open("quimbel-secrets");
  const database = await new Promise<IDBDatabase>((resolve) => {
    opening.onsuccess = () => resolve(opening.result);
  });
  const all = database.transaction("secrets").objectStore("secrets").getAll();
  return new Promise((resolve) => {
    all.onsuccess = () => {
      database.close();
      resolve(all.result);
    };
  });
}

it("keeps secrets beyond the window, and none of them readable", async () => {
  const store = new EncryptedKeyValueStore();
  // As two windows do that open for the first time.
  await Promise.all([store.put("a", bytes("sesame")), new EncryptedKeyValueStore().put("b", bytes("open"))]);
  // Drops the key from memory, so the reads below must load it from the database. "b" was sealed
  // by the other instance and opens only if both ended up with one install key.
  await store.close();
  expect(await store.get("a")).toEqual(bytes("sesame"));
  expect(await store.get("b")).toEqual(bytes("open"));
  expect(await store.get("c")).toBeNull();

  const records = await readAll();
  // The install key is a CryptoKey and falls out here, which leaves the two sealed values.
  const sealed = records.flatMap(({ value }) => (value instanceof Uint8Array ? Buffer.from(value) : []));
  expect(sealed.map((value) => value.includes("sesame"))).toEqual([false, false]);
  const key = records.find((record) => record.key === "install-key")?.value as CryptoKey;
  await expect(crypto.subtle.exportKey("raw", key)).rejects.toThrow();

  await store.delete("a");
  expect(await store.get("a")).toBeNull();
});

it("remembers that it could not be opened until it is closed", async () => {
  // Only the first opening throws; later ones reach the real function.
  const open = vi.spyOn(indexedDB, "open").mockImplementationOnce(() => {
    throw new Error("locked");
  });
  const store = new EncryptedKeyValueStore();
  await expect(store.get("a")).rejects.toThrow("locked");
  await expect(store.put("a", bytes("x"))).rejects.toThrow("locked");
  // The put met the same rejected promise that the get had left, without a second try.
  expect(open).toHaveBeenCalledTimes(1);
  await store.close();
  expect(await store.get("a")).toBeNull();
});

it("goes on after the browser has closed the database", async () => {
  const store = new EncryptedKeyValueStore();
  await store.put("a", bytes("x"));
  const { database } = await Reflect.get(store, "opening");
  database.close();
  await expect(store.get("a")).rejects.toThrow();
  // Closing a database by hand fires no close event, so the test calls the handler itself. It
  // forgets the opening at once, and the next get opens anew.
  database.onclose(new Event("close"));
  expect(await store.get("a")).toEqual(bytes("x"));
});

it("takes over a key that was kept readable", async () => {
  const raw = crypto.getRandomValues(new Uint8Array(32));
  const opening = indexedDB.open("quimbel-secrets", 1);
  opening.onupgradeneeded = () => {
    // Same version and layout as the store's own, so its upgrade doesn't run and it finds these
    // bytes as its key.
    opening.result.createObjectStore("secrets", { keyPath: "key" }).put({ key: "install-key", value: raw.slice() });
  };
  await new Promise<void>((resolve) => {
    opening.onsuccess = () => {
      opening.result.close();
      resolve();
    };
  });
  const store = new EncryptedKeyValueStore();
  await store.put("a", bytes("x"));
  const records = await readAll();
  expect(records.find(({ key }) => key === "install-key")?.value).not.toBeInstanceOf(Uint8Array);
  await store.close();
  // A new instance has only the replaced key record to go by, and still opens what was sealed
  // before.
  expect(await new EncryptedKeyValueStore().get("a")).toEqual(bytes("x"));
});
