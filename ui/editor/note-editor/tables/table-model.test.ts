/*
 * Checks how Markdown tables are read, changed and written as plain strings, and how they are
 * found in a CodeMirror document. Most tests go through the model and compare exact text, as
 * padding is part of the result. The last one holds the tables followed through a change against
 * those of a fresh search.
 */
import { EditorState, StateField } from "@codemirror/state";
import fc from "fast-check";
import { expect, it } from "vitest";
import { structureIndexField } from "../../kit/structure/structure-index";
import {
  parseMarkdownTable,
  rewriteMarkdownTable,
  serializeMarkdownTable,
  withCell,
  withColumnInserted,
  withRowInserted,
} from "./table-model";
import { findTables, followTables } from "./table-ranges";

it("lines up the columns of a table", () => {
  const table = parseMarkdownTable("Name|Qty\n-|-:\nApple|3")!;
  expect(table.alignments).toEqual([null, "right"]);
  // A column is as wide as its longest text, but at least 3. Apple gives five dashes, Qty gives
  // two and a colon. Alignment shows in the delimiter alone; the 3 is still padded on its right.
  expect(serializeMarkdownTable(table)).toBe("| Name  | Qty |\n| ----- | --: |\n| Apple | 3   |");
});

it("keeps every text when a cell is edited", () => {
  // The first row holds an escaped bar and a cell beyond the last column. The last line, a bare
  // bar, counts as a row with one empty cell, which is the one edited.
  const source = "| a |\n| :-: |\n| x \\| y | beyond |\n|";
  const next = parseMarkdownTable(serializeMarkdownTable(withCell(parseMarkdownTable(source)!, 1, 0, "p|q")))!;
  expect(next).toEqual({ headers: ["a"], alignments: ["center"], rows: [["x | y", "beyond"], ["p|q"]] });
  expect(withColumnInserted(next, 1).rows[0]).toEqual(["x | y", "", "beyond"]);
});

// In turn: a colon between dashes, a colon without dashes, no delimiter line, and no table at all.
it.each(["| a |\n| -:- |", "| a |\n| : |", "| a |", "text"])("takes %j for no table", (source) => {
  expect(parseMarkdownTable(source)).toBeNull();
});

it("finds a table in a moment below lines of many blanks", () => {
  // So many blanks would take very long if the pattern for delimiter rows tried each way to split
  // them. The first pair of lines is no table, the second is one.
  const blanks = " ".repeat(300_000);
  const doc = `a | b\n${blanks}|x\n|-${blanks}x\n\na | b\n ${blanks}-|-${blanks}\nc | d`;
  expect(findTables(EditorState.create({ doc }))).toMatchObject([{ from: doc.lastIndexOf("a | b"), to: doc.length }]);
});

it("writes only the changed rows of a long table, however wide a cell becomes", () => {
  const rows = Array.from({ length: 2000 }, (_, index) => `  | ${index} | b  |`);
  const source = ["  | a | long |", "  |---|------|", ...rows].join("\n");
  const before = parseMarkdownTable(source)!;
  // Rows that aren't edited stay the same arrays, by which the writer finds their old lines. With
  // 2000 rows it is past the limit for lining up all of them.
  const changed = withRowInserted(withCell(withCell(before, -1, 0, "x|y"), 1500, 0, "much wider"), 2000);
  const written = rewriteMarkdownTable(`${source} <!--^=anchor-1-->`, before, changed);
  // The widths come from the old delimiter, 3 and 6: b is padded to 6, while the longer first cell
  // just sticks out.
  const expected = source
    .replace("| a | long |", "| x\\|y | long   |")
    .replace("| 1500 | b  |", "| much wider | b      |");
  expect(written).toBe(`${expected}\n  |     |        | <!--^=anchor-1-->`);
  expect(parseMarkdownTable(written)).toEqual(changed);
});

it("finds the same tables after any changes as in a new document", () => {
  const line = fc.constantFrom("| a |", "| - |", "text", "", "```", "- x | y", "|");
  const text = fc.array(line, { maxLength: 25 }).map((lines) => lines.join("\n"));
  const edit = fc.record({
    at: fc.nat(),
    length: fc.nat({ max: 6 }),
    insert: fc.oneof(text, fc.constantFrom("|", " ")),
  });
  // The follower reads the structure index from the state, so that field has to be among the
  // extensions too.
  const follower = StateField.define({ create: findTables, update: followTables });
  fc.assert(
    fc.property(text, fc.array(edit, { maxLength: 8 }), (doc, edits) => {
      const state = EditorState.create({ doc, extensions: [structureIndexField, follower] });
      let end = 0;
      // Changes of one transaction may not overlap here, so an edit that starts before the end of
      // the last kept one is dropped. After one from 3 to 7, an edit at 5 goes and one at 7 stays.
      const changes = edits
        .map(({ at, ...rest }) => ({ ...rest, from: at % (doc.length + 1) }))
        .sort((a, b) => a.from - b.from)
        .flatMap(({ from, length, insert }) => {
          if (from < end) return [];
          end = Math.min(from + length, doc.length);
          return [{ from, to: end, insert }];
        });
      const next = state.update({ changes }).state;
      expect(next.field(follower)).toEqual(findTables(EditorState.create({ doc: next.doc })));
    }),
    { numRuns: 1000 },
  );
});
