import { syntaxTree } from "@codemirror/language";
import type { EditorState } from "@codemirror/state";
import { isLinkableDestination } from "../../note/links/link-addresses";
import { extractWikilinks } from "../../note/links/wikilinks";
import type { TextRange } from "./contracts/view-modes";
import { linkAddress } from "./structure/link-definitions";

const PDF_LINK_PREFIX = "quimbel-pdf://";

/** A Markdown link that leads out of the vault, or into a document, and where its label stands. */
export interface LinkSpan extends TextRange {
  readonly labelFrom: number;
  readonly labelTo: number;
}

export interface LabelledLink extends LinkSpan {
  readonly address: string;
}

/** The labelled links of a line that lead out of the vault, as the text was parsed. */
export function linksInLine(
  state: EditorState,
  { from, text }: { readonly from: number; readonly text: string },
  isWanted = (address: string) => address.startsWith(PDF_LINK_PREFIX) || isLinkableDestination(address),
): LabelledLink[] {
  return text.includes("](")
    ? labelledLinks(state, { from, text }).filter((link) => !link.isNamed && isWanted(link.address))
    : [];
}

interface ParsedLink extends LabelledLink {
  /** Its address stands elsewhere, under a name. */
  readonly isNamed: boolean;
}

function labelledLinks(
  state: EditorState,
  { from, text }: { readonly from: number; readonly text: string },
): ParsedLink[] {
  const links: ParsedLink[] = [];
  const to = from + text.length;
  syntaxTree(state).iterate({
    from,
    to,
    enter(node) {
      if (node.name !== "Link" || node.from < from || node.to > to) return;
      const labelEnd = node.node.getChildren("LinkMark")[1];
      const address = linkAddress(state, node.node);
      if (!labelEnd || address === null) return;
      const label = { labelFrom: node.from + 1, labelTo: labelEnd.from };
      links.push({ from: node.from, to: node.to, ...label, address, isNamed: !node.node.getChild("URL") });
    },
  });
  return links;
}

/** Every link of a line: the wikilinks, embeds too, and the labelled ones, whose address may stand elsewhere. */
export function allLinksInLine(state: EditorState, line: { readonly from: number; readonly text: string }): LinkSpan[] {
  const wikilinks = extractWikilinks(line.text).map(({ start, end, raw }) => ({
    from: line.from + start,
    to: line.from + end,
    // What stands before a bar isn't shown.
    labelFrom: line.from + end - 2 - raw.length + raw.indexOf("|") + 1,
    labelTo: line.from + end - 2,
  }));
  return line.text.includes("[") ? [...wikilinks, ...labelledLinks(state, line)] : wikilinks;
}

const CODE = new Set(["InlineCode", "FencedCode", "CodeBlock"]);

/** Whether the text at a position is code. */
export function isCode(state: EditorState, position: number): boolean {
  for (let node = syntaxTree(state).resolveInner(position, 1); ; node = node.parent) {
    if (CODE.has(node.name)) return true;
    if (!node.parent) return false;
  }
}
