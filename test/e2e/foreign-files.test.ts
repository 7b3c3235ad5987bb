/*
 * Checks on disk what becomes of files that other programs wrote or go on writing. Two tests
 * compare the files with their first text only after the application has stopped, so that a late
 * save would show too. The other two type into such files: into some that are read-only at first,
 * and into one whose header another program changes in between.
 */
import { chmod, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, it } from "vitest";
import { pickVault } from "../driven-application";
import { Application } from "./application";

/** A vault as other programs leave it: no file of it was ever opened here. */
const files = {
  "Holiday.md": "---\n# My holiday\n\nAt the sea.\n\n---\n\nMore, see [[Guide]] #travel\n",
  "docs/Guide.md": '+++\ntitle = "The guide"\n+++\n\nTo [the holiday](../Holiday.md)\r\n',
  "docs/index.md": "---\ntitle:\n  en: Home\ntags: [a, 0x0]\n...\nPlain text\n",
  "Garden.md": '---\n{"dg-publish":true,"tags":["travel"]}\n---\n\nIn bloom.\n',
  "a\\b.md": "Text of an odd file\n",
  "docs/.draft.md.tmp-abc": "theirs",
  "data/scan.crswap": "theirs",
  "site/.git/HEAD": "ref: refs/heads/main\n",
};

it("changes no byte of other programs' files, but for the lines that an opened one gets", async () => {
  const application = await Application.start({ files });
  await pickVault(application.page);
  // Reads the page anew at each call, because the panel is needed again after the restart.
  const panel = () => application.page.getByRole("complementary", { name: "Files" });
  await panel().getByRole("treeitem", { name: "Holiday" }).click();
  const editor = application.page.getByRole("textbox", { name: "Note text" });
  await expect.poll(() => editor.innerText()).toContain("At the sea.");
  await panel().getByRole("treeitem", { name: "Garden" }).click();
  await expect.poll(() => editor.innerText()).toContain("In bloom.");
  await panel().getByRole("button", { name: "Search files and folders" }).click();
  const field = panel().getByRole("combobox", { name: "Search files and folders" });
  // Tags in texts are known once all of them have been read.
  await field.fill("tag:travel");
  // Garden has the tag in its header, Holiday only as #travel in its text. The whole list is
  // compared, so a third match would fail as well.
  await expect.poll(() => panel().getByRole("treeitem").allInnerTexts()).toEqual(["Garden", "Holiday"]);
  await field.fill("index");
  // The title in docs/index.md is a map by language and not a text, so the row goes by the file's
  // name.
  await expect.poll(() => panel().getByRole("treeitem", { name: "index" }).count()).toBe(1);
  await application.restart();
  // The string holds a single backslash, which has to stay part of the name and not become a
  // folder called a.
  await panel().getByRole("treeitem", { name: "a\\b" }).waitFor();
  await application.stop();
  for (const [name, before] of Object.entries(files)) {
    const after = await application.read(name);
    if (name === "Garden.md") {
      // Its publisher finds address and tags where they were.
      const own = /"id":"[^"]+", "title":"Garden", "created":"[^"]+", "updated":"[^"]+", /;
      // The header of Garden is one JSON object, so the four new entries stand inside it. With
      // them cut out, the rest must equal the old text exactly.
      expect(after?.replace(own, "")).toBe(before);
      continue;
    }
    // The name is compared along with the text so that a failure tells which file it was. Holiday
    // also begins with a line of dashes, but a heading and a sentence follow it, not properties.
    // Its new header therefore goes in front, and the whole old text, dashes included, must still
    // end the file.
    if (name !== "Holiday.md") expect([name, after]).toEqual([name, before]);
    else expect(after).toMatch(/^---\nid: .+\ntitle: Holiday\ncreated: .+\nupdated: .+\n---\n/);
    expect(after?.endsWith(before)).toBe(true);
  }
});

it("leaves files as they are that are only looked at: in the journal, among habits and under the pointer", async () => {
  // None of these has an id, so a view that gave one to a note just for showing it would change
  // the file.
  const looked = {
    "2020-02-01.md": "---\ntype: journal\n---\nFrozen lake\n",
    "2020-02-02.md": "---\ntype: journal\n---\nThaw\n",
    "Run.md": "---\ntype: habit\n---\nTwice a week\n",
    "Letter.md": "Dear all\n",
  };
  const application = await Application.start({ files: looked });
  const { page } = application;
  await pickVault(page);
  await page.getByRole("treeitem", { name: "Letter" }).hover();
  await page.getByText("Dear all").waitFor();
  await page.keyboard.press("Alt+j");
  await page.getByText("Frozen lake").waitFor();
  await page.getByText("Thaw").waitFor();
  await page
    .getByRole("button", { name: /^Habits/ })
    .first()
    .click();
  await page.locator(".habit-strip").waitFor();
  await application.stop();
  for (const [name, before] of Object.entries(looked))
    expect([name, await application.read(name)]).toEqual([name, before]);
});

