import { expect, it } from "vitest";
import { pickVault } from "../driven-application";
import { Application } from "./application";

/** A vault as other programs leave it: no file of it was ever opened here. */
const files = {
  "Holiday.md": "---\n# My holiday\n\nAt the sea.\n\n---\n\nMore, see [[Guide]] #travel\n",
  "docs/Guide.md": '+++\ntitle = "The guide"\n+++\n\nTo [the holiday](../Holiday.md)\r\n',
  "docs/index.md": "---\ntitle:\n  en: Home\ntags: [a, 0x0]\n...\nPlain text\n",
  "a\\b.md": "Text of an odd file\n",
  "docs/.draft.md.tmp-abc": "theirs",
  "data/scan.crswap": "theirs",
  "site/.git/HEAD": "ref: refs/heads/main\n",
};

it("changes no byte of other programs' files, but for the lines that an opened one gets", async () => {
  const application = await Application.start({ files });
  await pickVault(application.page);
  const panel = () => application.page.getByRole("complementary", { name: "Files" });
  await panel().getByRole("treeitem", { name: "Holiday" }).click();
  const editor = application.page.getByRole("textbox", { name: "Note text" });
  await expect.poll(() => editor.innerText()).toContain("At the sea.");
  await panel().getByRole("button", { name: "Search files and folders" }).click();
  const field = panel().getByRole("textbox", { name: "Search files and folders" });
  // Tags in texts are known once all of them have been read.
  await field.fill("tag:travel");
  await expect.poll(() => panel().getByRole("treeitem").allInnerTexts()).toEqual(["Holiday"]);
  await field.fill("index");
  await expect.poll(() => panel().getByRole("treeitem", { name: "index" }).count()).toBe(1);
  await application.restart();
  await panel().getByRole("treeitem", { name: "a\\b" }).waitFor();
  await application.stop();
  for (const [name, before] of Object.entries(files)) {
    const after = await application.read(name);
    if (name !== "Holiday.md") expect([name, after]).toEqual([name, before]);
    else expect(after).toMatch(/^---\nid: .+\ntitle: Holiday\ncreated: .+\nupdated: .+\n---\n/);
    expect(after?.endsWith(before)).toBe(true);
  }
});
