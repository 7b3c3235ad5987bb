// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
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
