/*
 * Turns the main part of a Word package into paragraphs and tables in reading order, with a list
 * of images that the inlines point into by index. Styles and numbering are read first, because
 * paragraphs are resolved against them while the body is walked. The walk goes from blocks through
 * rows and cells to inlines, handing formatting and links down as arguments. Counts for the limits
 * live in the shared view state and in the reader, so they run through the whole document and
 * nested tables. Content over a limit is left out and named in a notice, while a missing body is
 * an error unless the complexity limit explains it.
 */
import { decodeReadable } from "../../../shared/decode-readable";
import { OfficePackageError } from "../../import/ooxml/errors";
import { findRelationshipTarget, type OfficePackage, relationshipHasType } from "../../import/ooxml/package";
import { readOfficeEntryBytes } from "../../import/ooxml/xml";
import type {
  OfficeBlock,
  OfficeFormatting,
  OfficeImage,
  OfficeInline,
  OfficeListItem,
  OfficeParagraph,
  OfficeTable,
  OfficeTableCell,
} from "./document";
import {
  attributeOf,
  boundedNumber,
  childOf,
  childrenOf,
  descendantsOf,
  type OfficeXmlNode,
  readOfficePartTree,
  valOf,
} from "./part-tree";
import type { OfficeViewState } from "./view-state";

/**
 * The same elements occur under either namespace: the second belongs to the strict variant of the
 * format.
 */
const NAMESPACES = new Set([
  "http://schemas.openxmlformats.org/wordprocessingml/2006/main",
  "http://purl.oclc.org/ooxml/wordprocessingml/main",
]);

/** Reads the body of a Word document whose main part is `main`. */
export async function readDocxDocument(
  opened: OfficePackage,
  main: string,
  state: OfficeViewState,
): Promise<{ blocks: readonly OfficeBlock[]; images: readonly OfficeImage[] }> {
  const relationships = opened.relationships.get(main);
  /** However much there is of one of these parts, the next one and the text have a budget of their own. */
  const part = async (name: "styles" | "numbering") => {
    const path = findRelationshipTarget(relationships, name);
    // A document may lack this part. Styles and Numbering accept undefined and are then empty, so
    // the text is still read.
    if (!path || !opened.archive.entry(path)) return undefined;
    const tree = await readOfficePartTree(opened, path, name, NAMESPACES, state);
    // Swapped for a milder notice, as the text itself is not cut. The check for a missing body
    // below also relies on this: there the notice has to mean the main part.
    if (state.notices.delete("Document complexity limit reached")) state.notices.add("Some formatting");
    state.nodes = 0;
    return tree;
  };
  // Read one after the other, since the parts share the node count in `state`, which is set back
  // after each.
  const styles = new Styles(await part("styles"));
  const numbering = new Numbering(await part("numbering"), state);
  const document = await readOfficePartTree(opened, main, "document", NAMESPACES, state);
  const body = childOf(document, "body");
  if (!body) {
    if (state.notices.has("Document complexity limit reached")) return { blocks: [], images: [] };
    throw new OfficePackageError("unsupported-package", { entry: main });
  }
  // Searched for at any depth, because sections that end before the last one keep their properties
  // inside a paragraph.
  if (descendantsOf(body, "headerReference").length > 0 || descendantsOf(body, "footerReference").length > 0)
    state.notices.add("Headers and footers");
  const reader = new DocxReader(opened, main, state, styles, numbering);
  // Has to finish before `images` is returned, since reading the blocks is what fills it.
  const blocks = await reader.readBlocks(body);
  return { blocks, images: reader.images };
}

/**
 * Gives out the raw property elements of styles. Merging them is left to the reader, which lets
 * later ones override earlier ones.
 */
class Styles {
  readonly defaults: OfficeXmlNode | undefined;
  private readonly styles: ReadonlyMap<string, OfficeXmlNode>;

  constructor(part: OfficeXmlNode | undefined) {
    this.defaults = childOf(childOf(childOf(part, "docDefaults"), "rPrDefault"), "rPr");
    this.styles = new Map(childrenOf(part, "style").map((style) => [attributeOf(style, "styleId"), style]));
  }

  /** A style and those that it is based on, the most basic one first. */
  chain(id: string): OfficeXmlNode[] {
    const chain: OfficeXmlNode[] = [];
    let style = this.styles.get(id);
    // Ends at an unknown style, after 16 steps or at a loop: where A is based on B and B on A, the
    // chain of A is B, A.
    while (style && chain.length < 16 && !chain.includes(style)) {
      chain.unshift(style);
      style = this.styles.get(valOf(style, "basedOn"));
    }
    return chain;
  }
}

