import { expect, it } from "vitest";
import { MemorySecretStore } from "../../platform/secrets/memory-secret-store";
import { ShareGenerationKeyStore } from "./generation-keys";

const KEY = new Uint8Array(32).fill(7);

it("lends the key of a generation, and promotes the one that was prepared", async () => {
  const secrets = new MemorySecretStore();
  const keys = new ShareGenerationKeyStore(secrets, "s");
  const given = KEY.slice();
  await keys.candidates().put(2, given);
  given.fill(0);
  expect(await keys.has(2)).toBe(false);
  await expect(keys.promote(3)).rejects.toThrow("share key is unavailable");

  await keys.promote(2);
  expect(secrets.entries.size).toBe(1);
  let lent = new Uint8Array();
  const failing = keys.withKey(2, async (key) => {
    expect(key).toEqual(KEY);
    lent = key as Uint8Array<ArrayBuffer>;
    throw new Error("no room");
  });
  await expect(failing).rejects.toThrow("no room");
  expect(lent).toEqual(new Uint8Array(32));

  // One share never gets the key of another, however their ids are spelled.
  expect(await new ShareGenerationKeyStore(secrets, "2:s").has(2)).toBe(false);
  for (const length of [31, 33]) await expect(keys.put(4, new Uint8Array(length))).rejects.toThrow("invalid share key");
  await secrets.put([...secrets.entries.keys()][0]!, new Uint8Array(31));
  await expect(keys.has(2)).rejects.toThrow("malformed");
});
