import type { EditorState } from "@codemirror/state";
import type { FoldRange } from "../kit/contracts/structure";
import { type CalloutLine, parseCalloutLine, parseQuotePrefix, type QuotePrefix } from "../kit/markdown/callouts";
import { getStructureIndex } from "../kit/structure/structure-index";

/** A line of a quote: its signs, its header if it begins a callout, and the innermost callout it stands in. */
export interface QuoteLine {
  readonly quote: QuotePrefix;
  readonly header: CalloutLine | null;
  /** Null in a plain quote. */
  readonly type: string | null;
}

export interface CalloutTracker {
  /** Makes the tracker ready for the line of this number. */
  seed(lineNumber: number): void;
  /** What the next line is; null outside quotes. */
  update(text: string): QuoteLine | null;
  /** The same, without going on. */
  peek(text: string): QuoteLine | null;
}

export interface EnclosingCallout {
  readonly lineFrom: number;
  readonly header: CalloutLine;
  readonly to: number;
}

interface TrackedLine {
  readonly line: QuoteLine | null;
  /** The type of the callout that was last begun at each depth. */
  readonly types: readonly (string | undefined)[];
}

const OUTSIDE_QUOTES: TrackedLine = { line: null, types: [] };

/** Follows quotes line by line, and knows in which callouts each line stands. */
export function createCalloutTracker(state: EditorState): CalloutTracker {
  let { types } = OUTSIDE_QUOTES;
  const step = (text: string): TrackedLine => {
    const quote = parseQuotePrefix(text);
    if (!quote) return OUTSIDE_QUOTES;
    const next = types.slice(0, quote.depth + 1);
    const header = parseCalloutLine(text);
    if (header) next[header.depth] = header.type;
    const type = next.findLast((known) => known !== undefined) ?? null;
    return { line: { quote, header, type }, types: next };
  };
  const update = (text: string) => {
    const next = step(text);
    types = next.types;
    return next.line;
  };
  return {
    seed(lineNumber) {
      types = OUTSIDE_QUOTES.types;
      for (let number = runStart(state, lineNumber); number < lineNumber; number += 1) update(lineText(state, number));
    },
    update,
    peek: (text) => step(text).line,
  };
}

/** The text of a line as far as quotes go: what stands in fenced code is none, nor is a line beyond the ends. */
export function lineText(state: EditorState, lineNumber: number): string {
  return getStructureIndex(state).fenced[lineNumber - 1] === 0 ? state.doc.line(lineNumber).text : "";
}

function runStart(state: EditorState, lineNumber: number): number {
  let first = lineNumber;
  while (first > 1 && parseQuotePrefix(lineText(state, first - 1))) first -= 1;
  return first;
}

/** The innermost callout around the line at a position. */
export function findEnclosingCallout(state: EditorState, position: number): EnclosingCallout | null {
  const line = state.doc.lineAt(position);
  const quote = parseQuotePrefix(lineText(state, line.number));
  if (!quote) return null;
  const headers: ({ number: number; header: CalloutLine } | undefined)[] = [];
  for (let number = runStart(state, line.number); number <= line.number; number += 1) {
    const text = lineText(state, number);
    headers.length = Math.min(headers.length, (parseQuotePrefix(text)?.depth ?? 0) + 1);
    const header = parseCalloutLine(text);
    if (header) headers[header.depth] = { number, header };
  }
  const found = headers.findLast((entry) => entry !== undefined);
  if (!found) return null;
  const last = lastLineOfCallout(state, line.number, found.header.depth);
  return { lineFrom: state.doc.line(found.number).from, header: found.header, to: state.doc.line(last).to };
}

/** What folding the callout hides whose header is the line at a position. */
export function calloutFoldRange(state: EditorState, position: number): FoldRange | null {
  const line = state.doc.lineAt(position);
  const header = parseCalloutLine(lineText(state, line.number));
  if (!header) return null;
  const last = lastLineOfCallout(state, line.number, header.depth);
  return last === line.number ? null : { from: line.to, to: state.doc.line(last).to };
}

function lastLineOfCallout(state: EditorState, lineNumber: number, depth: number): number {
  let last = lineNumber;
  while (last < state.doc.lines && (parseQuotePrefix(lineText(state, last + 1))?.depth ?? 0) >= depth) last += 1;
  return last;
}
