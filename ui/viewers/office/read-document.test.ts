/*
 * Tests the reading of documents from end to end on small packages built in memory, along with the
 * view's wording of notices and errors. For Word files, readDocx wraps a body and its styles,
 * numbering and relationships into a package, while run and paragraph write the markup. Results
 * are brought down to short nested arrays by outline before they are compared. The presentation is
 * put together by hand in its own test. No state is shared, so the tests can run in any order.
 */
import { expect, it } from "vitest";
import { relationshipsXml, type TestRelationship, testPackage } from "../../import/ooxml/test-package";
import { isBlankDocument, type OfficeBlock, type OfficeInline } from "./document";
import type { OfficeViewLimits } from "./limits";
import { noticeText, officeErrorMessage } from "./office-view";
import { readOfficeDocument } from "./read-document";

const OFFICE = "application/vnd.openxmlformats-officedocument";
const WORD = "http://schemas.openxmlformats.org/wordprocessingml/2006/main";
const SLIDES = "http://schemas.openxmlformats.org/presentationml/2006/main";

interface TestDocument {
  readonly styles?: string;
  readonly numbering?: string;
  readonly relationships?: readonly TestRelationship[];
  /**
   * Added last to the package, so a part given here replaces a built one of the same path.
   */
  readonly parts?: Readonly<Record<string, string | Uint8Array>>;
  /**
   * Lowers chosen limits, so that a handful of elements is enough to reach them.
   */
  readonly view?: Partial<OfficeViewLimits>;
}

function readDocx(
  body: string,
  { styles = "", numbering = "", relationships = [], parts = {}, view }: TestDocument = {},
) {
  const part = (root: string, content: string) => `<w:${root} xmlns:w="${WORD}">${content}</w:${root}>`;
  const bytes = testPackage(["word/document.xml", `${OFFICE}.wordprocessingml.document.main+xml`], {
    "word/document.xml": part("document", `<w:body>${body}</w:body>`),
    "word/styles.xml": part("styles", styles),
    "word/numbering.xml": part("numbering", numbering),
    "word/_rels/document.xml.rels": relationshipsXml([
      ["styles", "styles", "styles.xml"],
      ["numbering", "numbering", "numbering.xml"],
      ...relationships,
    ]),
    ...parts,
  });
  // The capitals in the ending show, in each test that comes through here, that the extension is
  // matched in either case.
  return readOfficeDocument(bytes, { fileName: "Plan.DOCX", view });
}

/**
 * The text goes in unescaped, so a caller can close and reopen the text element in the middle of a
 * run.
 */
const run = (text: string, properties = "") => `<w:r><w:rPr>${properties}</w:rPr><w:t>${text}</w:t></w:r>`;
const paragraph = (content: string, properties = "") => `<w:p><w:pPr>${properties}</w:pPr>${content}</w:p>`;
/**
 * Inlines other than text appear as their kind in brackets, so a picture reads "[image]".
 */
const textOf = (inlines: readonly OfficeInline[]) =>
  inlines.map((inline) => (inline.kind === "text" ? inline.text : `[${inline.kind}]`)).join("");
/**
 * A table becomes rows of cells, and each cell starts with its column and row spans: [1, 2, "b"]
 * is one column wide and two rows deep.
 */
const outline = (blocks: readonly OfficeBlock[]): unknown[] =>
  blocks.map((block) =>
    block.kind === "paragraph"
      ? textOf(block.inlines)
      : block.rows.map((row) => row.map((cell) => [cell.colSpan, cell.rowSpan, ...outline(cell.blocks)])),
  );

it("reads headings and formatting from styles and from the text itself", async () => {
  const { blocks } = await readDocx(
    paragraph(run("a", `<w:b/><w:i w:val="0"/><w:vertAlign w:val="superscript"/>`), `<w:pStyle w:val="Sub"/>`) +
      paragraph(run("b"), `<w:pStyle w:val="Heading2"/>`) +
      paragraph(run("c"), `<w:outlineLvl w:val="0"/>`) +
      paragraph(run("d"), `<w:pStyle w:val="Sub"/><w:outlineLvl w:val="9"/>`),
    {
      styles: `<w:style w:styleId="Base"><w:name w:val="heading 3"/><w:rPr><w:i/><w:u/></w:rPr></w:style>
        <w:style w:styleId="Sub"><w:basedOn w:val="Base"/></w:style>`,
    },
  );
  // Sub takes level 3 from the name of the style it is based on. Heading2 isn't among the styles,
  // so its id alone gives 2. Outline level 0 means heading 1, and level 9 means body text, even
  // over a style that says 3.
  expect(blocks.map((block) => block.kind === "paragraph" && block.heading)).toEqual([3, 2, 1, 0]);
  // Underline comes down from Base through Sub, while the run's own "0" switches off the italics
  // it would inherit.
  expect(blocks[0]).toMatchObject({
    inlines: [{ text: "a", bold: true, italic: false, underline: true, script: "sup" }],
  });
});

