import { syntaxTree } from "@codemirror/language";
import type { EditorState } from "@codemirror/state";
import { isLinkableDestination } from "../../note/links/link-addresses";
import { extractWikilinks } from "../../note/links/wikilinks";
import type { TextRange } from "./contracts/view-modes";

const PDF_LINK_PREFIX = "quimbel-pdf://";

/** A Markdown link that leads out of the vault, or into a document, and where its label stands. */
export interface LinkSpan extends TextRange {
  readonly labelFrom: number;
  readonly labelTo: number;
}

const LINK = /(?<!!)\[([^[\]\r\n]*)\]\(([^\s()]*(?:\([^\s()]*\)[^\s()]*)*)\)/g;

/** The labelled links of a line that lead out of the vault, outside code. */
export function linksInLine(
  state: EditorState,
  { from: lineStart, text }: { readonly from: number; readonly text: string },
  isWanted = (address: string) => address.startsWith(PDF_LINK_PREFIX) || isLinkableDestination(address),
): LinkSpan[] {
  if (!text.includes("](")) return [];
  return Array.from(text.matchAll(LINK)).flatMap(({ 0: link, 1: label = "", 2: address = "", index }) => {
    const from = lineStart + index;
    if (!isWanted(address) || isCode(state, from)) return [];
    return [{ from, to: from + link.length, labelFrom: from + 1, labelTo: from + 1 + label.length }];
  });
}

/** Every link of a line: the wikilinks, embeds too, and the labelled ones. */
export function allLinksInLine(state: EditorState, line: { readonly from: number; readonly text: string }): LinkSpan[] {
  const wikilinks = extractWikilinks(line.text).map(({ start, end, raw }) => ({
    from: line.from + start,
    to: line.from + end,
    // What stands before a bar isn't shown.
    labelFrom: line.from + end - 2 - raw.length + raw.indexOf("|") + 1,
    labelTo: line.from + end - 2,
  }));
  return [...wikilinks, ...linksInLine(state, line, () => true)];
}

const CODE = new Set(["InlineCode", "FencedCode", "CodeBlock"]);

/** Whether the text at a position is code. */
export function isCode(state: EditorState, position: number): boolean {
  for (let node = syntaxTree(state).resolveInner(position, 1); ; node = node.parent) {
    if (CODE.has(node.name)) return true;
    if (!node.parent) return false;
  }
}
