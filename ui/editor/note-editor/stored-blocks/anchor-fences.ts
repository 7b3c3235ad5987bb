import type { EditorState } from "@codemirror/state";
import type { Tree } from "@lezer/common";
import { type BlockFence, isBlockFence } from "../../../note/structure/block-fences";
import { closesFence, openFence } from "../../../note/text/fences";
import { getStructureIndex } from "../../kit/structure/structure-index";
import { findBlockNodes } from "../../live-preview/block-nodes";
import type { Replacement } from "../../live-preview/block-replacements";
import { EDITOR_BLOCKS } from "./editor-blocks";

/** A fence whose body names a block of the note. */
export interface AnchorFence extends Replacement {
  readonly info: BlockFence;
  /** The text between the fence lines. */
  readonly body: string;
}

/** The anchors of a document, in order. Runs on each key, so it reads little more than the first lines of fences. */
export function findAnchorFences(state: EditorState): AnchorFence[] {
  const parsed = parsedFences(state);
  const taken = new Set(parsed.filter(({ info }) => EDITOR_BLOCKS[info].foundBy.includes("parser")));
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
    const info = same?.info ?? infoOf(opening.text);
    if (!isBlockFence(info) || !EDITOR_BLOCKS[info].foundBy.includes("lines")) return [];
    return [same ?? fenceBetween(state, opening.from, doc.line(lineEnd).to, info)];
  });
}

interface ReadFence {
  readonly info: BlockFence;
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
  const fence = openFence(opening);
  // Code without an end runs to the end of the note, and none of that may be hidden.
  if (!isBlockFence(info) || !fence || last.from === first.from || !closesFence(last.text.trimStart(), fence))
    return null;
  return { info, body: fenceBetween(state, first.from, to, info).body, indent };
}

function infoOf(line: string): string {
  return line.replace(/^\s*(?:`+|~+)/, "").trim();
}

function fenceBetween({ doc }: EditorState, from: number, to: number, info: BlockFence): AnchorFence {
  const first = doc.lineAt(from).to + 1;
  const last = doc.lineAt(to).from - 1;
  return { from, to, block: true, info, body: first < last ? doc.sliceString(first, last) : "" };
}