/**
 * Other formats still make a list item with their own name as `format`, but add a notice.
 */
const LIST_FORMATS = new Set(["bullet", "decimal", "lowerLetter", "upperLetter", "lowerRoman", "upperRoman"]);
const MAX_LIST_START = 100_000;

/**
 * Resolves list items in two steps: a paragraph names a list, and the list names the pattern that
 * defines its levels.
 */
class Numbering {
  private readonly lists: ReadonlyMap<string, OfficeXmlNode>;
  private readonly patterns: ReadonlyMap<string, OfficeXmlNode>;

  constructor(
    part: OfficeXmlNode | undefined,
    private readonly state: OfficeViewState,
  ) {
    this.lists = new Map(childrenOf(part, "num").map((list) => [attributeOf(list, "numId"), list]));
    this.patterns = new Map(
      childrenOf(part, "abstractNum").map((pattern) => [attributeOf(pattern, "abstractNumId"), pattern]),
    );
  }

  item(properties: OfficeXmlNode | undefined): OfficeListItem | undefined {
    const id = valOf(properties, "numId");
    // A numbering of 0 is how a paragraph switches off the one its style would give it.
    if (id === "" || id === "0") return undefined;
    const level = boundedNumber(valOf(properties, "ilvl"), 8, 0);
    const isLevel = (element: OfficeXmlNode) => attributeOf(element, "ilvl") === String(level);
    const list = this.lists.get(id);
    const override = childrenOf(list, "lvlOverride").find(isLevel);
    const pattern = this.patterns.get(valOf(list, "abstractNumId"));
    // A level defined in the list's own override replaces the pattern's level as a whole. An
    // override with a start number alone leaves the pattern's definition in use.
    const definition = childOf(override, "lvl") ?? childrenOf(pattern, "lvl").find(isLevel);
    if (!definition) {
      this.state.notices.add("Unsupported numbering");
      return undefined;
    }
    const format = valOf(definition, "numFmt");
    // Headings mostly have such a numbering, which shows nothing.
    if (format === "none") return undefined;
    if (!LIST_FORMATS.has(format)) this.state.notices.add("Unsupported numbering format");
    // The list's own start goes first, then that of the level, then 1. A start of 0 is raised to 1
    // below.
    const start = valOf(override, "startOverride") || valOf(definition, "start");
    return {
      id,
      level,
      ordered: format !== "bullet",
      format,
      start: Math.max(1, boundedNumber(start, MAX_LIST_START, 1)),
    };
  }
}

/** A cell that may still grow over the rows below it. */
type GrowingCell = { -readonly [Key in keyof OfficeTableCell]: OfficeTableCell[Key] };

/**
 * Serves a single document, since its images and counts build up from block to block. Everything
 * is awaited in turn, which keeps image indexes and limits in reading order.
 */
class DocxReader {
  readonly images: OfficeImage[] = [];
  /**
   * Counts drawings, including repeated and refused ones, whereas `images` holds each picture
   * once.
   */
  private drawings = 0;
  private imageBytes = 0;

  constructor(
    private readonly opened: OfficePackage,
    private readonly main: string,
    private readonly state: OfficeViewState,
    private readonly styles: Styles,
    private readonly numbering: Numbering,
  ) {}

  /**
   * Wrappers are dissolved, so a paragraph inside a form field lands in the same list as its
   * neighbours. Elements of other kinds are passed over.
   */
  async readBlocks(container: OfficeXmlNode): Promise<OfficeBlock[]> {
    const blocks: OfficeBlock[] = [];
    for (const child of container.children) {
      this.opened.archive.budget.operation();
      if (child.name === "p") {
        const paragraph = await this.readParagraph(child);
        if (paragraph) blocks.push(paragraph);
      } else if (WRAPPERS.has(child.name)) blocks.push(...(await this.readBlocks(child)));
      else if (child.name === "tbl") {
        // Nested tables count too. Past the limit a table is dropped, but the paragraphs after it
        // are still read.
        if (++this.state.tables > this.state.limits.maxTables) this.state.notices.add("Table limit reached");
        else blocks.push(await this.readTable(child));
      }
    }
    return blocks;
  }

