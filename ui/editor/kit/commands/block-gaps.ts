import type { Line, Text } from "@codemirror/state";
import { openFence } from "../../../note/text/fences";
import { readLineStart } from "../../../note/text/line-start";
import type { TextRange } from "../contracts/view-modes";
import { indentWidth } from "../structure/list-lines";
import { isBlank } from "./list-depth";

// Blocks are told apart by the empty lines between them. Whoever takes one out or puts one in keeps those in order.

/** Headings, the fences of code and comments are "closed": they join no neighbour. */
type LineKind = "item" | "closed" | "rule" | "html" | "quote" | "table" | "words";

function kindOf(text: string): LineKind {
  const { quote, marker, level } = readLineStart(text);
  if (quote !== "") return "quote";
  if (/^ {0,3}(?:([-*_])(?:[ \t]*\1){2,}|--+|=+)\s*$/.test(text)) return "rule";
  if (marker !== "") return "item";
  if (level > 0 || openFence(text) || /^ {0,3}<!--/.test(text)) return "closed";
  if (/^\s*\|/.test(text)) return "table";
  return /^\s*<[!/?a-z]/i.test(text) ? "html" : "words";
}

/** Whether a line is one of a paragraph. */
export function isWords(text: string): boolean {
  return !isBlank(text) && kindOf(text) === "words";
}

/** Whether a line right below another would belong to it, or make something else of it. */
export function joins(above: string, below: string): boolean {
  if (isBlank(above) || isBlank(below)) return false;
  const [upper, lower] = [kindOf(above), kindOf(below)];
  if (upper === "html") return true;
  if (upper === "closed" || upper === "rule") return false;
  // Items of one quote belong together.
  const isItem = lower === "item" || (upper === "quote" && lower === "quote" && readLineStart(below).marker !== "");
  return lower !== "closed" && !isItem;
}

/** A range without the empty lines at its end, which only divide it from what follows. */
export function withoutGap(doc: Text, { from, to }: TextRange): TextRange {
  const first = doc.lineAt(from);
  let last = doc.lineAt(to);
  while (last.number > first.number && isBlank(last.text)) last = doc.line(last.number - 1);
  return { from, to: Math.min(to, last.to) };
}

/** What stands above and below a place between two lines, past the empty ones. */
interface Gap {
  /** Null at the start of the document. */
  readonly above: Line | null;
  /** Null at its end. */
  readonly below: Line | null;
}

function gapBetween(doc: Text, upper: number, lower: number): Gap {
  let [above, below] = [upper, lower];
  while (above >= 1 && isBlank(doc.line(above).text)) above -= 1;
  while (below <= doc.lines && isBlank(doc.line(below).text)) below += 1;
  return { above: above >= 1 ? doc.line(above) : null, below: below <= doc.lines ? doc.line(below) : null };
}

/** Where a block stands with the empty lines around it: put in here, it would stay where it is. */
export function placeOfBlock(doc: Text, block: TextRange): TextRange {
  const { above, below } = gapBetween(doc, doc.lineAt(block.from).number - 1, doc.lineAt(block.to).number + 1);
  return { from: above ? above.to + 1 : 0, to: below ? below.from : doc.length };
}

/** Whether empty lines part a block from its neighbours. The last item of a list still belongs to those above it. */
export function standsApart(doc: Text, block: TextRange): boolean {
  const first = doc.lineAt(block.from);
  const last = doc.lineAt(block.to).number;
  const { above, below } = gapBetween(doc, first.number - 1, last + 1);
  const gaps = [above && first.number - above.number > 1, below && below.number - last > 1];
  return gaps.includes(true) && !(kindOf(first.text) === "item" && gaps.includes(false));
}