it("leaves out what it can't show, and says so", async () => {
  const { blocks, notices } = await readDocx(
    paragraph(
      `${run("a")}<w:del>${run("x")}</w:del><w:ins>${run("b")}</w:ins><w:r><w:fldChar/><w:instrText>PAGE</w:instrText></w:r>${run("7")}` +
        `<w:hyperlink r:id="web" xmlns:r="urn:r">${run("c")}</w:hyperlink><w:r><w:drawing><a:blip xmlns:a="urn:a" r:embed="x" xmlns:r="urn:r"/></w:drawing></w:r>`,
    ),
    { relationships: [["web", "hyperlink", "https://example.com", "External"]] },
  );
  // The deleted "x" and the field code "PAGE" are gone, while the inserted "b" and the field's
  // result "7" stay.
  expect(outline(blocks)).toEqual(["ab7c"]);
  // The address belongs to the fourth inline alone, so a link doesn't spread to the text before
  // it.
  expect(blocks[0]).toMatchObject({ inlines: [{}, {}, {}, { href: "https://example.com" }] });
  // What the package as a whole holds is noted first, then what the body holds, in the order it is
  // met. The deletion and the insertion share one notice.
  expect(notices).toEqual([
    "External resources (links require activation)",
    "Tracked changes",
    "Fields",
    "Unsupported or external images",
  ]);
});

it("names what a document has beside its text, each thing once", async () => {
  const drawing = (content: string) =>
    `<w:r><w:drawing><a:graphicData xmlns:a="a">${content}</a:graphicData></w:drawing></w:r>`;
  const box = `<w:txbx><w:txbxContent>${paragraph(run("box"))}</w:txbxContent></w:txbx>`;
  const { blocks, notices } = await readDocx(
    `${paragraph(
      `<w:commentRangeStart/><w:hyperlink r:id="place" xmlns:r="urn:r">${run("a")}</w:hyperlink><w:r><w:footnoteReference/></w:r>` +
        `<mc:AlternateContent xmlns:mc="m"><mc:Choice>${drawing(box)}</mc:Choice><mc:Fallback><w:pict/></mc:Fallback></mc:AlternateContent>` +
        drawing(`<dgm:relIds xmlns:dgm="d"/>`),
    )}<w:sectPr><w:headerReference/></w:sectPr>`,
    { relationships: [["place", "hyperlink", "#my%20place"]] },
  );
  // A target within the document becomes an anchor with its %20 decoded.
  expect(blocks[0]).toMatchObject({ inlines: [{ text: "a", anchor: "my place" }] });
  // "Fields" is added by hand to bring in a remark with a wording of its own, which has to follow
  // the list of missing things.
  expect(noticeText([...notices, "Fields"])).toBe(
    "Not shown: comments, footnotes, text boxes, SmartArt, headers and footers · Fields show what was last saved",
  );
});

it("reads lists with their numbers, and cells over several rows and columns", async () => {
  const cell = (text: string, properties = "") => `<w:tc><w:tcPr>${properties}</w:tcPr>${paragraph(run(text))}</w:tc>`;
  const { blocks } = await readDocx(
    paragraph(run("a"), `<w:numPr><w:ilvl w:val="1"/><w:numId w:val="5"/></w:numPr>`) +
      `<w:tbl><w:tr>${cell("b", `<w:vMerge w:val="restart"/>`)}${cell("c", `<w:gridSpan w:val="2"/>`)}</w:tr>` +
      `<w:tr>${cell("", "<w:vMerge/>")}${cell("d")}${cell("e")}</w:tr></w:tbl>`,
    {
      numbering: `<w:abstractNum w:abstractNumId="1"><w:lvl w:ilvl="1"><w:start w:val="0"/><w:numFmt w:val="upperRoman"/></w:lvl></w:abstractNum>
        <w:num w:numId="5"><w:abstractNumId w:val="1"/></w:num>`,
    },
  );
  // The markup starts this level at 0, but 1 is expected, Roman numerals having no zero.
  expect(blocks[0]).toMatchObject({ list: { id: "5", level: 1, ordered: true, format: "upperRoman", start: 1 } });
  // The empty cell that continues the vertical merge isn't listed; it gives "b" its second row
  // instead. So the second row holds only "d" and "e", which lie under the two columns of "c".
  expect(outline(blocks.slice(1))).toEqual([
    [
      [
        [1, 2, "b"],
        [2, 1, "c"],
      ],
      [
        [1, 1, "d"],
        [1, 1, "e"],
      ],
    ],
  ]);
});