  private async readTable(table: OfficeXmlNode): Promise<OfficeTable> {
    const { state } = this;
    const { limits, notices } = state;
    const rows: OfficeTableCell[][] = [];
    /** The cells of the row above that may go on, by their first column. */
    let above = new Map<number, GrowingCell>();
    for (const row of partsOf(table, "tr")) {
      // Checked before the row is counted, so a table that ends exactly at the limit gets no
      // notice.
      if (state.cells >= limits.maxTableCells) {
        notices.add("Table cell limit reached");
        break;
      }
      if (++state.rows > limits.maxTableRows) {
        notices.add("Table row limit reached");
        break;
      }
      const read = await this.readRow(row, above);
      rows.push(read.cells);
      // Replaced, not added to: a cell can go on growing just when the row directly above it took
      // part in the merge.
      above = read.growing;
    }
    return { kind: "table", rows };
  }

  /**
   * Merged cells are folded into the one they start from. If the first cell of two rows is merged,
   * the upper one gets a `rowSpan` of 2 and the lower row lists its remaining cells alone.
   */
  private async readRow(row: OfficeXmlNode, above: ReadonlyMap<number, GrowingCell>) {
    const { limits, notices } = this.state;
    const cells: OfficeTableCell[] = [];
    const growing = new Map<number, GrowingCell>();
    let column = boundedNumber(valOf(childOf(row, "trPr"), "gridBefore"), limits.maxTableColumns, 0);
    // An empty cell fills the columns that the row skips, so that the next ones stay under the
    // right columns.
    if (column > 0) cells.push({ blocks: [], colSpan: column, rowSpan: 1 });
    for (const cell of partsOf(row, "tc")) {
      if (++this.state.cells > limits.maxTableCells) {
        notices.add("Table cell limit reached");
        break;
      }
      if (column >= limits.maxTableColumns) {
        notices.add("Table column limit reached");
        break;
      }
      const properties = childOf(cell, "tcPr");
      const wanted = Math.max(1, boundedNumber(valOf(properties, "gridSpan"), 16_384, 1));
      // Cut at the last column allowed: with a limit of 64, a cell at column 62 that wants 5 gets
      // 2.
      const colSpan = Math.min(wanted, limits.maxTableColumns - column);
      if (colSpan < wanted) notices.add("Table column limit reached");
      if (childOf(properties, "hMerge")) notices.add("Legacy table merges");
      const merge = childOf(properties, "vMerge");
      // A merge mark without a value continues the cell above; "restart" begins a new one.
      const upper = merge && attributeOf(merge, "val") !== "restart" ? above.get(column) : undefined;
      // Cells of different widths can't form one rectangle, so such a cell is placed on its own
      // with its content.
      if (upper && upper.colSpan === colSpan) {
        // This object already stands in an earlier row of the result and is changed there. The
        // content of the continuing cell is not read.
        upper.rowSpan++;
        growing.set(column, upper);
      } else {
        const placed: GrowingCell = { blocks: await this.readBlocks(cell), colSpan, rowSpan: 1 };
        cells.push(placed);
        if (merge) growing.set(column, placed);
      }
      // Moves on for merged cells as well, as `above` is looked up by column.
      column += colSpan;
    }
    return { cells, growing };
  }

  private async readParagraph(paragraph: OfficeXmlNode): Promise<OfficeParagraph | null> {
    if (!this.state.paragraph()) return null;
    const own = childOf(paragraph, "pPr");
    const styleId = valOf(own, "pStyle");
    const chain = this.styles.chain(styleId);
    // From the most general to the most specific, so that the last one to say something wins.
    const properties = [...chain.map((style) => childOf(style, "pPr")), own];
    const numbering = properties.findLast((each) => childOf(each, "numPr"));
    // The run properties inside `pPr` are left out, because they format the paragraph mark and not
    // its text.
    const runs = [this.styles.defaults, ...chain.map((style) => childOf(style, "rPr"))];
    const inlines: OfficeInline[] = [];
    await this.walk(paragraph, runs.reduce(withFormatting, {}), {}, inlines);
    return {
      kind: "paragraph",
      inlines,
      heading: headingLevel(styleId, chain, properties),
      list: this.numbering.item(childOf(numbering, "numPr")),
    };
  }

