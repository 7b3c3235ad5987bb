import { decodeReadable } from "../../../shared/decode-readable";

/**
 * Two versions of the same lines, both kept in the note between marker lines until somebody chooses.
 * Line indexes count from 0; the authors are empty where nobody is known.
 */
export interface ClashBlock {
  readonly id: string;
  readonly startLine: number;
  readonly otherLine: number;
  readonly endLine: number;
  readonly firstBy: string;
  readonly secondBy: string;
}

export const CLASH_MARKER_TEXT = "quimbel:clash-";

const MARKER = /^<!-- quimbel:clash-(start v=1|other|end) id=([A-Za-z0-9]{6,16})(?: by=([^\s<>]*))? -->(.*)$/;

/** A marker line without its line end. The author's name is encoded, so that it can't end the comment. */
export function writeClashMarker(kind: "start" | "other" | "end", id: string, author = ""): string {
  const version = kind === "start" ? " v=1" : "";
  const by = author && kind !== "end" ? ` by=${encodeURIComponent(author.toWellFormed())}` : "";
  return `<!-- quimbel:clash-${kind}${version} id=${id}${by} -->`;
}

/** What somebody wrote behind a marker that had lost its line break, as in a file that another program has trimmed. */
export function textBehindMarker(line: string): string {
  const behind = line.slice(line.indexOf("-->") + 3);
  return behind.trim() === "" ? "" : behind;
}

/** Where the first complete block of a text begins. Most texts have none, and aren't cut into lines. */
export function firstClashLine(text: string | undefined): number | undefined {
  return text?.includes(CLASH_MARKER_TEXT) ? parseClashBlocks(text.split("\n"))[0]?.startLine : undefined;
}

/**
 * The complete blocks of a note, top to bottom. Markers that belong to none are ordinary lines. What stands behind the last
 * marker of a block is text below it.
 */
export function parseClashBlocks(lines: readonly string[]): ClashBlock[] {
  const blocks: ClashBlock[] = [];
  let open: { id: string; startLine: number; otherLine: number | null; firstBy: string; secondBy: string } | null =
    null;
  lines.forEach((line, index) => {
    const match = line.includes(CLASH_MARKER_TEXT) ? MARKER.exec(line) : null;
    if (!match) return;
    const [, kind = "", id = "", author = "", behind = ""] = match;
    if (kind !== "end" && behind.trim() !== "") return;
    if (kind.startsWith("start")) {
      open = { id, startLine: index, otherLine: null, firstBy: decodeReadable(author), secondBy: "" };
    } else if (open?.id !== id) {
      // A marker of some other block stands in one of the versions, as text.
    } else if (kind === "other" && open.otherLine === null) {
      open = { ...open, otherLine: index, secondBy: decodeReadable(author) };
    } else if (kind === "end" && open.otherLine !== null) {
      blocks.push({ ...open, otherLine: open.otherLine, endLine: index });
      open = null;
    }
  });
  return blocks;
}
