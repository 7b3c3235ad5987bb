/*
 * Checks how notes, tasks, canvases and properties are made and edited, above all when keys come
 * faster than dialogs, templates or files. A test gets its page from visit or share, both of which
 * end in openNote with the caret in a note, and it uses the returned saved to poll a file until it
 * fits. Delays are brought about on purpose: holdBack keeps a script from loading, and
 * whileHostWaits surrounds what is typed before a note is made. Many tests also read the note that
 * was open before, because keys meant for a new note must not end up there.
 */
import { readdir, rm } from "node:fs/promises";
import path from "node:path";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { Application } from "./application";

/**
 * The files hang together: Plan links to Road, which gives the one reference that a deletion would
 * break, and Agenda is a template for the type meeting, whose folder and property are defined in
 * the two JSON files.
 */
const files = {
  "Plan.md": "---\nid: plan\ntitle: Plan\ntags: [work]\nroom: Blue\n---\nSee [[Road]]\n",
  "Road.md": "---\nid: road\ntitle: Road\n---\nText\n",
  "Agenda.md": `---
id: agenda
title: Agenda
template: true
target-type: meeting
topic: "{{title}} talk"
---
# {{title}}

{{cursor}} is where it goes on
`,
  ".quimbel/note-types.json": JSON.stringify({
    meeting: { label: "Meeting", folder: "meetings", properties: [{ key: "people", create: true }] },
  }),
  ".quimbel/property-defs.json": JSON.stringify({ people: { type: "number", label: "People" } }),
};

/** For tests that only want a vault of their own. */
async function visit(more: Readonly<Record<string, string>> = {}) {
  // The files of the test are spread last, so they win over those above where names are equal.
  return openNote(await Application.visit({ ...files, ...more }), "Plan");
}

/** For tests that don't mind what others have loaded: each opens a note of its own, which is like the plan. */
async function share(title: string) {
  // Exchanges id and title together, so that the copy doesn't share its id with the plan.
  const own = files["Plan.md"].replace("id: plan\ntitle: Plan", `id: ${title}\ntitle: ${title}`);
  return openNote(await Application.share({ ...files, [`${title}.md`]: own }), title);
}

async function openNote(application: Application, title: string) {
  const { page } = application;
  await page.getByRole("treeitem", { name: title }).click();
  await page.getByRole("tab", { name: title }).waitFor();
  // The click leaves the caret in the note, so keys pressed right afterwards go there.
  await page.getByRole("textbox", { name: "Note text" }).click();
  // Returns a poll that still needs a matcher and an await. A file that can't be read yet counts
  // as empty text, so waiting goes on until it is there. A check with "not" would pass on that
  // empty text, so it belongs after one that has found the file.
  const saved = (path: string) => expect.poll(() => application.read(path).catch(() => ""));
  return { application, page, saved };
}

it("makes a note that the disk refused once it doesn't, with all that was filled in", async () => {
  // A file by the name of the folder makes the disk refuse the note. Once it is removed, "Try
  // again" has to use the title and tag from before.
  const { application, page, saved } = await visit({ inbox: "A file where the folder should be" });
  await page.keyboard.press("Alt+N");
  await page.getByRole("textbox", { name: "Title" }).fill("Monday");
  await page.getByRole("dialog").getByRole("combobox", { name: "Add tags" }).fill("urgent");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Create", exact: true }).click();
  await page.getByRole("dialog", { name: "Could not create “Monday”" }).waitFor();
  await page.getByText("There is a file where a folder should be.").waitFor();
  await rm(path.join(application.vault, "inbox"));
  await page.getByRole("button", { name: "Try again" }).click();
  await saved("inbox/Monday.md").toMatch(/^tags: .*urgent/m);
  await page.getByRole("tab", { name: "Monday" }).waitFor();
});

