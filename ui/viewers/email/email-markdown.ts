import { highlightedCodeBlock, strikethrough, taskListItems } from "@joplin/turndown-plugin-gfm";
import { createDocument } from "@mixmark-io/domino";
import TurndownService from "turndown";
import { raisedText } from "../raised-text";
import { normalizeContentId } from "./content-ids";
import type { EmailMessage } from "./message";

const REMOVED = "script, style, head, title, meta, link, noscript, template";
/** What a form asks with. Its other words are the mail's, which some programs put into a form as a whole. */
const CONTROLS = "form input, form select, form textarea, form datalist, form button";

/**
 * A message's body as Markdown. Works without a page, so a worker can do it. `savedFiles` has the paths of the files
 * that the body shows, by their content ids.
 */
export function emailBodyToMarkdown(
  { html, text }: Pick<EmailMessage, "html" | "text">,
  savedFiles: ReadonlyMap<string, string>,
): string {
  if (html === null) return normalize(text ?? "");
  const document = createDocument(html);
  const tables = new ConvertedTables();
  const converter = createEmailMarkdownConverter((source, alt) => imageMarkdown(source, alt, savedFiles), tables);
  for (const element of all(document, REMOVED)) element.remove();
  emptyPreviewLines(document);
  // A button within a link has the link's words.
  for (const control of all(document, CONTROLS)) if (!control.closest("a")) control.remove();
  markDeepBlocks(document);
  for (const link of all(document, "a")) if (leadsOut(link)) divideLink(link);
  tables.convert(document, converter);
  return normalize(document.body ? converter.turndown(document.body) : "");
}

/**
 * All words of a message whose HTML is too much to parse. The text beside it may only say that the message needs another
 * reader.
 */
export function wordsOfEmail({ html, text }: Pick<EmailMessage, "html" | "text">): string {
  return wordsOfHtml(html ?? "") || (text ?? "");
}

/** Each block stands in a line of its own. */
function wordsOfHtml(html: string): string {
  const text = html
    .replace(/<(style|script|title)\b.*?(?:<\/\1>|$)|<!--.*?(?:-->|$)|<[!?][^<>]*>|\s+/gis, " ")
    // A name ends where it must: trying shorter ones would take hours for a long one that no bracket closes.
    .replace(/<\/?([a-z][^\s/><]*)(?=[\s/>])[^<>]*>/gi, (_, name) => (WITHIN_WORDS.has(name.toLowerCase()) ? "" : "\n"))
    .replaceAll("<", "&lt;");
  return normalize((createDocument(text).body.textContent ?? "").replaceAll("\n ", "\n"));
}

const WITHIN_WORDS = new Set("a abbr b big code del em font i ins mark s small span strong sub sup u wbr".split(" "));

/** The lists of a document without a page can't be iterated. */
const all = (parent: ParentNode, selector: string) => Array.from(parent.querySelectorAll(selector));

function normalize(markdown: string): string {
  return markdown
    .replace(/\r\n?/g, "\n")
    .replace(/(?<![ \t])[ \t]+\n/g, "\n")
    .replace(/\n{3,}/g, "\n\n")
    .trim();
}

/** Pictures of the message become embeds, those of the web stay links, and all others go. */
function imageMarkdown(source: string, alt: string, savedFiles: ReadonlyMap<string, string>): string {
  const id = /^cid:(.*)$/is.exec(source)?.[1];
  if (id !== undefined) {
    const path = savedFiles.get(normalizeContentId(id));
    return path ? `![[${path}]]` : "";
  }
  // Blanks and brackets would end the link.
  const address = source
    .replace(/[\s()]/g, encodeURIComponent)
    .replaceAll("(", "%28")
    .replaceAll(")", "%29");
  return /^https?:/i.test(source) ? `![${alt.replace(/[[\]\s]+/g, " ").trim()}](${address})` : "";
}

