// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { notePropertyField } from "../../note/properties/schema";
import { searchVault } from "../../search/engine/search-vault";
import { openTestVault } from "../../vault/data-layer/test-vault";
import type { ViewRow } from "../contract/columns";
import { exportCellValue } from "../exports/cell-values";
import { hasOwnColumn } from "./builtin-columns";
import { renderContent, resolveCardField } from "./cell-content";
import { resolveSearchColumn } from "./resolve-column";

/** What the application itself reads in a header under these names, or writes there. */
const ITS_OWN: ReadonlySet<string> = new Set(["id", "title", "type", "tags", "private", "allDay", "updated"]);

/** The names of all fields that rows and the index's records have. */
async function fieldNames(): Promise<string[]> {
  // The files differ in kind so that their rows carry many different fields: an attachment, a note
  // without a header, a habit with a schedule, and a repeating task with a nested property.
  const { data, fs } = await openTestVault({
    "Map.pdf": "%PDF",
    "Words.md": "words",
    "Run.md": "---\nid: run\ntitle: Run\ntype: habit\nhabitSchedule: {kind: daily, start: 2026-01-01}\n---\n",
    "Tea.md":
      "---\nid: tea\ntitle: Tea\ntype: task\nrepeat: {enabled: true, frequency: daily}\nmore:\n  milk: 1\n---\n",
  });
  await data.index.rescanVaultAssets(fs);
  const { results } = await searchVault("", { workspaceScope: { dataLayer: data } });
  // Rows of the search and records of the index don't have the same fields, so the names of both
  // are joined.
  const names = new Set([...results, ...data.listFiles()].flatMap((row) => Object.keys(row)));
  await data.shutdown();
  return [...names].filter((name) => !ITS_OWN.has(name));
}

it("reads a property the same everywhere, although a row has a field of its name", async () => {
  const names = await fieldNames();
  // Guards the test itself: with too few names collected, the comparison at the end would pass
  // without having checked much.
  expect(names).toEqual(expect.arrayContaining(["score", "custom", "innerKeys", "assetRef", "habitTarget", "path"]));
  // Years can stand in any field, also in those for dates.
  const yearOf = (name: string) => 1900 + names.indexOf(name);
  // Each name gets a year of its own, 1900 for the first, 1901 for the next, so a value read from
  // the wrong field can't pass for the right one.
  const header = names.map((name) => `${name}: ${yearOf(name)}`).join("\n");
  const { data } = await openTestVault({
    "Shelf/All.md": `---\nid: all\ntitle: All\n${header}\n---\n`,
    "Shelf/None.md": "---\nid: none\ntitle: None\n---\n",
  });
  const search = async (query: string) =>
    (await searchVault(query, { workspaceScope: { dataLayer: data } })).results as unknown as ViewRow[];
  const row = (await search("")).find(({ id }) => id === "all")!;
  const context = { data: data as never, drawTasks: () => {} };

  const read: Record<string, unknown> = {};
  for (const name of names) {
    // Where a built-in column has the same name, the bare key would mean that column, so the
    // property is asked for by its prefix.
    const column = resolveSearchColumn(hasOwnColumn(name, [row]) ? `custom:${name}` : name, {});
    const cell = document.createElement("td");
    renderContent(cell, row, column, context);
    const field = notePropertyField(name, { frontmatter: { [name]: yearOf(name) } });
    // A query asks for files in a folder by "path:".
    const found = name === "path" ? ["all"] : (await search(`${name}:${yearOf(name)}`)).map(({ id }) => id);
    const exported = String(exportCellValue(context.data, row, column, {}));
    const shown = [cell.textContent?.trim(), resolveCardField(row, column, context).value, exported];
    // In order: the key the editor finds, the text of the cell, the value on a card, the exported
    // text, and the ids the query found. The note "none" must not be among them.
    read[name] = [field?.key, ...shown, ...found];
  }
  const expected = names.map((name) => {
    const text = String(yearOf(name));
    return [name, [name, text, text, text, "all"]];
  });
  // Compared as a whole, so one failure lists every name that is read differently somewhere.
  expect(read).toEqual(Object.fromEntries(expected));
  await data.shutdown();
});