/** Keeps a script of the application from loading until the answer is called. */
async function holdBack(page: Page, script: RegExp): Promise<() => void> {
  // The promise runs its function at once, so load is already the resolving one when it is
  // returned. Requests that match later, after the answer was called, go through without delay.
  let load = () => {};
  const loading = new Promise<void>((resolve) => {
    load = resolve;
  });
  await page.route(script, (route) => loading.then(() => route.continue()));
  return load;
}

it("makes a note of the vault's own type from a template, with the caret where it goes on", async () => {
  const { page, saved } = await visit();
  await page.keyboard.press("Alt+N");
  await page.getByRole("radio", { name: "Meeting" }).click();
  await page.getByLabel("Template").selectOption("Agenda");
  await page.getByLabel("People").fill("4");
  // What the template says of the title follows the one that is typed last.
  await page.getByRole("textbox", { name: "Title" }).fill("Monday");
  // On a busy machine, keys come before the next frame does.
  await page.evaluate(() => Object.assign(window, { requestAnimationFrame: () => 0 }));
  // The replaced requestAnimationFrame never calls back, so the caret must get to its place
  // without waiting for a frame.
  await page.keyboard.press("Enter");
  const focused = () => page.evaluate(() => document.activeElement?.textContent);
  await expect.poll(focused).toContain("is where it goes on");
  // The template has a space behind {{cursor}}, so "Here" typed at that spot reads "Here is where
  // it goes on".
  await page.keyboard.type("Here");
  await saved("meetings/Monday.md").toContain("# Monday\n\nHere is where it goes on");
  await saved("meetings/Monday.md").toMatch(/^people: 4$/m);
  // The title is also filled in within the header, and with "Monday", although the template was
  // chosen before the title was typed.
  await saved("meetings/Monday.md").toMatch(/^topic: "Monday talk"$/m);
  // Tells that the note doesn't take over what made Agenda a template. It comes last because the
  // lines above have shown that the file exists.
  await saved("meetings/Monday.md").not.toMatch(/^(template|target-type):/m);
});

it("writes what is typed right after a new note's title into that note", async () => {
  const { application, page, saved } = await share("Harbour");
  await page.keyboard.press("Alt+N");
  await page.getByRole("textbox", { name: "Title" }).fill("March");
  // All keys come before the file is made.
  const input = await page.context().newCDPSession(page);
  await Promise.all(
    [..."\r- one\rtwo"].map((text) =>
      input.send("Input.dispatchKeyEvent", { type: "keyDown", text, key: text === "\r" ? "Enter" : text }),
    ),
  );
  await saved("inbox/March.md").toMatch(/\n---\n- one\n- two$/);
  // Without the new note ready, the keys could fall into Harbour, which still had the caret when
  // the dialog was opened.
  expect(await application.read("Harbour.md")).toMatch(/\n---\nSee \[\[Road\]\]\n$/);
});

it("leaves a new task where it was asked for, and offers the type of the last linked note again", async () => {
  const { page, saved } = await share("Errands");
  await page.keyboard.press("Control+End");
  // The first line picks the command, the second is the title of the task, and "soon" must go on
  // behind the link that was put into the note.
  await page.keyboard.type("/task\nCall guests\nsoon");
  await saved("Errands.md").toMatch(/See \[\[Road\]\]\n- \[ \] \[\[Call guests\]\] soon$/);
  const title = page.getByRole("textbox", { name: "Title" });
  const linkTo = async (name: string) => {
    await page.getByRole("treeitem", { name }).click({ button: "right" });
    await page.getByRole("menuitem", { name: "New linked note…" }).click();
    await title.waitFor();
  };
  await linkTo("Errands");
  await page.getByRole("radio", { name: "Task" }).click();
  // The title is not typed but offered: "Review" and the name of the linked note.
  await title.press("Enter");
  await saved("tasks/Review Errands.md").toContain("[[Errands]]");
  await linkTo("Road");
  // Task is not chosen again here. That the title reads "Review Road" shows that the type was
  // remembered from the last linked note.
  await expect.poll(() => title.inputValue()).toBe("Review Road");
  await page.keyboard.press("Escape");
});

