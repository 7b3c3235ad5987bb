import type { EditorState } from "@codemirror/state";

/** The inside of a link as it can stand on a line: between the cells of a table the bar needs a backslash. */
export function linkForLine(state: EditorState, position: number, inner: string): string {
  return /^\s*\|/.test(state.doc.lineAt(position).text) ? inner.replace(/(?<!\\)\|/, "\\|") : inner;
}
