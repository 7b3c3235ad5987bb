import type { MindmapAnchorFormat } from "../contracts/source";

/** An anchor as it stands in a line. */
export interface AnchorToken {
  readonly id: string;
  readonly format: MindmapAnchorFormat;
  readonly token: string;
  /** Where it begins in the line. */
  readonly offset: number;
  /** The branch's colour that a mind map's anchor carries, or null. */
  readonly color: string | null;
}

const HIDDEN_ANCHOR = /<!--(?:\^=([A-Za-z0-9_-]{8,})|mm:([A-Za-z0-9]{2,16})(?: bg=(#[\dA-Fa-f]{6}))?)-->/g;
const PLAIN_ANCHOR = /(?:^|[ \t])\^([A-Za-z0-9-]+)[ \t]*$/;

/** The anchors of a line from left to right. */
export function anchorsInLine(line: string): AnchorToken[] {
  const tokens: AnchorToken[] = [];
  if (line.includes("<!--")) {
    for (const { 0: token, 1: link, 2: node, 3: color = null, index: offset } of line.matchAll(HIDDEN_ANCHOR)) {
      if (link === undefined) tokens.push({ id: node!, format: "mindmap", token, offset, color });
      else tokens.push({ id: link, format: "quimbel", token, offset, color: null });
    }
  }
  const id = line.includes("^") ? PLAIN_ANCHOR.exec(line)?.[1] : undefined;
  if (id !== undefined) {
    tokens.push({ id, format: "obsidian", token: `^${id}`, offset: line.lastIndexOf(`^${id}`), color: null });
  }
  return tokens;
}

/** The colour of a heading's branch, or null. */
export function branchColorOf(tokens: readonly AnchorToken[]): string | null {
  return tokens.find(({ color }) => color !== null)?.color ?? null;
}

/** A line or a heading's text as people read it. */
export function withoutAnchors(text: string): string {
  let kept = "";
  let at = 0;
  for (const { token, offset } of anchorsInLine(text)) {
    // The blanks that set the anchor apart go with it.
    kept += text.slice(at, offset).trimEnd();
    at = offset + token.length;
  }
  return (kept + text.slice(at)).trim();
}
