import type { Text } from "@codemirror/state";
import type { Fence } from "../../../note/text/fences";
import { classifyMarkdownLine } from "../../../note/text/headings";

/** A line that explains a footnote, and a mark in the text that refers to one. */
export const FOOTNOTE_DEFINITION = /^ {0,3}\[\^([^\]\s]+)\]:/;
export const FOOTNOTE_REFERENCE = /\[\^([^\]\s]+)\](?!:)/g;

const indexes = new WeakMap<Text, ReadonlyMap<string, number>>();

/** On which line, counted from 0, each footnote of a document is explained. */
export function footnoteDefinitionIndex(doc: Text): ReadonlyMap<string, number> {
  let index = indexes.get(doc);
  if (!index) {
    const found = new Map<string, number>();
    for (const { text, line } of linesWithFootnotes(doc)) {
      const label = FOOTNOTE_DEFINITION.exec(text)?.[1];
      if (label !== undefined && !found.has(label)) found.set(label, line);
    }
    index = found;
    indexes.set(doc, index);
  }
  return index;
}

/** The first line, counted from 0, that refers to a footnote. */
export function findFootnoteReferenceLine(doc: Text, label: string): number | null {
  for (const { text, line } of linesWithFootnotes(doc)) {
    for (const match of text.matchAll(FOOTNOTE_REFERENCE)) if (match[1] === label) return line;
  }
  return null;
}

function* linesWithFootnotes(doc: Text): Generator<{ readonly text: string; readonly line: number }> {
  let fence: Fence | null = null;
  let line = 0;
  for (const text of doc.iterLines()) {
    const { fenced, openFence } = classifyMarkdownLine(text, fence);
    fence = openFence;
    if (!fenced && text.includes("[^")) yield { text, line };
    line += 1;
  }
}