it("shows the arrows and smileys that Word makes of what is typed", async () => {
  const symbol = (place: string, font = "Wingdings") => `<w:r><w:sym w:font="${font}" w:char="${place}"/></w:r>`;
  // The font decides what a place means: F04A is a smiley in Wingdings but ends as the empty box
  // in Symbol. 2612 is an ordinary Unicode place and stands for itself.
  const symbols = symbol("F0E0") + symbol("F04A") + symbol("2612") + symbol("F04A", "Symbol");
  const { blocks } = await readDocx(paragraph(run("a") + symbols));
  expect(outline(blocks)).toEqual(["a→☺☒□"]);
});

it("shows what stands in the controls of a form, and hyphens at which no line ends", async () => {
  const control = (content: string) => `<w:sdt><w:sdtPr/><w:sdtContent>${content}</w:sdtContent></w:sdt>`;
  const cell = (text: string) => `<w:tc>${paragraph(run(text))}</w:tc>`;
  // Controls are put around a paragraph, a run, a cell and a row in turn, and the content of each
  // must come out as if the control weren't there. The run with "b" closes its text element to
  // make room for the hyphen.
  const { blocks } = await readDocx(
    control(paragraph(control(run("a")) + run("b</w:t><w:noBreakHyphen/><w:t>c"))) +
      `<w:tbl><w:tr>${cell("d")}${control(cell("e"))}</w:tr>${control(`<w:tr>${cell("f")}</w:tr>`)}</w:tbl>`,
  );
  expect(outline(blocks)).toEqual([
    "ab\u2011c",
    [
      [
        [1, 1, "d"],
        [1, 1, "e"],
      ],
      [[1, 1, "f"]],
    ],
  ]);
});

it("reads each picture once", async () => {
  const drawing = `<w:r><w:drawing><wp:docPr xmlns:wp="urn:p" descr="Field"/><a:blip xmlns:a="urn:a" r:embed="i" xmlns:r="urn:r"/></w:drawing></w:r>`;
  const options = {
    relationships: [["i", "image", "media/a.png"]] as const,
    parts: { "word/media/a.png": Uint8Array.of(1, 2) },
  };
  const { blocks, images } = await readDocx(paragraph(drawing + drawing), options);
  // Both drawings point to image 0, so the bytes are held once however often the picture is used.
  expect(blocks[0]).toMatchObject({ inlines: [{ kind: "image", image: 0, text: "Field" }, { image: 0 }] });
  expect(images).toMatchObject([{ path: "word/media/a.png", bytes: Uint8Array.of(1, 2) }]);
  // The same markup with the picture's part taken away: the drawing drops out, the text beside it
  // stays, and a notice tells of the loss.
  const lost = await readDocx(paragraph(drawing + run("a")), { ...options, parts: {} });
  expect([outline(lost.blocks), lost.notices]).toEqual([["a"], ["Unsupported or external images"]]);
});

it("cuts a long document at a whole character", async () => {
  // The text limit counts UTF-16 code units. "ab" and "c" take three of the four, and the smiley
  // needs two, so it is dropped whole instead of being split. The third paragraph then meets the
  // paragraph limit.
  const view = { maxParagraphs: 2, maxTextCodeUnits: 4 };
  const { blocks, notices } = await readDocx(["ab", "c😀", "d"].map((text) => paragraph(run(text))).join(""), { view });
  expect(outline(blocks)).toEqual(["ab", "c"]);
  expect(notices).toEqual(["Text limit reached", "Paragraph limit reached"]);
});

