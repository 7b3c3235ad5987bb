import { closesFence, type Fence, openFence } from "./fences";

/** Among the containers of a line, a quote. Any other number is how far the text of a list item is indented. */
const QUOTE = 0;
const CODE_INDENT = 4;
/** Deeper signs are text. Every line is held against every container. */
const MAX_DEPTH = 64;

const QUOTE_SIGN = / {0,3}> ?/y;
const ITEM_SIGN = / {0,3}(?:[-*+]|(\d{1,9})[.)])(?: {1,4}(?=\S)| |$)/y;
/** Lines after which no paragraph is open: headings, rules and comments. */
const NO_PARAGRAPH = / {0,3}(?:#{1,6}(?: |$)|([-*_])(?: *\1){2,} *$|<!--)/y;

/**
 * Tells, line after line, what is fenced code, at any depth of lists and quotes. `openFence` is for the
 * structure of a body, where only fences of the outer level count.
 */
export class FencedCodeTracker {
  /** The quotes and list items that are open, from the outside in. Code ends with those it stands in. */
  private readonly containers: number[] = [];
  private fence: Fence | null = null;
  private inParagraph = false;

  /** Whether the next line is fenced code or one of its fences. */
  isCode(written: string): boolean {
    const { containers, fence } = this;
    // Nearly all lines of a long log.
    if (fence && containers.length === 0 && !written.includes(fence.char)) return true;
    if (containers.length === 0 && !/^[\s>*+\-_\d#<`~]/.test(written)) {
      this.inParagraph = !fence && written !== "";
      return fence !== null;
    }
    const line = withoutTabs(written.trimEnd());
    let at = 0;
    let depth = 0;
    for (; depth < containers.length; depth += 1) {
      const next = pastContainer(containers[depth]!, line, at);
      if (next < 0) break;
      at = next;
    }
    if (fence && depth === containers.length) {
      if (closesFence(line.slice(at), fence)) this.fence = null;
      return true;
    }

    const opened: number[] = [];
    while (depth + opened.length < MAX_DEPTH && !matchAt(NO_PARAGRAPH, line, at)) {
      const quote = matchAt(QUOTE_SIGN, line, at);
      const sign = quote ?? matchAt(ITEM_SIGN, line, at);
      if (!sign) break;
      const isEmpty = at + sign[0].length === line.length;
      const interrupts = this.inParagraph && depth === containers.length && opened.length === 0;
      // A sentence may go on in the next line with a year and a full stop.
      if (!quote && interrupts && (isEmpty || Number(sign[1] ?? 1) !== 1)) break;
      opened.push(quote ? QUOTE : sign[0].length + (isEmpty ? 1 : 0));
      at += sign[0].length;
    }
    const text = line.slice(at).trimStart();
    const indent = line.length - at - text.length;
    this.fence = openFence(text);
    // People indent fences as they please. Such code ends, at the latest, where its indentation does.
    if (this.fence && indent >= CODE_INDENT) opened.push(indent - (indent % CODE_INDENT));
    const isText = text !== "" && !this.fence && !matchAt(NO_PARAGRAPH, line, at);
    // The later lines of a paragraph need not repeat the signs of its containers.
    if (isText && this.inParagraph && opened.length === 0) return false;
    containers.splice(depth, containers.length, ...opened);
    this.inParagraph = isText && indent < CODE_INDENT;
    return this.fence !== null;
  }
}

/** Where a line goes on within a container, or -1 when it stands outside. */
function pastContainer(container: number, line: string, at: number): number {
  if (container === QUOTE) return matchAt(QUOTE_SIGN, line, at) ? QUOTE_SIGN.lastIndex : -1;
  if (at === line.length) return at;
  for (let column = at; column < at + container; column += 1) if (line[column] !== " ") return -1;
  return at + container;
}

function matchAt(pattern: RegExp, line: string, at: number): RegExpExecArray | null {
  pattern.lastIndex = at;
  return pattern.exec(line);
}

function withoutTabs(line: string): string {
  if (!line.includes("\t")) return line;
  return line.split("\t").reduce((done, part) => done + " ".repeat(4 - (done.length % 4)) + part);
}