it("sorts a title and the first words that are all typed before the dialog has loaded", async () => {
  const { application, page, saved } = await visit();
  const load = await holdBack(page, /new-note-dialog/);
  await page.keyboard.press("Alt+N");
  // Nothing can receive these keys yet, so they have to be kept in order and divided later: the
  // first line is the title, and the rest is text in which Enter and Tab work as in the editor.
  await page.keyboard.type("Monday\n- one\n");
  await page.keyboard.press("Tab");
  await page.keyboard.type("two");
  load();
  // The indent before "- two" shows that the kept Tab was carried out in the list and did not move
  // the focus.
  await saved("inbox/Monday.md").toMatch(/\n---\n- one\n\s+- two$/);
  expect(await application.read("Plan.md")).toBe(files["Plan.md"]);
});

it("makes two notes whose keys all come before the first is there", async () => {
  const { application, page, saved } = await visit();
  const load = await holdBack(page, /new-note-dialog/);
  // Alt+N comes a second time while the first dialog still waits for its script, so the kept keys
  // must be split between two notes at that point.
  for (const text of ["Monday\none", "Tuesday\ntwo"]) {
    await page.keyboard.press("Alt+N");
    await page.keyboard.type(text);
  }
  load();
  await saved("inbox/Monday.md").toMatch(/\n---\none$/);
  await saved("inbox/Tuesday.md").toMatch(/\n---\ntwo$/);
  // The note that was asked for last is the one left open.
  await expect.poll(() => page.title()).toBe("Tuesday — Quimbel");
  expect(await application.read("Plan.md")).toBe(files["Plan.md"]);
});

it("keeps the first words out of the title while the template is read", async () => {
  const { application, page, saved } = await share("Quay");
  await page.keyboard.press("Alt+N");
  await page.getByRole("radio", { name: "Meeting" }).click();
  // Options of a closed select don't count as visible, so it is enough that the entry is attached.
  await page.getByLabel("Template").getByText("Agenda").waitFor({ state: "attached" });
  await application.whileHostWaits(async () => {
    await page.getByLabel("Template").selectOption("Agenda");
    await page.getByRole("textbox", { name: "Title" }).fill("July");
    // Enter confirms the title while the template is still on its way. "Here" must neither
    // lengthen the title to "JulyHere" nor be lost, but wait for the place of the caret.
    await page.keyboard.type("\nHere");
  });
  await saved("meetings/July.md").toContain("# July\n\nHere is where it goes on");
});

it("writes nothing into the note from before while a new one is made, and leaves a dialog its keys", async () => {
  const { application, page, saved } = await visit();
  await page.keyboard.press("Alt+N");
  await page.getByRole("textbox", { name: "Title" }).fill("Monday");
  await application.whileHostWaits(async () => {
    await page.keyboard.type("\nFirst");
    // As an input method or the clipboard gives it.
    await page.keyboard.insertText("é");
    // Text given by insertText comes without key events, so it has to be kept out of the old note
    // in another way than pressed keys.
    expect(await page.getByRole("textbox", { name: "Note text" }).innerText()).not.toContain("é");
    await page.keyboard.press("Control+k");
    await page.getByRole("combobox", { name: "Quick Open" }).waitFor();
    // Quick Open has taken the focus in the meantime, so these keys belong to it and not to the
    // words kept for the new note.
    await page.keyboard.type("road");
  });
  await saved("inbox/Monday.md").toContain("title: Monday");
  // The note is made, but the caret is in another dialog by then, so "First" is shown to the user
  // instead of being written.
  await page.getByText("What you typed was not written: “First”").waitFor();
  // The field still has just what was typed into it, so neither the finished note nor the kept
  // words got in its way.
  expect(await page.getByRole("combobox", { name: "Quick Open" }).inputValue()).toBe("road");
});

