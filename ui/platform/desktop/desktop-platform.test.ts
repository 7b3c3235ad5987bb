/*
 * Starts the desktop platform against a fake native bridge and checks what it registers, remembers
 * and passes on. The bridge, the ports and the key store are made anew for each test, while the
 * feature mocks are shared and only have their calls cleared. The platform keeps its state in its
 * module, so a start in one test is still in force in the next.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { writeVaultErrorRecord } from "../../../shared/bridge/vault-error";
import type { IVaultFs, IVaultWatcher } from "../../../shared/fs/types";
import {
  type DesktopFileOpener,
  type DesktopPlatformPorts,
  getDesktopAppInfo,
  initDesktopPlatform,
} from "./desktop-platform";
import { getDesktopPlatform } from "./registered-platform";

const selection = { identity: "desktop:one", displayName: "One" };
let keys: Map<string, string>;
let native: ReturnType<typeof createNative>;
let ports: DesktopPlatformPorts;
/**
 * Clearing after each test makes `mock.calls[0]` the first call of the current test.
 * `bindUpdateToasts` returns a new stop function each time, so those of two starts can be told
 * apart.
 */
const features = {
  registerTranscriptSource: vi.fn(),
  registerExternalFileOpenAdapter: vi.fn(),
  registerPluginNetworkTransport: vi.fn(),
  bindUpdateToasts: vi.fn(async () => vi.fn()),
};

/**
 * Only part of the bridge is here. `fetchCaptions` returns its request, which lets a test see
 * exactly what would reach the host.
 */
function createNative() {
  return {
    appInfo: { get: vi.fn(async (): Promise<unknown> => ({ version: "1.0.0", platform: "linux" })) },
    reminders: { sync: vi.fn() },
    youtube: { fetchCaptions: vi.fn(async (request: unknown) => request) },
    updates: { onPrepareToQuit: vi.fn((_listener: () => Promise<void>) => vi.fn()) },
    openVaultFile: vi.fn(async () => ({ status: "opened" })),
    vault: {
      status: vi.fn(async (): Promise<typeof selection | null> => selection),
      // Picking and activating answer with "desktop:two" while `status` goes on reporting
      // "desktop:one", so a test can tell which answer was used.
      pickSetupFolder: async () => ({ identity: "desktop:two", displayName: "Two" }),
      activateSetupFolder: async () => ({ identity: "desktop:two", displayName: "Two" }),
      revealRecent: vi.fn(async () => ({ status: "opened", message: "" })),
    },
  };
}

beforeEach(() => {
  keys = new Map();
  native = createNative();
  vi.stubGlobal("quimbelNative", native);
  ports = {
    // The adapters carry nothing but their identity, enough to show for which vault they were
    // made.
    createFs: (identity) => ({ identity }) as unknown as IVaultFs,
    createWatcher: (identity) => ({ identity }) as unknown as IVaultWatcher,
    store: { setItem: (key, value) => keys.set(key, value) },
    features,
    renderUpdatesSection: vi.fn(),
    loadQuitParticipants: vi.fn(),
  };
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.clearAllMocks();
});

it.each([
  ["a third member", { version: "1", platform: "linux", path: "/home" }],
  ["no version", { version: "", platform: "linux" }],
  ["a list", ["1", "linux"]],
])("refuses to start on app information with %s", async (_, info) => {
  native.appInfo.get.mockResolvedValue(info);
  await expect(initDesktopPlatform(ports)).rejects.toThrow("returned invalid app information");
  // This needs a module in which no start has succeeded yet. Nothing here undoes a registration,
  // so these cases must run before the tests that start properly.
  expect(getDesktopPlatform()).toBeNull();
});

it("takes all that the host can tell about the application", async () => {
  // These are all six members that the check accepts; the two flags may be left out or true, but
  // not false.
  const info = {
    version: "1",
    platform: "linux",
    standIn: "a",
    accountServer: "b",
    failedBefore: true,
    hasUpdates: true,
  };
  native.appInfo.get.mockResolvedValue(info);
  await initDesktopPlatform(ports);
  expect(getDesktopAppInfo()).toEqual(info);
});

