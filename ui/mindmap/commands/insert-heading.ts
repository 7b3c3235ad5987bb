/*
 * Plans a new heading as a whole new text, or gives a reason why it can't be written. The
 * destination sets the level and the place, the lines around that place decide on blank lines, and
 * the result names the line where the heading then stands.
 */
import { parseAtxHeadingLine } from "../../note/text/headings";
import type { MINDMAP_ROOT_ID } from "../contracts/ids";
import type { MindmapHeadingRecord } from "../contracts/source";
import { isBlankLine, separatesHeadings, takeTextLines } from "./text-lines";

export interface HeadingInsert {
  /** The new heading becomes the destination's last child, or follows its section. */
  readonly relation: "child" | "sibling";
  readonly title?: string;
  /** The id of the new heading's anchor. */
  readonly newBlockId?: string;
}

export type HeadingInsertPlan =
  | { readonly changed: true; readonly content: string; readonly lineStart: number; readonly level: number }
  | { readonly changed: false; readonly reason: "max-depth" | "invalid-new-block-id" };

/** Writes a new heading's line into a text. Blank lines go around it where the note has them around its headings. */
export function planHeadingInsert(
  content: string,
  destination: Pick<MindmapHeadingRecord, "level" | "lineStart" | "sectionEnd"> | typeof MINDMAP_ROOT_ID,
  { relation, title = "", newBlockId }: HeadingInsert,
): HeadingInsertPlan {
  const heading = typeof destination === "string" ? null : destination;
  // Only a child goes deeper, so a sibling of a level 6 heading is still accepted.
  if (heading?.level === 6 && relation === "child") return { changed: false, reason: "max-depth" };
  if (newBlockId !== undefined && !/^[A-Za-z0-9]{2,16}$/.test(newBlockId)) {
    return { changed: false, reason: "invalid-new-block-id" };
  }
  const level = heading ? heading.level + (relation === "child" ? 1 : 0) : 1;
  const anchor = newBlockId === undefined ? "" : `<!--mm:${newBlockId}-->`;
  // Line breaks in a title become single spaces, as a heading has one line. Empty parts drop out:
  // level 2 without a title and with the id "ab" gives "## <!--mm:ab-->".
  const line = ["#".repeat(level), title.replace(/\s+/g, " ").trim(), anchor].filter((part) => part !== "").join(" ");

  const { lines, blank, join } = takeTextLines(content);
  // sectionEnd is the section's last line, so the next one is meant, for a child as for a sibling.
  // The root puts the heading at the end of the text.
  const at = heading ? Math.min(heading.sectionEnd + 1, lines.length) : lines.length;
  const hasBlankLines = separatesHeadings(lines, heading?.lineStart ?? lines.findIndex(isHeadingLine));
  const before = hasBlankLines && at > 0 && !isBlankLine(lines[at - 1]) ? [blank] : [];
  const after = hasBlankLines && at < lines.length && !isBlankLine(lines[at]) ? [blank] : [];
  return {
    changed: true,
    content: join([...lines.slice(0, at), ...before, line + blank, ...after, ...lines.slice(at)]),
    lineStart: at + before.length,
    level,
  };
}

function isHeadingLine(line: string): boolean {
  return parseAtxHeadingLine(line) !== null;
}