function createEmailMarkdownConverter(
  image: (source: string, alt: string) => string,
  tables: ConvertedTables,
): TurndownService {
  const converter = new TurndownService({
    headingStyle: "atx",
    bulletListMarker: "-",
    codeBlockStyle: "fenced",
    emDelimiter: "*",
    strongDelimiter: "**",
  });
  converter.use([highlightedCodeBlock, strikethrough, taskListItems]);
  converter.addRule("safe-images", {
    filter: "img",
    replacement: (_, node) => {
      const isTracker = ["width", "height"].some((side) => {
        const size = Number.parseFloat(node.getAttribute(side) ?? "");
        return size > 0 && size <= 2;
      });
      return isTracker ? "" : image((node.getAttribute("src") ?? "").trim(), node.getAttribute("alt") ?? "");
    },
  });
  converter.addRule("raised-digits", {
    filter: ["sup", "sub"],
    replacement: (content, node) => {
      const text = (node.textContent ?? "").trim();
      const raised = raisedText(text, node.nodeName === "SUP" ? "above" : "below");
      return raised === text ? content : raised;
    },
  });
  converter.addRule("unsafe-links", {
    filter: (node) => node.nodeName === "A" && !leadsOut(node),
    replacement: (content) => content,
  });
  converter.addRule("deep-blocks", {
    filter: (node) => node.hasAttribute(DEEP_MARK),
    replacement: (content) => `\n\n${content.trim()}\n\n`,
  });
  converter.addRule("tables", {
    filter: (node) => node.hasAttribute(TABLE_MARK),
    replacement: (_, node) => tables.take(node.getAttribute(TABLE_MARK)),
  });
  return converter;
}

const leadsOut = (link: Element) => /^\s*(?:https?|mailto):/i.test(link.getAttribute("href") ?? "");

/** What no link of Markdown can hold: blocks, and pictures that don't come from the web. */
const APART =
  "address, article, blockquote, center, dd, div, dl, dt, form, h1, h2, h3, h4, h5, h6, hr, li, ol, p, pre, section, table, " +
  'tbody, td, th, tr, ul, img:not([src^="http"])';

/** Mails put links around whole buttons and cards. There each block gets the link for its own words. */
function divideLink(link: Element): void {
  const divided = new Set<Node>();
  for (const element of all(link, APART)) {
    for (let at: Node | null = element; at && at !== link && !divided.has(at); at = at.parentNode) divided.add(at);
  }
  if (divided.size === 0) return;
  const picture = link.querySelector("img");
  if (picture && !link.textContent?.trim()) {
    const address = link.getAttribute("href") ?? "";
    const words = picture.getAttribute("alt") || URL.parse(address)?.host || address;
    link.appendChild(link.ownerDocument.createTextNode(` ${words}`));
  }
  const divide = (parent: Node) => {
    let part: Node | null = null;
    for (const child of Array.from(parent.childNodes)) {
      if (divided.has(child)) {
        part = null;
        divide(child);
      } else if (part || child.textContent?.trim() || child.nodeName === "IMG") {
        part ??= parent.insertBefore(link.cloneNode(), child);
        part.appendChild(child);
      }
    }
  };
  divide(link);
  while (link.firstChild) link.parentNode?.insertBefore(link.firstChild, link);
  link.remove();
}

/**
 * Newsletters begin with a line that only lists of mails show. Its element stays, as it may be the cell of a table, and so
 * does what is hidden further down: a style may show that elsewhere.
 */
function emptyPreviewLines(document: Document): void {
  const lines: Element[] = [];
  const [accept, reject, skip] = [1, 2, 3];
  const walker = document.createTreeWalker(document, ELEMENTS_AND_TEXTS, (node) => {
    if (node.nodeName === "#text") return WORD.test(node.nodeValue ?? "") ? accept : skip;
    const element = node as Element;
    if (!isHidden(element)) return skip;
    // Whoever hides more than a line means to show it to somebody.
    if (!isLine(element)) return accept;
    lines.push(element);
    return reject;
  });
  // Goes to the first words for readers. A mail without any says what it hides.
  if (walker.nextNode()) for (const line of lines) line.textContent = "";
}

/** A worker has no name for this. */
const ELEMENTS_AND_TEXTS = 5;
const WORD = /[\p{L}\p{N}]/u;
const NOT_DISPLAYED = /(?:^|;)\s*display\s*:\s*none\b/i;
const WITHOUT_SIZE = /(?:^|;)\s*font-size\s*:\s*0(?![.\d])/i;
const MAX_LINE_LETTERS = 500;

