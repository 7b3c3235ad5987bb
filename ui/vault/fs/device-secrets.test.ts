/*
 * Checks that a store whose opening failed is closed after the failure, so that the next call
 * opens it anew instead of meeting the old error again.
 */
import { IDBFactory } from "fake-indexeddb";
import { expect, it, vi } from "vitest";
import { chooseSecretStore } from "./device-secrets";

it("finds its secrets again once the disk that was full has room", async () => {
  vi.stubGlobal("indexedDB", new IDBFactory());
  const store = chooseSecretStore();
  // Just the first opening fails; later ones reach the fake database.
  vi.spyOn(indexedDB, "open").mockImplementationOnce(() => {
    throw new DOMException("Encountered full disk", "QuotaExceededError");
  });
  await expect(store.get("a")).rejects.toThrow("full disk");
  await store.put("a", new Uint8Array([7]));
  expect(await store.get("a")).toEqual(new Uint8Array([7]));
  vi.unstubAllGlobals();
});
