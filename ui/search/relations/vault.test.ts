/*
 * Checks lookups and rollups against a test vault made from Markdown texts, not against hand-made
 * notes. Each test opens its own vault, wraps the vault's methods in the `notes` object that the
 * evaluators ask, resolves a spec with the shared `defs`, and compares the values. The second test
 * goes on to rename a note and asks the same evaluator again.
 */
import { expect, it } from "vitest";
import { openTestVault } from "../../vault/data-layer/test-vault";
import { fileKeyOf } from "../../vault/index/path-rules";
import { createLookupEvaluator } from "./lookup";
import { resolveDerivedSpec } from "./resolve";
import { createRollupEvaluator } from "./rollup";

const defs = { Author: { type: "reference" }, Pages: { type: "number" } };

it("follows references through the notes of a vault, custom types included", async () => {
  const book = (id: string, pages: number) =>
    `---\nid: ${id}\ntitle: ${id}\ntype: novel\nAuthor: jane\nPages: ${pages}\n---\n`;
  const { data } = await openTestVault({
    "Jane.md": "---\nid: jane\ntitle: Jane\n---\n",
    "Emma.md": book("emma", 400),
    "Sanditon.md": book("sanditon", 100),
    "Essay.md": "---\nid: essay\ntitle: Essay\nAuthor: jane\nPages: 7\n---\n",
  });
  const notes = {
    getNote: (id: string) => data.resolveNoteStatus(id),
    visitRelated: data.visitRelatedNotes.bind(data),
  };
  const pages = { kind: "rollup", via: { property: "Author", sourceType: "book" }, calc: "sum", field: "Pages" };
  // The type "book" is widened to "novel", which both books have. The essay also names Jane but
  // has no such type, so its 7 pages stay out: 400 + 100 = 500.
  const resolved = resolveDerivedSpec(pages, defs, { sourceTypesFor: () => ["novel"] });
  expect(createRollupEvaluator(resolved, notes)({ id: "jane" })).toMatchObject({ value: 500, count: 2 });

  const author = createLookupEvaluator(resolveDerivedSpec({ kind: "lookup", path: ["Author", "title"] }, defs), notes);
  expect(author(data.getFile("emma")!)).toMatchObject({ value: "Jane", ids: ["jane"] });
  await data.shutdown();
});

it("reads references as every program writes them, in both directions", async () => {
  // The page numbers are powers of two, so a sum tells exactly which notes were gathered. The file
  // `Bo#1.md` has a # in its name, while `[[Bo#Life]]` has to reach `Bo.md`.
  const { data } = await openTestVault({
    "People/Ann.md": "---\nid: ann\ntitle: Ann\nAge: 30\n---\n",
    "People/Bo.md": "---\nAge: 20\n---\nNo id\n",
    "People/Bo#1.md": "Another\n",
    "Id.md": "---\nid: id\ntitle: Id\nAuthor: ann\nPages: 1\n---\n",
    "Link.md": '---\nAuthor: "[[People/Ann|somebody]]"\nPages: 2\n---\n',
    "Several.md": '---\nAuthor:\n  - "[[Bo#Life]]"\n  - ann\nPages: 4\n---\n',
    "Line.md": '---\nAuthor: "[[Ann]], [[Bo]]"\nPages: 8\n---\n',
    "Markdown.md": '---\nAuthor: "[B](People/Bo.md)"\nPages: 16\n---\n',
    "Namesake.md": '---\nAuthor: "[[Bo#1]]"\nPages: 32\n---\n',
    "Lost.md": '---\nAuthor: ["[[Cleo]]", gone]\nPages: 64\n---\n',
  });
  const notes = {
    getNote: (id: string) => data.resolveNoteStatus(id),
    readReference: data.readReference.bind(data),
    visitRelated: data.visitRelatedNotes.bind(data),
  };
  const pages = { kind: "rollup", via: { property: "Author" }, calc: "sum", field: "Pages" };
  const sum = createRollupEvaluator(resolveDerivedSpec(pages, defs), notes);
  // Ann gets 1 + 2 + 4 + 8 and Bo gets 4 + 8 + 16. The 32 belongs to `Bo#1.md`, and the 64 to
  // nobody yet.
  expect(["ann", "bare:People/Bo.md"].map((id) => sum({ id }).value)).toEqual([15, 28]);
  const age = createLookupEvaluator(resolveDerivedSpec({ kind: "lookup", path: ["Author", "Age"] }, defs), notes);
  const ageIn = (path: string) => age(data.getFile(fileKeyOf(path))!);
  // Several references give their values in the order in which they are written, here Bo before
  // Ann.
  expect(["Link.md", "Several.md", "Markdown.md"].map((path) => ageIn(path).display)).toEqual(["30", "20, 30", "20"]);
  expect(ageIn("Lost.md").status).toBe("missing");
  const lost = data.readReference(data.getFile("bare:Lost.md")!.custom!["Author"]);
  expect(lost.map(({ title }) => title)).toEqual(["Cleo", "Missing file"]);

  // What a link means changes with the names of files.
  await data.rename("ann", "Cleo");
  // `[[Cleo]]` in `Lost.md` now leads to the renamed note, and the four earlier references must
  // still hold.
  expect(sum({ id: "ann" }).value).toBe(15 + 64);
  await data.shutdown();
});
