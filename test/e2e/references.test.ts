import { expect, it } from "vitest";
import { Application } from "./application";

const card = { id: "1", type: "asset", props: { target: { kind: "asset", path: "img/b.png" } } };

it("shows what refers to a picture, and lets it follow the picture's new name", async () => {
  const application = await Application.start({
    files: {
      "A.md": "---\nid: a\ntitle: A\n---\nLook: ![x](img/b.png)\n",
      "Board.md": "---\nid: board\ntitle: Board\n---\n",
      "Board.canvas.json": JSON.stringify({ version: 1, nodes: [card], edges: [] }),
      "img/b.png": "png",
    },
  });
  const { page } = application;
  await page.getByRole("button", { name: "Get started" }).click();
  await page.getByRole("button", { name: "Pick a vault folder" }).click();
  const files = page.getByRole("tree", { name: "Files" });
  const choose = async (entry: RegExp) => {
    await files.getByRole("treeitem", { name: /b\.png/ }).click({ button: "right" });
    await page.getByRole("menuitem", { name: entry }).click();
  };
  await files.getByRole("treeitem", { name: /img/ }).click();
  await choose(/^References/);
  const dialog = page.getByRole("dialog", { name: "References" });
  await expect.poll(() => dialog.innerText()).toContain("2 references from 2 sources");
  await page.keyboard.press("Escape");
  await choose(/^Rename/);
  await page.keyboard.press("Control+A");
  await page.keyboard.type("c.png");
  await page.keyboard.press("Enter");
  await expect.poll(() => application.read("A.md"), { timeout: 5000 }).toContain("Look: ![x](img/c.png)");
  await expect.poll(() => application.read("Board.canvas.json"), { timeout: 5000 }).toContain("img/c.png");
});
