import type { Line, Text } from "@codemirror/state";
import { readLineStart } from "../../../note/text/line-start";
import { indentWidth, LIST_LEVEL_WIDTH, parseListLine } from "../structure/list-lines";

export function isBlank(text: string): boolean {
  return text.trim() === "";
}

/** The blanks that a line begins with. */
export function indentationOf(text: string): string {
  return /^[ \t]*/.exec(text)![0];
}

/**
 * What the items below an item begin with: the same as those that it has, or else a step as it is taken elsewhere in
 * its list. Between lists of two blanks, an item with four would hold those that follow it.
 */
export function childIndentation(doc: Text, item: Line): string {
  const own = indentationOf(item.text);
  const below = itemsFrom(doc, item.number, 1);
  const child = below.next().value;
  if (child !== undefined && indentWidth(child) > indentWidth(own)) return child;
  const step = stepAmong(own, itemsFrom(doc, item.number, -1)) ?? stepAmong(child ?? own, below);
  if (step === "\t") return own + step;
  // Text below a number stands behind it, or it isn't below it.
  const least = readLineStart(item.text).marker.length + 1;
  return own + " ".repeat(Math.max(step?.length ?? LIST_LEVEL_WIDTH, least));
}

/** The indentation of the items of a list above or below one of its lines, nearest first. */
function* itemsFrom(doc: Text, start: number, direction: 1 | -1): Generator<string, undefined> {
  for (let number = start + direction; number >= 1 && number <= doc.lines; number += direction) {
    const { text } = doc.line(number);
    if (parseListLine(text)) yield indentationOf(text);
    else if (!isBlank(text) && indentWidth(text) === 0) return;
  }
}

/** The blanks by which the first two neighbours of different depth differ. */
function stepAmong(start: string, indentations: Iterable<string>): string | null {
  let before = start;
  for (const indentation of indentations) {
    const [shorter, longer] = [before, indentation].sort((a, b) => a.length - b.length) as [string, string];
    const step = longer.startsWith(shorter) ? longer.slice(shorter.length) : "";
    if (step === "\t" || /^ {1,4}$/.test(step)) return step;
    before = indentation;
  }
  return null;
}

/** A line that stands further right by so many columns, or further left. */
export function shiftIndentation(line: string, delta: number, usesTabs = line.startsWith("\t")): string {
  if (isBlank(line)) return line;
  const width = Math.max(0, indentWidth(line) + delta);
  const tabs = usesTabs ? Math.floor(width / LIST_LEVEL_WIDTH) : 0;
  return "\t".repeat(tabs) + " ".repeat(width - tabs * LIST_LEVEL_WIDTH) + line.slice(indentationOf(line).length);
}
