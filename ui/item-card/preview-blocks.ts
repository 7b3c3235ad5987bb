import { withoutLineStart } from "../note/text/line-start";

const LINE_SPAN = "canvas-markdown-line";
/** The attribute that tells on which line of the note's text a shown block begins, counted from 0. */
export const BLOCK_LINE_ATTRIBUTE = "data-canvas-block-line";

/** The parts in which a long text is shown hold blocks as the container does, and so do columns. */
const PLACES = [":scope", ":scope > .md-part", ".md-column"];
const KINDS = `p, p > .${LINE_SPAN}, h1, h2, h3, h4, h5, h6, ul > li, ol > li, blockquote, .md-code-block, .md-custom-code, .md-mermaid, table`;
const BLOCKS = PLACES.flatMap((place) => KINDS.split(", ").map((kind) => `${place} > ${kind}`)).join(", ");

/** Lets pointer gestures on what can be pressed or typed into belong to it, not to the card around it. */
export function markInteractiveNoDrag(container: HTMLElement): void {
  const interactive =
    'a, button, input, select, textarea, iframe, [contenteditable="true"], [role="button"], .md-wikilink';
  for (const element of container.querySelectorAll(interactive)) element.classList.add("nodrag");
}

/** Marks each block of a rendered text with its line, so that a block can be taken from a card. */
export function tagMarkdownSourceLines(container: HTMLElement, source: string): void {
  const lines = source.split("\n").map(plainLineText);
  let cursor = 0;
  for (const block of container.querySelectorAll<HTMLElement>(BLOCKS)) {
    if (block.localName === "p" && block.querySelector(`:scope > .${LINE_SPAN}`)) continue;
    const tagged = block.getAttribute(BLOCK_LINE_ATTRIBUTE);
    if (tagged !== null) {
      cursor = Number(tagged) + 1;
      continue;
    }
    const line = sourceLineOf(block, lines, cursor);
    if (line === null) continue;
    if (block.localName === "p" && block.querySelector(":scope > br")) {
      const spans = splitAtBreaks(block);
      spans.forEach((span, index) => {
        span.setAttribute(BLOCK_LINE_ATTRIBUTE, String(line + index));
      });
      cursor = line + spans.length;
    } else {
      block.setAttribute(BLOCK_LINE_ATTRIBUTE, String(line));
      cursor = line + 1;
    }
  }
}

function sourceLineOf(block: HTMLElement, lines: readonly string[], cursor: number): number | null {
  const text = collapse(block.textContent ?? "").replace(/^\[[ xX]\]\s*/, "");
  if (text === "") return null;
  const known = block.dataset["markdownSourceLine"];
  if (known !== undefined) return Number(known);
  for (let index = cursor; index < lines.length; index += 1) {
    const line = lines[index]!;
    if (line !== "" && (text.startsWith(line) || line.startsWith(text))) return index;
  }
  return null;
}

/** A line of a note without the signs that a reader doesn't see. */
function plainLineText(line: string): string {
  return collapse(
    withoutLineStart(line)
      .replace(/(?<!\s)\s+#+\s*$/, "")
      .replace(/<!--mm:[a-z\d]{2,16}(?: bg=#[\da-f]{6})?-->/gi, "")
      .replace(/<!--\^=[\w-]{8,}-->/g, "")
      .replace(/\s\^[a-z\d-]+\s*$/i, "")
      .replace(/[*_~`=]/g, ""),
  );
}

function collapse(text: string): string {
  return text.replace(/\s+/g, " ").trim();
}

/** Gives each line of a paragraph an element of its own. */
function splitAtBreaks(paragraph: HTMLElement): HTMLElement[] {
  const spans = [newLine()];
  for (const node of [...paragraph.childNodes]) {
    if (node instanceof HTMLBRElement) spans.push(newLine());
    else spans.at(-1)!.append(node);
  }
  paragraph.replaceChildren(...spans);
  return spans;
}

function newLine(): HTMLElement {
  const span = document.createElement("span");
  span.className = LINE_SPAN;
  return span;
}
