import { closesFence, openFence } from "../../note/text/fences";
import { usualLineEnd } from "../../note/text/line-ends";
import type { MindmapBlockEdit, MindmapBlockRewrite, TypedCode } from "../contracts/text-blocks";

/**
 * A fence that is typed would make code of all that stands below it, headings too. So it gets its end at once, on the next
 * line, where it stays behind what is typed until the person writes that end.
 */
export function withCodeEnd<Edit extends MindmapBlockEdit>(
  rewrite: MindmapBlockRewrite<Edit>,
): MindmapBlockRewrite<Edit> {
  const { content, edit } = rewrite;
  const { code, from, to, prefix } = edit;
  if (edit.multiline) return rewrite;
  const at = endOfLine(content, to);
  const line = content.slice(from - prefix.length, at);
  const next = code?.isInside ? { ...code, isWritten: !endsCode(line, code) } : openedBy(line, content);
  if (!code && !next) return rewrite;
  const end = next?.isWritten ? next.end : "";
  return {
    content: content.slice(0, at) + end + textBehindCode(content, at, code),
    edit: { ...edit, code: next },
  };
}

/** What a line's successor knows of the code that the line has begun, or stands in. */
export function codeBehindLine(line: string, code: TypedCode | undefined): TypedCode | undefined {
  if (!code) return undefined;
  if (code.isInside) return endsCode(line, code) ? undefined : code;
  return { ...code, isInside: openFence(line) !== null };
}

/** The note from the end of an edited line on, without the end of the code that the line has begun. */
export function textBehindCode(content: string, at: number, code: TypedCode | undefined): string {
  const isThere = code?.isWritten === true && content.startsWith(code.end, at);
  return content.slice(isThere ? at + code.end.length : at);
}

/** Where a line ends, before its line break. */
export function endOfLine(text: string, at: number): number {
  const lineFeed = text.indexOf("\n", at);
  if (lineFeed < 0) return text.length;
  return lineFeed > at && text[lineFeed - 1] === "\r" ? lineFeed - 1 : lineFeed;
}

function openedBy(line: string, content: string): TypedCode | undefined {
  const fence = openFence(line);
  if (!fence) return undefined;
  return { end: usualLineEnd(content) + fence.char.repeat(fence.length), isInside: false, isWritten: true };
}

function endsCode(line: string, { end }: TypedCode): boolean {
  return closesFence(line, openFence(end.trimStart())!);
}
