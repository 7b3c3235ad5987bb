/*
 * Tests how decisions about plug-ins are stored, read back and limited, with a map in place of the
 * browser's storage and a clock that stands at 1000. The helper gives a store, a way to open more
 * stores on the same texts, a switch that makes writing fail, and the raw text. A second store
 * plays another window or a later start. Each test makes its own map, so none depends on another.
 */
import { describe, expect, it } from "vitest";
import { contentRevision } from "../../../shared/json/digest";
import { PluginStateStore } from "./state-store";

/**
 * Has to be the key that the store itself uses: seeded records are put under it, and the raw text
 * is read from it.
 */
const KEY = "quimbel.plugin-state";
/**
 * Has no `approvedAt`, which the store adds from its clock. That is where the 1000 in the expected
 * text comes from.
 */
const identity = {
  pluginId: "hello",
  runtime: "native",
  version: "1.0.0",
  digest: contentRevision("a"),
  permissions: ["notes.read"],
};

function createStore(stored?: unknown) {
  const texts = new Map<string, string>(stored === undefined ? [] : [[KEY, JSON.stringify(stored)]]);
  // An object rather than a plain boolean, so that a test can fill the disk after the store has
  // been made.
  const disk = { isFull: false };
  const storage = {
    getItem: (key: string) => texts.get(key) ?? null,
    setItem: (key: string, text: string) => {
      if (disk.isFull) throw new Error("full");
      texts.set(key, text);
    },
  };
  const open = () => new PluginStateStore({ store: storage, now: () => 1000 });
  return { store: open(), open, disk, text: () => texts.get(KEY) };
}

