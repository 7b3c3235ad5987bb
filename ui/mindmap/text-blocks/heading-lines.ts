import { joins } from "../../editor/kit/commands/block-gaps";
import { newAnchorOffset } from "../../note/structure/anchor-tokens";
import { newNodeAnchorId } from "../../note/structure/ensure-block-anchor";
import { parseAtxHeadingLine, rewriteHeadingLevel } from "../../note/text/headings";
import { withoutReturn } from "../../note/text/source-lines";
import { anchorsInLine } from "../source/anchors-in-line";

// Lines are given and returned without their line ends.

/** A stretch of a line. */
export interface Columns {
  readonly from: number;
  readonly to: number;
}

/** Makes a heading of a block's line; `words` is where its text stands. Null for a level that no heading has. */
export function headingFromBlock(line: string, words: Columns, level: number): string | null {
  return isHeadingLevel(level) ? `${"#".repeat(level)} ${line.slice(words.from)}` : null;
}

/** Gives a heading another level. Null when the line is no heading, or no heading has that level. */
export function withHeadingLevel(line: string, level: number): string | null {
  return isHeadingLevel(level) ? rewriteHeadingLevel(line, level) : null;
}

function isHeadingLevel(level: number): boolean {
  return Number.isInteger(level) && level >= 1 && level <= 6;
}

/**
 * A heading as a line of text, with a blank line where it would run into the lines above and below it. "" without words.
 */
export function textFromHeading(line: string, above = "", below = ""): string {
  const text = wordsOfHeading(line);
  const isParted = (upper: string, lower: string) => joins(withoutReturn(upper), withoutReturn(lower));
  return (isParted(above, text) ? "\n" : "") + text + (isParted(text, below) ? "\n" : "");
}

/** Anchors that links may lead to stay; the map's own, which only headings have, goes. */
function wordsOfHeading(line: string): string {
  let text = parseAtxHeadingLine(line)?.text ?? "";
  for (const { format, token } of anchorsInLine(text)) {
    if (format === "mindmap") text = text.replace(token, "").replace(/(?<! ) {2,}(?=\S)/, " ");
  }
  return text.trim();
}

/** Where the words of a heading stand in its line; null without any, or with an anchor among them. */
export function headingWords(line: string): Columns | null {
  const heading = parseAtxHeadingLine(line);
  if (!heading) return null;
  const { contentFrom: from, contentTo } = heading;
  const anchors = anchorsInLine(line);
  const end = Math.min(contentTo, anchors[0]?.offset ?? contentTo);
  const to = from + line.slice(from, end).trimEnd().length;
  const behind = anchors.reduce((rest, { token }) => rest.replace(token, ""), line.slice(to, contentTo));
  return to > from && behind.trim() === "" ? { from, to } : null;
}

const MAP_ANCHOR = /<!--mm:([A-Za-z\d]{2,16})( bg=#[\dA-Fa-f]{6})?-->/;
const COLOURED_ANCHORS = /(<!--mm:[A-Za-z\d]{2,16}) bg=#[\dA-Fa-f]{6}-->/g;
/** A link's anchor at the end of a line, which other programs look for only there. */
const LAST_ANCHOR = /(?<![ \t])[ \t]*(?:<!--\^=[\w-]{8,}-->|(?<=^|[ \t])\^[A-Za-z\d-]+)[ \t]*$/;

/**
 * Writes a branch's colour, "#rrggbb" or null, into its heading's line. A line without an anchor of the map gets one; its
 * id joins `usedIds`.
 */
export function withBranchColour(line: string, colour: string | null, usedIds: Set<string>): string {
  // Two devices may each have given the heading an anchor, and any of them may have the colour.
  const plain = line.replace(COLOURED_ANCHORS, "$1-->");
  if (colour === null) return plain;
  const own = MAP_ANCHOR.exec(plain);
  if (own) return plain.replace(own[0], `<!--mm:${own[1]} bg=${colour}-->`);
  const id = newNodeAnchorId((candidate) => usedIds.has(candidate));
  usedIds.add(id);
  return insertAnchor(line, `<!--mm:${id} bg=${colour}-->`);
}

/** Gives a heading's line an anchor of the map with this id, in place of the one it has. The colour stays. */
export function withMapAnchor(line: string, id: string): string {
  const own = MAP_ANCHOR.exec(line);
  return own ? line.replace(own[0], `<!--mm:${id}${own[2] ?? ""}-->`) : insertAnchor(line, `<!--mm:${id}-->`);
}

function insertAnchor(line: string, anchor: string): string {
  const at = LAST_ANCHOR.exec(line)?.index ?? newAnchorOffset(line);
  return `${line.slice(0, at).trimEnd()} ${anchor}${line.slice(at)}`;
}

/** "#rrggbb" in small letters; null for anything else. */
export function normalizeBranchColour(colour: string | null | undefined): string | null {
  return typeof colour === "string" && /^#[\da-f]{6}$/i.test(colour) ? colour.toLowerCase() : null;
}