it("saves what is typed into a file that could only be read, once changes are allowed", async () => {
  // Only prepared at first: encoding and permissions have to be set before the application sees
  // the files.
  const application = await Application.prepare({ files: { "Letter.md": "Dear all\n" } });
  const [letter, old] = ["Letter.md", "Old.md"].map((name) => path.join(application.vault, name));
  // In Latin-1 the ë is a single byte, and with a line break after it that is not valid UTF-8. The
  // file can't be saved as UTF-8 without changing its encoding.
  await writeFile(old!, "For Zoë\n", "latin1");
  for (const file of [letter!, old!]) await chmod(file, 0o444);
  await application.open();
  const { page } = application;
  await pickVault(page);
  await page.getByRole("treeitem", { name: "Letter" }).click();
  await page.getByText("Dear all").click();
  await page.keyboard.press("End");
  await page.keyboard.type(" of you");
  await page.getByRole("button", { name: "Allow changes" }).click();
  // The caret isn't placed again after the click. Both pieces have to end up in one line, so the
  // button may neither drop what was typed before it nor take the caret away.
  await page.keyboard.type(" here");
  await expect.poll(() => application.read("Letter.md")).toMatch(/^---\nid: [\s\S]*\nDear all of you here\n$/);
  await page.getByRole("treeitem", { name: "Old" }).click();
  await page.getByText("For Zoë").click();
  await page.keyboard.press("End");
  await page.keyboard.type(" and Ann");
  // Old.md has two obstacles, its encoding and its permission, and each is lifted by a button of
  // its own.
  await page.getByRole("button", { name: "Save as UTF-8" }).click();
  await page.getByRole("button", { name: "Allow changes" }).click();
  await expect.poll(() => application.read("Old.md")).toMatch(/^---\nid: [\s\S]*\nFor Zoë and Ann\n$/);
});

it("goes on in a note that another program gives another id and title, and lets its writer leave for another one", async () => {
  const application = await Application.visit({
    "Hat.md": "---\nattendees: Ann\ntags: '#wool'\n---\nBlue\n",
    "Scarf.md": "Red\n",
  });
  const { page } = application;
  await page.getByRole("treeitem", { name: "Hat" }).click();
  await page.locator(".cm-content").filter({ hasText: "Blue" }).press("Control+End");
  await page.keyboard.type("and warm");
  await expect.poll(() => application.read("Hat.md")).toContain("and warm");
  // Read only after the first save, because the id and title lines that are replaced next are not
  // in the file before it.
  const text = (await application.read("Hat.md"))!;
  await writeFile(path.join(application.vault, "Hat.md"), text.replace(/^id: .*\ntitle: .*/m, "id: other\ntitle: Cap"));
  // Goes on without a click, as somebody would who hasn't noticed the change.
  await page.keyboard.type(" enough");
  // Needs the foreign id and the latest words in the same file, so neither side may overwrite the
  // other.
  await expect.poll(() => application.read("Hat.md")).toMatch(/^id: other\n[\s\S]*and warm enough/m);
  // The page goes by the new id once nobody is at work there.
  await page.getByRole("listitem").getByText("#wool", { exact: true }).waitFor();
  await page.getByText("+ Add item").click();
  await page.keyboard.type("Ben");
  await page.keyboard.press("Enter");
  // The property began as the plain text Ann and becomes a list with the second name.
  await expect.poll(() => application.read("Hat.md")).toContain("attendees: [Ann, Ben]");
  await page.keyboard.press("Control+k");
  await page.keyboard.type("Scarf");
  await page.getByRole("option", { name: "Scarf" }).first().waitFor();
  await page.keyboard.press("Enter");
  await expect.poll(() => page.title()).toBe("Scarf — Quimbel");
  // The name was typed into the search while Hat was still open, so it must not have ended up in
  // the field that was in use there.
  expect(await application.read("Hat.md")).not.toContain("Scarf");
});
