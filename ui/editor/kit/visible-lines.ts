import type { EditorView } from "@codemirror/view";
import type { LineRecord } from "./structure/fenced-lines";

/** The lines in view, each once, top to bottom. */
export function visibleLines({ state, visibleRanges }: EditorView): LineRecord[] {
  const lines: LineRecord[] = [];
  for (const { from, to } of visibleRanges) {
    const last = state.doc.lineAt(to).number;
    for (
      let number = Math.max(state.doc.lineAt(from).number, (lines.at(-1)?.number ?? 0) + 1);
      number <= last;
      number++
    ) {
      const line = state.doc.line(number);
      lines.push({ from: line.from, to: line.to, number, text: line.text });
    }
  }
  return lines;
}
