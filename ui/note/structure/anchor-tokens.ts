import { FencedCodeTracker } from "../text/code-blocks";
import { parseAtxHeadingLine } from "../text/headings";
import { withoutReturn } from "../text/source-lines";

/** An anchor as it stands in the text: as a hidden comment, or as "^id" at the end of a line. */
export interface AnchorToken {
  readonly id: string;
  readonly format: "quimbel" | "obsidian";
  readonly token: string;
  readonly line: number;
  readonly from: number;
  readonly to: number;
}

const COMMENT_ANCHOR = /<!--\^=([A-Za-z0-9_-]{8,})-->/g;
const CARET_ANCHOR = /(?:^|[ \t])\^([A-Za-z0-9-]+)[ \t]*$/;
const COMMENT_ID = /^[A-Za-z0-9_-]{8,}$/;
/** Any such line opens or closes code here, whatever fence is open. */
const FENCE_TOGGLE = /^(?:`{3,}|~{3,})/;

export function writeBlockAnchor(id: string): string {
  return `<!--^=${id}-->`;
}

/**
 * Where a line gets a new anchor: at its end, but within "## Closed ##". Behind them, the last signs would belong to the
 * heading's name.
 */
export function newAnchorOffset(line: string): number {
  const text = withoutReturn(line);
  const heading = parseAtxHeadingLine(text);
  return heading?.text && heading.contentTo < text.trimEnd().length ? heading.contentTo : text.length;
}

/** The id of the anchor that a block's last line carries. A comment goes before "^id". */
export function trailingAnchorId(line: string): string | null {
  if (!line.includes("^")) return null;
  return [...line.matchAll(COMMENT_ANCHOR)].at(-1)?.[1] ?? CARET_ANCHOR.exec(withoutReturn(line))?.[1] ?? null;
}

/** Every anchor outside fenced code, by id. */
export function collectAnchorTokens(
  lines: readonly string[],
  starts: readonly number[],
): ReadonlyMap<string, readonly AnchorToken[]> {
  const found = new Map<string, AnchorToken[]>();
  const add = (id: string, format: AnchorToken["format"], token: string, line: number, offset: number) => {
    const from = (starts[line] ?? 0) + offset;
    const tokens = found.get(id) ?? [];
    tokens.push({ id, format, token, line, from, to: from + token.length });
    found.set(id, tokens);
  };
  let fenced = false;
  lines.forEach((text, line) => {
    if (FENCE_TOGGLE.test(text)) {
      fenced = !fenced;
      return;
    }
    if (fenced || !text.includes("^")) return;
    for (const match of text.matchAll(COMMENT_ANCHOR)) add(match[1] ?? "", "quimbel", match[0], line, match.index);
    const id = CARET_ANCHOR.exec(withoutReturn(text))?.[1];
    if (id !== undefined) add(id, "obsidian", `^${id}`, line, text.lastIndexOf(`^${id}`));
  });
  return found;
}

/**
 * Turns "^id" at the end of lines into hidden comments. Ids too short for a comment stay as they are: links
 * name them, and they work in this form too. With `lines`, only those that are among them are converted.
 */
export function convertPlainBlockIds(body: string, lines?: ReadonlySet<string>): string {
  if (!body.includes("^")) return body;
  const fences = new FencedCodeTracker();
  const converted = body.split("\n").map((line) => {
    const id = fences.isCode(line) ? undefined : CARET_ANCHOR.exec(withoutReturn(line))?.[1];
    if (id === undefined || !COMMENT_ID.test(id) || lines?.has(withoutReturn(line)) === false) return line;
    const at = line.lastIndexOf(`^${id}`);
    return line.slice(0, at) + writeBlockAnchor(id) + line.slice(at + id.length + 1);
  });
  return converted.join("\n");
}
