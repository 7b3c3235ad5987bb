// @vitest-environment happy-dom
import { IDBFactory } from "fake-indexeddb";
import { expect, it, vi } from "vitest";
import { ConversationStore } from "../../ai/assistant/conversation-store";
import { DeviceDatabase } from "../../platform/device-database";
import { deviceTexts, windowTexts } from "../../platform/device-texts";
import { DeviceStateStore } from "../../platform/state-store";
import { PluginStateStore } from "../../plugins/host/state-store";
import { PluginLocalDataStore } from "../../plugins/services/local-data-store";
import { memoryDirectoryHandle } from "../../vault/adapters/memory-directory-handle";
import { SYNC_META_KEY } from "../../vault/startup/device-keys";
import { forgetOnDevice, holdsOnlyCopy } from "../kept-on-device";
import type { RecentVaults } from "../vault-folder";
import { switchVault } from "./switch-vault";

// Waits for the card to be idle before the press and again after select has answered null. The
// empty alert then shows that choosing nothing is not treated as an error.
it("goes on showing the vaults when no other folder is chosen", async () => {
  const select = vi.fn(async () => null);
  const vaults = { status: async () => null, listRecent: async () => [], select } as unknown as RecentVaults;
  await switchVault(vaults, async () => {});
  // Looks the card up at each call, so a redrawn one is found too.
  const card = () => document.querySelector('[aria-label="Recent vaults"]')?.closest("[aria-busy]");
  const isIdle = () => expect(card()?.getAttribute("aria-busy")).toBe("false");
  await vi.waitFor(isIdle);
  [...document.querySelectorAll("button")].find(({ textContent }) => textContent === "Open another folder…")?.click();
  await vi.waitFor(() => expect(select).toHaveBeenCalled(), { timeout: 2000 });
  await vi.waitFor(isIdle);
  expect(document.querySelector('[role="alert"]')?.textContent).toBe("");
});

const privateFiles = memoryDirectoryHandle();
// Runs while the module loads, before the first test starts, so all three tests see this storage.
Object.defineProperty(navigator, "storage", { value: { getDirectory: async () => privateFiles } });

// Stores the same kinds of data for two vaults, removes one through the buttons, and then checks
// the keys left on the device for both.
it("leaves no conversation about a vault on the device that is removed from the list", async () => {
  const conversation = { scope: { type: "none" }, webOnly: false, history: [], inactiveHistory: [] } as const;
  const models = { onDeviceModel: null, inactiveOnDeviceModel: null, onlyFolder: null, isPartial: false };
  for (const vault of ["home", "work"]) {
    const conversations = new ConversationStore(localStorage, vault);
    for (const id of [`${vault}-last`, `${vault}-tab`]) conversations.save(id, { ...conversation, ...models });
    // Of the two conversations of each vault, one is the current one of its scope and the other is
    // named only by the window's workspace text, so both kinds of reference are covered.
    conversations.setCurrent(conversation.scope, `${vault}-last`);
    windowTexts.setItem(`quimbel:workspace:${vault}`, JSON.stringify({ params: { conversationId: `${vault}-tab` } }));
  }
  const listed = [{ identity: "work", displayName: "Work", lastOpened: 1 }];
  // forgetRecent does nothing here, so whatever disappears from the device is not its doing.
  const vaults = { status: async () => null, listRecent: async () => listed, forgetRecent: async () => {} };
  await switchVault(vaults as unknown as RecentVaults, async () => {});
  const press = (label: string) =>
    vi.waitFor(() => {
      // The aria-label goes before the text, and the whole label must match, so "Remove" doesn't
      // hit "Remove Work from the list".
      const named = [...document.querySelectorAll("button")].find(
        (button) => (button.getAttribute("aria-label") ?? button.textContent) === label,
      );
      // Throws until the button is there, which makes waitFor try again; the click below therefore
      // happens just once.
      expect(named).toBeDefined();
      named!.click();
    });
  await press("Remove Work from the list");
  await press("Remove");
  const left = async () => [...Object.keys(localStorage), ...(await deviceTexts.names())];
  // Catches conversation ids such as "work-last" as well as keys in which the vault's name follows
  // a colon, such as "quimbel:workspace:work".
  await vi.waitFor(async () => expect((await left()).join()).not.toMatch(/work-|:work\b/), { timeout: 2000 });
  // Both conversations of the other vault must still be there, which rules out that everything was
  // wiped.
  expect((await left()).filter((key) => key.includes("home-"))).toHaveLength(2);
});

// Fills five kinds of storage alike for two vaults, forgets one vault, and compares what is left
// of each.
it("forgets what plug-ins were allowed and have kept for a vault, and its unsaved handwriting, but nothing of others", async () => {
  // A new factory starts with no databases, so nothing an earlier test stored can count here.
  vi.stubGlobal("indexedDB", new IDBFactory());
  localStorage.clear();
  const approvals = new PluginStateStore();
  const digest = `sha256:${"a".repeat(64)}`;
  const stores = {
    handwriting: new DeviceDatabase("quimbel-ink-recovery-v1", "checkpoints"),
    device: new DeviceStateStore(),
  };
  for (const vault of ["home", "work"]) {
    approvals.approve(vault, { pluginId: "p", runtime: "native", version: "1.0.0", digest, permissions: [] });
    await new PluginLocalDataStore(vault).update("p", [{ key: "seen", value: vault }]);
    // The vault's name sits inside a JSON text that is only the first part of the record's key.
    const scope = JSON.stringify(["ink-v1", vault, "personal"]);
    await stores.handwriting.run<void>("readwrite", (store) => void store.put("stroke", [scope, "sheet"]));
    await stores.device.put(vault, "plugin-network:p", {});
    await stores.device.put(vault, SYNC_META_KEY, {});
  }
  // Shows that the check tells a vault with data from an unknown one, before its answer is relied
  // on below.
  expect([await holdsOnlyCopy("work"), await holdsOnlyCopy("other")]).toEqual([true, false]);
  await forgetOnDevice("work");
  // Gives four answers, each true while something is left: the approval, the plug-in's data, the
  // only copy and the network entry.
  const left = async (vault: string) => [
    approvals.get(vault, "p").approval !== undefined,
    (await new PluginLocalDataStore(vault).list()).length > 0,
    await holdsOnlyCopy(vault),
    (await stores.device.get(vault, "plugin-network:p")) !== undefined,
  ];
  // Expecting four times true for "home" guards against a check that would answer false for any
  // vault.
  expect([await left("home"), await left("work")]).toEqual([Array(4).fill(true), Array(4).fill(false)]);
  // Else a folder that is opened again would sync no more, without a word.
  expect(await stores.device.get("work", SYNC_META_KEY)).toEqual({});
});
