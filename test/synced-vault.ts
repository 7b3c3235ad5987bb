import type { Page } from "playwright-core";

// The way from a folder to a synced vault, as a person goes it.

export const PASSWORD = "violet tram 9";
export const PASSPHRASE = "correct horse battery";

export async function openSyncSettings(page: Page): Promise<void> {
  await page.keyboard.press("Control+k");
  await page.keyboard.type("settings sync");
  await page.getByRole("option", { name: /Settings: Sync/ }).click();
}

export async function createAccount(page: Page, email: string): Promise<void> {
  await openSyncSettings(page);
  await page.getByRole("button", { name: "Create account" }).press("Enter");
  for (const text of [email, PASSWORD, PASSWORD]) {
    await page.keyboard.type(text);
    await page.keyboard.press("Tab");
    if (text === PASSWORD) await page.keyboard.press("Tab");
  }
  await page.keyboard.press("Enter");
  await page.getByText(`We’ve sent a verification email to ${email}`).waitFor();
  await page.keyboard.press("Enter");
}

/** A new account, and the open folder as its first vault. */
export async function createSyncedVault(page: Page): Promise<void> {
  await createAccount(page, "ada@example.org");
  await page.getByRole("button", { name: "Choose or create a vault" }).press("Enter");
  await page.getByRole("button", { name: "Create new vault" }).press("Enter");
  await page.getByLabel("Vault name").fill("Personal");
  await page.keyboard.press("Enter");
  await page.getByLabel("Repeat passphrase", { exact: true }).fill(PASSPHRASE);
  await enterPassphrase(page);
  await waitForSync(page);
}

/**
 * Looks for the words in one place only. The driver asks again and again, and to read the whole page each time would
 * fill the window's memory faster than sync does.
 */
async function waitForSync(page: Page): Promise<void> {
  await page.locator('[role="status"]', { hasText: "Everything is in sync." }).waitFor();
}

/** The same vault on another device, whose folder is empty. */
export async function joinSyncedVault(page: Page): Promise<void> {
  await signIn(page);
  await page.getByRole("button", { name: "Choose or create a vault" }).press("Enter");
  await page.getByRole("button", { name: /Personal/ }).press("Enter");
  await enterPassphrase(page);
  await waitForSync(page);
}

export async function signIn(page: Page): Promise<void> {
  await openSyncSettings(page);
  // A notice may offer it, too.
  await page.getByRole("tabpanel").getByRole("button", { name: "Sign in" }).press("Enter");
  await page.getByRole("textbox", { name: "Email" }).fill("ada@example.org");
  await page.keyboard.press("Tab");
  await page.keyboard.type(PASSWORD);
  await page.keyboard.press("Enter");
}

export async function enterPassphrase(page: Page): Promise<void> {
  await page.getByLabel("Passphrase", { exact: true }).fill(PASSPHRASE);
  await page.keyboard.press("Enter");
}
