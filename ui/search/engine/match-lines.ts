/*
 * Adds to result rows the lines in which the requested tags and mentions stand, with mark tags
 * around them. The inline tags of the index decide first which rows hold any, so that only their
 * notes are read. Other rows, and all assets, come back as the same objects.
 */
import { MARKUP_LINE } from "../../note/text/inline-tags";
import type { SearchIndexPort } from "../index-port";
import type { MatchLine, SearchResultRow } from "../result";
import { escapePattern } from "../term-place";
import type { SearchData } from "./state";

const MAX_LINES = 5;

interface MatchLineSource {
  readonly data: Pick<SearchData, "readNoteBody">;
  readonly index: Pick<SearchIndexPort, "getInlineTags">;
}

/** Gives notes the lines in which the tags and mentions stand that were asked for. */
export async function addMatchLines(
  rows: readonly SearchResultRow[],
  tags: readonly string[],
  mentions: readonly string[],
  source: MatchLineSource,
): Promise<readonly SearchResultRow[]> {
  if (tags.length === 0 && mentions.length === 0) return rows;
  return Promise.all(
    rows.map(async (row) => {
      if (row._asset) return row;
      const inline = source.index.getInlineTags(row.id);
      const heldTags = tags.filter((tag) => inline?.has(tag));
      const heldMentions = mentions.filter((name) => inline?.has(`@${name.replace(/^@/, "")}`));
      if (heldTags.length === 0 && heldMentions.length === 0) return row;
      // A row without its lines is still a result.
      const body = (await source.data.readNoteBody(row.id, { backgroundIo: true }).catch(() => null)) ?? "";
      const names = heldMentions.map((name) => name.replace(/^@/, ""));
      return { ...row, matchLines: [...linesWith("#", heldTags, body), ...linesWith("@", names, body)] };
    }),
  );
}

function linesWith(sign: "#" | "@", names: readonly string[], body: string): MatchLine[] {
  if (names.length === 0) return [];
  const alternatives = names.map(escapePattern).join("|");
  // A name counts only between these borders: "(#work)" matches, "#workshop" and "a#work" don't.
  // The end is a lookahead and uses up nothing, so in "#a #b" the space can still open the second
  // match.
  const pattern = new RegExp(`(^|[\\s(,;:])(${sign}(?:${alternatives}))(?=[\\s.,;:!?)]|$)`, "g");
  const lines: MatchLine[] = [];
  for (const [lineNumber, line] of body.split("\n").entries()) {
    // The limit holds for each sign, so a row can get five lines of tags and five of mentions.
    if (lines.length === MAX_LINES) break;
    if (!line.includes(sign) || MARKUP_LINE.test(line)) continue;
    const marked = line.replace(pattern, "$1<mark>$2</mark>");
    // A line that the replacement left unchanged has no match. Line numbers count from 0 and
    // include skipped lines.
    if (marked !== line) lines.push({ lineNumber, text: marked.trim() });
  }
  return lines;
}
