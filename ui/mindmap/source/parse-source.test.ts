/*
 * Checks the source model against the shared scanner of notes on random texts, then pins down
 * nesting, ranges, anchors and size limits on small ones. Expected ranges are compared by cutting
 * them out of the text, which shows at once whether a line ending belongs to them.
 */
import fc from "fast-check";
import { describe, expect, it } from "vitest";
import { scanFencesAndHeadings } from "../../note/text/headings";
import { MAX_SOURCE_LINES } from "./limits";
import { parseMindmapSource } from "./parse-source";

describe("parseMindmapSource", () => {
  it("finds the headings and the code that every other reader of notes finds", () => {
    const line = fc.constantFrom(
      "# A",
      "   ## B ##",
      "    # code",
      "#",
      "#tag",
      "```",
      "~~~",
      "````js",
      "text",
      "",
      "- # x",
      "- ```js",
      "  ```",
      "  # c",
      "<!-- c",
      "-->",
      "a <!-- b --> c",
    );
    const lineEnd = fc.constantFrom("\n", "\r\n");
    fc.assert(
      fc.property(fc.array(fc.tuple(line, lineEnd)), line, (lines, last) => {
        // The last line has no line ending of its own, so texts with mixed endings and texts that
        // stop in the middle of a line both occur.
        const text = lines.map((parts) => parts.join("")).join("") + last;
        const { headings, protectedRanges } = parseMindmapSource(text, 1);
        const expected = scanFencesAndHeadings(text);
        expect(headings.map(({ level, sourceText, lineStart }) => ({ level, text: sourceText, lineStart }))).toEqual(
          expected.headings.map(({ level, text, lineStart }) => ({ level, text, lineStart })),
        );
        expect(
          protectedRanges.map(({ range: { lineStart, lineEnd }, closed }) => [lineStart, lineEnd, closed]),
        ).toEqual(expected.fences.map(({ lineStart, lineEnd, closed }) => [lineStart, lineEnd, closed]));
      }),
    );
  });

  it("nests headings by level and knows what belongs to each", () => {
    const text = "before\r\n# A\r\na\r\n### B\r\nb\r\n## C\r\n# D";
    const { headings } = parseMindmapSource(text, 1);
    const cut = ({ from, to }: { from: number; to: number }) => text.slice(from, to);
    const [a, b, c, d] = headings;
    // B skips a level and still belongs to A. C closes B, as level 2 stands above level 3, and
    // becomes A's second child.
    expect(headings.map(({ parentIndex }) => parentIndex)).toEqual([null, 0, 0, null]);
    expect(a!.children).toEqual([b!.key, c!.key]);
    expect([a, b, c, d].map((heading) => cut(heading!.headingRange))).toEqual(["# A", "### B", "## C", "# D"]);
    expect(cut(a!.bodyRange)).toBe("a\r\n");
    expect(cut(a!.fullSectionRange)).toBe("# A\r\na\r\n### B\r\nb\r\n## C\r\n");
    expect(cut(d!.bodyRange)).toBe("");
    expect([a!.lineEnd, a!.sectionEnd, d!.sectionEnd]).toEqual([2, 5, 6]);
  });

  // An id used twice in the note names nothing, though its anchor still vanishes from the text; a
  // use inside a fence doesn't count. Ids that are too short, one character after mm or seven in a
  // link's anchor, stay in the text as they are.
  it.each([
    ["# A <!--^=constructor-->", { id: "anchor:constructor", text: "A" }],
    ["# A <!--^=__proto__-->", { id: "anchor:__proto__", text: "A" }],
    ["# A ^12", { id: "anchor:12", text: "A" }],
    ["# A^12", { id: null, text: "A^12" }],
    ["# A <!--mm:ab bg=#AA00ff--> and <!--^=abcdefgh-->", { id: "anchor:abcdefgh", text: "A and", color: "#AA00ff" }],
    ["# A <!--mm:ab bg=#aa00ff--> ^x1", { id: "anchor:x1", text: "A", color: "#aa00ff" }],
    ["# A <!--mm:a--> <!--^=seven77-->", { id: null, text: "A <!--mm:a--> <!--^=seven77-->" }],
    ["# A ^x\n\ntext ^x", { id: null, text: "A" }],
    ["# A ^x\n```\ntext ^x\n```", { id: "anchor:x", text: "A" }],
  ])("reads the anchors of %j", (text, expected) => {
    expect(parseMindmapSource(text, 1).headings[0]).toMatchObject(expected);
  });

  it("finds a heading under the anchor that it had before a link was made to it", () => {
    const [heading] = parseMindmapSource("# A <!--mm:ab--> <!--^=abcdefgh-->", 1).headings;
    expect(heading!.anchor).toMatchObject({ id: "abcdefgh", otherIds: ["ab"] });
    const copies = parseMindmapSource("# A <!--mm:ab-->\n# A <!--mm:ab-->", 1).headings;
    // Both headings carry ab, but only the first lists it, so a lookup by the old id leads to one
    // heading.
    expect(copies.map(({ anchor }) => [anchor.status, ...anchor.otherIds])).toEqual([
      ["ambiguous", "ab"],
      ["ambiguous"],
    ]);
  });

  it("reads a text at once in which thousands of comments are open", () => {
    // About 4.05 million bytes in 90,002 lines, just under both limits. No comment ever closes, so
    // a search for the end from each opening would read the rest of the text 90,000 times.
    expect(parseMindmapSource(`${"<!--\n".repeat(90_000)}# A\n${"- ".repeat(1_800_000)}`, 1).headings).toHaveLength(1);
  });

  it("refuses texts that are too long to draw", () => {
    // A text of line feeds has one line more than it has feeds, so this is one line too many and
    // the next text exactly reaches the limit.
    const source = parseMindmapSource("\n".repeat(MAX_SOURCE_LINES), 1);
    expect(source).toMatchObject({ status: "too-large", headings: [], diagnostics: [{ reasons: ["line-count"] }] });
    expect(parseMindmapSource("\n".repeat(MAX_SOURCE_LINES - 1), 1).status).toBe("ready");
  });
});
