import { writeFile } from "node:fs/promises";
import path from "node:path";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { pickVault } from "../driven-application";
import { openSyncSettings, PASSPHRASE, PASSWORD } from "../synced-vault";
import { Application } from "./application";
import { comeBackTo, Server } from "./sync-server";

const files = { "Plan.md": "---\nid: plan\ntitle: Plan\n---\nxylophone\n" };

async function startProfile(server: Server): Promise<Application> {
  const application = await Application.start({ files, env: { QUIMBEL_ACCOUNT_SERVER: server.address } });
  await pickVault(application.page);
  await application.page.getByRole("treeitem", { name: "Plan" }).waitFor();
  // Had a vault without an account loaded any of it, nobody would ask for it now.
  await Promise.all([application.page.waitForRequest(/sync-entry/), openSyncSettings(application.page)]);
  return application;
}

async function signIn(page: Page, password: string): Promise<void> {
  await page.getByRole("button", { name: "Sign in" }).press("Enter");
  await page.getByRole("textbox", { name: "Email" }).fill("Ada@example.org ");
  await page.keyboard.press("Tab");
  await page.keyboard.type(password);
  await page.keyboard.press("Enter");
}

it("takes a vault from one profile to another, through a server that learns nothing", async () => {
  const server = await Server.start();
  const [laptop, phone] = [await startProfile(server), await startProfile(server)];

  // Signing up, by keyboard alone.
  const { page } = laptop;
  await page.getByRole("button", { name: "Create account" }).press("Enter");
  for (const text of ["ada@example.org", PASSWORD, PASSWORD]) {
    await page.keyboard.type(text);
    await page.keyboard.press("Tab");
    // Past the button that shows what was typed.
    if (text === PASSWORD) await page.keyboard.press("Tab");
  }
  await page.keyboard.press("Enter");
  await page.getByText("We’ve sent a verification email to ada@example.org").waitFor();
  await page.keyboard.press("Enter");
  await server.verify("ada@example.org");

  await page.getByRole("button", { name: "Choose or create a vault" }).press("Enter");
  await page.getByText("No vaults yet. Create one to get started.").waitFor();
  await expect.poll(() => page.evaluate(() => document.activeElement?.textContent)).toBe("Create new vault");
  await page.keyboard.press("Enter");
  await page.getByLabel("Vault name").waitFor();
  await page.keyboard.type("Personal");
  await page.keyboard.press("Enter");
  await page.getByLabel("Passphrase", { exact: true }).fill(PASSPHRASE);
  await page.getByLabel("Repeat passphrase", { exact: true }).fill(PASSPHRASE);
  await page.keyboard.press("Enter");
  await page.getByText("Everything is in sync.").waitFor();
  for (const secret of ["xylophone", PASSWORD, PASSPHRASE]) expect(await server.holds(secret)).toBe(false);
  const kept = await page.evaluate(() => JSON.stringify({ ...localStorage, ...sessionStorage }));
  expect(kept + (await laptop.read(".quimbel/sync-binding.json"))).not.toMatch(/token|xylophone|passphrase/i);

  // A wrong password and a wrong passphrase leave the other profile as it was.
  const other = phone.page;
  await signIn(other, "violet tram 8");
  await other.getByText("The address or the password is wrong.").waitFor();
  await other.getByLabel("Password", { exact: true }).fill(PASSWORD);
  await other.keyboard.press("Enter");
  await other.getByRole("button", { name: "Choose or create a vault" }).press("Enter");
  await other.getByRole("button", { name: /Personal/ }).press("Enter");
  await other.getByLabel("Passphrase", { exact: true }).fill("correct horse");
  await other.keyboard.press("Enter");
  await other.getByText("This passphrase doesn’t open the vault.").waitFor();
  expect(await phone.read(".quimbel/sync-binding.json")).toBeNull();
  await other.keyboard.press("Escape");
  await other.keyboard.press("Escape");

  // The code of the one leads the other there.
  await page.getByRole("button", { name: "Show pairing code" }).press("Enter");
  const code = await page.getByTestId("pairing-code").innerText();
  await page.keyboard.press("Escape");
  await other.getByRole("button", { name: "Use a pairing code" }).press("Enter");
  await other.keyboard.type(code.toLowerCase());
  await other.getByLabel("Passphrase of the vault", { exact: true }).fill(PASSPHRASE);
  await other.keyboard.press("Enter");
  // Both have a note of one name.
  await other.getByRole("button", { name: "Put together" }).click();
  await other.getByText("Everything is in sync.").waitFor();
  const vaultIn = async (profile: Application) =>
    JSON.parse((await profile.read(".quimbel/sync-binding.json"))!).vaultId;
  expect(await vaultIn(phone)).toBe(await vaultIn(laptop));

  // The server goes away and comes back.
  await server.stop();
  await other.getByText("The account server can’t be reached.").waitFor();
  await other.getByRole("button", { name: "Manage vaults" }).press("Enter");
  await other.getByRole("button", { name: "Try again" }).waitFor();
  await server.resume();
  await other.getByRole("button", { name: "Try again" }).press("Enter");
  await other.getByText("Connected on this device").waitFor();
  await other.keyboard.press("Escape");
  await comeBackTo(phone);
  await other.getByText("Everything is in sync.").waitFor();

  // A new password signs out whoever had the old one. A start finds the session and the vault again.
  await other.getByRole("button", { name: "Sign out" }).press("Enter");
  await other.getByRole("button", { name: "Sign in" }).press("Enter");
  await other.getByRole("textbox", { name: "Email" }).fill("ada@example.org");
  await other.getByRole("button", { name: "Forgot password?" }).press("Enter");
  await other.getByRole("button", { name: "Send reset link" }).press("Enter");
  await other.getByText("If an account exists, we’ve sent a reset email.").waitFor();
  await other.getByRole("button", { name: "I have the link" }).press("Enter");
  await other.getByLabel("Link from the email").fill(await server.link("reset"));
  await other.getByLabel("New password", { exact: true }).fill("yellow ferry 7");
  await other.getByLabel("Confirm new password", { exact: true }).fill("yellow ferry 7");
  await other.keyboard.press("Enter");
  await other.getByText("Password reset. Please log in.").waitFor();
  await page.getByRole("button", { name: "Create account" }).waitFor();
  await other.getByRole("dialog", { name: "Sign in" }).getByLabel("Password", { exact: true }).fill("yellow ferry 7");
  await other.keyboard.press("Enter");
  await other.getByText("Everything is in sync.").waitFor();
  await phone.restart();
  await phone.page.getByText("Everything is in sync.").waitFor();
});

