import type { EditorState } from "@codemirror/state";
import type { Tree } from "@lezer/common";
import { closesFence, openFence } from "../../../note/text/fences";
import { getStructureIndex } from "../../kit/structure/structure-index";
import { findBlockNodes } from "../../live-preview/block-nodes";
import type { Replacement } from "../../live-preview/block-replacements";

/** A fence whose body names a block of the note. */
export interface AnchorFence extends Replacement {
  readonly info: string;
  /** The text between the fence lines. */
  readonly body: string;
}

/**
 * Read from the lines: they are known at once, also in a text that the parser is still at work on. Below code that
 * nothing closes, no line is known to be a fence.
 */
const SCANNED: ReadonlySet<string> = new Set(["quimbel-search", "quimbel-aggregate"]);
/** Found by the parser, also in lists, and below code that only the end of a list closes. */
const PARSED: ReadonlySet<string> = new Set(["quimbel-region", "quimbel-aggregate", "quimbel-plugin"]);

/** The anchors of a document, in order. Runs on each key, so it reads little more than the first lines of fences. */
export function findAnchorFences(state: EditorState): AnchorFence[] {
  const parsed = parsedFences(state);
  const taken = new Set(parsed.filter(({ info }) => PARSED.has(info)));
  for (const fence of scanFences(state, new Map(parsed.map((fence) => [fence.from, fence])))) taken.add(fence);
  const found = [...taken].sort((a, b) => a.from - b.from);
  return found.filter((fence, index) => index === 0 || fence.from >= found[index - 1]!.to);
}

/** `known` has what the parser has found, by where it begins. */
function scanFences(state: EditorState, known: ReadonlyMap<number, AnchorFence>): AnchorFence[] {
  const { doc } = state;
  return getStructureIndex(state).fences.flatMap(({ lineStart, lineEnd, closed }) => {
    if (!closed) return [];
    const opening = doc.line(lineStart + 1);
    const same = known.get(opening.from);
    if (same) return SCANNED.has(same.info) ? [same] : [];
    const info = infoOf(opening.text);
    return SCANNED.has(info) ? [fenceBetween(state, opening.from, doc.line(lineEnd).to, info)] : [];
  });
}

interface ReadFence {
  readonly info: string;
  readonly body: string;
  /** How far the code begins behind the start of its line. */
  readonly indent: number;
}

/** What was read of code that is still the same; null for code that names no block. */
const read = new WeakMap<Tree, ReadFence | null>();

function parsedFences(state: EditorState): AnchorFence[] {
  return findBlockNodes(state).flatMap(({ tree, name, from, to }) => {
    if (name !== "FencedCode") return [];
    let fence = read.get(tree);
    if (fence === undefined) {
      fence = readFence(state, from, to);
      read.set(tree, fence);
    }
    return fence ? [{ from: from - fence.indent, to, block: true, info: fence.info, body: fence.body }] : [];
  });
}

function readFence(state: EditorState, from: number, to: number): ReadFence | null {
  const [first, last] = [state.doc.lineAt(from), state.doc.lineAt(to)];
  const indent = from - first.from;
  const opening = first.text.slice(indent);
  const info = infoOf(opening);
  const fence = SCANNED.has(info) || PARSED.has(info) ? openFence(opening) : null;
  // Code without an end runs to the end of the note, and none of that may be hidden.
  if (!fence || last.from === first.from || !closesFence(last.text.trimStart(), fence)) return null;
  return { info, body: fenceBetween(state, first.from, to, info).body, indent };
}

function infoOf(line: string): string {
  return line.replace(/^\s*(?:`+|~+)/, "").trim();
}

function fenceBetween({ doc }: EditorState, from: number, to: number, info: string): AnchorFence {
  const first = doc.lineAt(from).to + 1;
  const last = doc.lineAt(to).from - 1;
  return { from, to, block: true, info, body: first < last ? doc.sliceString(first, last) : "" };
}