it("keeps the words for a note that could not be made out of the note from before, until it can be made", async () => {
  const { application, page, saved } = await visit({ inbox: "A file where the folder would be." });
  await page.keyboard.press("Alt+N");
  await page.getByRole("textbox", { name: "Title" }).fill("Monday");
  await application.whileHostWaits(() => page.keyboard.type("\nFirst"));
  const words = page.getByRole("textbox", { name: "Text of the new note" });
  // The note could not be made, and the words kept for it turn up in a field of the dialog. The
  // field has the focus, as typing goes on in it without a click.
  await expect.poll(() => words.inputValue()).toBe("First");
  await page.keyboard.type(" words");
  // The file is still in the way, so this try fails too, and the words must outlast it.
  await page.getByRole("button", { name: "Try again" }).click();
  await expect.poll(() => words.inputValue()).toBe("First words");
  await rm(path.join(application.vault, "inbox"));
  await page.getByRole("button", { name: "Try again" }).click();
  await saved("inbox/Monday.md").toContain("\n---\nFirst words");
  // Goes on typing without a click: the caret must stand behind the words that were brought along.
  await page.keyboard.type(", and more");
  await saved("inbox/Monday.md").toContain("\n---\nFirst words, and more");
  expect(await application.read("Plan.md")).toBe(files["Plan.md"]);
});

it("makes a canvas on its own page, and writes down a thought above what one reads, until something else is opened", async () => {
  const { application, page, saved } = await visit();
  await page.keyboard.press("Alt+N");
  await page.getByRole("radio", { name: "Canvas" }).click();
  await page.getByRole("textbox", { name: "Title" }).fill("Board");
  await page.keyboard.press("Enter");
  // The zoom button belongs to the page of the canvas, so Board is open when the pane comes up
  // above it.
  await page.getByRole("button", { name: "Zoom in" }).waitFor();

  await page.keyboard.press("Alt+Q");
  await page.keyboard.type("A thought");
  const pane = page.locator(".floating-editor");
  await pane.getByText("A thought").waitFor();
  // The thought is written in a pane of its own, and the page beneath stays the same.
  expect(await page.title()).toBe("Board — Quimbel");
  // The recent files open over the pane, and can be pressed there.
  await page.locator('[data-nav="recent"]').click();
  const recent = page.locator("#recent-panel .recent-item").first();
  const { x, y, width, height } = (await recent.boundingBox())!;
  // A point 4 px inside the right edge of the entry, at half its height, where the pane may lie
  // over it.
  const edge = { x: x + width - 4, y: y + height / 2 };
  // Makes sure that the pane begins to the left of that point. If the two lay apart, the next
  // check would say nothing about which one is in front.
  expect((await pane.boundingBox())!.x).toBeLessThan(edge.x);
  // Runs in the browser, where elementFromPoint gives the topmost element. The point is handed
  // over because the function can't see variables of the test.
  const inFront = ({ x, y }: typeof edge) => document.elementFromPoint(x, y)?.closest("aside")?.id;
  expect(await page.evaluate(inFront, edge)).toBe("recent-panel");
  await page.keyboard.press("Escape");
  await pane.getByRole("button", { name: "Maximize" }).click();
  await page.keyboard.press("Control+k");
  await page.keyboard.type("road\n");
  // It would open beneath the pane.
  await pane.getByRole("button", { name: "Maximize" }).waitFor();
  await expect.poll(() => page.title()).toBe("Road — Quimbel");
  // The name of the captured note isn't known to the test, so it is looked up. The vault belongs
  // to this test alone, and the note is the one thing put into the inbox.
  const captured = (await readdir(path.join(application.vault, "inbox"))).find((name) => name.endsWith(".md"));
  await saved(`inbox/${captured}`).toContain("A thought");
});

