/*
 * Runs the key store against devices and vaults simulated in memory, and checks where each key
 * ends up: on the device, in the vault's bundle, or removed from one of them. A simulated device
 * owns the stored bytes and the sync preference, so opening it a second time stands for a restart
 * with empty memory. A simulated vault hands its bundle to the store's reviser and takes back what
 * that returns, so tests can look at the result or replace it in between. Binding alone reads
 * nothing; a test must also load before the vault's keys count. The last group goes through the
 * binding function instead, with a sync status that the test can change.
 */
import { describe, expect, it, vi } from "vitest";
import type { PlainObject } from "../../../../shared/json/values";
import type { SecretStore } from "../../../platform/secrets/secret-store";
import type { SyncStatus } from "../../../records/sync/sync-status";
import type { FlatSettingsReviser } from "../../../vault/data-layer/operations/settings";
import { type AiSecretPort, AiSecretStore } from "./ai-secret-store";
import { normalizeSecretBundle } from "./secret-bundle";
import { bindAiSecretStoreToVault, type VaultSealing } from "./vault-binding";

/** A device that outlives the stores opened on it. */
function createDevice(strings: Record<string, string> = {}) {
  // Stands outside the store, so each store opened on this device finds what an earlier one wrote.
  // Bytes are copied on the way in and out, so neither side can alter the other's array
  // afterwards.
  const secrets = new Map<string, Uint8Array>();
  const vault: SecretStore = {
    get: async (key) => secrets.get(key)?.slice() ?? null,
    put: async (key, bytes) => void secrets.set(key, bytes.slice()),
    delete: async (key) => void secrets.delete(key),
  };
  // The index lookup reads the live map in insertion order, so removing an entry shifts the later
  // ones down, and a walk by index that removes as it goes has to allow for that.
  const stored = new Map(Object.entries(strings));
  const storage = {
    get length() {
      return stored.size;
    },
    key: (index: number) => [...stored.keys()][index] ?? null,
    getItem: (key: string) => stored.get(key) ?? null,
    removeItem: (key: string) => void stored.delete(key),
  } as Storage;
  // A set with one possible member serves as a switch that all stores of this device share. It
  // begins on.
  const preference = new Set(["on"]);
  const keySync = {
    get: () => preference.has("on"),
    set: (on: boolean) => void (on ? preference.add("on") : preference.delete("on")),
  };
  return {
    stored,
    /** The names of the keys that stand on the device. */
    kept: () => [...secrets.keys()].flatMap((key) => (key.startsWith("ai-key:") ? key.slice(7) : [])),
    secrets,
    async open() {
      // The secret store above can get, put and delete but not list, so when the kept list of
      // names is unreadable, keys can be looked for under these names.
      const usualNames = ["openai", "gemini", "deepl"];
      const store = new AiSecretStore({ secrets: vault, strings: storage, keySync, usualNames });
      await store.start();
      return store;
    },
  };
}

/**
 * For openai and sk-1 the ciphertext is "openai/1-ks". Reversing keeps the plain key out of the
 * stored text, which one test searches for it, and the prefix lets decryption refuse an entry that
 * sits under another name.
 */
const seal = (name: string, key: string) => ({ version: 1, ciphertext: `${name}/${[...key].reverse().join("")}` });

