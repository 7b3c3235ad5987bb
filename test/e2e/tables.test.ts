/*
 * Works on tables in the note editor through clicks and keys, and checks the Markdown that reaches
 * the file. Each test shares an application with its own notes, opens one, types into it and polls
 * the file, because saving happens some time after the typing. Together they cover editing cells,
 * adding rows, making a table, leaving it on either side and scrolling it out of sight.
 */
import { expect, it } from "vitest";
import { Application } from "./application";

const note = `---
id: trip
title: Trip
---
To pack:

| Thing | Count |
| --- | ---: |
| **Tent** | 1 |

See [[Call Ana]].
`;
const other = "---\nid: call\ntitle: Call Ana\n---\nHi\n";

it("edits a table in place, and makes a new one by a command", async () => {
  const application = await Application.share({ "Trip.md": note, "Call Ana.md": other });
  const { page } = application;
  // Splitting at the front matter's fences gives an empty text, the properties and then the body,
  // so the first two parts are dropped. Joining puts back any such line within the body.
  const body = async () => (await application.read("Trip.md"))?.split("---\n").slice(2).join("---\n");
  await page.getByRole("treeitem", { name: "Trip" }).first().click();
  await page.getByRole("tab", { name: "Trip" }).waitFor();
  const text = page.getByRole("textbox", { name: "Note text" });
  await text.getByRole("cell", { name: "Tent" }).click();
  await page.keyboard.press("End");
  // A bar ends a cell in Markdown, so one typed inside a cell has to be stored with a backslash
  // before it.
  await page.keyboard.type(" | pegs");
  // The first Tab goes to the Count cell. The second leaves the last cell of the table and adds a
  // row, in which the link is then typed.
  await page.keyboard.press("Tab");
  await page.keyboard.press("Tab");
  await page.keyboard.type("[[Cal");
  await page.getByRole("option", { name: /^Call Ana/ }).waitFor();
  await page.keyboard.press("Enter");
  await page.keyboard.press("ArrowDown");
  // Columns are padded to their widest cell. The tent cell has 16 characters with its stars and
  // backslash, so the first column is 16 wide, and Count makes the second 5.
  const table = `| Thing            | Count |
| ---------------- | ----: |
| **Tent** \\| pegs | 1     |
| [[Call Ana]]     |       |`;
  await expect.poll(body).toContain(`\n\n${table}\n\nSee`);

  await page.keyboard.press("Control+End");
  await page.keyboard.type("/tab");
  await page.getByRole("option", { name: /^Table/ }).waitFor();
  await page.keyboard.press("Enter");
  await page.keyboard.type("New");
  await page.keyboard.press("Enter");
  await page.keyboard.press("ArrowDown");
  await page.keyboard.type("Below");
  // The empty row has five spaces between its bars: three for the width of New and one on each
  // side.
  await expect.poll(body).toMatch(/\n\n\| New \|.*\|\n\| --- \|.*\|\n\| {5}\|.*\|\n\nBelow\n*$/);

  await text.getByRole("cell", { name: "Call Ana" }).locator(".cm-wikilink").click();
  await page.getByRole("tab", { name: "Call Ana" }).waitFor();
});

it("takes a table that is typed as text, row by row, and what follows it", async () => {
  const application = await Application.share({ "Costs.md": "---\nid: costs\ntitle: Costs\n---\n" });
  const { page } = application;
  const body = async () => (await application.read("Costs.md"))?.split("---\n").slice(2).join("---\n").trim();
  await page.getByRole("treeitem", { name: "Costs" }).first().click();
  await page.getByRole("tab", { name: "Costs" }).waitFor();
  const text = page.getByRole("textbox", { name: "Note text" });
  await text.click();
  // Each line break is typed as Enter, so the table comes into being while its rows are still
  // being written.
  await page.keyboard.type("| a | b |\n|---|---|\n| 1 | 2 |\n| 3 | 4 |\nBelow");
  // Below was typed directly under the last row, yet is stored after a blank line, without which
  // Markdown would read it as one more row.
  await expect.poll(body).toBe("| a | b |\n|---|---|\n| 1 | 2 |\n| 3 | 4 |\n\nBelow");
  await expect.poll(() => text.getByRole("cell").allInnerTexts()).toEqual(["1", "2", "3", "4"]);
});

it("lets one write above and below a table that is the whole note", async () => {
  const table = "| a | b |\n|---|---|\n| 1 | 2 |";
  // The text ends with the table's last bar, so at first there is no line below it for the cursor
  // to go to.
  const application = await Application.share({ "Rooms.md": `---\nid: rooms\ntitle: Rooms\n---\n${table}` });
  const { page } = application;
  await page.getByRole("treeitem", { name: "Rooms" }).first().click();
  await page.getByRole("tab", { name: "Rooms" }).waitFor();
  await page.getByRole("cell", { name: "1" }).click();
  await page.keyboard.press("ArrowDown");
  await page.keyboard.type("Below");
  // From the line below, the cursor goes back through the table by keys alone until it stands
  // above the header.
  for (const key of ["Home", "ArrowLeft", "ArrowLeft", "ArrowUp", "ArrowUp"]) await page.keyboard.press(key);
  await page.keyboard.type("Above");
  // A save between the new line and its first letter leaves blank lines below the header.
  await expect
    .poll(() => application.read("Rooms.md"))
    .toMatch(/^---\n+Above\n\n\| a \| b \|\n\|---\|---\|\n\| 1 \| 2 \|\n\nBelow/m);
});

it("goes on editing a cell that was scrolled out of sight", async () => {
  // The 600 lines put the end of the note far below the table, so scrolling there takes the edited
  // cell out of view.
  const text = `---\nid: ferries\ntitle: Ferries\n---\nTop\n\n| a | b |\n|---|---|\n| 1 | 2 |\n\n${"line\n".repeat(600)}End`;
  const application = await Application.share({ "Ferries.md": text });
  const { page } = application;
  await page.getByRole("treeitem", { name: "Ferries" }).first().click();
  await page.getByRole("tab", { name: "Ferries" }).waitFor();
  await page.getByRole("cell", { name: "1" }).click();
  await page.keyboard.press("End");
  await page.keyboard.type("x");
  await page.mouse.wheel(0, 30_000);
  await page.getByText("End", { exact: true }).waitFor();
  // Nothing is clicked after scrolling. Finding 1xy in the file shows that the cell kept both the
  // focus and the position behind the x.
  await page.keyboard.type("y");
  await expect.poll(() => application.read("Ferries.md")).toContain("| 1xy |");
});
