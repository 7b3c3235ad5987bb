/*
 * Starts the application on small vaults in which pictures and notes are referred to as Markdown
 * embeds, canvas cards, frontmatter properties and wiki links. Most tests rename something and
 * then poll the saved files or the page, because the references are rewritten some time after the
 * key press. Where the pixels of a picture don't matter, its content is just the text "png".
 */
import { expect, it } from "vitest";
import { Application } from "./application";

/**
 * This canvas card and the embed in A.md make up the "2 references from 2 sources" below.
 */
const card = { id: "1", type: "asset", props: { target: { kind: "asset", path: "img/b.png" } } };

it("shows what refers to a picture, and lets it follow the picture's new name", async () => {
  const application = await Application.share({
    "A.md": "---\nid: a\ntitle: A\n---\nLook: ![x](img/b.png)\n",
    "Board.md": "---\nid: board\ntitle: Board\n---\n",
    "Board.canvas.json": JSON.stringify({ version: 1, nodes: [card], edges: [] }),
    "img/b.png": "png",
  });
  const { page } = application;
  const files = page.getByRole("tree", { name: "Files" });
  // Finds the picture by its old name, so it can't be used once the rename is through.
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
  // Selects the whole name with its extension, which is why the new one is typed with ".png".
  await page.keyboard.press("Control+A");
  await page.keyboard.type("c.png");
  await page.keyboard.press("Enter");
  await expect.poll(() => application.read("A.md")).toContain("Look: ![x](img/c.png)");
  await expect.poll(() => application.read("Board.canvas.json")).toContain("img/c.png");
});

it("shows a picture and opens a note that Markdown names from the note's folder", async () => {
  const png = "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";
  // The embed is percent-encoded: "b%20%231.png" has to be read as "b #1.png", and "../" counts
  // from Notes.
  const application = await Application.share({
    "Notes/Look.md": "---\nid: look\ntitle: Look\n---\n![x](../img/b%20%231.png)\n\n[the route](../Route.md)\n\nEnd\n",
    "Route.md": "---\nid: route\ntitle: Route\n---\nText\n",
    "img/b #1.png": Buffer.from(png, "base64"),
  });
  const { page } = application;
  const files = page.getByRole("tree", { name: "Files" });
  await files.getByRole("treeitem", { name: /Notes/ }).click();
  await files.getByRole("treeitem", { name: /Look/ }).click();
  const picture = page.getByRole("img", { name: "x", exact: true });
  // This is 0 until an image is decoded, and stays 0 for a broken one, so this test needs a real
  // PNG.
  const width = () => picture.evaluate((image: HTMLImageElement) => image.naturalWidth);
  await expect.poll(width).toBe(1);
  await page.getByText("the route", { exact: true }).click();
  // Exactly one tab is left: the link opened Route in the place of Look.
  await expect.poll(() => page.getByRole("tab").allInnerTexts()).toEqual(["Route"]);
});

it("lets a banner and an image property, which hold no more than its name, follow a picture", async () => {
  // Both properties start as a bare "b.png" and end with the path from the vault's root,
  // "img/c.png". The definitions file is what makes "cover" an image property.
  const application = await Application.visit({
    "A.md": "---\nid: a\ntitle: A\nbanner: b.png\n---\n",
    "B.md": "---\nid: b\ntitle: B\ncover: b.png\n---\n",
    ".quimbel/property-defs.json": '{"cover":{"type":"image"}}',
    "img/b.png": "png",
  });
  const { page } = application;
  await page.getByRole("treeitem", { name: /img/ }).click();
  await page.getByRole("treeitem", { name: /b\.png/ }).click({ button: "right" });
  await page.getByRole("menuitem", { name: /^Rename/ }).click();
  await page.keyboard.press("Control+A");
  await page.keyboard.type("c.png");
  await page.keyboard.press("Enter");
  await expect.poll(() => application.read("A.md")).toMatch(/^banner: img\/c\.png$/m);
  await expect.poll(() => application.read("B.md")).toMatch(/^cover: img\/c\.png$/m);
});

it("shows a picture that is clicked in the file tree", async () => {
  const { page } = await Application.share({ "a.svg": '<svg xmlns="http://www.w3.org/2000/svg"/>' });
  await page.getByRole("treeitem", { name: /a\.svg/ }).click();
  // The SVG draws nothing, so the test asks only that the image is in the page, not that it is
  // visible.
  await page.getByRole("img", { name: "a.svg" }).waitFor({ state: "attached" });
});

it("still counts the backlinks of a note after its rename", async () => {
  const note = (id: string, body: string) => [`${id}.md`, `---\nid: ${id}\ntitle: ${id}\n---\n${body}`];
  // Day0 to Day99 link to Aims once each, which gives 100 both as backlinks and as updated links.
  const days = Array.from({ length: 100 }, (_, day) => note(`Day${day}`, "[[Aims]]"));
  const { page } = await Application.share(Object.fromEntries([note("Aims", ""), ...days]));
  await page.getByRole("treeitem", { name: /Aims/ }).click();
  await page.getByText("100 backlinks").waitFor();
  await page.getByRole("textbox", { name: "Filename header" }).fill("Goals");
  await page.keyboard.press("Enter");
  // Waiting for this first matters: the count from before the rename would satisfy the last check
  // too early.
  await page.getByText("updated 100 incoming links").waitFor();
  await expect.poll(() => page.getByText("100 backlinks").isVisible()).toBe(true);
});
