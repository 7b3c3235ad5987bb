/*
 * Opens a vault in which many records are malformed and checks that the application still shows
 * notes, names what it can't use and creates a new note. The fixture map serves twice: it fills
 * the vault at the start and is the expected content at the end. A new fixture is therefore
 * covered by the last comparison without further code.
 */
import { expect, it } from "vitest";
import { sha256Hex } from "../../shared/json/digest";
import { Application } from "./application";
import { buildPdf } from "./pdf-file";

/**
 * Kept in one constant because the annotations file below is named after the digest of these same
 * contents.
 */
const book = buildPdf([["Seeds sleep until the rain."]]);

const locked = `---
id: day
type: journal
title: My day
private: true
locked: 1
lockedKey: k1
lockedAssets: [img/a.png]
lockedAssetMoves: "[]"
---
This note is locked. Open it in Quimbel to read it; changing the text below destroys it.
-----BEGIN QUIMBEL LOCKED NOTE-----
BwcHBwcHBwcHBwcHdEjQflU++9ar/GHr5D6D9YNmr16l2t13l99k2mrvbnVKK54au2CT/W2a/ZPv
OvR61RvWKqfEdSteVMOfS5cPN4uZFYxGdMmejIF2Jw==
-----END QUIMBEL LOCKED NOTE-----
`;

/**
 * The damage is of several kinds: brackets nested 100,000 deep, which are valid JSON but can
 * exhaust the stack of a recursive reader, keys such as "__proto__" that collide with what objects
 * inherit, version numbers, and text that is no JSON. "Torn.md" is the locked note with its
 * closing marker broken. Each replace changes the first match only.
 */
const files: Record<string, string> = {
  "Board.md": "---\nid: board\ntitle: Board\ntype: canvas\n---\n",
  "Board.canvas.json": `{"nodes":${"[".repeat(100_000)}${"]".repeat(100_000)}}`,
  "Blocks.md": '---\nid: blocks\ntitle: Blocks\n---\n```quimbel-region\n{"id":"r"}\n```\n',
  "Blocks.blocks.json": '{"blocks":{"__proto__":{"id":"r","type":"region"},"constructor":5}}',
  "Day.md": locked,
  "Torn.md": locked.replace("id: day", "id: torn").replace("My day", "Torn").replace("-----END", "--"),
  "Run.md": '---\nid: run\ntitle: Run\ntype: habit\nhabitSchedule: {"version":9}\n---\n',
  ".quimbel/saved-views.json": '{"__schema":1,"a":{"kind":"saved-view"},"b":[]}',
  ".quimbel/tasks-view.json": '{"version":99}',
  ".quimbel/task-occurrences.json": "nonsense",
  ".quimbel/file-placements.json": "nonsense",
  ".quimbel/property-defs.json": "nonsense",
  "Book.pdf": book,
  [`.quimbel/pdf-annotations/${sha256Hex(book).slice(0, 32)}.json`]: "nonsense",
};

it("opens a vault whose records are damaged, makes notes there, and leaves every file as it is", async () => {
  const application = await Application.visit(files);
  const { page } = application;
  // "My day" comes last, so it is the note left open when the next line waits for the message
  // about locking.
  for (const title of ["Board", "Blocks", "Run", "Torn", "My day"])
    await page.getByRole("treeitem", { name: title }).click();
  await page.getByText("This note is locked, but").waitFor();
  await page.getByRole("treeitem", { name: "Book.pdf" }).click();
  await page.getByText("Seeds sleep until the rain.").waitFor();
  // The text of the book was awaited first: unreadable annotations must not keep the PDF itself
  // from showing.
  await page.getByText("The annotations can't be shown: This file of the vault can't be read").waitFor();
  await application.restart();
  await application.page.getByRole("treeitem", { name: "Board" }).click();
  await application.page.getByText("“.quimbel/property-defs.json” can't be used.").waitFor();
  await application.page.keyboard.press("Alt+N");
  await application.page.getByRole("textbox", { name: "Title" }).fill("Monday");
  await application.page.keyboard.press("Enter");
  await application.page.getByRole("tab", { name: "Monday" }).waitFor();
  // Compared only after the restart and the new note, so that a repair or rewrite in any of those
  // steps would show. The name is passed along so that a failure tells which file changed.
  for (const [name, text] of Object.entries(files)) expect(await application.read(name), name).toBe(text);
});
