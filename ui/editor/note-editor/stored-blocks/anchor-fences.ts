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

/** Read from the lines: they are known at once, also in a text that the parser is still at work on. */
const SCANNED: ReadonlySet<string> = new Set(["quimbel-search", "quimbel-aggregate"]);
/** Found by the parser, also in lists, and below code that nothing closes in a list. */
const PARSED: ReadonlySet<string> = new Set(["quimbel-region", "quimbel-aggregate", "quimbel-plugin"]);

/** The anchors of a document, in order. Runs on each key, so it reads the lines of fences alone. */
export function findAnchorFences(state: EditorState): AnchorFence[] {
  const found = [...scanFences(state), ...parsedFences(state)].sort((a, b) => a.from - b.from);
  return found.filter((fence, index) => index === 0 || fence.from >= found[index - 1]!.to);
}

function scanFences(state: EditorState): AnchorFence[] {
  const { doc } = state;
  return getStructureIndex(state).fences.flatMap(({ lineStart, lineEnd, closed }) => {
    const opening = doc.line(lineStart + 1);
    const info = infoOf(opening.text);
    if (!closed || !SCANNED.has(info)) return [];
    return [fenceBetween(state, opening.from, doc.line(lineEnd).to, info)];
  });
}

/** What was read of code that is still the same: its info, or null for other code. */
const known = new WeakMap<Tree, string | null>();

function parsedFences(state: EditorState): AnchorFence[] {
  const { doc } = state;
  return findBlockNodes(state).flatMap(({ tree, name, from, to }) => {
    if (name !== "FencedCode") return [];
    let info = known.get(tree);
    if (info === undefined) {
      const [first, last] = [doc.lineAt(from), doc.lineAt(to)];
      const opening = first.text.slice(from - first.from);
      const fence = openFence(opening);
      // Code without an end runs to the end of the note, and none of that may be hidden.
      const isWhole = fence !== null && last.from > first.from && closesFence(last.text.trimStart(), fence);
      const written = infoOf(opening);
      info = isWhole && PARSED.has(written) ? written : null;
      known.set(tree, info);
    }
    return info === null ? [] : [fenceBetween(state, doc.lineAt(from).from, to, info)];
  });
}

function infoOf(line: string): string {
  return line.replace(/^\s*(?:`+|~+)/, "").trim();
}

function fenceBetween({ doc }: EditorState, from: number, to: number, info: string): AnchorFence {
  const first = doc.lineAt(from).to + 1;
  const last = doc.lineAt(to).from - 1;
  return { from, to, block: true, info, body: first < last ? doc.sliceString(first, last) : "" };
}
