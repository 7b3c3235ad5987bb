/*
 * Checks how marker lines in a note's body turn into regions, source ranges and diagnostics.
 * Bodies are put together from a few constant marker lines, parsed, and compared by slicing the
 * body with the returned ranges or by listing line numbers with codes. Faulty input must give both
 * the expected codes and no region. The last tests cover generated ids and the refusal of bad
 * colours.
 */
import { describe, expect, it } from "vitest";
import { generateColumnsId, normalizeColumnColour } from "./column-format";
import { parseColumnsDocument } from "./columns-document";

/**
 * Names neither mode, maximum nor fill, so the tests that use it also see the values which the
 * parser derives.
 */
const START = "<!-- quimbel:columns-start v=1 id=r min=200 -->";
const END = "<!-- quimbel:columns-end id=r -->";
const column = (id: string, rest = "width=1") => `<!-- quimbel:column id=${id} ${rest} -->`;

function codes(...lines: string[]) {
  // Each diagnostic becomes its zero-based line and its code, such as "0 unclosed-columns-region".
  return parseColumnsDocument(lines.join("\n")).diagnostics.map(({ code, range }) => `${range.lineStart} ${code}`);
}

describe("parseColumnsDocument", () => {
  it("finds a region and where its columns begin and end", () => {
    const source = ["Before", START, column("a"), "One", "", column("b", "width=2.5"), column("c"), "", END, "After"];
    // With CRLF each line break is one character longer, which shows up any offset that counts a
    // break as a single character.
    for (const lineEnding of ["\n", "\r\n"]) {
      const body = source.join(lineEnding);
      const { regions, diagnostics, metrics } = parseColumnsDocument(body);
      // Five candidates are the start, three columns and the end. The mode expected below is
      // "manual" because the widths 1, 2.5 and 1 differ.
      expect([diagnostics, metrics]).toEqual([[], { lineCount: 10, candidateCount: 5 }]);
      const [region] = regions;
      expect(region).toMatchObject({
        id: "r",
        minimumColumnWidth: 200,
        layoutMode: "manual",
        manualFill: 1,
        lineEnding,
      });
      const text = ({ from, to }: { from: number; to: number }) => body.slice(from, to);
      expect(text(region!.sourceRange)).toBe(source.slice(1, 9).join(lineEnding));
      // Only the last line break before the next marker is framing. Column a keeps the break after
      // "One" and gives up that of the empty line; b has no line of its own, so both parts are
      // empty; c has one empty line, which is all framing.
      expect(region!.columns.map((found) => [text(found.contentRange), found.framing, text(found.widthRange)])).toEqual(
        [
          [`One${lineEnding}`, lineEnding, "1"],
          ["", "", "2.5"],
          ["", lineEnding, "1"],
        ],
      );
      // Spans must meet without gap or overlap, from the first column marker up to the end marker.
      expect(region!.columns.map((found) => text(found.spanRange)).join("")).toBe(
        source.slice(2, 8).join(lineEnding) + lineEnding,
      );
      expect(region!.columns[0]!.contentRange).toMatchObject({ lineStart: 3, lineEnd: 5 });
      expect(region!.sourceRange).toMatchObject({ lineStart: 1, lineEnd: 9 });
    }
  });

  it("reads a column's look, and the layout that equal widths mean", () => {
    const look = "width=1 border=#AbC background=#00ff00";
    const [region] = parseColumnsDocument([START, column("a", look), column("b"), END].join("\n")).regions;
    // The maximum comes from the larger of 640 and the minimum of 200.
    expect(region).toMatchObject({ layoutMode: "equal", maximumAutoWidth: 640 });
    expect(region!.columns[0]).toMatchObject({ borderColor: "#aabbcc", borderWidth: 1, backgroundColor: "#00ff00" });
    expect(region!.columns[1]).toMatchObject({ borderColor: null, borderWidth: null, backgroundColor: null });
  });

  it.each([
    ["fenced code", "```", "```"],
    ["an HTML block", "<div>", "</div>"],
    ["a script", "<script>", "</script>"],
  ])("leaves markers inside %s alone", (_, before, after) => {
    const { regions, diagnostics } = parseColumnsDocument(
      [before, START, column("a"), column("b"), END, after].join("\n"),
    );
    // No diagnostics either: lines within a block are skipped before they are tested for
    // resembling a marker.
    expect([regions, diagnostics]).toEqual([[], []]);
  });

  it("reads on after the line that ends a comment", () => {
    // The start marker closes the open comment with its own ending. Only a fence keeps its closing
    // line to itself, so this line is still read as a marker.
    const body = ["<!-- open", START, column("a"), column("b"), END].join("\n");
    expect(parseColumnsDocument(body).regions).toHaveLength(1);
  });

  const [a, b, c, d, e] = ["a", "b", "c", "d", "e"].map((id) => column(id));
  // Faults of a region are reported at its start line. In the last case the nested start is
  // noticed first, but sorting by position puts the unclosed outer region before it.
  it.each([
    ["one column", [START, a, END], ["0 invalid-columns-too-few-columns"]],
    ["five columns", [START, a, b, c, d, e, END], ["0 invalid-columns-too-many-columns"]],
    ["text before the first column", [START, "", a, b, END], ["0 invalid-columns-column-markers-must-follow-start"]],
    [
      "another region's end",
      [START, a, b, "<!-- quimbel:columns-end id=x -->"],
      ["0 invalid-columns-mismatched-region-id"],
    ],
    ["a width of nothing", [START, column("a", "width=0"), b, END], ["0 invalid-columns-invalid-column-width"]],
    ["a column twice", [START, a, a, END], ["0 invalid-columns-duplicate-column-id"]],
    ["a column named like its region", [START, a, column("r"), END], ["0 duplicate-columns-id"]],
    ["a marker with a bad colour", [column("a", "width=1 border=#12")], ["0 malformed-columns-marker"]],
    ["markers outside a region", [a, END], ["0 orphan-columns-column", "1 orphan-columns-end"]],
    ["a region without its end", [START, a, b], ["0 unclosed-columns-region"]],
    ["a region in a region", [START, a, START, a, b, END, b, END], ["2 nested-columns-region"]],
    ["half a region in a region", [START, a, START, END], ["0 unclosed-columns-region", "2 nested-columns-region"]],
  ])("reports %s", (_, lines, expected) => {
    expect(codes(...(lines as string[]))).toEqual(expected);
    expect(parseColumnsDocument((lines as string[]).join("\n")).regions).toEqual([]);
  });

  it("keeps the first of two regions that share an id", () => {
    // The second region is dropped because r is taken, although c and d are new.
    const { regions, diagnostics } = parseColumnsDocument([START, a, b, END, START, c, d, END].join("\n"));
    expect(regions.map((region) => region.markerRange.lineStart)).toEqual([0]);
    expect(diagnostics.map(({ code }) => code)).toEqual(["duplicate-columns-id"]);
  });
});

it("makes ids that its own markers accept", () => {
  const ids = Array.from({ length: 50 }, generateColumnsId);
  expect(new Set(ids).size).toBe(50);
  // Twelve characters can't collide with the ids r and b, so any code here would mean that the id
  // itself was refused.
  for (const id of ids) expect(codes(START, column(id), column("b"), END)).toEqual([]);
});

it("refuses colours that are no hexadecimal values", () => {
  expect([normalizeColumnColour(" "), normalizeColumnColour(null)]).toEqual([null, null]);
  expect(() => normalizeColumnColour("red")).toThrow(
    new TypeError("Column colours must be six-digit hexadecimal values."),
  );
});