it("remembers the vault that is open, not one that is being prepared", async () => {
  await initDesktopPlatform(ports);
  expect(getDesktopAppInfo()).toEqual({ version: "1.0.0", platform: "linux" });
  const { vault } = getDesktopPlatform()!;
  expect(await vault.createAdapters()).toEqual({
    selection,
    fs: { identity: "desktop:one" },
    watcher: { identity: "desktop:one" },
  });
  // Picking makes a file system for the second folder but leaves the remembered key on the first.
  // Only activating moves it.
  expect(await vault.pickSetupFolder(["a", "b"])).toEqual({ identity: "desktop:two", fs: { identity: "desktop:two" } });
  expect(keys.get("quimbel-active-vault")).toBe("desktop:one");
  await vault.activateSetupFolder("desktop:two");
  expect(keys.get("quimbel-active-vault")).toBe("desktop:two");

  await vault.revealRecent("desktop:one");
  // A failed answer with an empty message gets a general sentence instead.
  native.vault.revealRecent.mockResolvedValue({ status: "failed", message: "" });
  await expect(vault.revealRecent("desktop:one")).rejects.toThrow("Could not show the folder.");
  native.vault.status.mockResolvedValue(null);
  await expect(vault.createAdapters()).rejects.toThrow("No native desktop vault folder is selected.");
});

it("gives refusals of the host in their own words", async () => {
  await initDesktopPlatform(ports);
  const refuse = async () => {
    // The host's refusal travels as a record inside the error's message, and the caller must get
    // only the sentence in it.
    throw new Error(writeVaultErrorRecord({ name: "Error", message: "The folder is gone." }));
  };
  native.vault.revealRecent.mockImplementation(refuse);
  // The start has already taken this function from the bridge, so the mock itself changes its
  // behaviour; a new function put on `native` would not be called by the opener.
  native.openVaultFile.mockImplementation(refuse);
  const opener = features.registerExternalFileOpenAdapter.mock.calls[0]?.[0] as DesktopFileOpener;
  for (const ask of [() => getDesktopPlatform()!.vault.revealRecent("desktop:one"), () => opener.openFile("a.pdf")]) {
    await expect(ask()).rejects.toMatchObject({ message: "The folder is gone." });
  }
});

it("gives other features what the desktop can do, and replaces its listeners at a second start", async () => {
  await initDesktopPlatform(ports);
  const opener = features.registerExternalFileOpenAdapter.mock.calls[0]?.[0] as DesktopFileOpener;
  await opener.openFile("a.pdf");
  // The caller gives only a path; the identity comes from the selection, which is asked for at
  // each opening.
  expect(native.openVaultFile).toHaveBeenCalledWith("desktop:one", "a.pdf");
  expect(opener.showInFolderLabel).toBe("Show in folder");
  // This host offers no network for plug-ins.
  expect(features.registerPluginNetworkTransport).not.toHaveBeenCalled();

  const captions = features.registerTranscriptSource.mock.calls[0]?.[0];
  // `client`, `url` and `headers` are dropped on the way: the host gets only the kind and the
  // video id or track address.
  expect(await captions.post({ data: { videoId: "abc", client: "x" }, url: "u" })).toEqual({
    kind: "player",
    videoId: "abc",
  });
  expect(await captions.get({ url: "u", headers: {} })).toEqual({ kind: "track", url: "u" });
  // `typeof null` is "object", so null needs a check of its own to end in this message.
  await expect(captions.post({ data: null })).rejects.toThrow("Missing YouTube video id.");

  const stopNotices = await features.bindUpdateToasts.mock.results[0]?.value;
  const stopQuit = native.updates.onPrepareToQuit.mock.results[0]?.value;
  await initDesktopPlatform(ports);
  // The second start has called each stop function of the first exactly once, so no listener is
  // left doubled.
  expect([stopNotices.mock.calls.length, stopQuit.mock.calls.length]).toEqual([1, 1]);
});