it("edits a property within the text that names it", async () => {
  const { page, saved } = await share("Flat");
  await page.keyboard.press("Control+End");
  // Typing {= and the first letters offers the properties of the note. Enter takes "room", and the
  // words that follow stand behind the closed brace.
  await page.keyboard.type("Room {=ro");
  await page.getByRole("option", { name: "room" }).waitFor();
  await page.keyboard.press("Enter");
  await page.keyboard.type(" it is");
  await page.locator(".cm-property-field input").fill("Red");
  await page.keyboard.press("Enter");
  await saved("Flat.md").toMatch(/^room: Red$/m);
  // The text keeps the name of the property while the value changes in the header, so the two
  // can't drift apart.
  await saved("Flat.md").toContain("Room {=room} it is");
});

it("defines a property, and lets notes follow options that swap their names", async () => {
  const { application, page, saved } = await share("Garden");
  const dialog = page.getByRole("dialog");
  await page.getByRole("button", { name: "Add property" }).click();
  await dialog.getByRole("combobox", { name: "Name" }).fill("mood");
  await dialog.getByLabel("Type").selectOption("list");
  const option = dialog.getByRole("textbox", { name: "New option" });
  await option.fill("good");
  await option.press("Enter");
  // This option isn't confirmed by Enter. Saving has to take it along, and the swap below relies
  // on it.
  await option.fill("bad");
  await page.getByTestId("property-config-save").click();
  await page.getByRole("option", { name: "good" }).click();
  await saved("Garden.md").toMatch(/^mood: good$/m);

  await page.getByText("mood", { exact: true }).click({ button: "right" });
  await page.getByRole("menuitem", { name: "Edit property" }).click();
  // The names are swapped by way of "x", since both can't be called the same in between. Over the
  // three steps good becomes bad and bad becomes good.
  for (const [from, to] of [
    ["good", "x"],
    ["bad", "good"],
    ["x", "bad"],
  ] as const) {
    await dialog.getByRole("button", { name: from, exact: true }).click();
    await dialog.getByRole("textbox", { name: `Rename ${from}` }).fill(to);
    await page.keyboard.press("Enter");
  }
  await page.getByTestId("property-config-save").click();
  // The note had "good" and must get "bad". Renaming one after the other through all notes could
  // turn the value back, so the changes have to count as one step from old to new.
  await saved("Garden.md").toMatch(/^mood: bad$/m);
  const { mood } = JSON.parse(String(await application.read(".quimbel/property-defs.json")));
  // The options keep their places, and the first, once good, is now bad. No "x" may be left over.
  expect(mood.options).toEqual([{ value: "bad" }, { value: "good" }]);
});

it("says what is wrong with a formula before a property is made of it", async () => {
  const { page, saved } = await share("Sums");
  const dialog = page.getByRole("dialog");
  await page.getByRole("button", { name: "Add property" }).click();
  await dialog.getByRole("combobox", { name: "Name" }).fill("total");
  await dialog.getByLabel("Type").selectOption("calculated");
  // The formula refers to the very property it defines, which has no result. Saving must keep the
  // dialog open, so that the formula can be corrected in it.
  await dialog.getByLabel("Formula").fill("prop('total') * 2");
  await page.getByTestId("property-config-save").click();
  await dialog.getByText("cannot depend on themselves: total → total").waitFor();
  await dialog.getByLabel("Formula").fill("2 * 21");
  await page.getByTestId("property-config-save").click();
  // Shown in the note is the result of 2 * 21, while the file of definitions keeps the formula.
  await page.locator('[data-property-key="total"]').getByText("42").waitFor();
  await saved(".quimbel/property-defs.json").toContain("2 * 21");
});

