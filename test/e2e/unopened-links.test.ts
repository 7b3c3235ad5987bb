import { rename } from "node:fs/promises";
import { join } from "node:path";
import { expect, it } from "vitest";
import { Application } from "./application";

const picture = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==",
  "base64",
);
const home = "[setup](./docs/guide.md#first-steps) [[guide]]\n\n<br>\n![](docs/a.png)\n";

it("follows and keeps the links of files that were never opened, and pins in a folder renamed elsewhere", async () => {
  const application = await Application.visit({
    "index.md": home,
    "docs/guide.md": `# The guide\n\n${"Text.\n\n".repeat(80)}## First steps\n\nDo it.\n`,
    "docs/a.png": picture,
    "docs/other.md": '---\nup: "[[guide]]"\n---\nSee [it](guide.md).\n',
  });
  const { page } = application;
  const tree = page.getByRole("tree", { name: "Files" });
  const row = (name: RegExp) => tree.getByRole("treeitem", { name });
  const choose = async (name: RegExp, action: RegExp) => {
    await row(name).first().click({ button: "right" });
    await page.getByRole("menuitem", { name: action }).click();
  };

  await row(/docs/).click();
  await choose(/guide/, /^Rename/);
  await page.keyboard.press("Control+A");
  await page.keyboard.type("manual");
  await page.keyboard.press("Enter");
  await expect
    .poll(() => application.read("index.md"))
    .toBe(home.replace("guide.md", "manual.md").replace("[[guide]]", "[[manual]]"));
  await expect.poll(() => application.read("docs/other.md")).toBe('---\nup: "[[manual]]"\n---\nSee [it](manual.md).\n');

  await choose(/other/, /top/i);
  const placements = () => expect.poll(() => application.read(".quimbel/file-placements.json"));
  await placements().toContain("docs/other.md");
  await rename(join(application.vault, "docs"), join(application.vault, "book"));
  await row(/book/).waitFor();
  await placements().toContain("book/other.md");
  await rename(join(application.vault, "book"), join(application.vault, "docs"));
  await row(/docs/).waitFor();
  await placements().toContain("docs/other.md");
  // Until the links have followed, too, they lead nowhere.
  await expect.poll(() => application.read("index.md")).toContain("(./docs/manual.md#first-steps)");

  await row(/index/).click();
  await page.locator(".cm-wikilink", { hasText: "setup" }).click();
  await page.getByText("First steps").waitFor();
});
