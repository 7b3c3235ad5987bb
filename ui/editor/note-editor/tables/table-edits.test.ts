/*
 * Random pairs of tables are serialized, and the edits between them must rebuild the second source
 * exactly. A longer first header must then leave the words of all rows below it alone.
 */
import fc from "fast-check";
import { expect, it } from "vitest";
import { tableEdits } from "./table-edits";
import { serializeMarkdownTable, type TableModel } from "./table-model";

/**
 * Dashes in a cell look like the padding that edits may change, and escaped pipes like column
 * borders.
 */
const cell = fc.constantFrom("", "a", "long words", "-", "--", "a|b", "`a|b`", "[[a|b]]", ":-", "x  y", "🙂");
const table = fc
  .array(fc.tuple(cell, cell), { minLength: 1, maxLength: 5 })
  .map(([headers, ...rows]): TableModel => ({ headers: headers!, alignments: [null, "right"], rows }));

it("turns any table into any other, and a table whose columns get wider by blanks and dashes alone", () => {
  fc.assert(
    fc.property(table, table, fc.boolean(), (one, other, isUntidy) => {
      const tidy = serializeMarkdownTable(one);
      const source = isUntidy ? tidy.replace(/ +(?=\|)/g, " ").replace(/-{3,}/g, "--") : tidy;
      const apply = (next: string) => {
        const edits = tableEdits(source, next);
        let result = source;
        // Positions refer to the unchanged source, so the last edit goes first and shifts none
        // before it.
        for (const { from, to, insert } of edits.toReversed())
          result = result.slice(0, from) + insert + result.slice(to);
        expect(result).toBe(next);
        return edits;
      };
      apply(serializeMarkdownTable(other));
      const wider = apply(serializeMarkdownTable({ ...one, headers: ["a much longer header", one.headers[1]!] }));
      // The header row does get new words, so only edits behind its line break count.
      const below = wider.filter(({ from }) => from > source.indexOf("\n"));
      expect(below.map(({ from, to, insert }) => source.slice(from, to) + insert).join("")).toMatch(/^[ -]*$/);
    }),
    { numRuns: 2000 },
  );
});
