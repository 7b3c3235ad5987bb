/*
 * Draws with real mouse and keyboard input in the embedded Excalidraw editor while files change
 * underneath it, and checks what ends up on disk. The drawings start from a scene with one
 * rectangle, and their notes and scene files share a base name. Strokes are saved some time after
 * they are drawn, so the tests poll wherever a save must have happened, and leave the wait out
 * where an unsaved stroke is the point.
 */
import { rename, writeFile } from "node:fs/promises";
import path from "node:path";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { pickVault } from "../driven-application";
import { Application } from "./application";

const drawing = (id: string) => `---\nid: ${id}\ntype: drawing\ntitle: ${id}\n---\n`;
/** As another program writes it, with what only a later version knows. */
const box = {
  id: "box",
  type: "rectangle",
  x: 900,
  y: 60,
  width: 80,
  height: 60,
  version: 1,
  versionNonce: 1,
  isDeleted: false,
  later: "stays",
};
/**
 * Carries an unknown field of its own beside the one in the box, so that losing either shows. It
 * writes compact JSON, without a space after colons.
 */
const scene = (...elements: object[]) =>
  JSON.stringify({ type: "excalidraw", version: 2, elements, appState: { scrollX: 0, scrollY: 0 }, later: [1] });

/**
 * Draws one freehand line, 80 pixels right and 40 down from a point counted from the canvas's
 * corner. The focus comes first so that the key "7", which picks the pen, reaches the editor. The
 * tool is picked anew for every stroke.
 */
async function drawStroke(page: Page, x: number, y: number): Promise<void> {
  const canvas = page.locator(".excalidraw__canvas.interactive");
  await canvas.waitFor();
  const place = (await canvas.boundingBox())!;
  await page.locator(".excalidraw").first().focus();
  await page.keyboard.press("7");
  await page.mouse.move(place.x + x, place.y + y);
  await page.mouse.down();
  await page.mouse.move(place.x + x + 80, place.y + y + 40, { steps: 5 });
  await page.mouse.up();
}

it("writes the last stroke after its tab is closed, beside what another program drew meanwhile", async () => {
  const files = { "Sketch.md": drawing("Sketch"), "Sketch.excalidraw": scene(box) };
  const application = await Application.start({ files });
  const { page } = application;
  const outside: string[] = [];
  const own = new Set(["blob:", "data:", new URL(page.url()).protocol]);
  // Listens before the vault is picked, so requests made while it opens count too. Blob and data
  // addresses have no host and pass; another scheme or another host is noted.
  page.on("request", (request) => {
    const { protocol, hostname } = new URL(request.url());
    if (!own.has(protocol) || (hostname && hostname !== new URL(page.url()).hostname)) outside.push(request.url());
  });
  const stored = async () => JSON.parse((await application.read("Sketch.excalidraw"))!);
  const types = async () => (await stored()).elements.map(({ type }: { type: string }) => type);
  await pickVault(page);
  await page.getByRole("treeitem", { name: "Sketch" }).first().click();

  await drawStroke(page, 400, 300);
  await expect.poll(types).toEqual(["rectangle", "freedraw"]);
  // The empty object accepts any stroke, but the list must still have exactly two elements.
  expect(await stored()).toMatchObject({ later: [1], elements: [{ later: "stays" }, {}] });

  await drawStroke(page, 400, 400);
  // The second stroke is deliberately not awaited. The other program's file is built from what is
  // on disk at this moment plus an ellipse, and the tab closes right after, so the stroke must be
  // merged in, not written over the ellipse.
  const { elements } = await stored();
  await writeFile(
    `${application.vault}/Sketch.excalidraw`,
    scene(...elements, { ...box, id: "other", type: "ellipse", y: 300 }),
  );
  await page.keyboard.press("Alt+Shift+W");
  await expect.poll(types).toEqual(["rectangle", "freedraw", "freedraw", "ellipse"]);
  expect(outside).toEqual([]);
});

// In the second case "Lane.md" keeps its name and only the scene moves away from it.
it.each([
  ["with its note", ["Lane.md", "Lane.excalidraw"]],
  ["alone", ["Lane.excalidraw"]],
])("draws on in a file that another program has just renamed, %s", async (_, renamed) => {
  const application = await Application.visit({ "Lane.md": drawing("Lane"), "Lane.excalidraw": scene(box) });
  const { page, vault } = application;
  await page.getByRole("treeitem", { name: "Lane" }).first().click();
  await drawStroke(page, 400, 300);
  // Follows the stroke without waiting for a save, so the stroke has to turn up under the new
  // name.
  for (const name of renamed) await rename(path.join(vault, name), path.join(vault, name.replace("Lane", "Road")));
  const typesIn = async (name: string) => {
    const stored = await application.read(name);
    // Passes on the null that stands for a file that isn't there, which the last check relies on.
    return stored && JSON.parse(stored).elements.map(({ type }: { type: string }) => type);
  };
  await expect.poll(() => typesIn("Road.excalidraw")).toEqual(["rectangle", "freedraw"]);
  await drawStroke(page, 400, 400);
  await expect.poll(() => typesIn("Road.excalidraw")).toEqual(["rectangle", "freedraw", "freedraw"]);
  // Checked after both strokes are saved, when a late write to the old name would have brought the
  // file back.
  expect(await typesIn("Lane.excalidraw")).toBeNull();
});