it("asks nobody anything before somebody signs in, and only shows a vault whose owner can't be told", async () => {
  const server = await Server.start();
  const application = await startProfile(server);
  const { page } = application;
  const asked: string[] = [];
  page.on("request", (request) => asked.push(request.url()));
  await page.getByRole("button", { name: "Create account" }).waitFor();
  expect(await application.read(".quimbel/sync-binding.json")).toBeNull();
  expect(asked.filter((address) => address.startsWith(server.address))).toEqual([]);

  await application.stop();
  await writeFile(path.join(application.vault, ".quimbel/sync-binding.json"), "{");
  await application.open();
  const again = application.page;
  await again.locator("#quimbel-toast-container").getByText("This vault can only be read.").waitFor();
  await again.getByRole("treeitem", { name: "Plan" }).click();
  const text = again.locator(".cm-content").filter({ hasText: "xylophone" });
  await text.click();
  await again.keyboard.type("lost ");
  await again.getByRole("button", { name: "Open sync settings" }).click();
  await again.getByRole("button", { name: "Disconnect" }).click();
  await again.getByRole("dialog").getByRole("button", { name: "Disconnect" }).click();
  await again.getByRole("button", { name: "Create account" }).waitFor();
  await again.getByRole("treeitem", { name: "Plan" }).click();
  await text.click();
  await again.keyboard.press("Control+Home");
  await again.keyboard.type("kept ");
  await expect.poll(() => application.read("Plan.md")).toContain("kept xylophone");
  expect(await application.read("Plan.md")).not.toContain("lost");
});
