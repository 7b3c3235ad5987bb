/*
 * Checks the two stored formats of plug-in data, the storage document and the secret bundle, by
 * sending values through encoding and decoding and by feeding in damaged or forbidden input.
 * Refusals are matched by their `code`, not by their message, so the wording may change but the
 * codes may not.
 */
import { expect, it } from "vitest";
import { decodePluginSecretBundle, pluginSecretKey, serializePluginSecretBundle } from "./secret-bundle";
import {
  applyPluginStorageMutations,
  decodePluginStorageDocument,
  encodePluginStorageDocument,
  type PluginStorageMutation,
} from "./storage-document";

const bytes = (text: string) => new TextEncoder().encode(text);

it("keeps any key that is a text, and tells which ones changed", () => {
  // Names that plain objects treat in a special way: one is inherited, one sets the prototype, and
  // "1" is listed ahead of other keys. The last is why both sides are sorted before they are
  // compared.
  const names = ["constructor", "__proto__", "1", "a"];
  const set = names.map((key) => ({ key, value: { deep: [key] } }));
  const first = applyPluginStorageMutations(new Map(), set);
  expect(first.changedKeys).toEqual(names);
  const read = decodePluginStorageDocument(encodePluginStorageDocument(first.document));
  expect(new Map([...read].sort())).toEqual(new Map([...first.document].sort()));
  // Three keys are set to the values they already have and so don't count as changed; just the
  // deletion does. `read` keeps its 4 keys because the changes go into a copy.
  const next = applyPluginStorageMutations(read, [...set.slice(1), { key: "constructor", delete: true }]);
  expect([next.changedKeys, next.document.size, read.size]).toEqual([["constructor"], 3, 4]);
});

// The last case has one key more than the 1,000 allowed, and the limit is checked after all
// mutations are applied. NaN must be refused because `JSON.stringify` would turn it into null.
it.each([
  [
    "the same key twice",
    [
      { key: "a", value: 1 },
      { key: "a", delete: true },
    ],
    "duplicate-mutation",
  ],
  ["the mark of its form", [{ key: "__schema", value: 2 }], "invalid-key"],
  ["what JSON can't hold", [{ key: "a", value: Number.NaN }], "invalid-value"],
  ["too many keys", Array.from({ length: 1001 }, (_, key) => ({ key: `${key}`, value: 1 })), "key-limit"],
])("stores nothing of a change with %s", (_, mutations, code) => {
  const change = () => applyPluginStorageMutations(new Map(), mutations as readonly PluginStorageMutation[]);
  expect(change).toThrow(expect.objectContaining({ code: `plugin-storage.${code}` }));
});

// A null code stands for a text that reads as an empty document. "[]" is valid JSON but no object,
// and an object without `__schema` fails just like one with another version.
it.each([
  ["", null],
  ["  \n", null],
  ["[]", "invalid-document"],
  ["{", "invalid-document"],
  ['{"a":1}', "unsupported-schema"],
  ['{"__schema":2}', "unsupported-schema"],
])("reads a stored document: %j", (text, code) => {
  const read = () => decodePluginStorageDocument(bytes(text));
  if (code) expect(read).toThrow(expect.objectContaining({ code: `plugin-storage.${code}` }));
  else expect(read().size).toBe(0);
});

const secret = { version: 1, pluginId: "shelf", key: "token", purpose: "credential", ciphertext: "c2VhbGVk" };

it.each([
  ["as it was sealed", secret, null],
  ["with its plain text", { ...secret, value: "1234" }, "invalid-record"],
  ["that isn't sealed", { ...secret, ciphertext: "my password!" }, "invalid-record"],
  ["of another plug-in", { ...secret, pluginId: "other" }, "identity-mismatch"],
])("takes a secret %s", (_, record, code) => {
  // The name in the bundle stays "shelf:token" in every case, so a record with another `pluginId`
  // no longer matches it.
  const read = () => decodePluginSecretBundle(bytes(JSON.stringify({ __version: 1, "shelf:token": record })));
  if (code) {
    expect(read).toThrow(expect.objectContaining({ code: `plugin-secrets.${code}` }));
    return;
  }
  const again = decodePluginSecretBundle(serializePluginSecretBundle(read()));
  expect(again.get(pluginSecretKey("shelf", "token"))).toEqual(secret);
});
