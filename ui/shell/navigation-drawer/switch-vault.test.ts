// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { ConversationStore } from "../../ai/assistant/conversation-store";
import { deviceTexts, windowTexts } from "../../platform/device-texts";
import { memoryDirectoryHandle } from "../../vault/adapters/memory-directory-handle";
import type { RecentVaults } from "../vault-folder";
import { switchVault } from "./switch-vault";

it("goes on showing the vaults when no other folder is chosen", async () => {
  const select = vi.fn(async () => null);
  const vaults = { status: async () => null, listRecent: async () => [], select } as unknown as RecentVaults;
  await switchVault(vaults, async () => {});
  const card = () => document.querySelector('[aria-label="Recent vaults"]')?.closest("[aria-busy]");
  const isIdle = () => expect(card()?.getAttribute("aria-busy")).toBe("false");
  await vi.waitFor(isIdle);
  [...document.querySelectorAll("button")].find(({ textContent }) => textContent === "Open another folder…")?.click();
  await vi.waitFor(() => expect(select).toHaveBeenCalled(), { timeout: 2000 });
  await vi.waitFor(isIdle);
  expect(document.querySelector('[role="alert"]')?.textContent).toBe("");
});

const privateFiles = memoryDirectoryHandle();
Object.defineProperty(navigator, "storage", { value: { getDirectory: async () => privateFiles } });

it("leaves no conversation about a vault on the device that is removed from the list", async () => {
  const conversation = { scope: { type: "none" }, webOnly: false, history: [], inactiveHistory: [] } as const;
  const models = { onDeviceModel: null, inactiveOnDeviceModel: null, onlyFolder: null, isPartial: false };
  for (const vault of ["home", "work"]) {
    const conversations = new ConversationStore(localStorage, vault);
    for (const id of [`${vault}-last`, `${vault}-tab`]) conversations.save(id, { ...conversation, ...models });
    conversations.setCurrent(conversation.scope, `${vault}-last`);
    windowTexts.setItem(`quimbel:workspace:${vault}`, JSON.stringify({ params: { conversationId: `${vault}-tab` } }));
  }
  const listed = [{ identity: "work", displayName: "Work", lastOpened: 1 }];
  const vaults = { status: async () => null, listRecent: async () => listed, forgetRecent: async () => {} };
  await switchVault(vaults as unknown as RecentVaults, async () => {});
  const press = (label: string) =>
    vi.waitFor(() => {
      const named = [...document.querySelectorAll("button")].find(
        (button) => (button.getAttribute("aria-label") ?? button.textContent) === label,
      );
      expect(named).toBeDefined();
      named!.click();
    });
  await press("Remove Work from the list");
  await press("Remove");
  const left = async () => [...Object.keys(localStorage), ...(await deviceTexts.names())];
  await vi.waitFor(async () => expect((await left()).join()).not.toMatch(/work-|:work\b/), { timeout: 2000 });
  expect((await left()).filter((key) => key.includes("home-"))).toHaveLength(2);
});
