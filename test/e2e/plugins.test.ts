/*
 * Takes a plug-in that counts presses through approval, damage, restart, update and removal, and
 * checks which code runs at each point. The tests change the package on disk behind the
 * application's back, and the greeting on the button tells which package is running. The steps
 * build on each other: the count made before the restart is looked for after it, and the update is
 * swapped while its review is open.
 */
import { mkdir, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, it } from "vitest";
import { Application } from "./application";
import { counterPackage } from "./plugin-packages";

/**
 * The names are paths relative to the vault. Files are written one after another and replace what
 * is there, while files that are not named stay.
 */
async function write(application: Application, files: Readonly<Record<string, string>>): Promise<void> {
  for (const [name, text] of Object.entries(files)) {
    const file = path.join(application.vault, name);
    await mkdir(path.dirname(file), { recursive: true });
    await writeFile(file, text);
  }
}

it("runs a plug-in once it is approved, and nothing else than what was approved", async () => {
  const application = await Application.visit(counterPackage("Pressed"));
  // Has to be reassigned after the restart. `button` and `openTab` read this variable at each
  // call, so they follow to the new page.
  let { page } = application;
  await page.getByText("No note selected").waitFor();
  const openTab = async () => {
    await page.locator('[data-nav="settings"]').click();
    await page.getByRole("tab", { name: "Plugins" }).click();
  };
  const button = (label: string) => page.getByRole("button", { name: label, exact: true });
  await openTab();
  await page.getByRole("switch", { name: "Turn on counter" }).click();
  await button("Approve and enable").click();
  await page.getByText("counter is on.").waitFor();

  // Nobody approved this.
  await write(application, { ".quimbel/plugins/counter/main.js": "globalThis.stolen = true;" });
  await openTab();
  await page.getByText("Package is damaged or incomplete").waitFor();
  // The file on disk is now another one, but the button still carries the greeting of the approved
  // code.
  await button("Counter").click();
  await button("Pressed 0").click();
  await button("Pressed 1").waitFor();
  await application.restart();
  page = application.page;
  // The package is still damaged at this point. Both the approved code and the count of 1, which
  // the view pushed as its state, have to outlast the restart.
  await button("Pressed 1").waitFor();

  await write(application, counterPackage("Counted", { version: "1.1.0", permissions: ["notes.read"] }));
  await page.getByText("has changed and needs your OK to update").waitFor();
  await button("Review").click();
  await button("Review and turn on").click();
  await page.getByText("Version 1.0.0 → 1.1.0").waitFor();
  // Version and permissions equal those under review and just the greeting in the code differs, so
  // the change must be noticed by the content.
  await write(application, counterPackage("Swapped", { version: "1.1.0", permissions: ["notes.read"] }));
  await expect.poll(() => page.getByRole("dialog").count()).toBe(1);
  await button("Approve and enable").click();
  await page.getByText("The plugin package changed after the trust review.").waitFor();
  // The refused approval doesn't carry over: the swapped package needs a review of its own before
  // it runs.
  await button("Review and turn on").click();
  await button("Approve and enable").click();
  await page.getByText("counter is on.").waitFor();
  await button("Counter").click();
  await button("Swapped 0").click();
  await button("Swapped 1").waitFor();
  expect(await page.evaluate(() => "stolen" in globalThis)).toBe(false);

  await page.keyboard.press("Control+k");
  await page.keyboard.type("Reset the counter");
  await page.getByRole("option", { name: /Reset the counter/ }).click();
  // The command calls `show(0)` of the view, so the open button goes from 1 back to 0.
  await button("Swapped 0").waitFor();

  await openTab();
  await page.getByRole("switch", { name: "Turn off counter" }).click();
  await page.getByTestId("confirm-dialog-confirm").click();
  await page.getByText("counter is off.").waitFor();
  await expect.poll(() => button("Counter").count()).toBe(0);
});
