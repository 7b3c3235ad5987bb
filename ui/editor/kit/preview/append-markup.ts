import { buildElement } from "../../../kit/build-element";
import { type FormattedText, type InlineMarkup, type MarkedText, scanInlineMarkup } from "./inline-markup";

/** What a place draws itself. Formatting looks the same everywhere. */
export interface MarkupDrawing {
  /** The element of a construct, or null for one that shows as it is written. */
  draw(markup: DrawnMarkup): HTMLElement | null;
  /** Adds text that holds no markup. */
  drawText(parent: HTMLElement, text: string): void;
}

export type DrawnMarkup = Exclude<InlineMarkup, FormattedText | { type: "escape" | "code" }>;

const FORMATS = { strong: "strong", em: "em", strike: "del", highlight: "mark" } as const;

/** Shows a text with its markup: the one way from a line of Markdown to elements. All that is written stays text. */
export function appendMarkup(parent: HTMLElement, text: string, marked: MarkedText, drawing: MarkupDrawing): void {
  let at = marked.from;
  let plain = "";
  for (const part of marked.markup) {
    plain += text.slice(at, part.from);
    at = part.to;
    const shown = part.type === "escape" ? null : createPart(part, text, drawing);
    if (!shown) {
      plain += part.type === "escape" ? part.text : text.slice(part.from, part.to);
      continue;
    }
    if (plain) drawing.drawText(parent, plain);
    plain = "";
    parent.append(shown);
  }
  plain += text.slice(at, marked.to);
  if (plain) drawing.drawText(parent, plain);
}

function createPart(
  part: Exclude<InlineMarkup, { type: "escape" }>,
  text: string,
  drawing: MarkupDrawing,
): HTMLElement | null {
  switch (part.type) {
    case "code":
      return buildElement("code", { text: part.text });
    case "strong":
    case "em":
    case "strike":
    case "highlight": {
      const element = buildElement(FORMATS[part.type], { class: part.type === "highlight" && "md-highlight" });
      if (part.color) {
        element.classList.add("md-highlight--colored");
        element.style.setProperty("--highlight-color", part.color);
      }
      appendMarkup(element, text, part.content, drawing);
      return element;
    }
    default:
      return drawing.draw(part);
  }
}

/** Formats the words of a link, which stand at its end as they were written. */
export function formatLabel(link: HTMLElement, label: string, draw: MarkupDrawing["draw"]): void {
  const marked = scanInlineMarkup(label, { isLabel: true });
  if (marked.markup.length === 0 || !(link.lastChild instanceof Text)) return;
  const words = document.createElement("span");
  appendMarkup(words, label, marked, { draw, drawText: (parent, text) => parent.append(text) });
  link.lastChild.replaceWith(...words.childNodes);
}

const LINE_BREAK = /<br\s*\/?>/i;

/** Adds the text of a table's cell, which has room for one line alone and so names where others begin. */
export function appendCellText(parent: HTMLElement, text: string, appendLine: (line: string) => void): void {
  text.split(LINE_BREAK).forEach((line, index) => {
    if (index > 0) parent.append(document.createElement("br"));
    appendLine(line);
  });
}

/** Keeps a number, a time or a date in one piece, however little room its column has. */
export function keepFigureWhole(cell: HTMLElement, text: string): void {
  cell.style.whiteSpace = /^[^\p{L}]{1,30}$/u.test(text) && /\d/.test(text) ? "nowrap" : "";
}
