/*
 * Tests the vault bindings against a store in memory, with a folder picker that grants access to
 * one tree and refuses others. Each test builds its own bindings, so nothing carries over. The
 * cases follow a vault from its first discovery through renaming, reopening and forgetting to the
 * question of direct access.
 */
import { expect, it } from "vitest";
import { createMemoryAndroidStore } from "./test-android-store";
import { TREE_URI } from "./test-saf";
import { AndroidVaultBindings, type AndroidVaultPorts, LEGACY_ANDROID_SAF_KEY } from "./vault-bindings";

/**
 * A second folder, to which the fake below reports no access.
 */
const OTHER_URI = TREE_URI.replace("Notes", "Work");

/**
 * Takes what the device has stored and ports that replace the defaults. The strings are returned
 * as well, so a test can see which vault key was written.
 */
function setUp(stored: Record<string, unknown> = {}, ports: Partial<AndroidVaultPorts> = {}) {
  const strings = new Map<string, string>();
  const bindings = new AndroidVaultBindings({
    store: createMemoryAndroidStore(stored),
    strings: {
      getItem: (key) => strings.get(key) ?? null,
      setItem: (key, value) => void strings.set(key, value),
      removeItem: (key) => void strings.delete(key),
    },
    saf: () => ({ hasTreeAccess: async ({ treeUri }) => ({ available: treeUri === TREE_URI }) }),
    direct: () => null,
    ...ports,
  });
  return { bindings, strings };
}

it("makes a vault of a folder that the device kept alone, also where its record can't be read", async () => {
  expect(await setUp().bindings.peekAndroidVaultBinding()).toBeNull();
  // This record names another folder than the legacy key does, so the result shows which of the
  // two was used.
  const broken = { version: 1, backend: "direct-shared", vaultKey: "key", selectionUri: OTHER_URI };
  const { bindings, strings } = setUp({ [LEGACY_ANDROID_SAF_KEY]: TREE_URI, "vault-binding": broken });
  const vaultKey = `saf:${TREE_URI}`;
  expect(await bindings.peekAndroidVaultBinding()).toEqual({
    version: 1,
    backend: "saf",
    vaultKey,
    selectionUri: TREE_URI,
  });
  expect(await bindings.listRecentAndroidVaults()).toMatchObject([
    { displayName: "Notes", location: "Internal storage/Notes" },
  ]);
  // Looking up the vault has also written its key, and nothing else, to the string store.
  expect([...strings.values()]).toEqual([vaultKey]);
});

it("lists, names, opens and forgets the vaults of this device", async () => {
  const { bindings } = setUp();
  await bindings.createAndroidVaultBindingForTree(OTHER_URI);
  // Set after the first folder was opened, because opening one clears a pending choice, as the
  // next opening shows.
  await bindings.putStorageChoice({ version: 1, backend: "direct-shared", message: "Choose." });
  expect(await bindings.androidStorageChoiceRequired()).toBe(true);
  const open = await bindings.createAndroidVaultBindingForTree(TREE_URI);
  expect(await bindings.androidStorageChoiceRequired()).toBe(false);
  const keyOf = async (uri: string) => (await bindings.findRecentAndroidVaultKey(`saf:${uri}`)) ?? "";
  const [notes, work] = [await keyOf(TREE_URI), await keyOf(OTHER_URI)];

  // Spaces around the name are dropped. The blank name further down removes the custom name, and
  // the folder's own name shows again.
  await bindings.renameRecentAndroidVault(notes, "  Diary ");
  expect(await bindings.findRecentAndroidVaultName(open.vaultKey)).toBe("Diary");
  await bindings.renameRecentAndroidVault(notes, " ");
  expect(await bindings.findRecentAndroidVaultName(open.vaultKey)).toBe("Notes");

  await expect(bindings.activateRecentAndroidVault(work)).rejects.toThrow(
    "Access to this folder is no longer available",
  );
  // Equal to the binding from the first opening, so the refused attempt before it did no harm to
  // the current vault.
  expect(await bindings.activateRecentAndroidVault(notes)).toEqual(open);
  await expect(bindings.forgetRecentAndroidVault(notes)).rejects.toThrow(
    "The currently open vault cannot be forgotten.",
  );
  await bindings.forgetRecentAndroidVault(work);
  // Forgetting a vault twice is allowed; the second call finds no entry and returns.
  await bindings.forgetRecentAndroidVault(work);
  expect((await bindings.listRecentAndroidVaults()).map(({ key }) => key)).toEqual([notes]);
  await expect(bindings.activateRecentAndroidVault(work)).rejects.toThrow("no longer in the recent list");
});

it("knows whether direct access is possible, and does without where it can't be asked", async () => {
  // Supported but not yet granted: direct access can still be enabled, since the grant may come
  // later.
  const permissionStatus = async () => ({ supported: true, granted: false });
  const eligible = async () => ({ eligibility: "eligible", rootId: "root" }) as const;
  const { bindings } = setUp({}, { direct: () => ({ permissionStatus, inspectTree: eligible }) });
  await bindings.createAndroidVaultBindingForTree(TREE_URI);
  expect(await bindings.getAndroidStorageAccessState()).toMatchObject({
    canEnableDirect: true,
    permissionGranted: false,
  });

  // Both questions to direct access reject, yet the binding is made, just without an eligibility.
  const failing = () => Promise.reject(new Error("no answer"));
  const without = setUp({}, { direct: () => ({ permissionStatus: failing, inspectTree: failing }) }).bindings;
  expect(await without.createAndroidVaultBindingForTree(TREE_URI)).not.toHaveProperty("directEligibility");
  // The feature counts as enabled because the port returned an object, even though that object
  // gives no answers.
  expect(await without.getAndroidStorageAccessState()).toMatchObject({
    canEnableDirect: false,
    directFeatureEnabled: true,
  });
});