it("deletes the picture of a value only once the property is stored without it", async () => {
  const { application, page } = await visit({
    "Done.md": "---\nid: done\ntitle: Done\nready: true\n---\n",
    ".quimbel/property-defs.json": JSON.stringify({ ready: { type: "checkbox" } }),
  });
  await page.getByRole("treeitem", { name: "Done" }).click();
  const edit = async () => {
    await page.getByText("ready", { exact: true }).click({ button: "right" });
    await page.getByRole("menuitem", { name: "Edit property" }).click();
  };
  // Reads the definition from disk on each call, so it tells what is stored and not what the
  // dialog shows.
  const image = async (): Promise<string | undefined> =>
    JSON.parse(String(await application.read(".quimbel/property-defs.json"))).ready.trueImage;
  const deleteImage = page.getByRole("button", { name: "Delete image for true value" });
  await edit();
  const picture = { name: "yes.png", mimeType: "image/png", buffer: Buffer.from("a picture") };
  await page.getByLabel("Upload image for True value").setInputFiles(picture);
  await deleteImage.waitFor();
  await page.getByTestId("property-config-save").click();
  await expect.poll(image).toBeTruthy();
  // The place of the picture is noted now, because the definition no longer names it once the
  // image is deleted.
  const path = String(await image());

  await edit();
  await deleteImage.click();
  // Escape gives up the edit, so the deletion pressed before must not have reached the file.
  await page.keyboard.press("Escape");
  expect(await application.read(path)).toBe("a picture");
  await edit();
  await deleteImage.click();
  await page.getByTestId("property-config-save").click();
  // The file is gone after saving, and a read that fails for that reason counts as success here.
  await expect.poll(() => application.read(path).catch(() => "gone")).not.toBe("a picture");
  expect(await image()).toBeUndefined();
});

it("moves selected text into other notes, and makes tasks of lines", async () => {
  const { page, saved } = await share("Notebook");
  const text = page.getByRole("textbox", { name: "Note text" });
  await page.keyboard.press("Control+End");
  await page.keyboard.type("First idea\nSecond idea\nBuy milk #home");
  const extract = async (line: string, entry: string) => {
    // The click puts the caret into the line, and Home with Shift+End selects it whole, which
    // brings up the toolbar.
    await text.getByText(line).click();
    await page.keyboard.press("Home");
    await page.keyboard.press("Shift+End");
    await page.getByRole("toolbar", { name: "Selection" }).getByRole("button", { name: "Extract" }).click();
    await page.getByRole("menuitem", { name: entry }).click();
  };
  // The lines are taken from the last to the first, so the ones still to come are untouched when
  // their turn comes.
  await extract("Buy milk", "Lines to tasks");
  // Typed without a click, so the caret must stand right behind the link that replaced the line.
  await page.keyboard.type(" today");
  await saved("Notebook.md").toContain("[[Buy milk]] today");
  await saved("tasks/Buy milk.md").toContain("home");

  await extract("Second idea", "To an existing note");
  await page.getByRole("dialog").getByRole("button", { name: "Road" }).click();
  await page.getByRole("button", { name: "Add to bottom of file" }).click();
  await saved("Notebook.md").toContain("First idea\n[[Road]]");
  // The moved line is set off from the text already there by an empty line, and a link to Road
  // takes its place in the notebook.
  await saved("Road.md").toContain("Text\n\nSecond idea");

  await extract("First idea", "To a new note");
  await page.getByTestId("quick-note-confirm").click();
  await saved("Notebook.md").toContain("[[First idea]]\n[[Road]]");
  // The new note is named after the selected text and holds it as its content.
  await saved("inbox/First idea.md").toMatch(/\n---\nFirst idea$/);
});

