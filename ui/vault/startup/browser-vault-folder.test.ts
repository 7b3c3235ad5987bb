/*
 * Checks how `BrowserVaultFolder` remembers the chosen folder across starts, tabs and shared
 * workspaces. `setUp` gives its tabs one handle database and one device store, while each tab has
 * a store of its own, and the differences between these decide which vault a page gets. A restart
 * is played by building new objects over the same stores. Folder pickers are replaced by a list
 * from which each request takes the next folder.
 */
import { expect, it } from "vitest";
import { MemoryStateStore } from "../../platform/test-state-store";
import { BrowserVaultFolder } from "./browser-vault-folder";
import type { DeviceStore } from "./device-keys";
import { KnownVaults } from "./known-vaults";
import { memoryHandleDatabase } from "./memory-handle-database";
import { PageVault } from "./page-vault";
import { ACTIVE_FOLDER } from "./vault-handle-database";

/** A folder of the browser, with what the person allows. */
function folder(name: string, permission: PermissionState = "granted", children: Record<string, unknown> = {}) {
  const handle = {
    name,
    // Only the very same object counts as the same entry, so two folders called "Notes" are
    // different ones.
    isSameEntry: async (other: unknown) => other === handle,
    queryPermission: async () => permission,
    requestPermission: async () => permission,
    keys: () => Object.keys(children)[Symbol.iterator](),
    async getDirectoryHandle(child: string, options?: { create?: boolean }) {
      // The new child is kept in `children`, so asking for the name again returns the same handle.
      if (options?.create) children[child] ??= folder(child);
      // A real directory handle also rejects with a `NotFoundError` when the entry is missing.
      if (!children[child]) throw new DOMException("missing", "NotFoundError");
      return children[child];
    },
  };
  return handle as unknown as FileSystemDirectoryHandle;
}

/**
 * With null for `picks` there is no `pickFolder` at all, as in a browser without a folder picker.
 */
function setUp(picks: FileSystemDirectoryHandle[] | null, root = folder("")) {
  const database = memoryHandleDatabase();
  const store = deviceStore();
  /** Another tab. The same one keeps its store when it is loaded anew. */
  const openTab = (tab = deviceStore()) => {
    // The first store belongs to the tab, the second is shared by the tabs of this set-up.
    const page = new PageVault(tab, store);
    const ports = { database, store, page, state: new MemoryStateStore(), forgetSearchCache: async () => {} };
    return { page, vaults: new KnownVaults(ports) };
  };
  const { page, vaults } = openTab();
  // Each call builds a new object, so whatever a later call still knows must come from the
  // database, the stores or the page.
  const open = (tab = { page, vaults }) =>
    new BrowserVaultFolder({
      database,
      ...tab,
      window: new EventTarget(),
      ...(picks && { pickFolder: async () => picks.shift()! }),
      privateStorageRoot: async () => root,
    });
  return { database, vaults, open, openTab };
}

function deviceStore(): DeviceStore {
  const keys = new Map<string, string>();
  return {
    getItem: (key) => keys.get(key) ?? null,
    setItem: (key, value) => void keys.set(key, value),
    removeItem: (key) => void keys.delete(key),
  };
}

it("opens the chosen folder at the next start, while the browser still allows it", async () => {
  const notes = folder("Notes");
  const { open, openTab, vaults, database } = setUp([notes]);
  expect([await open().hasVaultFolder(), await open().peekVaultFolder()]).toEqual([false, null]);
  await open().requestVaultFolder();
  expect(await open().getGrantedVaultFolder()).toBe(notes);
  expect((await vaults.listKnownVaults()).map(({ key }) => key)).toEqual([vaults.getActiveVaultKey()]);

  // Swaps the stored handle for one that would have to ask again, as may happen between two
  // visits.
  await database.putHandle(ACTIVE_FOLDER, folder("Notes", "prompt"));
  const later = open(openTab());
  expect([await later.hasVaultFolder(), await later.getGrantedVaultFolder()]).toEqual([false, null]);
  // The folder is still known by name, though it can't be used until the person allows it.
  expect((await later.peekVaultFolder())?.name).toBe("Notes");
});

it("says which browsers can open folders", async () => {
  await expect(setUp(null).open().requestVaultFolder()).rejects.toThrow("Please use Chrome or Edge.");
});

it("keeps using an earlier folder in private storage", async () => {
  // This name is looked for in the private storage; where it is missing, as in the last line of
  // the test, the folder is "quimbel-vault".
  const earlier = folder("quimbel-test");
  const used = setUp([], folder("", "granted", { "quimbel-test": earlier })).open();
  expect(await used.openPrivateStorageVaultFolder()).toBe(earlier);
  expect(used.isPrivateStorageActive()).toBe(true);
  expect((await setUp([]).open().openPrivateStorageVaultFolder()).name).toBe("quimbel-vault");
});

it("gives each shared workspace a folder below the one chosen once", async () => {
  // The second pick must stay unused until the shared parent is forgotten, so "Elsewhere" at the
  // end also shows that both workspaces took only one.
  const { open, vaults } = setUp([folder("Shared"), folder("Elsewhere")]);
  const establish = async () => ({ display: { name: "Team" } });
  const first = await open().chooseBrowserVaultFolder(establish, ["ann", "team"], () => ({}) as never);
  const second = await open().chooseBrowserVaultFolder(establish, ["ben", "team"], () => ({}) as never);
  expect(second.record.key).not.toBe(first.record.key);
  // Choosing a folder for a workspace doesn't switch to it; only `activate` does.
  expect(vaults.getActiveVaultKey()).toBeNull();
  await second.activate();
  expect(vaults.getActiveVaultKey()).toBe(second.record.key);
  expect((await open().ensureSharedFoldersParent()).name).toBe("Shared");
  await open().forgetSharedFoldersParent();
  expect((await open().ensureSharedFoldersParent()).name).toBe("Elsewhere");
});

it("leaves each tab its own vault, whatever another one chooses, also when it is loaded anew", async () => {
  const [home, work] = [folder("Home"), folder("Work")];
  const { open, openTab } = setUp([home, work]);
  const stores = [deviceStore(), deviceStore()] as const;
  const first = openTab(stores[0]);
  await open(first).requestVaultFolder();
  // From here on the page keeps its key, even if another vault is chosen.
  first.page.hold();
  const ownKey = first.page.key;
  const second = openTab(stores[1]);
  // A tab with an empty store begins with the vault that was chosen last on the device, here Home.
  expect(await open(second).getGrantedVaultFolder()).toBe(home);
  second.page.hold();
  await open(second).requestVaultFolder();
  // The second tab has just chosen Work, yet its page still holds the key of Home until it is
  // loaded anew.
  expect([first.page.key, second.page.key], "What a page keeps until it is loaded anew is still of its vault").toEqual([
    ownKey,
    ownKey,
  ]);
  // The same tab stores with new pages: this is what loading the tabs anew means here.
  const [firstAnew, secondAnew] = [openTab(stores[0]), openTab(stores[1])];
  expect(await open(firstAnew).getGrantedVaultFolder()).toBe(home);
  expect(await open(secondAnew).getGrantedVaultFolder()).toBe(work);
  // The first tab returns to its old key, while the second now has the key of Work.
  expect([firstAnew.page.key === ownKey, secondAnew.page.key === ownKey]).toEqual([true, false]);
  // A tab without any past follows the latest choice on the device, which was Work.
  expect(await open(openTab()).getGrantedVaultFolder()).toBe(work);
});
