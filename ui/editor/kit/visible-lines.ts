import type { EditorState, Text } from "@codemirror/state";
import type { TextRange } from "./contracts/view-modes";
import { isCrowded } from "./markdown/long-text";
import type { LineRecord } from "./structure/fenced-lines";

/** What is drawn of an editor's text: all that it shows, or a part of it. */
export interface TextInView {
  readonly state: EditorState;
  readonly visibleRanges: readonly TextRange[];
}

/** Everything that draws lines asks for the same ones, at each key. */
const known = new WeakMap<readonly TextRange[], { readonly doc: Text; readonly lines: readonly LineRecord[] }>();

/** What is in view without lines that are full of signs: to draw each of them would take forever. */
export function withoutCrowdedLines({ state, visibleRanges }: TextInView): TextInView {
  const crowded = visibleLines({ state, visibleRanges }).filter(({ text }) => isCrowded(text));
  if (crowded.length === 0) return { state, visibleRanges };
  const ranges = visibleRanges.flatMap((range) => {
    const parts: TextRange[] = [];
    let { from } = range;
    for (const line of crowded) {
      if (line.to < from || line.from > range.to) continue;
      if (line.from > from) parts.push({ from, to: line.from - 1 });
      from = line.to + 1;
    }
    return from <= range.to ? [...parts, { from, to: range.to }] : parts;
  });
  return { state, visibleRanges: ranges };
}

/** The lines in view, each once, top to bottom. */
export function visibleLines({ state, visibleRanges }: TextInView): readonly LineRecord[] {
  let found = known.get(visibleRanges);
  if (found?.doc !== state.doc) {
    found = { doc: state.doc, lines: readLines(state.doc, visibleRanges) };
    known.set(visibleRanges, found);
  }
  return found.lines;
}

function readLines(doc: Text, visibleRanges: readonly TextRange[]): LineRecord[] {
  const lines: LineRecord[] = [];
  for (const { from, to } of visibleRanges) {
    const last = doc.lineAt(to).number;
    let number = Math.max(doc.lineAt(from).number, (lines.at(-1)?.number ?? 0) + 1);
    if (number > last) continue;
    let start = doc.line(number).from;
    for (const text of doc.iterLines(number, last + 1)) {
      lines.push({ from: start, to: start + text.length, number, text });
      start += text.length + 1;
      number += 1;
    }
  }
  return lines;
}
