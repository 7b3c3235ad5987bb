/*
 * Checks what becomes of words kept on the device, outside the vault, when the folder of the vault
 * is renamed, copied or gone for a while. Two tests first run doWithoutDrive, which types into
 * open notes after their folder has been renamed, and then see whether those words come back to
 * the right folder and to no other. Another test checks that a locked note leaves no readable word
 * behind. Folders are renamed with plain file calls, and moveVault does so between a stop and a
 * start of the application.
 */
import { cp, readFile, rename } from "node:fs/promises";
import path from "node:path";
import { expect, it } from "vitest";
import { lockOpenNote, pickVault } from "../driven-application";
import { Application } from "./application";
import { filesWith } from "./words-on-disk";

/**
 * The canvas consists of two files, and what is written on the board is looked for in the JSON
 * one. Plan has a property of its own, so that text and property can be lost and restored apart
 * from each other.
 */
const FILES = {
  "Plan.md": "---\nid: plan\ntitle: Plan\nroom: Blue\n---\nThe first line\n",
  "Board.md": "---\nid: board\ntype: canvas\ntitle: Board\n---\n",
  "Board.canvas.json": '{"version":1,"nodes":[],"edges":[]}',
};

it("leaves no word of a locked note on the device that was searched before its vault was moved", async () => {
  const application = await Application.start({
    files: { "Diary.md": "---\nid: d\ntitle: Diary\n---\nOrchardlane\n", "Plan.md": "Boat\n" },
  });
  await pickVault(application.page);
  // The word must first have reached the application's own data. Without this wait, the empty
  // result at the end would prove nothing.
  await expect.poll(() => filesWith("Orchardlane", [application.userData])).not.toEqual([]);
  const moved = await moveVault(application);
  const { page } = application;
  await page.getByRole("treeitem", { name: "Diary" }).click();
  await page.locator(".cm-content").getByText("Orchardlane").waitFor();
  await lockOpenNote(page, "pass");
  await application.restart();
  await application.page.getByLabel("Locked-notes password").waitFor();
  // Looks in the device's data and in the vault itself, since locking has to remove the plain word
  // from both.
  expect(filesWith("Orchardlane", [application.userData, moved])).toEqual([]);
});

it("offers what was done while the drive was away once it is back under another name", async () => {
  const application = await Application.start({ files: FILES });
  await pickVault(application.page);
  await doWithoutDrive(application);
  // The folder already has the name ending in "-away", so that one is moved on to "-moved".
  const moved = await moveVault(application, `${application.vault}-away`);
  const { page } = application;
  const read = (name: string) => readFile(path.join(moved, name), "utf8");
  const answer = (message: string, label: string) =>
    page.locator(".quimbel-toast").filter({ hasText: message }).getByRole("button", { name: label }).click();
  await answer("What you typed last into “Plan”", "Write it into the note");
  // Each answer restores its own part: the typed text comes back while room is still Blue, and the
  // next answer sets Green without touching the text.
  await expect.poll(() => read("Plan.md")).toContain("room: Blue\n---\nTyped away. The first line\n");
  await answer("“room” of “Plan” to “Green”", "Set it again");
  await expect.poll(() => read("Plan.md")).toContain("room: Green\n---\nTyped away. The first line\n");
  await answer("“Board”", "Bring it back");
  await expect.poll(() => read("Board.canvas.json")).toContain("On the board");
  await answer("“Fresh”", "Bring it back");
  await expect.poll(() => read("inbox/Fresh.md")).toContain("Words for it");
  await page.getByRole("treeitem", { name: "Plan" }).click();
  await page.getByRole("button", { name: "Back to “Plan”" }).waitFor();
});

