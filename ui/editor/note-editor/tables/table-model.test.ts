import { EditorState } from "@codemirror/state";
import { expect, it } from "vitest";
import { parseMarkdownTable, serializeMarkdownTable, withCell, withColumnInserted } from "./table-model";
import { findTables } from "./table-ranges";

it("lines up the columns of a table", () => {
  const table = parseMarkdownTable("Name|Qty\n-|-:\nApple|3")!;
  expect(table.alignments).toEqual([null, "right"]);
  expect(serializeMarkdownTable(table)).toBe("| Name  | Qty |\n| ----- | --: |\n| Apple | 3   |");
});

it("keeps every text when a cell is edited", () => {
  const source = "| a |\n| :-: |\n| x \\| y | beyond |\n|";
  const next = parseMarkdownTable(serializeMarkdownTable(withCell(parseMarkdownTable(source)!, 1, 0, "p|q")))!;
  expect(next).toEqual({ headers: ["a"], alignments: ["center"], rows: [["x | y", "beyond"], ["p|q"]] });
  expect(withColumnInserted(next, 1).rows[0]).toEqual(["x | y", "", "beyond"]);
});

it.each(["| a |\n| -:- |", "| a |\n| : |", "| a |", "text"])("takes %j for no table", (source) => {
  expect(parseMarkdownTable(source)).toBeNull();
});

it("finds a table in a moment below lines of many blanks", () => {
  const blanks = " ".repeat(300_000);
  const doc = `a | b\n${blanks}|x\n|-${blanks}x\n\na | b\n ${blanks}-|-${blanks}\nc | d`;
  expect(findTables(EditorState.create({ doc }))).toMatchObject([{ from: doc.lastIndexOf("a | b"), to: doc.length }]);
});
