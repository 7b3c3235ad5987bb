import { rename } from "node:fs/promises";
import { expect, it } from "vitest";
import { lockOpenNote, pickVault } from "../driven-application";
import { Application } from "./application";
import { filesWith } from "./words-on-disk";

it("leaves no word of a locked note on the device that was searched before its vault was moved", async () => {
  const application = await Application.start({
    files: { "Diary.md": "---\nid: d\ntitle: Diary\n---\nOrchardlane\n", "Plan.md": "Boat\n" },
  });
  await pickVault(application.page);
  await expect.poll(() => filesWith("Orchardlane", [application.userData])).not.toEqual([]);
  const moved = await moveVault(application);
  const { page } = application;
  await page.getByRole("treeitem", { name: "Diary" }).click();
  await page.locator(".cm-content").getByText("Orchardlane").waitFor();
  await lockOpenNote(page, "pass");
  await application.restart();
  await application.page.getByLabel("Locked-notes password").waitFor();
  expect(filesWith("Orchardlane", [application.userData, moved])).toEqual([]);
});

/** Renames the vault's folder while the application is closed, and picks it where it is then. */
async function moveVault(application: Application): Promise<string> {
  await application.stop();
  const moved = `${application.vault}-moved`;
  await rename(application.vault, moved);
  await application.chooseFolder(moved);
  await application.open();
  await application.page.getByRole("button", { name: "Connect Vault" }).click();
  return moved;
}