/** Takes a block out, and leaves its neighbours as far apart as they were from it. */
export function removalOf(doc: Text, block: TextRange): TextRange & { readonly insert: string } {
  const first = doc.lineAt(block.from);
  const last = doc.lineAt(block.to);
  const { above, below } = gapBetween(doc, first.number - 1, last.number + 1);
  if (!below) {
    // What ends with a line break still does.
    const to = doc.line(doc.lines).length === 0 && last.number < doc.lines ? doc.length - 1 : doc.length;
    return { from: above ? above.to : 0, to: above ? to : doc.length, insert: "" };
  }
  if (!above) return { from: first.from, to: below.from, insert: "" };
  const [gapAbove, gapBelow] = [first.number - above.number - 1, below.number - last.number - 1];
  if (gapAbove + gapBelow === 0) {
    // What was one paragraph around it stays one.
    const isOne = joins(above.text, first.text) && joins(last.text, below.text);
    return { from: first.from, to: below.from, insert: joins(above.text, below.text) && !isOne ? "\n" : "" };
  }
  return gapAbove >= gapBelow
    ? { from: first.from, to: below.from, insert: "" }
    : { from: above.to + 1, to: last.to + 1, insert: "" };
}

/** What to put in at the start of a line, or at the end of the document, so that a block stands there for itself. */
export function insertionOf(
  doc: Text,
  position: number,
  block: string,
  isApart: boolean,
): { readonly insert: string; readonly start: number } {
  const next = doc.lineAt(position);
  // Behind a last line that doesn't end in a line break.
  const isBehindText = next.from < position;
  const { above, below } = gapBetween(
    doc,
    isBehindText ? next.number : next.number - 1,
    isBehindText ? doc.lines + 1 : next.number,
  );
  const isLoose = above && below ? below.number > above.number + 1 : isApart;
  const lines = block.split("\n");
  const [first, last] = [lines[0]!, lines.findLast((line) => !isBlank(line)) ?? ""];
  const isTouchedAbove = above !== null && (isBehindText || above.number === next.number - 1);
  const isItem = kindOf(first) === "item";
  const depth = indentWidth(first);
  const isBetweenItems = above !== null && below !== null && isOfList(above) && isOfList(below);
  // Empty lines between items part two lists where either has none among its own.
  const isBetweenLists =
    isBetweenItems && isLoose && (isTightList(doc, above, -1, depth) || isTightList(doc, below, 1, depth));
  const isApartFrom = (line: Line, beyond: -1 | 1) =>
    isItem && isOfList(line) && (!isBetweenItems || isBetweenLists) ? isLooseList(doc, line, beyond) : isLoose;
  const partAbove = isTouchedAbove && (isApartFrom(above, -1) || joins(above.text, first));
  // Words right above an item look like the head of its list.
  const partBelow =
    below?.number === next.number && (isApartFrom(below, 1) || joins(last, below.text) || joins(below.text, last));
  const start = (isBehindText ? "\n" : "") + (partAbove ? "\n" : "");
  return { insert: start + block + (isBehindText ? "" : "\n") + (partBelow ? "\n" : ""), start: start.length };
}

function isOfList({ text }: Line): boolean {
  return kindOf(text) === "item" || /^\s/.test(text);
}

/** Whether empty lines part the items of the list that ends or begins with a line. */
function isLooseList(doc: Text, line: Line, beyond: -1 | 1): boolean {
  let at = line.number + beyond;
  while (at >= 1 && at <= doc.lines && isBlank(doc.line(at).text)) at += beyond;
  const isInside = at >= 1 && at <= doc.lines && isOfList(doc.line(at));
  return isInside && Math.abs(at - line.number) > 1;
}

/** Whether the item nearest to the end or beginning of a list follows another without an empty line, at `depth` or above. */
function isTightList(doc: Text, line: Line, beyond: -1 | 1, depth: number): boolean {
  for (let at = line.number; at > 1 && at <= doc.lines; at += beyond) {
    const { text } = doc.line(at);
    if (isBlank(text)) continue;
    if (!isOfList(doc.line(at))) return false;
    const isItem = kindOf(text) === "item" && indentWidth(text) <= depth;
    const before = doc.line(at - 1);
    if (isItem && (beyond < 0 || at > line.number)) return !isBlank(before.text) && isOfList(before);
  }
  return false;
}
