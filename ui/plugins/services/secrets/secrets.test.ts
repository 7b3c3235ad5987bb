/*
 * Runs the secret controller and the service beneath it against a test vault, a map that plays the
 * device's secret store and a sync driven by hand. Each test opens a device of its own, changes
 * the sync status, the sync choice or the open vault, and compares what the controller answers
 * with what lies in the map or in the vault's records. Moves into the vault go on after the call
 * that starts them, so tests wait for the map to empty before they read the outcome.
 */
import { describe, expect, it, vi } from "vitest";
import { toBase64 } from "../../../../shared/base64";
import type { SecretStore } from "../../../platform/secrets/secret-store";
import { MemoryStateStore } from "../../../platform/test-state-store";
import type { SettingsDeclaration } from "../../../records/plugin-api/settings";
import type { SyncStatus } from "../../../records/sync/sync-status";
import { openTestVault } from "../../../vault/data-layer/test-vault";
import { installActiveDataLayer } from "../../../vault/data-layer/workspace-scope";
import { PluginSecretController } from "./secret-controller";

const settings: SettingsDeclaration = {
  sections: [
    {
      id: "general",
      title: "General",
      fields: [{ key: "token", type: "secret", title: "Token", storage: "encrypted-secret" }],
    },
  ],
};

/** A vault that syncs, and a device on which it is open. Its sealing turns bytes around and binds them to their context. */
async function openDevice() {
  const vault = await openTestVault({}, { personalVaultIdentity: "vault" });
  installActiveDataLayer(vault.data);
  const stored = new Map<string, Uint8Array>();
  // Copies both ways matter: the service overwrites the bytes it reads and those it has handed
  // over, which would otherwise blank the stored value too.
  const deviceSecrets: SecretStore = {
    get: async (key) => stored.get(key)?.slice() ?? null,
    put: async (key, bytes) => void stored.set(key, bytes.slice()),
    delete: async (key) => void stored.delete(key),
  };
  const listeners = new Set<(status: SyncStatus) => void>();
  let status: SyncStatus = { kind: "idle" };
  // With no vault id the controller hands its service no sealing, so a device starts out as
  // "device-local".
  let vaultId: string | null = null;
  const sync = {
    status: () => status,
    currentVaultId: () => vaultId,
    onStatusChange: (listener: (status: SyncStatus) => void) => {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    // A length byte, the context, then the plaintext reversed. For "hello:token" the context has
    // 44 bytes, so "sesame" seals to 1 + 44 + 6 = 51.
    encryptVaultSecret: async (context: Uint8Array, plaintext: Uint8Array) =>
      Uint8Array.of(context.length, ...context, ...plaintext.toReversed()),
    decryptVaultSecret: async (context: Uint8Array, sealed: Uint8Array) => {
      const head = Uint8Array.of(context.length, ...context);
      if (!head.every((byte, at) => sealed[at] === byte)) throw new Error("It doesn't open.");
      return sealed.slice(head.length).reverse();
    },
  };
  const controller = new PluginSecretController({ deviceSecrets, stateStore: new MemoryStateStore(), sync });
  // Declared before any service exists: the controller keeps the names and passes them on when it
  // binds.
  controller.declare("hello", settings);
  await controller.bindToVault();
  const setSync = async (id: string | null, next: SyncStatus) => {
    // Both change before anyone is told, because the controller ignores the status it is handed
    // and asks the sync again. When a key appears or goes, it binds anew and is unavailable
    // meanwhile, hence the wait below.
    [vaultId, status] = [id, next];
    for (const listener of [...listeners]) listener(next);
    await vi.waitFor(() => expect(controller.getStorageState().available).toBe(true));
  };
  const set = (text: string) => controller.put("hello", "token", new TextEncoder().encode(text));
  const get = () => controller.withSecret("hello", "token", async (bytes) => new TextDecoder().decode(bytes));
  /** Another device of the vault sets the secret. */
  const setElsewhere = async (text: string | null) => {
    // Needs a record already in the vault, since only its ciphertext is replaced.
    const record = (await vault.data.getVaultPluginSecrets()).get("hello:token")!;
    const context = new TextEncoder().encode("quimbel:plugin-secret:credential:hello:token");
    const sealed = await sync.encryptVaultSecret(context, new TextEncoder().encode(text ?? ""));
    // "AAAA" decodes to three zero bytes. The first is no 44, so opening fails as it would with
    // another key.
    const ciphertext = text === null ? "AAAA" : toBase64(sealed);
    await vault.data.updateVaultPluginSecretRecord("hello:token", { ...record, ciphertext });
  };
  return { controller, stored, set, get, setSync, setElsewhere, data: vault.data };
}

const online: SyncStatus = { kind: "online" };

describe("the secrets of plug-ins", () => {
  it("stay on a device whose vault doesn't sync, and are lent and forgotten", async () => {
    const { controller, set, get, stored } = await openDevice();
    expect([await get(), await controller.inspect("hello", "token")]).toEqual([
      null,
      { present: false, corrupt: false, storage: null },
    ]);
    await set("sesame");
    expect([await get(), controller.getStorageState().mode, stored.size]).toEqual(["sesame", "device-local", 1]);
    let lent = new Uint8Array();
    const failing = controller.withSecret("hello", "token", async (bytes) => {
      lent = bytes as Uint8Array<ArrayBuffer>;
      throw new Error("no");
    });
    await expect(failing).rejects.toThrow("no");
    // The reference kept from the work shows six zeros for six letters: the bytes are wiped even
    // when the work fails.
    expect([...lent]).toEqual([0, 0, 0, 0, 0, 0]);
    // Its plug-in may have gone since, and the window may be another one.
    await controller.bindToVault();
    expect(await controller.list()).toEqual([{ pluginId: "hello", key: "token" }]);
    await controller.remove("hello", "token");
    expect([await get(), stored.size, await controller.list()]).toEqual([null, 0, []]);
  });

  it("take 16 KiB and no more", async () => {
    const { set, get } = await openDevice();
    // Each "x" is one byte in UTF-8, so this is exactly 16 × 1024, and the limit itself still
    // passes.
    await set("x".repeat(16_384));
    expect((await get())?.length).toBe(16_384);
    const late = (async () => set("x".repeat(16_385)))();
    await expect(late).rejects.toMatchObject({ code: "plugin-secrets.plaintext-limit" });
  });

  it("move sealed into a vault that syncs, once it has caught up", async () => {
    const { controller, set, get, stored, setSync } = await openDevice();
    await set("sesame");
    await setSync("v1", { kind: "initializing" });
    expect(controller.getStorageState()).toMatchObject({ mode: "synced-encrypted", migrationPending: true });
    // Nothing has moved yet: the vault has no record, so reading falls back to the device's copy.
    expect([await get(), stored.size]).toEqual(["sesame", 1]);
    await setSync("v1", online);
    // The device's copy goes only after the record is written, so an empty map means the move is
    // done.
    await vi.waitFor(() => expect(stored.size).toBe(0));
    expect([await get(), controller.getStorageState().migrationPending]).toEqual(["sesame", false]);
    expect(await controller.inspect("hello", "token")).toMatchObject({ present: true, storage: "synced-encrypted" });
  });

  it("that were set while they stayed here win over those of the vault, and no others do", async () => {
    const { controller, set, get, stored, setSync, setElsewhere, data } = await openDevice();
    await setSync("v1", online);
    await set("old");
    await controller.setSyncEnabled(false);
    // Turning sync off left a copy of "old" here, but copying doesn't count as setting. The
    // vault's record therefore wins once sync is back.
    await setElsewhere("newer");
    expect([await get(), controller.getStorageState().mode]).toEqual(["old", "device-local"]);
    await controller.setSyncEnabled(true);
    await vi.waitFor(() => expect(stored.size).toBe(0));
    expect(await get()).toBe("newer");

    await controller.setSyncEnabled(false);
    await set("mine");
    // That "mine" was set here is saved with the choice, so it outlasts the service and replaces
    // the vault's record under the same name.
    await controller.bindToVault();
    await controller.setSyncEnabled(true);
    await vi.waitFor(() => expect(stored.size).toBe(0));
    expect([await get(), (await data.getVaultPluginSecrets()).size]).toEqual(["mine", 1]);
    await controller.setSyncEnabled(false);
    await controller.remove("hello", "token");
    expect([stored.size, (await data.getVaultPluginSecrets()).size]).toEqual([0, 0]);
  });

  it("work on while the vault's record doesn't open", async () => {
    const { controller, set, get, stored, setSync, setElsewhere } = await openDevice();
    await setSync("v1", online);
    await set("sesame");
    await controller.setSyncEnabled(false);
    await setElsewhere(null);
    await controller.setSyncEnabled(true);
    await controller.bindToVault();
    // The record that doesn't open makes it corrupt, while the device's copy still serves. Setting
    // a new value replaces that record.
    const presence = { present: true, corrupt: true, storage: "device-local" };
    expect([await get(), await controller.inspect("hello", "token"), stored.size]).toEqual(["sesame", presence, 1]);
    await set("new");
    expect(await controller.inspect("hello", "token")).toMatchObject({ corrupt: false, storage: "synced-encrypted" });
  });

  it("are out of reach without a vault of one's own", async () => {
    const { controller, get, set } = await openDevice();
    await set("sesame");
    installActiveDataLayer(null);
    expect(await controller.bindToVault()).toMatchObject({ mode: "unavailable", available: false });
    // Rejects instead of answering null, which would mean a secret that isn't set.
    await expect(get()).rejects.toMatchObject({ code: "workspace-unavailable" });
  });
});
