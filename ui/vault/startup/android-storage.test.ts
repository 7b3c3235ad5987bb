/*
 * Checks how `VaultStorage` opens an Android vault, with fake SAF and direct-access plugins laid
 * over one in-memory disk. `setUp` joins the storage to bindings in a memory store and to a
 * runtime state, and each test arranges the stored binding or the plugin's answers before it asks
 * for the vault. The first two tests follow data both ways: from the adapters down to the disk,
 * and from plugin events up to a subscriber of the watcher. The last one goes through reasons to
 * keep the vault closed.
 */
import { afterEach, expect, it, vi } from "vitest";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { AndroidStorageRuntime } from "../android/storage-runtime-state";
import { createMemoryAndroidStore } from "../android/test-android-store";
import { createTestDirect, ROOT_ID } from "../android/test-direct";
import { createTestSaf, documentUri, TREE_URI } from "../android/test-saf";
import { AndroidVaultBindings } from "../android/vault-bindings";
import { AppLifecycleRegistry } from "./app-lifecycle";
import type { ManagedDataLayer } from "./ports";
import { VaultStorage } from "./vault-storage";

// The stubbed shell is global, so without this the plugins and disk of one test would still be in
// place for the next.
afterEach(() => void vi.unstubAllGlobals());

function setUp(disk: MemoryVaultFs) {
  const saf = createTestSaf(disk);
  const direct = createTestDirect(disk);
  vi.stubGlobal("quimbelMobile", { platform: "android", plugins: { Saf: saf, DirectStorage: direct } });
  const store = createMemoryAndroidStore();
  const strings = { getItem: () => null, setItem() {}, removeItem() {} };
  // The bindings get no direct plugin here although the stubbed shell has one, which is why the
  // test of direct access stores its binding by hand.
  const bindings = new AndroidVaultBindings({ store, strings, saf: () => saf, direct: () => null });
  const runtime = new AndroidStorageRuntime();
  const data = { triggerDeferredScan() {}, suspendForAppBackground() {}, resumeFromAppBackground() {}, shutdown() {} };
  const storage = new VaultStorage<ManagedDataLayer>({
    platform: "android",
    window: new EventTarget(),
    lifecycle: new AppLifecycleRegistry(),
    desktopVault: () => null,
    loadAndroidVault: async () => ({ store, bindings, runtime, onUnreachable() {}, async onOpening() {} }),
    // Plays the person who picks a folder: it returns nothing and only stores a binding, which
    // `connect` then has to look up again.
    requestVaultFolder: async () => void (await bindings.createAndroidVaultBindingForTree(TREE_URI)),
    reportStage() {},
    createDataLayer: async () => data as unknown as ManagedDataLayer,
  });
  return { saf, direct, storage, bindings, runtime };
}

it("opens the folder that the person grants through the bridge of the phone", async () => {
  const disk = new MemoryVaultFs({ "notes/a.md": "from the phone" });
  const { saf, storage, runtime } = setUp(disk);
  // No binding is stored yet, so opening alone finds no vault; only connecting asks for a folder.
  expect(await storage.openVaultStorage()).toEqual({ vaultReady: false });
  expect(await storage.connectVaultStorage()).toEqual({ vaultReady: true });
  const vault = storage.getVaultAdapters()!;
  expect(vault).toMatchObject({ storageAdapter: "saf", personalVaultIdentity: `saf:${TREE_URI}` });
  await vault.fs.write("notes/b.md", await vault.fs.read("notes/a.md"));
  expect(disk.texts()).toEqual({ "notes/a.md": "from the phone", "notes/b.md": "from the phone" });
  const heard = vi.fn();
  vault.watcher.subscribe("", heard);
  // The plugin names a document by its URI, and the subscriber must get the path within the vault.
  for (const listener of saf.listeners) listener({ changedUri: documentUri("notes/a.md") });
  expect(heard).toHaveBeenCalledWith({ type: "modified", path: "notes/a.md" });
  expect(runtime.state).toMatchObject({ activeBackend: "saf", health: { kind: "available" } });
});

it("opens the same vault through direct access once that is chosen", async () => {
  const disk = new MemoryVaultFs({ "notes/a.md": "from the phone" });
  const { direct, storage, bindings } = setUp(disk);
  const binding = await bindings.createAndroidVaultBindingForTree(TREE_URI);
  // The spread keeps `vaultKey`, so the vault has the same identity under either backend.
  await bindings.persistAndroidVaultBinding({ ...binding, backend: "direct-shared", directRootId: ROOT_ID });
  expect(await storage.openVaultStorage()).toEqual({ vaultReady: true });
  const vault = storage.getVaultAdapters()!;
  expect(vault).toMatchObject({ storageAdapter: "direct-shared", personalVaultIdentity: binding.vaultKey });
  await vault.fs.write("notes/a.md", new TextEncoder().encode("changed"));
  expect(disk.texts()).toEqual({ "notes/a.md": "changed" });
  const heard = vi.fn();
  vault.watcher.subscribe("", heard);
  // Observation starts some time after subscribing, and the event below needs the session id that
  // was passed with that call.
  await vi.waitFor(() => expect(direct.calls.at(-1)?.[0]).toBe("startObserving"));
  const sessionId = String(direct.calls.at(-1)?.[1].sessionId);
  // This event names no file, so the subscriber hears of a change at the empty path, the vault's
  // root.
  for (const tell of direct.listeners) tell({ rootId: ROOT_ID, sessionId, type: "coverage", status: "ready" });
  expect(heard).toHaveBeenCalledWith({ type: "modified", path: "" });
});

it("keeps the vault closed while its storage is away or the person has something to decide", async () => {
  const { saf, storage, bindings } = setUp(new MemoryVaultFs());
  await bindings.createAndroidVaultBindingForTree(TREE_URI);
  // The binding is valid and the disk is there, yet the open choice alone must keep the vault
  // closed.
  await bindings.putStorageChoice({ version: 1, backend: "direct-shared", message: "Choose." });
  const unavailable = (kind: string) => ({
    vaultReady: false,
    storageUnavailable: { kind, since: expect.any(Number) },
  });
  expect(await storage.openVaultStorage()).toEqual(unavailable("recovery-required"));
  await bindings.putStorageChoice(null);
  saf.ensureHealthSentinel = async () => {};
  saf.probeTreeHealth = async () => ({ state: "permission-lost" });
  expect(await storage.openVaultStorage()).toEqual(unavailable("permission-lost"));
  // The same storage object is asked again: an earlier refusal must not stick once the probe's
  // answer changes.
  saf.probeTreeHealth = async () => ({ state: "available" });
  expect(await storage.openVaultStorage()).toEqual({ vaultReady: true });
});
