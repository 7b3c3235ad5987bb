/*
 * Checks that typed words survive trouble from outside: another program writing to the file, a
 * killed browser, a vault folder that is gone, or a save that fails. The trouble is real, made
 * with file operations and signals on the vault of a running application. Where the vault is away,
 * the tests follow the words from the texts kept on the device into the vault's files, and in some
 * also check that the device lets go of them afterwards. Hence the order matters: a kill comes
 * only after the device is seen to hold the words.
 */
import { appendFile, mkdir, rename, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, it } from "vitest";
import { browserOn } from "../../host/platform/leftover-browser";
import { pickVault } from "../driven-application";
import { Application } from "./application";
import { startTwoComputers } from "./sync-server";

/**
 * Takes the application instead of a page, so that it asks for the current page at each call, also
 * after `open` has started things again.
 */
const noteText = ({ page }: Application) => page.getByRole("textbox", { name: "Note text" });

/**
 * The closing line break in "Plan.md" matters: text appended by the tests then begins on a line of
 * its own.
 */
const files = {
  "Plan.md": "---\nid: plan\ntitle: Plan\n---\nThe first line\n",
  "Road.md": "---\nid: road\ntitle: Road\n---\nAnother note\n",
};

/**
 * Leaves the focus in the text, which the key presses of the callers rely on. It hands the
 * application back so that it can wrap the call that creates it.
 */
async function openPlan(application: Application): Promise<Application> {
  await application.page.getByRole("treeitem", { name: "Plan" }).click();
  await noteText(application).click();
  return application;
}

it("joins what is typed with what another program appends at the same time", async () => {
  const application = await openPlan(await Application.visit(files));
  await application.page.keyboard.press("Control+Home");
  for (let word = 0; word < 20; word += 1) {
    // The delay stretches 70 characters over about two seconds, so that the appends fall in the
    // middle of the typing and between saves.
    await application.page.keyboard.type(`w${word} `, { delay: 30 });
    // Appends after words 2, 7, 12 and 17, at the end of the file, while the typing goes on at its
    // start.
    if (word % 5 === 2) await appendFile(path.join(application.vault, "Plan.md"), `outside ${word}\n`);
  }
  const words = Array.from({ length: 20 }, (_, word) => `w${word} `).join("");
  const wanted = `${words}The first line\noutside 2\noutside 7\noutside 12\noutside 17\n`;
  await expect.poll(() => application.read("Plan.md")).toContain(wanted);
  // The editor must show the joined text too. `innerText` may put several line breaks between
  // lines, so runs of them count as one.
  expect((await noteText(application).innerText()).replace(/\n+/g, "\n")).toContain(wanted.trimEnd());
});

it("saves the last words of a window that the system ends in the middle of the typing", async () => {
  const application = await Application.start({ files });
  const { page } = application;
  await pickVault(page);
  await openPlan(application);
  await page.keyboard.press("Control+Home");
  await page.keyboard.type("Last words. ");
  // Less than a save waits for.
  await page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 200)));
  // SIGKILL leaves the browser no chance to run any closing code. Nothing is started again before
  // the check, so the words must be saved by what outlives the browser.
  process.kill(browserOn(path.join(application.userData, "browser"))!, "SIGKILL");
  await expect.poll(() => application.read("Plan.md")).toContain("\nLast words. The first line\n");
});

it("has the words at the next start that were typed while the vault's drive was away, also beside those of others", async () => {
  const application = await openPlan(await Application.visit(files));
  const away = `${application.vault}-away`;
  // Moving the folder aside stands for a drive that was taken out. The new name is beside the old
  // one, so the rename stays on one file system.
  await rename(application.vault, away);
  await application.page.keyboard.press("Control+Home");
  await application.page.keyboard.type("Typed away. ");
  await application.page.getByText("What you write is kept here until it is back.").waitFor();
  await expect.poll(() => application.readDeviceTexts()).toContain("Typed away. ");
  await application.kill();
  await rename(away, application.vault);
  // Written while the application is down: at the next start, the kept text and the file have each
  // changed since they last agreed, and both changes must end up in the note.
  await appendFile(path.join(application.vault, "Plan.md"), "From another computer\n");
  await application.open();
  await noteText(application).getByText("Typed away. The first line").waitFor();
  await expect
    .poll(() => application.read("Plan.md"))
    .toContain("\nTyped away. The first line\nFrom another computer\n");
  // Once the vault has the words, the copy on the device must go, or a later start could bring
  // them up again.
  await expect.poll(() => application.readDeviceTexts()).not.toContain("Typed away. ");
});

it("takes words for a synced vault whose drive is away, and has them on every computer once it is back", async () => {
  const { laptop, desk } = await startTwoComputers(files);
  await openPlan(laptop);
  const away = `${laptop.vault}-away`;
  await rename(laptop.vault, away);
  await laptop.page.getByText("What you write is kept here until it is back.").waitFor();
  // Waits until the absence is noticed on both counts, so that the typing surely begins while the
  // vault counts as away.
  await laptop.page.getByText("Storage unavailable").waitFor();
  await laptop.page.keyboard.press("Control+Home");
  await laptop.page.keyboard.type("Typed away. ");
  // The vault returns without a restart, so the running application has to notice it by itself,
  // save, and pass the words on to the other computer.
  await rename(away, laptop.vault);
  for (const computer of [laptop, desk]) {
    await expect.poll(() => computer.read("Plan.md")).toContain("\nTyped away. The first line\n");
  }
});

