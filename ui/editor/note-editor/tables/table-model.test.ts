import { expect, it } from "vitest";
import { parseMarkdownTable, serializeMarkdownTable, withCell, withColumnInserted } from "./table-model";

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
