/*
 * Runs the store on an in-memory IndexedDB: one factory is one device, and a second store on it is
 * another window or a restart.
 */
import { IDBFactory } from "fake-indexeddb";
import { expect, it } from "vitest";
import { DeviceStateStore } from "./state-store";

it("keeps the values of each vault apart, also after a restart", async () => {
  const factory = new IDBFactory();
  const store = new DeviceStateStore(factory);
  await store.put("a", "key", { deep: [1] });
  await store.put("b", "key", 2);
  await store.delete("b", "key");
  // Two windows ask at once, and the first value wins.
  expect(await Promise.all([store.keep("b", "id", 1), new DeviceStateStore(factory).keep("b", "id", 2)])).toEqual([
    1, 1,
  ]);
  const again = new DeviceStateStore(factory);
  expect([await again.get("a", "key"), await again.get("b", "key")]).toEqual([{ deep: [1] }, undefined]);
});
