import type { Page } from "playwright-core";
import { PASSWORD } from "../synced-vault";
import type { Application } from "./application";

// The way into a shared folder, as its owner and a friend go it.

export async function openSharing(page: Page): Promise<void> {
  await page.keyboard.press("Control+k");
  await page.keyboard.type("settings sharing");
  await page.getByRole("option", { name: /Settings: Sharing/ }).click();
}

export async function shareFolder(page: Page, folder: string, person: string): Promise<void> {
  await page.getByRole("treeitem", { name: folder }).click({ button: "right" });
  await page.getByRole("menuitem", { name: "Share…" }).click();
  await page.getByLabel("Your account password", { exact: true }).fill(PASSWORD);
  await page.getByLabel("Add a person").fill(person);
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Share", exact: true }).click();
  await page.getByText("Waiting for them to set up").waitFor();
  await page.getByRole("button", { name: "Done" }).click();
}

/** Whoever was invited before they could be given a key sets up sharing, and the owner's device lets them in. */
export async function setUpSharing(owner: Page, friend: Page): Promise<void> {
  await openSharing(friend);
  await friend.getByRole("textbox", { name: "Account password" }).fill(PASSWORD);
  await friend.getByRole("button", { name: "Set up sharing" }).click();
  await friend.getByText("Your security code").waitFor();
  await openSharing(owner);
  await owner.getByRole("button", { name: "People…" }).click();
  await owner.getByText("Can edit · Invited").waitFor();
}

/** Takes the folder that somebody shared, into a folder of this device. */
export async function acceptSharedFolder(friend: Application, offer: string, into: string): Promise<void> {
  await friend.page.getByRole("button", { name: /^vault/ }).click({ button: "right" });
  await friend.page.getByRole("menuitem", { name: "Shared with me" }).click();
  await friend.page.getByText(offer).waitFor();
  await friend.page.getByRole("button", { name: "Accept" }).click();
  await friend.chooseFolder(into);
  await friend.page.getByRole("button", { name: "Add to this device" }).click();
}
