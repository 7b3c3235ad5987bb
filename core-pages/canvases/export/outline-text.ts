import { withoutAnchors } from "../../../ui/editor/kit/preview/inline-text";
import type { Fence } from "../../../ui/note/text/fences";
import { classifyMarkdownLine } from "../../../ui/note/text/headings";

/** A note's text as somebody reads it elsewhere: without the marks by which links and mind maps find its blocks. */
export function outlineText(content: string): string {
  let fence: Fence | null = null;
  return content
    .split(/\r\n?|\n/)
    .map((line) => {
      const { fenced, openFence } = classifyMarkdownLine(line, fence);
      fence = openFence;
      return fenced ? line : withoutAnchors(line);
    })
    .join("\n")
    .trim();
}
