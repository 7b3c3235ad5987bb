import { mkdtemp, readFile, rm } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { createAccount, createSyncedVault } from "../synced-vault";
import { acceptSharedFolder, setUpSharing, shareFolder } from "./sharing";
import { Server, startProfile } from "./sync-server";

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

  await shareFolder(ada.page, "Projects", "bob@example.org");
  await setUpSharing(ada.page, bob.page);
  await acceptSharedFolder(bob, "ada@example.org shared Projects", shares);
  await bob.page.getByRole("treeitem", { name: "Projects" }).waitFor();
  await bob.page.getByText("Can edit · Ready to sync").waitFor();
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