it("has room for the text however many styles there are, and tells a document of which nothing can be shown", async () => {
  // With the root and the style itself this part has 22 elements, more than the whole limit below.
  const styles = `<w:style>${"<w:qFormat/>".repeat(20)}</w:style>`;
  // The instance comes before the definition it refers to, so the reader can't count on having met
  // the definition first.
  const numbering = `<w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num><w:abstractNum w:abstractNumId="0">
    <w:lvl w:ilvl="0"><w:numFmt w:val="bullet"/></w:lvl></w:abstractNum>`;
  // Exactly what the body needs: two for document and body, five for the first paragraph and seven
  // for the second. The six formatting elements of the first are skipped without being counted; if
  // they did count, "b" would be cut.
  const view = { maxNodes: 14 };
  const formatted = paragraph(run("a", "<w:rFonts/><w:sz/><w:color/><w:lang/>"), "<w:spacing/><w:jc/>");
  const item = paragraph(run("b"), `<w:numPr><w:numId w:val="1"/></w:numPr>`);
  const long = await readDocx(formatted + item, { styles, numbering, view });
  expect([outline(long.blocks), isBlankDocument(long), long.notices]).toEqual([["a", "b"], false, ["Some formatting"]]);
  // The item names no level, and is expected to find the bullet of level 0.
  expect(long.blocks[1]).toMatchObject({ list: { format: "bullet" } });
  const cell = `<w:tbl><w:tr><w:tc>${paragraph(run(" "))}</w:tc></w:tr></w:tbl>`;
  // A table cell with only a space and a drawing that is left out don't make a document worth
  // showing.
  expect(isBlankDocument(await readDocx(cell + paragraph("<w:r><w:pict/></w:r>")))).toBe(true);
});

it("reads what slides say, without what they repeat", async () => {
  const shape = (text: string, placeholder?: string) =>
    `<p:sp>${placeholder ? `<p:ph type="${placeholder}"/>` : ""}<a:p xmlns:a="urn:a">${text}</a:p></p:sp>`;
  const words = (text: string, baseline = 0) => `<a:r><a:rPr baseline="${baseline}"/><a:t>${text}</a:t></a:r>`;
  const part = (root: string, content: string) =>
    `<p:${root} xmlns:p="${SLIDES}" xmlns:r="urn:r">${content}</p:${root}>`;
  // Only the "−6 " is raised and only the "2" is lowered, which together should read "10⁻⁶ m H₂O".
  const point = words("10") + words("−6 ", 30_000) + words("m H") + words("2", -25_000) + words("O");
  // The slide number comes first and the title last, so the title must be found by its placeholder
  // and not by its place.
  const slide = shape(words("3"), "sldNum") + shape(point) + shape(words("Title"), "title");
  const bytes = testPackage(["ppt/presentation.xml", `${OFFICE}.presentationml.presentation.main+xml`], {
    "ppt/presentation.xml": part("presentation", `<p:sldIdLst><p:sldId id="256" r:id="s"/></p:sldIdLst>`),
    "ppt/_rels/presentation.xml.rels": relationshipsXml([["s", "slide", "slides/slide1.xml"]]),
    "ppt/slides/slide1.xml": part("sld", slide),
    "ppt/slides/_rels/slide1.xml.rels": relationshipsXml([["n", "notesSlide", "../notes/n1.xml"]]),
    "ppt/notes/n1.xml": part("notes", shape(words("1"), "sldImg") + shape(words("Say hello"), "body")),
  });
  const { slides } = await readOfficeDocument(bytes, { fileName: "a.pptx" });
  expect(slides).toEqual([{ title: "Title", paragraphs: ["10⁻⁶ m H₂O"], notes: ["Say hello"] }]);
  // The same bytes under a Word name: the main part is a presentation, which is neither what the
  // name promises nor one of the kinds with a message of their own.
  await expect(readOfficeDocument(bytes, { fileName: "a.docx" })).rejects.toMatchObject({
    code: "unsupported-package",
  });
});

// The endings are all accepted ones, so the content type alone decides here. Plain text fits no
// known kind and falls through to the general sentence.
it.each([
  ["a.pptx", "application/vnd.openxmlformats-officedocument.presentationml.slideshow.main+xml", "slide show"],
  ["a.pptx", "application/vnd.ms-powerpoint.presentation.macroEnabled.main+xml", "macros"],
  ["a.docx", "application/vnd.openxmlformats-officedocument.wordprocessingml.template.main+xml", "template"],
  ["a.docx", "text/plain", "damaged"],
])("says of %s as %s that it is a file of another kind", async (fileName, type, word) => {
  const reading = readOfficeDocument(testPackage(["main.xml", type], { "main.xml": "<a/>" }), { fileName });
  // Were the reading to succeed, the document itself would arrive here and the check would fail,
  // so a missing error can't go unseen.
  expect(await reading.catch(officeErrorMessage)).toContain(word);
});
