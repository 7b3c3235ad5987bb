/*
 * Two scenarios in the running application check how blocks in a note are kept. The note's text
 * holds a small fenced anchor with an id, while the widgets' settings lie in a JSON file beside
 * the note. Input goes in through the page, and results are read both from the screen and from the
 * files on disk. Because saving happens some time after the input, most checks poll until the
 * expected state arrives.
 */
import { writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, it } from "vitest";
import { Application } from "./application";

/**
 * Gives the fenced text by which a note points to its block: for "region" and "r1" the fence is
 * labelled quimbel-region and its one line is {"id":"r1"}. The tests compare whole notes with it,
 * so the spacing counts.
 */
const anchor = (kind: string, id: string) => `\`\`\`quimbel-${kind}\n{"id":"${id}"}\n\`\`\``;

async function openNote(name: string, files: Readonly<Record<string, string>>) {
  const application = await Application.visit(files);
  const { page } = application;
  await page.getByRole("treeitem", { name }).first().click();
  return { application, page, text: page.getByRole("textbox", { name: "Note text" }).first() };
}

it("keeps a board of widgets beside the note, whose text only names it", async () => {
  const { application, page, text } = await openNote("Trip", { "Trip.md": "Before\n" });
  await text.getByText("Before").click();
  await page.keyboard.press("End");
  await page.keyboard.type("\n/region");
  await page.getByRole("option", { name: /Region/ }).waitFor();
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Create" }).click();

  const slots = page.locator(".cm-quimbel-region-slot");
  // Draws a picture 80 wide and 60 high inside the page and puts it on the clipboard, so no image
  // file is needed. The width of 80 comes back below as naturalWidth, which is 0 for an image that
  // did not load.
  await page.evaluate(async () => {
    const canvas = Object.assign(document.createElement("canvas"), { width: 80, height: 60 });
    canvas.getContext("2d")!.fillRect(0, 0, 80, 60);
    const picture = await new Promise<Blob>((resolve) => canvas.toBlob((blob) => resolve(blob!), "image/png"));
    await navigator.clipboard.write([new ClipboardItem({ "image/png": picture })]);
  });
  await slots.nth(0).focus();
  await page.keyboard.press("Control+v");
  await page.getByRole("dialog").getByRole("textbox").press("Enter");
  await expect
    .poll(() =>
      slots
        .nth(0)
        .locator("img")
        .evaluate((image: HTMLImageElement) => image.naturalWidth),
    )
    .toBe(80);

  // What a list was set up to show stays when the board around it is changed from an older drawing.
  await slots.nth(1).getByRole("button", { name: "Add" }).click();
  await page.getByRole("button", { name: "Live search" }).click();
  await slots.nth(1).getByRole("button", { name: "Title", exact: true }).click();
  await page.getByRole("button", { name: "Sort ascending" }).click();
  interface Widget {
    readonly type: string;
    readonly props: { readonly path?: string; readonly search?: { readonly views: { readonly sort: unknown }[] } };
  }
  // Reads the first block of the stored file. While that file does not exist yet, the fallback
  // gives an empty id and no widgets, so a poll tries again instead of failing on a parse error.
  const region = async () => {
    const { blocks } = JSON.parse((await application.read("Trip.blocks.json")) ?? '{"blocks":{}}');
    const [block] = Object.values<{ id: string; props: { slots: { widget: Widget | null }[] } }>(blocks);
    return { id: block?.id ?? "", widgets: block?.props.slots.map(({ widget }) => widget) ?? [] };
  };
  const sort = async () => (await region()).widgets[1]?.props.search?.views[0]?.sort;
  await expect.poll(sort).toMatchObject([{ key: "title" }]);
  await page.getByRole("button", { name: "Region settings" }).click();
  await page.getByRole("menuitem", { name: "Edit Region" }).click();
  await page.getByRole("button", { name: "3", exact: true }).click();
  await page.getByRole("button", { name: "Save" }).click();
  // Three stored slots show that the edit has reached the disk. The sort order is read after that,
  // once and without polling, so it must have come through the same save.
  await expect.poll(async () => (await region()).widgets.length).toBe(3);
  expect(await sort()).toMatchObject([{ key: "title" }]);

  const { id, widgets } = await region();
  expect(widgets[0]?.props.path).toMatch(/^assets\/region-.*\.png$/);
  // Splitting at the front matter's closing line and taking the last part leaves the body alone,
  // whatever properties the application has written above it.
  await expect
    .poll(async () => (await application.read("Trip.md"))?.split("---\n").at(-1))
    .toContain(`Before\n\n${anchor("region", id)}\n`);
});

it("shows what is found in a note of another program as it changes, and opens it", async () => {
  const block = (id: string, type: string) => ({ id, type, props: { query: "type:task" } });
  const blocks = { list: block("list", "search-widget"), sum: block("sum", "aggregate-widget") };
  const { application, page, text } = await openNote("Dash", {
    "Dash.md": `top\n${anchor("search", "list")}\nend\n\n${anchor("aggregate", "sum")}\n`,
    "Dash.blocks.json": JSON.stringify({ version: 1, blocks }),
    "Pack.md": "---\ntype: task\n---\n",
  });
  const list = page.getByRole("group", { name: "Search block" });
  await list.getByText("Pack").waitFor();
  // Written straight to the disk, past the application. The list has to show Wash without a
  // reload, and the count goes from 1 to 2.
  await writeFile(path.join(application.vault, "Wash.md"), "---\ntype: task\n---\nSoap\n");
  await list.getByText("Wash").waitFor();
  await page.locator(".quimbel-aggregate-value", { hasText: "2" }).waitFor();

  // The keyboard goes to the block and past it, and never into its anchor.
  await text.getByText("top").click();
  // The first press reaches the search block, where the typed x leaves no trace. The second leads
  // past it to "end", which the y turns into "yend". From the start of that line the two
  // Backspaces together take away the block's anchor.
  await page.keyboard.press("ArrowDown");
  await page.keyboard.type("x");
  await page.keyboard.press("ArrowDown");
  await page.keyboard.type("y");
  await page.keyboard.press("Home");
  await page.keyboard.press("Backspace");
  await page.keyboard.press("Backspace");
  const body = async () => (await application.read("Dash.md"))?.split("---\n").at(-1);
  await expect.poll(body).toBe(`top\nyend\n\n${anchor("aggregate", "sum")}\n`);
  await page.keyboard.press("Control+z");
  await expect.poll(body).toContain(anchor("search", "list"));

  await list.getByText("Wash").hover();
  await list.getByRole("row", { name: "Wash" }).getByRole("button", { name: /^Open/ }).click();
  await page.getByText("Soap").waitFor();
});