it("keeps a page that a drawing holds, and neither shows it nor loads what it names", async () => {
  const html = '<p>Made by a model</p><img src="https://example.com/seen.png">';
  // Here `page` is an element of the drawing, not the browser's page, which is reached through the
  // application.
  const page = { ...box, id: "page", type: "iframe", x: 300, customData: { generationData: { status: "done", html } } };
  const files = { "Atlas.md": drawing("Atlas"), "Atlas.excalidraw": scene(box, page) };
  const application = await Application.share(files);
  await application.page.getByRole("treeitem", { name: "Atlas" }).first().click();
  await drawStroke(application.page, 400, 300);
  const stored = async () => JSON.parse((await application.read("Atlas.excalidraw"))!).elements;
  // Expects the held element whole, its HTML included, and after the new stroke, although it was
  // stored before the stroke was drawn.
  await expect.poll(stored).toMatchObject([{ type: "rectangle" }, { type: "freedraw" }, page]);
  expect(await application.page.locator("iframe").count()).toBe(0);
});

it("takes the drawing's new name from whoever has just written a text in it", async () => {
  const files = { "Tree.md": drawing("Tree"), "Tree.excalidraw": scene(box) };
  const application = await Application.share(files);
  const { page } = application;
  await page.getByRole("treeitem", { name: "Tree" }).first().click();
  const canvas = page.locator(".excalidraw__canvas.interactive");
  await canvas.waitFor();
  await page.locator(".excalidraw").first().focus();
  // Picks the text tool; the click that follows opens the field that "Veins" is typed into.
  await page.keyboard.press("8");
  await canvas.click({ position: { x: 500, y: 300 } });
  await page.locator(".excalidraw-wysiwyg").waitFor();
  await page.keyboard.type("Veins");
  // Goes straight from the open text to the name, so the text is still being edited when the
  // renaming begins.
  await page.getByRole("textbox", { name: "Drawing name" }).click();
  await page.keyboard.press("ControlOrMeta+A");
  await page.keyboard.type("Leaf");
  await page.keyboard.press("Enter");
  // The quotes make sure that the whole word is stored as a value in the renamed file.
  await expect.poll(() => application.read("Leaf.excalidraw")).toContain('"Veins"');
});

it("shows a note as a card in a drawing, and the drawing in a note", async () => {
  const application = await Application.share({
    "Plan.md": "---\nid: plan\ntitle: Plan\n---\nBuy a boat\n",
    "Host.md": "---\nid: host\n---\n![[Fleet]]\n",
    "Fleet.md": drawing("Fleet"),
    "Fleet.excalidraw": scene(box),
  });
  const { page } = application;
  await page.getByRole("treeitem", { name: "Host" }).first().click();
  const picture = page.getByRole("img", { name: "Fleet" });
  // Waits for markup inside the picture, since an empty one saved as `before` would make the last
  // comparison pass for the wrong reason.
  await expect.poll(() => picture.innerHTML()).toContain("<");
  const before = await picture.innerHTML();
  await page.getByRole("button", { name: "Edit", exact: true }).click();

  const canvas = page.locator(".excalidraw__canvas.interactive");
  await canvas.waitFor();
  await page.getByRole("treeitem", { name: "Plan" }).dragTo(canvas, { targetPosition: { x: 500, y: 300 } });
  const card = page.getByRole("article", { name: "Plan" });
  await card.getByText("Buy a boat").waitFor();
  await writeFile(`${application.vault}/Plan.md`, "---\nid: plan\ntitle: Plan\n---\nBuy a ship\n");
  await card.getByText("Buy a ship").waitFor();
  const { x, y, height } = (await card.boundingBox())!;
  // Clicks the card 12 pixels above its bottom edge, away from its text: a card at 200 that is 150
  // high is hit at 338.
  await page.mouse.click(x + 60, y + height - 12);
  const address = page.locator(".excalidraw-hyperlinkContainer");
  // Waits for the element to exist, not to be visible. Without this, the next check would also
  // pass if the address box had simply not appeared yet.
  await address.waitFor({ state: "attached" });
  expect(await address.isVisible()).toBe(false);
  await card.getByRole("button", { name: "Open" }).click();
  await page.getByRole("textbox").getByText("Buy a ship").waitFor();

  await page.getByRole("treeitem", { name: "Host" }).first().click();
  await picture.waitFor();
  // The picture in the host note must differ now that the drawing holds a card.
  await expect.poll(() => picture.innerHTML()).not.toBe(before);
});

it("brings back an earlier drawing in place of one that was damaged", async () => {
  const files = { "Sketch.md": drawing("Sketch"), "Sketch.excalidraw": scene(box), "Other.md": "Text\n" };
  const application = await Application.visit(files);
  const { page } = application;
  const open = (name: string) => page.getByRole("treeitem", { name }).first().click();
  await open("Sketch");
  await drawStroke(page, 400, 300);
  // The stroke must be on disk before the file is damaged, so that a good state has been saved.
  await expect.poll(() => application.read("Sketch.excalidraw")).toContain("freedraw");
  // Leaves the drawing first, so that the damage is met on opening it and not while it is being
  // edited.
  await open("Other");
  await page.getByRole("textbox", { name: "Note text" }).waitFor();
  await writeFile(`${application.vault}/Sketch.excalidraw`, '{"elements": [');
  await open("Sketch");
  await page.getByText("This drawing can't be shown").waitFor();
  await page.getByRole("button", { name: "History…" }).click();
  await page.getByRole("menu", { name: "History" }).getByRole("menuitem").first().click();
  await page.locator(".excalidraw__canvas.interactive").waitFor();
  // The space after the colon matters: the fixture is written without one, so this matches only
  // text that the application has formatted, with the unknown field still in it.
  await expect.poll(() => application.read("Sketch.excalidraw")).toContain('"later": "stays"');
});
