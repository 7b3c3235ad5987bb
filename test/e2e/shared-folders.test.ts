import { mkdtemp, readFile, rm } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import type { Page } from "playwright-core";
import { expect, it, onTestFinished } from "vitest";
import { createAccount, createSyncedVault, PASSWORD } from "../synced-vault";
import { Server, startProfile } from "./sync-server";

async function openSharing(page: Page): Promise<void> {
  await page.keyboard.press("Control+k");
  await page.keyboard.type("settings sharing");
  await page.getByRole("option", { name: /Settings: Sharing/ }).click();
}

it("shares a folder with somebody who opens it on their device, until its owner ends that", async () => {
  const server = await Server.start();
  const note = "---\nid: plan\ntitle: Plan\n---\nxylophone\n";
  const [ada, bob] = await Promise.all([
    startProfile(server, { "Projects/Plan.md": note, "Diary.md": "dear" }),
    startProfile(server, {}),
  ]);
  const shares = await mkdtemp(path.join(os.tmpdir(), "quimbel-shares-"));
  onTestFinished(() => rm(shares, { recursive: true, force: true }));
  await Promise.all([
    createSyncedVault(ada.page).then(() => server.verify("ada@example.org")),
    createAccount(bob.page, "bob@example.org").then(() => server.verify("bob@example.org")),
  ]);

  await ada.page.getByRole("treeitem", { name: "Projects" }).click({ button: "right" });
  await ada.page.getByRole("menuitem", { name: "Share…" }).click();
  await ada.page.getByLabel("Your account password", { exact: true }).fill(PASSWORD);
  await ada.page.getByLabel("Add a person").fill("bob@example.org");
  await ada.page.keyboard.press("Enter");
  await ada.page.getByRole("button", { name: "Share", exact: true }).click();
  await ada.page.getByText("Waiting for them to set up").waitFor();
  await ada.page.getByRole("button", { name: "Done" }).click();

  await openSharing(bob.page);
  await bob.page.getByRole("textbox", { name: "Set up sharing for this account" }).fill(PASSWORD);
  await bob.page.getByRole("button", { name: "Set up sharing" }).click();
  await bob.page.getByText("Your security code").waitFor();
  await openSharing(ada.page);
  await ada.page.getByRole("button", { name: "People…" }).click();
  await ada.page.getByText("Can edit · Invited").waitFor();

  await bob.page.getByRole("button", { name: /^vault/ }).click({ button: "right" });
  await bob.page.getByRole("menuitem", { name: "Shared with me" }).click();
  await bob.page.getByText("ada@example.org shared Projects").waitFor();
  await bob.page.getByRole("button", { name: "Accept" }).click();
  await bob.chooseFolder(shares);
  await bob.page.getByRole("button", { name: "Add to this device" }).click();
  await bob.page.getByRole("treeitem", { name: "Projects" }).waitFor();
  const copy = path.join(shares, "ada@example.org/Projects/Projects/Plan.md");
  await expect.poll(() => readFile(copy, "utf8").catch(() => "")).toContain("xylophone");
  await bob.page.reload();
  await bob.page.getByRole("treeitem", { name: "Projects" }).waitFor();

  await bob.page.getByRole("treeitem", { name: "Projects" }).press("ArrowRight");
  await bob.page.getByRole("treeitem", { name: "Plan" }).click({ button: "right" });
  await bob.page.getByRole("menuitem", { name: "Delete" }).click();
  await bob.page.getByRole("dialog").getByRole("button", { name: "Delete", exact: true }).click();
  const original = path.join(ada.vault, "Projects/Plan.md");
  await expect.poll(() => readFile(original, "utf8").catch(() => null)).toBeNull();
  await ada.page.getByRole("button", { name: "Deleted files" }).click();
  await ada.page.getByRole("button", { name: "Restore Plan.md" }).click();
  await ada.page.getByText("Plan.md is back in Projects.").waitFor();
  await ada.page.getByRole("button", { name: "Close" }).last().click();
  expect(await readFile(original, "utf8")).toContain("xylophone");
  await expect.poll(() => readFile(copy, "utf8").catch(() => null)).toContain("xylophone");

  await ada.page.getByRole("button", { name: "Stop sharing" }).click();
  await ada.page
    .getByRole("dialog", { name: "Stop sharing Projects?" })
    .getByRole("button", { name: "Stop sharing" })
    .click();
  await ada.page.getByText("Only you have access.").waitFor();
  await bob.page.getByText("You no longer have access to this shared folder.").waitFor();
  expect(await readFile(copy, "utf8")).toContain("xylophone");
});