describe("decisions about plug-ins", () => {
  it("keep their stored form, one for each vault", () => {
    const { store, open, text } = createStore();
    // "constructor" and "toString" are members of every ordinary object. A careless lookup would
    // find those instead of a decision, or of none.
    store.setEnabled("vault", "constructor", true);
    store.approve("vault", { ...identity, pluginId: "constructor" });
    // Compares the whole text, so the order of the keys counts too. A change here means that the
    // stored form has changed, and with it what existing users have on disk.
    expect(text()).toBe(
      `{"version":1,"scopes":{"vault":{"plugins":{"constructor":{"enabled":true,"retryCount":0,"approval":` +
        `{"kind":"native-exact","pluginId":"constructor","runtime":"native","version":"1.0.0",` +
        `"digest":"${identity.digest}","permissions":["notes.read"],"approvedAt":1000}}}}}}`,
    );
    expect(open().get("vault", "constructor")).toEqual(store.get("vault", "constructor"));
    expect(open().get("other vault", "constructor")).toEqual({ enabled: false, retryCount: 0 });
    expect(open().get("vault", "toString")).toEqual({ enabled: false, retryCount: 0 });
  });

  it("of another window are seen and kept", () => {
    const { store, open } = createStore();
    store.approve("vault", identity);
    const other = open();
    other.clearApproval("vault", "hello");
    // The first store saw the approval before the other cleared it. If it wrote back what it
    // remembered, the approval would return; the result has only the new `enabled`.
    store.setEnabled("vault", "hello", true);
    expect(other.get("vault", "hello")).toEqual({ enabled: true, retryCount: 0 });
  });

  it("are told when they can't be saved, and then didn't happen", () => {
    const { store, disk } = createStore();
    store.setEnabled("vault", "hello", true);
    disk.isFull = true;
    expect(() => store.setEnabled("vault", "hello", false)).toThrow(expect.objectContaining({ code: "state-unsaved" }));
    // The old value has to hold after the error, or the window would show a decision that is lost
    // at the next start.
    expect(store.get("vault", "hello").enabled).toBe(true);
  });

  it("forget a failure when the plug-in is tried again, approved or turned off", () => {
    const { store } = createStore();
    const fail = () => store.recordFailure("vault", "hello", { message: "It failed." });
    expect(fail()).toEqual({ code: "plugin-failed", message: "It failed.", at: 1000, retry: 0 });
    // Trying again raises the count from 0 to 1 and drops the failure, but doesn't turn the
    // plug-in on. The later steps leave the count at 1.
    expect(store.retry("vault", "hello")).toEqual({ enabled: false, retryCount: 1 });
    fail();
    store.approve("vault", identity);
    expect(store.get("vault", "hello").failure).toBeUndefined();
    fail();
    // Only true turns a plug-in on. "yes" counts as off, and so clears the failure as turning off
    // does.
    expect(store.setEnabled("vault", "hello", "yes" as never)).toMatchObject({ enabled: false, retryCount: 1 });
    expect(store.get("vault", "hello").failure).toBeUndefined();
  });

  // Has no `kind`, as in older records; the cases below add one where they need it.
  const approval = { ...identity, approvedAt: 5 };
  const signature = {
    ...{ publisherId: "p", publisherName: "P", publisherKeyId: "k", packageId: "hello" },
    archiveDigest: identity.digest,
  };
  // The last column is the kind of approval that should survive. A signature with a publisher ID
  // of 129 characters costs the record its signature, not its approval, which is then read as
  // "native-exact".
  it.each([
    ["another version", { version: 2 }, undefined],
    ["an approval of another plug-in", { approval: { ...approval, pluginId: "other" } }, undefined],
    ["one from before there were kinds", { approval }, "native-exact"],
    ["a signature", { approval: { ...approval, kind: "package-signed-exact", ...signature } }, "package-signed-exact"],
    [
      "a damaged signature",
      { approval: { ...approval, kind: "package-signed-exact", ...signature, publisherId: "p".repeat(129) } },
      "native-exact",
    ],
  ])("are read as far as they hold: %s", (_, record, kind) => {
    const { version = 1, ...rest } = record as { version?: number };
    const { store } = createStore({
      version,
      scopes: { vault: { plugins: { hello: { retryCount: 2_000_000, ...rest } } } },
    });
    const found = store.get("vault", "hello");
    // The stored 2,000,000 is cut to 1,000,000, even where the approval is dropped. With version 2
    // nothing is read, so the count is 0.
    expect([found.approval?.kind, found.retryCount]).toEqual([kind, version === 1 ? 1_000_000 : 0]);
  });

  it("trust a signature only for the package that it signs", () => {
    const { store } = createStore();
    // The key's ID is called `keyId` in the result of a verification and `publisherKeyId` in the
    // stored approval, hence the renaming.
    const { publisherKeyId: keyId, ...rest } = signature;
    const signed = {
      ...rest,
      keyId,
      status: "verified",
      packageDigest: identity.digest,
      version: "1.0.0",
      runtime: "native",
    };
    expect(store.approveSigned("vault", identity, signed)).toMatchObject({
      kind: "package-signed-exact",
      ...signature,
    });
    // Each change spoils one thing alone: the status, the digest, or the version, 1.0.1 against
    // the 1.0.0 of the identity. Any one has to be enough for a refusal.
    for (const changes of [{ status: "unknown" }, { packageDigest: contentRevision("b") }, { version: "1.0.1" }]) {
      expect(() => store.approveSigned("vault", identity, { ...signed, ...changes })).toThrow("identity is invalid");
    }
  });

  it("have room for many, and no more", () => {
    const { store } = createStore();
    // Fills the scope with 256 plug-ins, so "hello" would be the 257th and is refused rather than
    // pushing out another.
    for (let index = 0; index < 256; index++) store.setEnabled("vault", `plugin-${index}`, true);
    expect(() => store.setEnabled("vault", "hello", true)).toThrow("capacity");
    for (let index = 0; index < 64; index++) store.setEnabled(`scope-${index}`, "hello", true);
    // With "vault" there were 65 scopes. "scope-0" has lost its entry, while "vault", though
    // written earlier, still has all 256.
    expect([store.list("vault").size, store.list("scope-0").size]).toEqual([256, 0]);
  });
});
