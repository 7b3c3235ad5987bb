import type { EditorState } from "@codemirror/state";
import { linksInLine } from "../links-in-line";
import { copiedLines } from "./copied-text";

const MARKERS = { bold: "**", italic: "*", strikethrough: "~~", highlight: "==", code: "`" } as const;

export type InlineMarkupKind = keyof typeof MARKERS;

/** Puts the signs of a format around a text, or takes them away. Blanks around the text stay outside. */
export function toggleInlineMarkup(text: string, kind: InlineMarkupKind | (string & {})): string {
  if (!Object.hasOwn(MARKERS, kind)) return text;
  const marker = MARKERS[kind as InlineMarkupKind];
  const core = text.trim();
  if (core === "") return text;
  const start = text.indexOf(core);
  // Two asterisks are bold. Three are both, and can lose one.
  const isOnlyBold = kind === "italic" && core.startsWith("**") && core.endsWith("**") && !core.startsWith("***");
  const isMarked = core.length > 2 * marker.length && core.startsWith(marker) && core.endsWith(marker) && !isOnlyBold;
  const toggled = isMarked ? core.slice(marker.length, -marker.length) : marker + core + marker;
  return text.slice(0, start) + toggled + text.slice(start + core.length);
}

/** The selected text. A link whose whole label is selected comes whole, as its address can't be seen. */
export function selectedMarkdownWithLinks(state: EditorState, from: number, to: number): string {
  if (from === to) return "";
  const first = state.doc.lineAt(from);
  const last = state.doc.lineAt(to);
  const range = { from, to };
  for (const line of first.number === last.number ? [first] : [first, last]) {
    for (const link of linksInLine(state, line)) {
      if (from > link.labelFrom || to < link.labelTo) continue;
      range.from = Math.min(range.from, link.from);
      range.to = Math.max(range.to, link.to);
    }
  }
  return copiedLines(state, range);
}
