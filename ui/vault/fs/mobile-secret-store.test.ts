/*
 * Runs the store over a map that, unlike the store, fails for missing keys.
 */
import { expect, it } from "vitest";
import { MobileSecretStore } from "./mobile-secret-store";

it("keeps secrets as text in the device's secure storage", async () => {
  // This value is no base64, so reading it has to give null.
  const values = new Map<string, string>([["broken", "%%%"]]);
  const store = new MobileSecretStore({
    async get({ key }) {
      const value = values.get(key);
      if (value === undefined) throw new Error("no such key");
      return { value };
    },
    set: async ({ key, value }) => values.set(key, value),
    async remove({ key }) {
      if (!values.delete(key)) throw new Error("no such key");
    },
  });
  // These bytes bring "+", "/" and padding into the text, which fixes the base64 alphabet.
  const secret = Uint8Array.of(0, 127, 128, 255);
  await store.put("key", secret);
  expect(values.get("key")).toBe("AH+A/w==");
  expect(await store.get("key")).toEqual(secret);
  await store.delete("key");
  // The storage throws this time, and the store must swallow it.
  await store.delete("key");
  expect([await store.get("key"), await store.get("broken")]).toEqual([null, null]);
});