function isHidden(element: Element): boolean {
  const style = element.getAttribute("style") ?? "";
  // Layouts take the size from whole columns, to close the gaps between them, and give it back to what these hold.
  const holdsText = () => Array.from(element.children).every(({ nodeName }) => nodeName === "BR");
  return NOT_DISPLAYED.test(style) || (WITHOUT_SIZE.test(style) && holdsText());
}

function isLine(element: Element): boolean {
  const letters = (element.textContent ?? "").replace(/\P{L}+/gu, "");
  return letters.length <= MAX_LINE_LETTERS && !element.querySelector("img");
}

const DEEP_MARK = "data-deep";
/** Each level writes anew all that stands within it, and puts signs before each line. */
const MAX_NESTING = 30;

/** Marks the quotes and lists that stand too deep for signs of their own. */
function markDeepBlocks(document: Document): void {
  for (const element of all(document, `[${DEEP_MARK}]`)) element.removeAttribute(DEEP_MARK);
  const depths = new Map<Element | null | undefined, number>();
  for (const block of all(document, NESTING)) {
    const depth = (depths.get(block.parentElement?.closest(NESTING)) ?? 0) + 1;
    depths.set(block, depth);
    if (depth > MAX_NESTING) block.setAttribute(DEEP_MARK, "");
  }
}

const NESTING = "blockquote, li";

const TABLE_MARK = "data-converted-table";

/**
 * Tables become text from the innermost outwards, each once: mails nest them dozens of levels deep. Where a table was
 * stands a mark with its number.
 */
class ConvertedTables {
  private readonly texts: string[] = [];

  convert(document: Document, converter: TurndownService): void {
    for (const element of all(document, `[${TABLE_MARK}]`)) element.removeAttribute(TABLE_MARK);
    for (const table of all(document, "table").reverse()) {
      const text = emailTableToMarkdown(table, (cell) => converter.turndown(cell as HTMLElement));
      const mark = document.createElement("div");
      mark.setAttribute(TABLE_MARK, String(this.texts.push(text) - 1));
      // What is blank is dropped.
      mark.textContent = text === "" ? "" : "table";
      table.parentNode?.replaceChild(mark, table);
    }
  }

  take(number: string | null): string {
    return `\n\n${this.texts[Number(number)] ?? ""}\n\n`;
  }
}

/** A table of data as a table, and one that only arranges things as paragraphs. */
function emailTableToMarkdown(table: Element, convert: (cell: Element) => string): string {
  const rows = all(table, "tr")
    .map((row) => Array.from(row.children).filter(({ nodeName }) => nodeName === "TD" || nodeName === "TH"))
    .filter((cells) => cells.length > 0);
  const span = (cell: Element, side: string) => Math.max(1, Number.parseInt(cell.getAttribute(side) ?? "", 10) || 1);
  const columnCount = Math.max(
    0,
    ...rows.map((cells) => cells.reduce((sum, cell) => sum + Math.min(span(cell, "colspan"), MAX_SPAN), 0)),
  );
  const isLayout =
    columnCount < 2 ||
    rows.length < 2 ||
    columnCount * rows.length > MAX_SPREAD * rows.flat().length ||
    table.querySelector(`[${TABLE_MARK}]`) !== null ||
    rows.some((cells) => cells.some((cell) => span(cell, "rowspan") > 1));
  if (isLayout) {
    return rows
      .flat()
      .map((cell) => convert(cell).trim())
      .filter(Boolean)
      .join("\n\n");
  }
  const lines = rows.map((cells) => {
    const texts = cells.flatMap((cell) => {
      const text = convert(cell)
        .replace(/(?<!\s)\s*\n\s*/g, " ")
        .replaceAll("|", "\\|")
        .trim();
      return [text, ...Array<string>(Math.min(span(cell, "colspan"), MAX_SPAN) - 1).fill("")];
    });
    return tableLine([...texts, ...Array<string>(columnCount - texts.length).fill("")]);
  });
  return [lines[0], tableLine(Array<string>(columnCount).fill("---")), ...lines.slice(1)].join("\n");
}

/** A table of the web is never wider. */
const MAX_SPAN = 1000;
/** For each cell that is written, the table may have so many. A few cells can claim to be as wide as millions. */
const MAX_SPREAD = 20;

const tableLine = (cells: readonly string[]) => `| ${cells.join(" | ")} |`;
