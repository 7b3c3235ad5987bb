/*
 * Checks the structure index in two ways. Small fixed texts pin down the numbers that headings and
 * fences should get. Random texts and edits then compare an index carried from edit to edit with
 * one made afresh from the whole text, so that the shortcuts taken for a small change can't drift
 * from a full reading.
 */
import { ChangeSet, EditorState, Text } from "@codemirror/state";
import fc from "fast-check";
import { expect, it } from "vitest";
import { parseColumnsDocument } from "../../../note/structure/columns-document";
import { getStructureIndex, structureIndexField, updateStructureIndex } from "./structure-index";

/**
 * The state holds no index field, so this takes the path of a full build and can serve as the
 * measure for updated indexes.
 */
const indexOf = (text: string) => getStructureIndex(EditorState.create({ doc: text }));

it("nests headings and knows where their text and their sections end", () => {
  const { headings } = indexOf("# A\ntext\n### B\n## C\n```\n# not one\n```\n# D");
  expect(
    headings.map(({ text, parentIndex, depth, bodyEnd, sectionEnd }) => [
      text,
      parentIndex,
      depth,
      bodyEnd,
      sectionEnd,
    ]),
  ).toEqual([
    ["A", null, 0, 1, 6],
    ["B", 0, 1, 2, 2],
    ["C", 0, 1, 6, 6],
    ["D", null, 0, 7, 7],
  ]);
});

// With no closing line, lineEnd is 3, the number of lines, and the heading inside doesn't count.
it("takes an unclosed fence to the end of the document", () => {
  const index = indexOf("```js\n# no\nend");
  expect(index.headings).toEqual([]);
  expect(index.fences).toEqual([{ lineStart: 0, lineEnd: 3, closed: false, fence: { char: "`", length: 3 } }]);
});

it("is the same after any edits as if it were built anew", () => {
  const line = fc.constantFrom(
    "# A",
    "## B",
    "text",
    "",
    "```",
    "~~~~",
    "```js",
    "- ```",
    "  # C",
    "<!-- quimbel:column ",
  );
  const text = fc.array(line, { maxLength: 10 }).map((lines) => lines.join("\n"));
  const edit = fc.record({ at: fc.nat(), remove: fc.nat(12), insert: text });
  fc.assert(
    fc.property(text, fc.array(edit, { minLength: 1, maxLength: 4 }), (start, edits) => {
      // Document and index are carried through all edits of a run, so a mistake in one update also
      // shows in the later ones.
      let doc = Text.of(start.split("\n"));
      let index = indexOf(start);
      for (const { at, remove, insert } of edits) {
        // Brings any number into the text, its end included: in 5 characters, 12 becomes 12 % 6 =
        // 0.
        const from = at % (doc.length + 1);
        const change = { from, to: Math.min(from + remove, doc.length), insert };
        // A second change far away leaves text between the two that must be read again as well.
        const changes = ChangeSet.of(from > 3 ? [{ from: 0, to: 1 }, change] : change, doc.length);
        const next = changes.apply(doc);
        index = updateStructureIndex(index, doc, next, changes);
        doc = next;
        const fresh = indexOf(doc.toString());
        // The line tables are compared besides the headings, since the next update starts from
        // them.
        for (const table of ["levels", "fenced", "opens", "columnMarkers", "fenceAfter", "lines"] as const) {
          expect(index.classes[table]).toEqual(fresh.classes[table]);
        }
        expect(index.headings).toEqual(fresh.headings);
        expect(index.fences).toEqual(fresh.fences);
      }
    }),
    { numRuns: 2000 },
  );
});

// B stands at 9 before the edit and at 10 after a letter at 5, while its line number stays 3.
// Without a marker line the set of column lines is empty.
it("keeps the headings above a typed letter, and reads columns only for those who ask", () => {
  const state = EditorState.create({ doc: "# A\ntext\n# B", extensions: structureIndexField });
  const next = state.update({ changes: { from: 5, insert: "x" } }).state;
  expect(getStructureIndex(next).headings[1]).toMatchObject({ text: "B", from: 10, lineNumber: 3 });
  expect(getStructureIndex(next).columnsMarkerLineNumbers.size).toBe(0);
});

it("keeps the columns in step with words that are typed anywhere", () => {
  const region = [
    "<!-- quimbel:columns-start v=1 id=r min=200 -->",
    "<!-- quimbel:column id=a width=1 -->",
    "left",
    "<!-- quimbel:column id=b width=1 -->",
    "<!-- quimbel:columns-end id=r -->",
  ].join("\n");
  // A fence, a tag or an open comment above the region may change how its markers are read, so an
  // edit far from them can matter.
  const lines = ["words", "", "<div>", "```", "<!--", "-->", region];
  const text = fc.array(fc.constantFrom(...lines), { minLength: 1, maxLength: 6 }).map((parts) => parts.join("\n"));
  const edit = fc.record({ at: fc.nat(), remove: fc.nat(2), insert: fc.constantFrom("x", "", " ", "`", "<", "more") });
  fc.assert(
    fc.property(text, fc.array(edit, { minLength: 1, maxLength: 6 }), (start, edits) => {
      let state = EditorState.create({ doc: start, extensions: structureIndexField });
      for (const { at, remove, insert } of edits) {
        // Reading the columns before each edit matters: only columns that were read are moved
        // along, and otherwise each comparison would test a fresh parse.
        expect(getStructureIndex(state).columnsDocument).toEqual(parseColumnsDocument(state.doc.toString()));
        const from = at % (state.doc.length + 1);
        state = state.update({ changes: { from, to: Math.min(state.doc.length, from + remove), insert } }).state;
      }
      expect(getStructureIndex(state).columnsDocument).toEqual(parseColumnsDocument(state.doc.toString()));
    }),
    { numRuns: 300 },
  );
});
