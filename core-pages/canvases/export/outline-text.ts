import { withoutAnchors } from "../../../ui/editor/kit/preview/inline-text";
import { closesFence, type Fence, openFence } from "../../../ui/note/text/fences";

/** A note's text as somebody reads it elsewhere: without the marks by which links and mind maps find its blocks. */
export function outlineText(content: string): string {
  let fence: Fence | null = null;
  return content
    .split(/\r\n?|\n/)
    .map((line) => {
      if (fence) {
        if (closesFence(line, fence)) fence = null;
        return line;
      }
      fence = openFence(line);
      return fence ? line : withoutAnchors(line);
    })
    .join("\n")
    .trim();
}