  /** Collects what a paragraph shows, from the elements below `parent`. */
  private async walk(
    parent: OfficeXmlNode,
    formatting: OfficeFormatting,
    link: { readonly href?: string; readonly anchor?: string },
    inlines: OfficeInline[],
  ): Promise<void> {
    for (const child of parent.children) {
      const { name } = child;
      // Properties are no content. The tab stops in `pPr` are `tab` elements too and would be
      // shown as tabs.
      if (name === "pPr" || name === "rPr") continue;
      if (SHOWN.has(name)) {
        if (++this.state.inlines > this.state.limits.maxInlineRuns) {
          this.state.notices.add("Inline content limit reached");
          continue;
        }
        const inline = await this.readInline(child, formatting, link);
        if (inline) inlines.push(inline);
      } else if (name === "r") {
        const run = childOf(child, "rPr");
        // The run's character style goes over the paragraph's formatting, and the run's own
        // properties go over both.
        const styles = this.styles.chain(valOf(run, "rStyle")).map((style) => childOf(style, "rPr"));
        await this.walk(child, [...styles, run].reduce(withFormatting, formatting), link, inlines);
      } else await this.walk(child, formatting, name === "hyperlink" ? this.readLink(child) : link, inlines);
    }
  }

  private readLink(element: OfficeXmlNode): { href?: string; anchor?: string } {
    const id = attributeOf(element, "id");
    const found = this.opened.relationships.get(this.main)?.find((relationship) => relationship.id === id);
    // A target such as "#part" is a place within the document. It counts when the element has no
    // anchor of its own.
    const place = found?.target.startsWith("#") ? decodeReadable(found.target.slice(1)) : "";
    const anchor = attributeOf(element, "anchor") || place;
    return {
      ...(found?.external && relationshipHasType(found, "hyperlink") && { href: found.target }),
      ...(anchor && { anchor }),
    };
  }

  private async readInline(
    element: OfficeXmlNode,
    formatting: OfficeFormatting,
    link: { readonly href?: string; readonly anchor?: string },
  ): Promise<OfficeInline | null> {
    switch (element.name) {
      case "bookmarkStart":
        return { kind: "bookmark", bookmark: attributeOf(element, "name") };
      case "drawing":
        return this.readImage(element);
      case "br":
      case "cr":
        return { kind: "break" };
      default: {
        const sign = element.name === "sym" ? symbolOf(element) : SIGNS[element.name];
        // Signs and text draw on the same text budget. What is left of it may be nothing, and then
        // there is no inline.
        const text = this.state.takeText(sign ?? element.text);
        return text === "" ? null : { kind: "text", text, ...formatting, ...link };
      }
    }
  }

  private async readImage(drawing: OfficeXmlNode): Promise<OfficeInline | null> {
    const { state, images } = this;
    const { limits, notices } = state;
    const refuse = (notice: string) => {
      notices.add(notice);
      return null;
    };
    const [blip] = descendantsOf(drawing, "blip");
    // What it shows instead, such as a chart or a text box, has been named by its own notice.
    const isNamed = descendantsOf(drawing, "graphicData").every(
      (data) => data.children.length === 0 || descendantsOf(data, "txbx").length > 0,
    );
    if (!blip && isNamed) return null;
    // Counted for each drawing, so one picture repeated many times meets the limit as well.
    if (++this.drawings > limits.maxImages) return refuse("Image limit reached");
    const id = attributeOf(blip, "embed");
    const found = this.opened.relationships
      .get(this.main)
      ?.find((relationship) => relationship.id === id && relationshipHasType(relationship, "image"));
    const described = attributeOf(descendantsOf(drawing, "docPr")[0], "descr");
    const text = state.takeText(described || "Embedded image");
    const path = found?.resolvedTarget ?? "";
    const { archive } = this.opened;
    // Goes by the file's ending, so vector formats such as EMF or SVG are refused here.
    const entry = /\.(?:png|jpe?g|gif|webp|bmp|avif)$/i.test(path) && archive.entry(path);
    if (!entry) return refuse("Unsupported or external images");
    // A picture used again points to the bytes already read and adds nothing to the total, but
    // keeps its own description.
    const known = images.findIndex((image) => image.path === path);
    if (known >= 0) return { kind: "image", image: known, text };
    // The declared size is checked first, so that a picture that is too large isn't unpacked. The
    // read below has the same limit.
    const size = entry.uncompressedSize;
    if (
      images.length >= limits.maxImages ||
      size > limits.maxImageBytes ||
      this.imageBytes + size > limits.maxTotalImageBytes
    )
      return refuse("Image limit reached");
    this.imageBytes += size;
    images.push({ path, bytes: await readOfficeEntryBytes(entry, archive.budget, limits.maxImageBytes), alt: text });
    return { kind: "image", image: images.length - 1, text };
  }
}