it("has at the next start what was written on a canvas, in a property and for a new note while the drive was away", async () => {
  const application = await Application.start({
    files: {
      "Plan.md": "---\nid: plan\ntitle: Plan\nroom: Blue\n---\n",
      "Board.md": "---\nid: board\ntype: canvas\ntitle: Board\n---\n",
      "Board.canvas.json": '{"version":1,"nodes":[],"edges":[]}',
    },
  });
  const { page } = application;
  await pickVault(page);
  // A locator looks for its element only when used, so it can be made before the note is open.
  const room = page.locator('[data-property-key="room"] .prop-control');
  await openPlan(application);
  await page.getByRole("treeitem", { name: "Board" }).click({ button: "right" });
  // Opening to the right keeps the note beside the canvas, so its property can still be reached
  // once the canvas is closed.
  await page.getByRole("menuitem", { name: "Open again to the right" }).click();
  await page.locator(".canvas-board").waitFor();
  const away = `${application.vault}-away`;
  await rename(application.vault, away);
  await page.getByRole("button", { name: "Text", exact: true }).click();
  await page.locator(".canvas-board").click({ position: { x: 100, y: 200 } });
  await page.keyboard.type("On the board");
  // The canvas is closed next, so its text has to be on the device before that.
  await expect.poll(() => application.readDeviceTexts()).toContain("On the board");
  await page.getByRole("button", { name: "Close Board" }).click();
  await page.locator(".canvas-board").waitFor({ state: "detached" });
  await room.click();
  await page.keyboard.press("Control+a");
  await page.keyboard.type("Green");
  // Tab leaves the field, which hands in the value that replaced "Blue".
  await page.keyboard.press("Tab");
  await page.getByText("“room” is not saved yet").waitFor();
  await page.keyboard.press("Control+k");
  await page.keyboard.type("New note");
  await page.keyboard.press("Enter");
  await page.getByLabel("Title").fill("Fresh");
  await page.keyboard.press("Enter");
  await page.getByLabel("Text of the new note").fill("Words for it");
  // Both texts must be there at once before the kill, in either order; the `s` flag lets the match
  // run across line breaks.
  await expect.poll(() => application.readDeviceTexts()).toMatch(/Green.*Words for it|Words for it.*Green/s);
  await application.kill();
  await rename(away, application.vault);
  await application.open();
  await application.page.getByText("What was last done on “Board” could not be saved.").waitFor();
  // The canvas change is brought back by way of this button, while the property and the new note
  // are saved without a press.
  await application.page.getByRole("button", { name: "Open", exact: true }).click();
  await expect.poll(() => application.read("Board.canvas.json")).toContain("On the board");
  await expect.poll(() => application.read("Plan.md")).toContain("room: Green");
  // Without the `m` flag, `$` means the end of the file, so the text must follow the front matter
  // directly and have nothing after it.
  await expect.poll(() => application.read("inbox/Fresh.md")).toMatch(/\n---\nWords for it$/);
  await expect.poll(() => application.readDeviceTexts()).not.toMatch(/On the board|Green|Words for it/);
});

it("keeps a closed note that can't be saved, says so, and saves it when asked", async () => {
  const application = await openPlan(await Application.visit(files));
  // With a file in the place of its folder, History can't keep what a save replaces.
  const versions = path.join(application.vault, ".quimbel/versions");
  await rm(versions, { recursive: true, force: true });
  await mkdir(path.dirname(versions), { recursive: true });
  await writeFile(versions, "");
  const { page } = application;
  await page.keyboard.press("Control+End");
  await page.keyboard.type("precious");
  // It stays in its place while one types on, and the text below it, too.
  const notice = await page.getByRole("alert").filter({ hasText: "The note could not be saved" }).elementHandle();
  const status = (text: string) => page.getByText(text, { exact: true }).waitFor();
  // Holding the host back keeps the save from finishing, so that "Saving…" stays long enough to be
  // seen.
  await application.whileHostWaits(async () => {
    await page.keyboard.type(" words");
    await status("Saving…");
  });
  await status("Save failed");
  expect(await notice?.isVisible()).toBe(true);
  await page.getByRole("treeitem", { name: "Road" }).click();
  await application.page.getByText("“Plan” is not saved yet").waitFor();
  // Proves that the failed saves left the file alone, so the words found at the end come from the
  // retry.
  expect(await application.read("Plan.md")).not.toContain("precious");
  // Otherwise it might be saved by itself before anybody asks.
  await application.whileHostWaits(async () => {
    await rm(versions);
    await page.getByRole("button", { name: "Try again" }).click();
  });
  // Both pieces must arrive: "precious" from before the first failure and " words" typed after it.
  await expect.poll(() => application.read("Plan.md")).toContain("precious words");
  await application.page.getByText("“Plan” is not saved yet").waitFor({ state: "detached" });
});
