import { expect, it } from "vitest";
import { openTestVault } from "../../vault/data-layer/test-vault";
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
  const resolved = resolveDerivedSpec(pages, defs, { sourceTypesFor: () => ["novel"] });
  expect(createRollupEvaluator(resolved, notes)({ id: "jane" })).toMatchObject({ value: 500, count: 2 });

  const author = createLookupEvaluator(resolveDerivedSpec({ kind: "lookup", path: ["Author", "title"] }, defs), notes);
  expect(author(data.getFile("emma")!)).toMatchObject({ value: "Jane", ids: ["jane"] });
  await data.shutdown();
});
