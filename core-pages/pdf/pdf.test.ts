// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { parsePdfAnnotationLink } from "../../ui/editor/kit/interactions/pdf-annotations";
import { buildPdfAnnotationQuote } from "../../ui/editor/kit/interactions/pdf-quote";
import { toPageRects, turnRect } from "./highlight-rects";
import { normalizeSelectedText } from "./pdf-selection";
import { nearestText } from "./text-drag";

/**
 * Serves both for the boxes of words and for the surface of the page they are measured against.
 */
const box = (left: number, top: number, width: number, height = 10) => ({ left, top, width, height });

it("makes one place of the words of a line, and cuts off what lies beside the page", () => {
  // The page spans 100 to 200 both ways. The words at 110 to 149 and 150 to 180 become one place
  // despite the gap of 1, the one reaching 230 is cut at 200, and those outside or without width
  // vanish.
  const words = [box(150, 140, 30), box(110, 140, 39), box(190, 120, 40), box(0, 0, 50), box(110, 120, 0)];
  const rects = toPageRects(words, box(100, 100, 100, 100));
  expect(rects.map((rect) => Object.values(rect).map((side) => Math.round(side * 100)))).toEqual([
    [90, 20, 10, 10],
    [10, 40, 70, 10],
  ]);
});

it.each([90, 180, 270])("finds a place again on a page that was turned by %i degrees", (degrees) => {
  const rect = { x: 0.1, y: 0.2, w: 0.3, h: 0.05 };
  // Turning goes through floating point, so the sides are compared closely, not exactly.
  const back = turnRect(turnRect(rect, degrees), -degrees);
  for (const side of ["x", "y", "w", "h"] as const) expect(back[side]).toBeCloseTo(rect[side]);
});

// A null offset means the place is on the text itself. At (300, 45) "short" is 250 away sideways,
// while "beside" is only 50 sideways but 13 above, which weighs 1300, so "short" wins.
it.each([
  ["right of a short line", 300, 45, "short", 5],
  ["left of a line", 2, 25, "a longer line", 0],
  ["below the last line", 150, 90, "short", 5],
  ["on a text", 20, 25, "a longer line", null],
  ["between two columns", 330, 25, "beside", 0],
])("takes a place %s for the nearest end of a text", (_, x, y, text, offset) => {
  const texts = [
    { node: document.createTextNode("a longer line"), left: 10, top: 20, right: 200, bottom: 32 },
    { node: document.createTextNode("short"), left: 10, top: 40, right: 50, bottom: 52 },
    { node: document.createTextNode("beside"), left: 350, top: 20, right: 500, bottom: 32 },
  ];
  const found = nearestText(texts, x, y);
  expect([found?.node.data, found?.offset]).toEqual([text, offset]);
});

it("joins the lines of a selected text, and the words that were divided", () => {
  // A hyphen goes only between a letter and a small letter on the next line, so 1920- keeps its
  // own and the line break becomes a space.
  expect(normalizeSelectedText(" The garden-\ners of 1920-\n1930 \n came. ")).toBe("The gardeners of 1920- 1930 came.");
});

it("quotes a text so that it says in a note what it says in the PDF, with a link that leads back", () => {
  const quote = buildPdfAnnotationQuote("My books/Plan (2) [new].pdf", {
    id: "a&b",
    pageIndex: 2,
    text: "- 2*3 <b> #tag [[x]]\n$5",
  });
  // Brackets in the file name turn into spaces, which keeps the link label whole, and index 2
  // reads as page 3.
  expect(quote).toMatch(
    /^> \\- 2\\\*3 \\<b> \\#tag \\\[\\\[x\\\]\\\] \\\$5 \[Plan \(2\) {2}new \.pdf, page 3\]\(\S+\)$/,
  );
  expect(parsePdfAnnotationLink(/\((quimbel-pdf\S+)\)$/.exec(quote)![1]!)).toEqual({
    pdfPath: "My books/Plan (2) [new].pdf",
    annotationId: "a&b",
  });
});

// A mark is escaped where it would open a list, heading or quote. In "1.5 litres" no space follows
// the point, so it stays.
it.each([
  ["1. Sowing", "1\\. Sowing"],
  ["# make install", "\\# make install"],
  [">5 seeds", "\\>5 seeds"],
  ["1.5 litres", "1.5 litres"],
])("quotes the beginning of “%s” as text", (text, quoted) => {
  const quote = buildPdfAnnotationQuote("Book.pdf", { id: "a", pageIndex: 0, text });
  expect(quote.startsWith(`> ${quoted} [`)).toBe(true);
});