/** A vault's bundle. Its sealing turns a key around and binds it to its name. */
function createVault(keys: Record<string, string> | null = {}) {
  const entries = Object.entries(keys ?? {}).map(([name, key]) => [name, seal(name, key)]);
  const listeners = new Set<() => void>();
  const vault = {
    bundle: (keys && { __version: 1, ...Object.fromEntries(entries) }) as PlainObject | null,
    writes: 0,
    change: () => {
      for (const listener of listeners) listener();
    },
  };
  const port = {
    canMigrateLocal: () => true,
    reviseBundle: vi.fn(async (revise: (stored: unknown) => Promise<PlainObject | null>) => {
      // A reviser that returns null leaves the bundle and the count of writes as they are, so the
      // count shows whether a load stored anything.
      const bundle = await revise(vault.bundle);
      if (bundle) Object.assign(vault, { bundle, writes: vault.writes + 1 });
    }),
    subscribe: (listener) => {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    encrypt: async (name, key) => seal(name, key).ciphertext,
    decrypt: async (name, ciphertext) => {
      if (!ciphertext.startsWith(`${name}/`)) throw new Error("It doesn't open.");
      return [...ciphertext.slice(name.length + 1)].reverse().join("");
    },
  } satisfies AiSecretPort;
  // This is the same object that the port's closures use, not a copy. A test that assigns a new
  // bundle to it therefore changes what the next revision reads.
  return Object.assign(vault, { port });
}

/**
 * Leaves loading to the test, since some need the load to fail or to be overtaken.
 */
async function openBound(device: ReturnType<typeof createDevice>, vault: ReturnType<typeof createVault>) {
  const store = await device.open();
  store.bind(vault.port);
  return store;
}

describe("keys of this device", () => {
  it("are trimmed, kept and removed", async () => {
    const device = createDevice();
    const store = await device.open();
    const heard = vi.fn();
    store.onChange(heard);
    expect(await store.set("openai", "  sk-1 ")).toEqual({ storage: "device-local" });
    await store.set("deepl", "d");
    // One call for each of the two changes; the one from starting came before the listener was
    // added.
    expect(heard).toHaveBeenCalledTimes(2);

    const later = await device.open();
    expect([later.read("openai"), later.read("deepl"), later.read("azure")]).toEqual(["sk-1", "d", null]);
    // Blank text trims to nothing, which counts as removal.
    await later.set("openai", "  ");
    expect([later.read("openai"), device.kept()]).toEqual([null, ["deepl"]]);
    await later.clear();
    expect((await device.open()).read("deepl")).toBeNull();
    await expect(later.set("no name", "x")).rejects.toThrow(TypeError);
  });

  it("are those of the vault, too, once it is disconnected", async () => {
    const device = createDevice();
    const vault = createVault({ openai: "sk-1" });
    const store = await openBound(device, vault);
    await store.load();
    expect([store.read("openai"), device.kept()]).toEqual(["sk-1", []]);
    // Disconnecting queues the writing of the vault's decrypted keys to the device. The load after
    // it waits for that queue, so the keys are there when it returns.
    store.bind(null);
    await store.load();
    expect([store.read("openai"), device.kept()]).toEqual(["sk-1", ["openai"]]);
  });

  it("are found again when the list of their names is damaged", async () => {
    const device = createDevice();
    const store = await device.open();
    await store.set("openai", "sk-1");
    await store.set("deepl", "d");
    // Cut off in the middle, so it doesn't parse as JSON.
    device.secrets.set("ai-key-names", new TextEncoder().encode('{"openai":'));
    const later = await device.open();
    expect([later.read("openai"), later.read("gemini"), later.read("deepl")]).toEqual(["sk-1", null, "d"]);
    await later.set("gemini", "g");
    // Setting gemini must not lose deepl, which the damaged list no longer named: the keys found
    // again have to stay findable after the next write.
    expect((await device.open()).read("deepl")).toBe("d");
    await later.clear();
    expect(device.kept()).toEqual([]);
  });

  it("are taken from where they once stood readable", async () => {
    // Of these three, one is moved. "a b" is no valid key name and "other" lacks the prefix, so
    // both stay where they are.
    const device = createDevice({ "quimbel-ai-key:openai": "sk-old", "quimbel-ai-key:a b": "x", other: "y" });
    expect((await device.open()).read("openai")).toBe("sk-old");
    expect([...device.stored.keys()]).toEqual(["quimbel-ai-key:a b", "other"]);
  });
});

describe("keys of a synced vault", () => {
  it("take in those of the device, but for the ones they have", async () => {
    const device = createDevice();
    const local = await device.open();
    await local.set("openai", "old");
    await local.set("gemini", "g");
    const vault = createVault({ openai: "synced" });
    const store = await openBound(device, vault);
    expect(await store.load()).toEqual({ status: "migrated" });
    // The vault's openai wins over the device's "old", while gemini, which the vault lacked, moves
    // in. Both device copies go, so no outdated key is left behind.
    expect([store.read("openai"), store.read("gemini"), device.kept()]).toEqual(["synced", "g", []]);
    expect(vault.bundle).toEqual({ __version: 1, openai: seal("openai", "synced"), gemini: seal("gemini", "g") });
    expect(JSON.stringify(vault.bundle)).not.toContain("synced");
    // With nothing left on the device the reviser returns null, so the count below stays at 1.
    expect(await store.load()).toEqual({ status: "loaded" });
    expect(vault.writes).toBe(1);
  });

  it("change in the vault alone, and follow its file", async () => {
    const vault = createVault();
    const store = await openBound(createDevice(), vault);
    await store.load();
    expect(await store.set("openai", "a")).toEqual({ storage: "synced-encrypted" });
    // Stands for a change by another device. The entry with version 9 doesn't open here, yet must
    // survive the removal of openai; clearing takes it out too, as that deletes every name but the
    // version.
    vault.bundle = { ...vault.bundle, azure: seal("azure", "from elsewhere"), later: { version: 9 } };
    vault.change();
    await vi.waitFor(() => expect(store.read("azure")).toBe("from elsewhere"));
    await store.set("openai", "");
    expect(vault.bundle).toEqual({ __version: 1, azure: expect.anything(), later: { version: 9 } });
    await store.clear();
    expect(vault.bundle).toEqual({ __version: 1 });
  });

  it("give way to what was entered while they could not be read", async () => {
    const device = createDevice();
    const vault = createVault({ openai: "old", azure: "old" });
    // Fails the first load only. The store stays bound but not loaded, so the next two changes go
    // to the device, marked as not yet sent to the vault.
    vault.port.reviseBundle.mockRejectedValueOnce(new Error("The file is damaged."));
    const store = await openBound(device, vault);
    await expect(store.load()).rejects.toThrow("damaged");
    expect(await store.set("openai", "new")).toEqual({ storage: "device-local" });
    await store.set("azure", "");

    const later = await openBound(device, vault);
    expect(await later.load()).toEqual({ status: "migrated" });
    // An unsent change is newer than the bundle: "new" replaces "old", and the removal of azure
    // deletes its entry instead of letting the old key return.
    expect([later.read("openai"), later.read("azure")]).toEqual(["new", null]);
    expect(vault.bundle).toEqual({ __version: 1, openai: seal("openai", "new") });
  });

  it("lose nothing of the device to a load that another one overtook", async () => {
    const device = createDevice();
    await (await device.open()).set("openai", "mine");
    const [first, second] = [createVault({ openai: "theirs" }), createVault()];
    const store = await openBound(device, first);
    const overtaken = store.load();
    // Happens before the first load's queued work runs. That work then sees a newer generation and
    // stops before it touches the device. Had it gone on, "theirs" would have settled openai and
    // deleted "mine" before the second vault could take it.
    store.bind(second.port);
    const current = store.load();
    expect(await overtaken).toEqual({ status: "stale" });
    expect(await current).toEqual({ status: "migrated" });
    expect(second.bundle).toMatchObject({ openai: seal("openai", "mine") });
  });

  it("come no more to a device that doesn't want them, which keeps those that it has", async () => {
    const device = createDevice();
    const vault = createVault({ openai: "synced" });
    const store = await openBound(device, vault);
    await store.load();
    // The keys are written to the device while the store still counts as synced, and the
    // preference changes after that.
    await store.setKeySync(false);
    expect([store.read("openai"), await store.load()]).toEqual(["synced", { status: "disabled" }]);
    expect((await device.open()).read("openai")).toBe("synced");
    await store.setKeySync(true);
    expect([store.read("openai"), vault.bundle]).toMatchObject(["synced", { openai: seal("openai", "synced") }]);
  });

  it("stay in the vault when a device that doesn't want them removes its own", async () => {
    const vault = createVault({ openai: "a", azure: "b" });
    const store = await openBound(createDevice(), vault);
    await store.load();
    // From here on, removals are not marked as unsent. With the mark, turning sync on again would
    // delete both entries from the vault for all devices.
    await store.setKeySync(false);
    await store.set("openai", "");
    await store.clear();
    expect(store.read("azure")).toBeNull();
    await store.setKeySync(true);
    expect([store.read("openai"), store.read("azure")]).toEqual(["a", "b"]);
  });

  it.each([
    [{ __version: 2 }, "Unsupported encrypted application secret bundle version: 2"],
    [{}, "Unsupported encrypted application secret bundle version: missing"],
    [[], "Encrypted application secret bundle must be an object"],
  ])("are refused in the form %j", (bundle, message) => {
    expect(() => normalizeSecretBundle(bundle)).toThrow(message);
  });
});

describe("the open vault", () => {
  function createSync(vaultId: string | null, kind: SyncStatus) {
    let status = kind;
    const listeners = new Set<(status: SyncStatus) => void>();
    // Inverting all bits undoes itself, so one function both encrypts and decrypts. It ignores the
    // context.
    const flip = async (_context: Uint8Array, bytes: Uint8Array) => bytes.map((byte) => byte ^ 0xff);
    return {
      currentVaultId: () => vaultId,
      status: () => status,
      onStatusChange: (listener) => {
        listeners.add(listener);
        return () => listeners.delete(listener);
      },
      encryptVaultSecret: flip,
      decryptVaultSecret: flip,
      become(next: SyncStatus) {
        status = next;
        // Goes through a copy, so listeners may come and go while they are being told.
        for (const listener of [...listeners]) listener(next);
      },
    } satisfies VaultSealing & { become(status: SyncStatus): void };
  }
  function createFile() {
    const file = { bundle: null as PlainObject | null };
    return {
      file,
      reviseVaultAiSecrets: async (revise: FlatSettingsReviser) => {
        file.bundle = (await revise(file.bundle)) ?? file.bundle;
      },
      onVaultAiSecretsChange: () => () => {},
    };
  }

  it("gets the keys once it is online", async () => {
    const store = await createDevice().open();
    await store.set("openai", "klucz");
    const vault = createFile();
    const sync = createSync("v1", { kind: "offline", since: 0 });
    expect(await bindAiSecretStoreToVault(store, sync, vault)).toEqual({ status: "loaded" });
    // While offline, the key is not moved: the file stays empty and reading falls back to the
    // device.
    expect([store.read("openai"), vault.file.bundle]).toEqual(["klucz", null]);
    sync.become({ kind: "online" });
    await vi.waitFor(() => expect(vault.file.bundle).toHaveProperty("openai.ciphertext"));
    // The file is written before the load that wrote it has finished, so the key in memory needs a
    // wait of its own.
    await vi.waitFor(() => expect(store.read("openai")).toBe("klucz"));
  });

  it.each<[string | null, SyncStatus, string]>([
    [null, { kind: "idle" }, "device-local"],
    ["v1", { kind: "idle", reason: "missing-key" }, "awaiting-vault-key"],
  ])("leaves them alone: vault %s, %j", async (vaultId, status, answer) => {
    const store = await createDevice().open();
    const vault = createFile();
    expect(await bindAiSecretStoreToVault(store, createSync(vaultId, status), vault)).toEqual({ status: answer });
    // In both cases the store is not synced, so a new key stays on the device.
    expect(await store.set("openai", "x")).toEqual({ storage: "device-local" });
  });
});
