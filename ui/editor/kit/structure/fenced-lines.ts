import { syntaxTree } from "@codemirror/language";
import type { EditorView } from "@codemirror/view";
import { closesFence, type Fence, openFence } from "../../../note/text/fences";
import type { TextRange } from "../contracts/view-modes";

/** A line of the editor. `number` counts from 1. */
export interface LineRecord extends TextRange {
  readonly number: number;
  readonly text: string;
}

/** The starts of those lines that are fenced code. What the parser hasn't reached is read from the text. */
export function collectFencedLineStarts(view: EditorView, lines: readonly LineRecord[]): Set<number> {
  const starts = new Set<number>();
  const first = lines[0];
  const last = lines.at(-1);
  if (!first || !last) return starts;
  const { doc } = view.state;
  syntaxTree(view.state).iterate({
    from: first.from,
    to: last.to,
    enter(node) {
      if (node.name !== "FencedCode") return;
      const end = Math.min(doc.lineAt(node.to).number, last.number);
      for (let number = Math.max(doc.lineAt(node.from).number, first.number); number <= end; number += 1) {
        starts.add(doc.line(number).from);
      }
      return false;
    },
  });
  let fence: Fence | null = null;
  for (const line of lines) {
    if (starts.has(line.from)) continue;
    if (fence) {
      starts.add(line.from);
      if (closesFence(line.text, fence)) fence = null;
    } else {
      fence = openFence(line.text);
      if (fence) starts.add(line.from);
    }
  }
  return starts;
}

/** The matches of a global pattern that touch none of the excluded ranges. `offset` is where the text begins. */
export function* matchesOutsideRanges(
  pattern: RegExp,
  text: string,
  offset: number,
  excluded: readonly TextRange[],
): Generator<RegExpExecArray> {
  pattern.lastIndex = 0;
  for (let match = pattern.exec(text); match; match = pattern.exec(text)) {
    const from = offset + match.index;
    const to = from + match[0].length;
    const obstacle = excluded.find((range) => range.from < to && range.to > from);
    if (!obstacle) {
      const next = match[0] === "" ? match.index + 1 : pattern.lastIndex;
      yield match;
      pattern.lastIndex = next;
      continue;
    }
    const skipTo = obstacle.from <= from ? obstacle.to - offset : match.index + 1;
    pattern.lastIndex = Math.max(skipTo, match.index + 1);
  }
}
