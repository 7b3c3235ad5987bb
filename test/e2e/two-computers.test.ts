import { rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, it } from "vitest";
import { endLeftoverBrowser } from "../../host/platform/leftover-browser";
import { createSyncedVault, enterPassphrase, signIn } from "../synced-vault";
import type { Application } from "./application";
import { Server, startProfile, startTwoComputers } from "./sync-server";

const FILES = { "Plan.md": "---\nid: plan\ntitle: Plan\n---\nFirst line\n\nLast line\n" };

async function openPlan({ page }: Application) {
  await page.getByRole("treeitem", { name: "Plan" }).click();
  const text = page.locator(".cm-content").filter({ hasText: "First line" });
  await text.click();
  return text;
}

it("shows the words of one computer in the open note of the other, while both type", async () => {
  const { laptop, desk } = await startTwoComputers(FILES);
  const [here, there] = [await openPlan(laptop), await openPlan(desk)];
  await laptop.page.keyboard.press("Control+Home");
  await laptop.page.keyboard.type("Laptop. ");
  await there.filter({ hasText: "Laptop. First line" }).waitFor();
  await desk.page.keyboard.press("Control+End");
  await desk.page.keyboard.type("Desk.");
  await here.filter({ hasText: "Desk." }).waitFor();
  // Neither waits for the other, and no word is torn or comes twice.
  const words = (name: string) => Array.from({ length: 30 }, (_, index) => `${name}${index} `).join("");
  await Promise.all([
    laptop.page.keyboard.type(words("here"), { delay: 30 }),
    desk.page.keyboard.type(` ${words("there")}`, { delay: 30 }),
  ]);
  const both = `\n---\nLaptop. ${words("here")}First line\n\nLast line\nDesk. ${words("there")}`;
  for (const computer of [laptop, desk]) await expect.poll(() => computer.read("Plan.md")).toContain(both);
  await Promise.all([here, there].map((text) => text.filter({ hasText: "here29 First line" }).waitFor()));
  await Promise.all([here, there].map((text) => text.filter({ hasText: "there29" }).waitFor()));
  await expect.poll(async () => (await desk.read("Plan.md")) === (await laptop.read("Plan.md"))).toBe(true);
  // A file that can't travel is named, with a way out.
  await writeFile(path.join(laptop.vault, "9:30.md"), "Breakfast\n");
  await laptop.page.getByRole("button", { name: /^Synced in part/ }).click();
  await laptop.page.getByRole("button", { name: "Rename 9:30.md" }).click();
  await laptop.page.getByRole("button", { name: "Rename", exact: true }).click();
  await expect.poll(() => desk.read("9-30.md")).toContain("Breakfast");
  await laptop.page.getByRole("button", { name: /^Synced — / }).waitFor();
  // Whoever closes one computer goes on at the other.
  await openPlan(laptop);
  await laptop.page.keyboard.type("Bye. ");
  await laptop.stop();
  await there.filter({ hasText: "Bye." }).waitFor();
});

it("closes a note that the other computer locks, and opens it for its password", async () => {
  const { laptop, desk } = await startTwoComputers(FILES);
  const [, there] = [await openPlan(laptop), await openPlan(desk)];
  const { page } = laptop;
  await page.getByRole("button", { name: "More" }).first().click();
  await page.getByRole("menuitem", { name: "Lock note…" }).click();
  for (const key of ["p", "Tab", "p", "Enter"]) await page.keyboard.press(key);
  await page.getByRole("button", { name: "Lock note", exact: true }).click();
  await desk.page.getByLabel("Locked-notes password").fill("p");
  await desk.page.keyboard.press("Enter");
  await there.click();
  await desk.page.keyboard.press("Control+Home");
  await desk.page.keyboard.type("Desk. ");
  await page.locator(".cm-content").filter({ hasText: "Desk. First line" }).waitFor();
  // It needs no password any more once either has removed the lock.
  await desk.page.getByRole("button", { name: "Lock now" }).click();
  await desk.page.getByLabel("Locked-notes password").waitFor();
  await page.getByRole("button", { name: "More" }).first().click();
  await page.getByRole("menuitem", { name: "Remove lock…" }).click();
  await page.getByRole("button", { name: "Remove lock", exact: true }).click();
  await there.filter({ hasText: "Desk. First line" }).waitFor();
  // Nothing was lost on a computer where nobody has written, and nothing there says so.
  await page.getByRole("button", { name: "More" }).first().click();
  await page.getByRole("menuitem", { name: "Delete" }).click();
  await page.getByRole("button", { name: "Delete", exact: true }).click();
  await desk.page.getByText("This file was deleted on another device").waitFor();
  await desk.page
    .getByRole("status")
    .filter({ hasText: /^Deleted$/ })
    .waitFor();
});

it("goes on after a power cut that took what the browser had only begun to store", async () => {
  const server = await Server.start();
  const computer = await startProfile(server, FILES);
  await createSyncedVault(computer.page);
  await computer.kill();
  const browser = path.join(computer.userData, "browser");
  await endLeftoverBrowser(browser);
  await rm(path.join(browser, "Default/Local Storage"), { recursive: true });
  await computer.open();
  await computer.page.getByRole("button", { name: /^Synced — / }).waitFor();
});

it("lets one window write in a synced folder, and another one take it over", async () => {
  const server = await Server.start();
  const first = await startProfile(server, FILES);
  await createSyncedVault(first.page);
  const second = await startProfile(server, {}, first.vault);
  await signIn(second.page);
  await second.page.getByRole("button", { name: "Enter passphrase" }).press("Enter");
  await enterPassphrase(second.page);
  await second.page.getByText("so this window is read-only").waitFor();
  const there = await openPlan(second);
  await second.page.keyboard.type("Never");
  const here = await openPlan(first);
  await first.page.keyboard.press("Control+Home");
  await first.page.keyboard.type("First. ");
  await second.page.getByRole("button", { name: "Take Ownership" }).click();
  await there.filter({ hasText: "First. First line" }).waitFor();
  await first.page.getByText("so this window is read-only").waitFor();
  // The one that takes over may hear of it a moment later.
  await second.page.getByText("Editing locked").waitFor({ state: "detached" });
  await there.click();
  await second.page.keyboard.press("Control+End");
  await second.page.keyboard.type("Second.");
  await here.filter({ hasText: "Second." }).waitFor();
  await expect.poll(() => first.read("Plan.md")).toMatch(/^First\. First line.*Second\.$/ms);
  await second.stop();
  await first.page.getByText("so this window is read-only").waitFor({ state: "detached" });
  await here.click();
  await first.page.keyboard.press("Control+Home");
  await first.page.keyboard.type("Again. ");
  await expect.poll(() => first.read("Plan.md")).toContain("Again. First. ");
});
