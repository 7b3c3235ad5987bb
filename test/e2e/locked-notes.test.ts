/*
 * Locks notes and looks for what remains of them, on the disk in the first test and on the screen
 * in the second. The first spreads unusual words over a note's header, text, link, tag and
 * property, makes sure that some have reached the application's own data, locks the note, and then
 * searches both folders for them. The second shows one note in several places at once, and checks
 * that locking the note leaves them readable and that locking its key away clears them.
 */
import { expect, it } from "vitest";
import { pickVault } from "../driven-application";
import { Application } from "./application";
import { filesWith } from "./words-on-disk";

it("leaves no word of a note on the disk that was there at the start, and gives it back for its password", async () => {
  const application = await Application.start({
    files: {
      "Diary.md":
        "---\nid: d\ntitle: Diary\nmood: wistful\nplace: Home\nweight: 98761234\n---\n# Orchardlane\nAt the [[Harbourside]] #quaggafin.\n",
      ".quimbel/property-defs.json":
        '{"place":{"type":"list","options":["Home"],"allowNewOptions":true},"weight":{"type":"number"}}',
    },
  });
  await pickVault(application.page);
  await application.page.getByRole("treeitem", { name: "Diary" }).click();
  // Asked anew at each use, because opening the application again brings another page.
  const text = () => application.page.locator(".cm-content").first();
  await text().click();
  await application.page.keyboard.press("Control+End");
  await application.page.keyboard.type("Zanzibarly");
  await expect.poll(() => application.read("Diary.md")).toContain("Zanzibarly");
  // Where earlier versions kept them.
  await application.page.evaluate(() => localStorage.setItem("quimbel-translations", "Orchardlane"));
  // The window leaves the words with which it begins next time.
  await expect.poll(() => application.readDeviceTexts()).toContain("headingTop");
  await application.stop();
  // A busy machine's window closes without them.
  while (!(await application.readDeviceTexts()).includes("Zanzibarly")) {
    // Opens and closes the application until the typed word is found in its own data. The search
    // at the end would prove little if the word had never been there to be removed.
    await application.open();
    await text().waitFor();
    await application.stop();
  }
  await application.open();
  const { page } = application;
  await text().getByText("Zanzibarly").waitFor();
  await page.locator("#startup-progress").waitFor({ state: "hidden" });
  await text().click();
  await page.keyboard.press("Control+End");
  // A tag that was chosen is remembered.
  await page.keyboard.type(" #quaggafin");
  await page.getByRole("option", { name: "quaggafin" }).first().click();
  await page.getByRole("button", { name: "More" }).first().click();
  await page.getByRole("menuitem", { name: "Lock note…" }).click();
  // At once, without a look at whether the question is there.
  await page.keyboard.type("pass");
  await page.keyboard.press("Tab");
  await page.keyboard.type("pass");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Lock note", exact: true }).click();
  await page.getByText("Note locked.").waitFor();

  // It can be written in as before.
  await text().click();
  await page.keyboard.press("Control+End");
  // The new word can't be looked for in a locked note's file. A save shows only as contents that
  // differ from those read before the typing.
  const sealed = await application.read("Diary.md");
  await page.keyboard.type(" Ypsilantine");
  await expect.poll(() => application.read("Diary.md")).not.toBe(sealed);
  await page.getByText("Saved", { exact: true }).waitFor();
  // Read after "Saved" has appeared. If it were read sooner, a late save of the text could be
  // taken for the save of the property below.
  const written = await application.read("Diary.md");
  await page.locator('[data-property-key="place"] input').fill("Windermerely");
  await page.getByRole("option", { name: "Add new “Windermerely”" }).click();
  await expect.poll(() => application.read("Diary.md")).not.toBe(written);
  await application.restart();

  // The vault and the application's own data are both searched, after a restart, so that what is
  // written on closing and opening is included.
  const folders = [application.vault, application.userData];
  for (const word of [
    "wistful",
    "98761234",
    "Orchardlane",
    "Harbourside",
    "quaggafin",
    "Zanzibarly",
    "Ypsilantine",
    "Windermerely",
  ]) {
    // The word is given as the message, so a failure says which one was found.
    expect(filesWith(word, folders), word).toEqual([]);
  }
  // A wrong password comes first: it must be refused, and the right one must still work after it.
  await application.page.getByLabel("Locked-notes password").fill("no");
  await application.page.keyboard.press("Enter");
  await application.page.getByText("Incorrect password.").waitFor();
  await application.page.getByLabel("Locked-notes password").fill("pass");
  await application.page.keyboard.press("Enter");
  // Two spaces stand before the last word, and only one of them was typed; the other came with the
  // chosen tag. The text typed after locking must be back as well as the older text.
  await expect.poll(() => text().innerText()).toContain("Zanzibarly #quaggafin  Ypsilantine");
  const place = application.page.locator('[data-property-key="place"] input');
  await expect.poll(() => place.inputValue()).toBe("Windermerely");
});

it("locks a note that a canvas and another note show, and takes it off both with its key", async () => {
  // Both canvas nodes point to the note by the id in its header, not by its file name.
  const target = { kind: "meta", id: "d" };
  const map = { id: "a", type: "mindmap", x: 0, y: 0, width: 600, height: 400, props: { target } };
  const card = { id: "c", type: "item-card", x: 0, y: 450, width: 300, height: 200, props: { target } };
  const { page } = await Application.visit({
    "Diary.md": "---\nid: d\ntitle: Diary\n---\n# Orchardlane\n",
    "Index.md": "---\nid: i\ntitle: Index\n---\nSee\n\n![[Diary]]\n",
    "Board.md": "---\nid: b\ntype: canvas\ntitle: Board\n---\n",
    "Board.canvas.json": JSON.stringify({ version: 1, nodes: [map, card], edges: [] }),
  });
  const file = (name: string) => page.getByRole("treeitem", { name }).first();
  await file("Board").click();
  const heading = page.locator(".canvas-board").getByRole("treeitem", { name: "Orchardlane" });
  await heading.waitFor();
  // The order matters: Diary is opened last and so stands furthest to the right, which is why the
  // last "More" button below is the one that belongs to it.
  for (const name of ["Index", "Diary"]) {
    await file(name).click({ button: "right" });
    await page.getByRole("menuitem", { name: "Open again to the right" }).click();
  }
  const embed = page.locator(".cm-transclusion").filter({ hasText: "Orchardlane" });
  await embed.waitFor();
  await page.getByRole("button", { name: "More" }).last().click();
  await page.getByRole("menuitem", { name: "Lock note…" }).click();
  for (const key of ["p", "Tab", "p", "Enter"]) await page.keyboard.press(key);
  await page.getByRole("button", { name: "Lock note", exact: true }).click();
  await page.getByText("Note locked.").waitFor();
  // While its key is still there, the locked note must go on being shown on the canvas and in the
  // other note.
  await heading.waitFor();
  await embed.waitFor();
  // Opening the card's editor adds a third place where the text can be read.
  await page.locator(".canvas-item-node").dblclick();
  const cardText = page.locator(".canvas-card-editor-host .cm-content").filter({ hasText: "Orchardlane" });
  await cardText.waitFor();
  await page.keyboard.press("Control+k");
  await page.keyboard.type("Lock locked notes");
  await page.keyboard.press("Enter");
  await page.getByText("Locked notes are locked.").waitFor();
  // Detached asks for more than hidden: the elements with the text must have left the page.
  for (const shown of [heading, embed, cardText]) await shown.waitFor({ state: "detached" });
});