it("gives a copy of the folder nothing that was typed for the original, which has it once it is opened", async () => {
  const application = await Application.start({ files: FILES });
  await pickVault(application.page);
  await doWithoutDrive(application);
  await application.stop();
  const [away, copy] = [`${application.vault}-away`, `${application.vault}-copy`];
  // The copy is made after the typing, so it has the same notes and ids as the original but lies
  // in another place.
  await cp(away, copy, { recursive: true });
  await application.chooseFolder(copy);
  await application.open();
  await application.page.getByText("can't be found").first().waitFor();
  // Puts the original back under its first name, where the list of recent vaults can lead to it,
  // while the copy is the folder that gets connected.
  await rename(away, application.vault);
  await connectVault(application);
  await application.page.getByRole("treeitem", { name: "Plan" }).click();
  await application.page.getByText("The first line").waitFor();
  await application.restart();
  await application.page.getByText("The first line").waitFor();
  await application.page.getByRole("button", { name: "Switch vault" }).click();
  const vaults = application.page.getByRole("list", { name: "Recent vaults" });
  // The names of the other folders go on with a dash, as in "vault-copy", so the pattern picks the
  // original alone.
  await vaults.getByRole("button", { name: /^vault(?!-)/ }).click();
  // No question is answered here: opened in its old place, the original gets the typed words by
  // itself.
  await expect.poll(() => application.read("Plan.md")).toContain("room: Green\n---\nTyped away. The first line\n");
  for (const words of ["Journey", "Typed away", "Green", "On the board", "Words for it"]) {
    expect(filesWith(words, [copy])).toEqual([]);
  }
});

/** Writes into a note, its title and property, a canvas and a new note while their folder has another name. */
async function doWithoutDrive(application: Application): Promise<void> {
  const { page } = application;
  await page.getByRole("treeitem", { name: "Plan" }).click();
  await page.getByRole("textbox", { name: "Note text" }).getByText("The first line").waitFor();
  await page.getByRole("treeitem", { name: "Board" }).click({ button: "right" });
  await page.getByRole("menuitem", { name: "Open again to the right" }).click();
  await page.locator(".canvas-board").waitFor();
  // Both panes are open by now. From here on, nothing that is typed can reach the folder under the
  // name the application knows.
  await rename(application.vault, `${application.vault}-away`);
  await page.getByRole("button", { name: "Text", exact: true }).click();
  await page.locator(".canvas-board").click({ position: { x: 100, y: 200 } });
  await page.keyboard.type("On the board");
  // Waits until the words are kept on the device before going on to the other pane.
  await expect.poll(() => application.readDeviceTexts()).toContain("On the board");
  await page.getByRole("textbox", { name: "Filename header" }).fill("Journey");
  await page.getByRole("textbox", { name: "Note text" }).click();
  // The caret goes to the very start, which is why the tests expect "Typed away. The first line".
  await page.keyboard.press("Control+Home");
  await page.keyboard.type("Typed away. ");
  await page.locator('[data-property-key="room"] .prop-control').click();
  await page.keyboard.press("Control+a");
  await page.keyboard.type("Green");
  await page.keyboard.press("Tab");
  await page.keyboard.press("Control+k");
  await page.keyboard.type("New note");
  await page.keyboard.press("Enter");
  await page.getByLabel("Title").fill("Fresh");
  await page.keyboard.press("Enter");
  // The folder is gone, so the note can't be made, and its text goes into a field of the dialog
  // instead.
  await page.getByLabel("Text of the new note").fill("Words for it");
  // Callers stop the application right after this, so the words must have been kept by then.
  for (const words of ["Journey", "Typed away. ", "Green", "Words for it"]) {
    await expect.poll(() => application.readDeviceTexts()).toContain(words);
  }
}

/** Has the vault lie in another place by the next start, and picks it there. */
async function moveVault(application: Application, folder = application.vault): Promise<string> {
  await application.stop();
  // Named after the first place of the vault, also when the folder to move has got another name
  // since.
  const moved = `${application.vault}-moved`;
  await rename(folder, moved);
  await application.chooseFolder(moved);
  await application.open();
  await connectVault(application);
  return moved;
}

/** Where the vault of the last time is gone. */
async function connectVault({ page }: Application): Promise<void> {
  await page.getByRole("button", { name: "Connect Vault" }).first().click();
}