/** What stands around paragraphs, rows and cells that a form or another program knows by name. */
const WRAPPERS = new Set(["sdt", "sdtContent", "customXml"]);

/** The rows of a table or the cells of a row. */
function partsOf(parent: OfficeXmlNode, name: string): OfficeXmlNode[] {
  // Looks through wrappers but not into rows or cells, whose nested tables would otherwise mix
  // their rows with this table's.
  return parent.children.flatMap((child) =>
    child.name === name ? [child] : WRAPPERS.has(child.name) ? partsOf(child, name) : [],
  );
}

/** Signs that are elements of their own. */
const SIGNS: Readonly<Record<string, string>> = { tab: "\t", noBreakHyphen: "\u2011", softHyphen: "\u00ad" };

/** What Word makes of "-->" or ":)", and the ticks of lists, by their places in its font of symbols. */
const SYMBOLS: Readonly<Record<string, string>> = {
  F04A: "☺",
  F04B: "😐",
  F04C: "☹",
  F06F: "☐",
  F0A8: "☐",
  F0DF: "←",
  F0E0: "→",
  F0E7: "⇐",
  F0E8: "⇒",
  F0F3: "⇔",
  F0FB: "✗",
  F0FC: "✓",
  F0FD: "☒",
  F0FE: "☑",
};

function symbolOf(element: OfficeXmlNode): string {
  const place = attributeOf(element, "char").toUpperCase();
  // Places below F000 are taken as Unicode: "2022" gives "•". "F0FC" gives "✓" in Wingdings and
  // "□" in another font.
  if (/^[0-9A-E][0-9A-F]{3}$/.test(place)) return String.fromCharCode(Number.parseInt(place, 16));
  // From F000 on, each font has signs of its own.
  return (attributeOf(element, "font") === "Wingdings" && SYMBOLS[place]) || "□";
}

/** The elements that a paragraph's content is made of. */
const SHOWN = new Set(["t", "br", "cr", "drawing", "bookmarkStart", "sym", ...Object.keys(SIGNS)]);

/**
 * A toggle without a value is on, so a bare `b` means bold. "none" is how an underline is taken
 * away.
 */
const OFF = new Set(["0", "false", "off", "none"]);

/**
 * Lays one set of properties over what is inherited. A toggle that is absent keeps the inherited
 * value, and one that is present sets it: bold from a style ends at a run with `b` set to "0".
 */
function withFormatting(formatting: OfficeFormatting, properties: OfficeXmlNode | undefined): OfficeFormatting {
  if (!properties) return formatting;
  const place = valOf(properties, "vertAlign");
  // A value other than the two known ones, such as "baseline", becomes null and so ends an
  // inherited superscript.
  const result = { ...formatting, ...(place !== "" && { script: SCRIPTS.get(place) ?? null }) };
  for (const [name, key] of FORMATTING) {
    const toggle = childOf(properties, name);
    if (toggle) result[key] = !OFF.has(attributeOf(toggle, "val"));
  }
  return result;
}

const SCRIPTS = new Map<string, "sup" | "sub">([
  ["superscript", "sup"],
  ["subscript", "sub"],
]);

/**
 * Single and double strikes share a key, as the result knows one kind of strike.
 */
const FORMATTING = [
  ["b", "bold"],
  ["i", "italic"],
  ["u", "underline"],
  ["strike", "strike"],
  ["dstrike", "strike"],
] as const;

function headingLevel(
  styleId: string,
  chain: readonly OfficeXmlNode[],
  properties: readonly (OfficeXmlNode | undefined)[],
): number {
  // Either the id or the name of a style may tell, as in "Heading2" or "heading 2". Styles that
  // match neither drop out, and the nearest of the rest counts.
  const named = chain.flatMap((style) => {
    const names = `${attributeOf(style, "styleId")} ${valOf(style, "name")}`;
    return /heading\s*([1-6])/i.exec(names)?.[1] ?? [];
  });
  // The id alone decides when the document doesn't define the style. Without a match the level is
  // 0.
  let level = Number(named.at(-1) ?? /^heading([1-6])$/i.exec(styleId)?.[1] ?? 0);
  for (const each of properties) {
    if (!childOf(each, "outlineLvl")) continue;
    const outline = boundedNumber(valOf(each, "outlineLvl"), 9, 9);
    // Outline levels count from 0, so 1 gives heading 2. From 6 on they mean no heading, even if
    // the style's name says otherwise.
    level = outline < 6 ? outline + 1 : 0;
  }
  return level;
}