it("changes a note's tags by a key, and tells what a deletion would break", async () => {
  const { application, page, saved } = await visit();
  // Who changes their mind before a dialog has loaded goes on writing.
  const open = await holdBack(page, /new-note-dialog/);
  await page.keyboard.press("Alt+N");
  await page.keyboard.press("Escape");
  // Escape has called the dialog off before its script came, so these words belong to Plan, even
  // when the script arrives afterwards.
  await page.keyboard.type("Kept ");
  open();
  await saved("Plan.md").toContain("Kept ");
  // Whoever knows the key types before the dialog has loaded.
  const load = await holdBack(page, /note-tags-dialog/);
  // The tags dialog isn't there yet, so "home" and Enter have to be kept for it, or they would
  // change the text of Plan.
  await page.keyboard.press("Control+Alt+t");
  await page.keyboard.type("home ");
  await page.keyboard.press("Enter");
  load();
  // The new tag goes behind the one that Plan had from the start.
  await saved("Plan.md").toMatch(/^tags: \[work, home\]$/m);

  await page.getByRole("treeitem", { name: "Road" }).click({ button: "right" });
  await page.getByRole("menuitem", { name: "Delete" }).click();
  // The reference is the link to Road in Plan. Cancelling must leave the file as it was.
  await page.getByText("1 reference in 1 other file will break").waitFor();
  await page.getByRole("button", { name: "Cancel" }).click();
  expect(await application.read("Road.md")).toBe(files["Road.md"]);
});

it("doesn't call back who went to another page while the note was being made", async () => {
  const { application, page, saved } = await share("Cellar");
  await page.keyboard.press("Control+t");
  await page.getByRole("dialog").getByPlaceholder("Title").fill("Pay rent");
  await application.whileHostWaits(async () => {
    await page.keyboard.press("Enter");
    // The dialog closes before the task exists, which leaves time to go to another page.
    await page.getByRole("dialog").waitFor({ state: "detached" });
    await page.locator('[data-nav="help"]').click();
    await expect.poll(() => page.title()).toBe("Help — Quimbel");
  });
  await page.getByText("“Pay rent” was created.").waitFor();
  await saved("tasks/Pay rent.md").toContain("type: task");
  // The message has come and the file is written, yet the page stays. The note opens once the
  // button in the message is pressed.
  expect(await page.title()).toBe("Help — Quimbel");
  await page.getByRole("button", { name: "Open", exact: true }).click();
  await expect.poll(() => page.title()).toBe("Pay rent — Quimbel");
});

it("covers no button of a dialog with the list below a field", async () => {
  // Nine tags from work0 to work8 make the list of suggestions long enough to reach over the
  // buttons below the field.
  const { page, saved } = await visit({
    ...Object.fromEntries(Array.from({ length: 9 }, (_, at) => [`${at}.md`, `---\ntags: [work${at}]\n---\n`])),
  });
  await page.keyboard.press("Alt+N");
  await page.getByRole("textbox", { name: "Title" }).fill("Monday");
  await page.getByRole("dialog").getByRole("combobox", { name: "Add tags" }).click();
  await page.keyboard.type("wo");
  // The last entry may be scrolled out of sight, so it is enough that it is attached.
  await page.getByRole("option", { name: "work8" }).waitFor({ state: "attached" });
  // The press itself is the check: Playwright clicks only where the button receives the pointer,
  // and it would run out of time if the list lay over it.
  await page.getByRole("button", { name: "Create", exact: true }).click();
  // "wo" was neither confirmed nor picked from the list, and is saved as the tag it was typed as.
  await saved("inbox/Monday.md").toMatch(/tags:\s+(- |\[)"?wo"?\]?\n/);

  await page.getByRole("textbox", { name: "Note text" }).click();
  await page.keyboard.press("Control+Alt+T");
  await page.getByRole("dialog", { name: "Edit tags" }).waitFor();
  await page.keyboard.type("work");
  await page.getByRole("option", { name: "work8" }).waitFor({ state: "attached" });
  // The same check for the dialog that edits tags, where "work" is still unconfirmed while its
  // list is open.
  await page.getByRole("button", { name: "Save", exact: true }).click();
  await saved("inbox/Monday.md").toMatch(/wo"?(,|\n).*"?work"?\]?\n/);
});
