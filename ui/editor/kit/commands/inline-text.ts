import type { EditorState } from "@codemirror/state";
import { type InlineMarkupKind, stripMarkupOf } from "../formatting/strip-markup";
import { linksInLine } from "../links-in-line";
import { copiedLines } from "./copied-text";

const MARKERS: Readonly<Record<InlineMarkupKind, string>> = {
  bold: "**",
  italic: "*",
  strikethrough: "~~",
  highlight: "==",
  code: "`",
};

/** Puts the signs of a format around a text, or takes them away. Blanks around the text stay outside. */
export function toggleInlineMarkup(text: string, kind: InlineMarkupKind | (string & {})): string {
  if (!isInlineMarkup(kind)) return text;
  const marker = MARKERS[kind];
  const core = text.trim();
  if (core === "") return text;
  const start = text.indexOf(core);
  // Words that have the format already would lose it by a second pair of signs.
  const toggled = hasInlineMarkup(core, kind)
    ? core.slice(marker.length, -marker.length)
    : marker + stripMarkupOf(core, kind) + marker;
  return text.slice(0, start) + toggled + text.slice(start + core.length);
}

/** Whether one pair of a format's signs stands around all of a text, and not around some of its words alone. */
export function hasInlineMarkup(text: string, kind: InlineMarkupKind | (string & {})): boolean {
  if (!isInlineMarkup(kind)) return false;
  const marker = MARKERS[kind];
  const core = text.trim();
  // Two asterisks are bold. Three are both, and can lose one.
  const isOnlyBold = kind === "italic" && core.startsWith("**") && core.endsWith("**") && !core.startsWith("***");
  if (core.length <= 2 * marker.length || !core.startsWith(marker) || !core.endsWith(marker) || isOnlyBold)
    return false;
  const inside = core.slice(marker.length, -marker.length);
  return kind === "italic" ? !/(?<!\*)\*(?!\*)/.test(inside) : !inside.includes(marker);
}

function isInlineMarkup(kind: string): kind is InlineMarkupKind {
  return Object.hasOwn(MARKERS, kind);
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
