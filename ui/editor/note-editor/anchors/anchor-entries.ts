import { type EditorState, type Line, StateField, type Text, type Transaction } from "@codemirror/state";
import { LIST_ITEM, type MarkdownBlock, QUOTE, scanMarkdownBlocks } from "../../../note/structure/markdown-blocks";
import type { TextRange } from "../../kit/contracts/view-modes";
import { getStructureIndex } from "../../kit/structure/structure-index";

/** A hidden text at the end of a block: the anchor that links point at, or a heading's tie to the mind map. */
export interface BlockAnchorEntry extends TextRange {
  readonly anchorId: string | null;
  readonly markerId: string | null;
  /** Written as "^id", which counts only after a blank. */
  readonly isPlain: boolean;
  readonly blockFrom: number;
  readonly blockTo: number;
}

const HEADING_MARKER = /<!--mm:([A-Za-z0-9]{2,16})(?: bg=#[\da-fA-F]{6})?-->/;
const HIDDEN_ANCHOR = /<!--\^=[A-Za-z0-9_-]{8,}-->/g;
const PLAIN_ANCHOR = /(?<=^|[ \t])\^[A-Za-z0-9-]+(?=[ \t]*$)/;

/**
 * Where each "^id" begins that was written since the note was opened, as in "x ^2": words like all others until it is
 * opened again. Hidden at once, they would seem lost, and what is typed next would go before them.
 */
export const typedAnchors = StateField.define<readonly number[]>({
  create: () => [],
  update(value, transaction) {
    const { changes, docChanged, newDoc, newSelection } = transaction;
    if (!docChanged) return value;
    const kept = value.map((at) => changes.mapPos(at, 1)).filter((at) => plainAnchorStart(newDoc.lineAt(at)) === at);
    const from = isWritten(transaction) ? plainAnchorStart(newDoc.lineAt(newSelection.main.head)) : null;
    return from === null || kept.includes(from) || wasAnchor(transaction, from) ? kept : [...kept, from];
  },
});

/** Whether the words at the end of a line only look like its anchor. */
export function isTypedAnchor(state: EditorState, line: Line): boolean {
  const from = plainAnchorStart(line);
  return from !== null && state.field(typedAnchors, false)?.includes(from) === true;
}

function plainAnchorStart({ from, text }: Line): number | null {
  const match = text.includes("^") ? PLAIN_ANCHOR.exec(text) : null;
  return match && from + match.index;
}

function isWritten(transaction: Transaction): boolean {
  return ["input.type", "delete", "undo", "redo"].some((event) => transaction.isUserEvent(event));
}

function wasAnchor({ changes, startState: { doc } }: Transaction, from: number): boolean {
  const before = changes.invertedDesc.mapPos(from, 1);
  return plainAnchorStart(doc.lineAt(before)) === before;
}

/** The anchors on the lines that a range touches; without one, those of the whole document. */
export function listBlockAnchors(state: EditorState, from = 0, to = state.doc.length): BlockAnchorEntry[] {
  const typed = state.field(typedAnchors, false) ?? [];
  const entries: BlockAnchorEntry[] = [];
  const last = state.doc.lineAt(to).number;
  const first = state.doc.lineAt(from).number;
  const texts = state.doc.iterLines(first, last + 1);
  for (let number = first; number <= last; number += 1) {
    const text: string = texts.next().value;
    // Hardly any line has an anchor, and only those that may are looked at with what stands around them.
    if (mayHoldAnchor(text)) entries.push(...anchorsOfLine(state, number - 1, text));
  }
  return typed.length > 0 ? entries.filter((entry) => !typed.includes(entry.from)) : entries;
}

function mayHoldAnchor(text: string): boolean {
  return text.includes("<!--^=") || text.includes("<!--mm:") || (text.includes("^") && PLAIN_ANCHOR.test(text));
}

/** Where the anchor of a line stands; `lineStart` is the line's offset. */
export function findAnchorRange(text: string, lineStart: number): TextRange | null {
  const match = [...text.matchAll(HIDDEN_ANCHOR)].at(-1) ?? PLAIN_ANCHOR.exec(text);
  if (!match) return null;
  return { from: lineStart + match.index, to: lineStart + match.index + match[0].length };
}

/** Decorations and filters ask for the same lines of a document, several times for each key. */
const knownAnchors = new WeakMap<Text, Map<number, readonly BlockAnchorEntry[]>>();

function anchorsOfLine(state: EditorState, line: number, text: string): readonly BlockAnchorEntry[] {
  let known = knownAnchors.get(state.doc);
  if (!known) {
    known = new Map();
    knownAnchors.set(state.doc, known);
  }
  let anchors = known.get(line);
  if (!anchors) {
    anchors = readAnchors(state, line, text);
    known.set(line, anchors);
  }
  return anchors;
}

function readAnchors(state: EditorState, line: number, text: string): BlockAnchorEntry[] {
  const lineStart = state.doc.line(line + 1).from;
  const block = blockEndingAt(state, line);
  if (!block) return strayAnchor(state, line, text, lineStart);
  const place = { blockFrom: state.doc.line(block.lineStart + 1).from, blockTo: lineStart + text.length };
  const entries: BlockAnchorEntry[] = [];
  const range = block.anchorId === null ? null : findAnchorRange(text, lineStart);
  const marker = block.kind === "heading" ? HEADING_MARKER.exec(text) : null;
  if (marker && (!range || lineStart + marker.index < range.from)) {
    const from = lineStart + marker.index;
    entries.push({
      anchorId: null,
      markerId: marker[1]!,
      isPlain: false,
      from,
      to: from + marker[0].length,
      ...place,
    });
  }
  if (range) {
    const isPlain = text[range.from - lineStart] === "^";
    entries.push({ anchorId: block.anchorId, markerId: null, isPlain, ...range, ...place });
  }
  return entries;
}

/** The anchor of a paragraph that goes on below it. No link finds it there, but nobody wants to read it either. */
function strayAnchor(state: EditorState, line: number, text: string, lineStart: number): BlockAnchorEntry[] {
  const range = text.includes("<!--^=") ? findAnchorRange(text, lineStart) : null;
  if (!range || getStructureIndex(state).fenced[line] === 1) return [];
  const blockTo = lineStart + text.length;
  return [{ anchorId: null, markerId: null, isPlain: false, ...range, blockFrom: lineStart, blockTo }];
}

/** The block whose last line this is. Reads only the lines that can belong to it, and the next one. */
function blockEndingAt(state: EditorState, line: number): MarkdownBlock | null {
  const { classes, columnsMarkerLineNumbers } = getStructureIndex(state);
  const isApart = (index: number) => {
    if (index < 0 || index >= state.doc.lines || classes.fenced[index] === 1) return true;
    return columnsMarkerLineNumbers.has(index + 1) || state.doc.line(index + 1).text.trim() === "";
  };
  const isBlock = (index: number) => (classes.levels[index] ?? 0) > 0 || LIST_ITEM.test(state.doc.line(index + 1).text);
  if (isApart(line)) return null;
  const isQuote = (index: number) => QUOTE.test(state.doc.line(index + 1).text);
  // Most lines of a long paragraph are told by the next one, without a look at all before.
  const goesOn = !isBlock(line) && !isApart(line + 1) && !isBlock(line + 1) && isQuote(line) === isQuote(line + 1);
  if (goesOn) return null;
  let first = line;
  while (!isBlock(first) && !isApart(first - 1)) first -= 1;
  const end = isApart(line + 1) ? line : line + 1;
  const text = state.sliceDoc(state.doc.line(first + 1).from, state.doc.line(end + 1).to);
  const block = blocksOfText(text).find(({ lineEnd }) => lineEnd === line - first);
  return block ? { ...block, lineStart: block.lineStart + first, lineEnd: line } : null;
}

/** Typing elsewhere leaves the blocks in view as they are. */
const knownBlocks = new Map<string, readonly MarkdownBlock[]>();
const KEPT_BLOCKS = 200;

function blocksOfText(text: string): readonly MarkdownBlock[] {
  let blocks = knownBlocks.get(text);
  if (!blocks) {
    blocks = scanMarkdownBlocks(text);
    if (knownBlocks.size >= KEPT_BLOCKS) knownBlocks.clear();
    knownBlocks.set(text, blocks);
  }
  return blocks;
}
