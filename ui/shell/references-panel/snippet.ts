import type { LinkData } from "../../editor/kit/preview/ports";
import { renderInlineMarkdown } from "../../editor/kit/preview/render-markdown";
import { withoutLineStart } from "../../note/text/line-start";

const MARKDOWN_LINK = /(?<![!\\])\[([^[\]]+)\]\([^()\s]*(?:\([^()\s]*\)[^()\s]*)*\)/g;

/** Shows some text of a note as it looks there, but with nothing to click. */
export function renderSnippet(
  links: LinkData | null,
  element: HTMLElement,
  text: string,
  noteId: string | undefined,
): void {
  // What makes a line an item, a heading or a quotation means nothing to one that stands alone.
  // An exclamation mark at the end of a link's words must not make a picture of the link behind it.
  const words = withoutLineStart(text).replace(MARKDOWN_LINK, (_, label: string) => label.replace(/!$/, "\\!"));
  renderInlineMarkdown(element, words, {
    dataModule: links,
    ...(noteId !== undefined && { sourceNoteId: noteId }),
    renderLinks: false,
    hideBlockAnchors: true,
  });
}
