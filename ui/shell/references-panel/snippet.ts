import { renderInlineMarkdown } from "../../editor/kit/preview/render-markdown";
import { withoutLineStart } from "../../note/text/line-start";

const MARKDOWN_LINK = /(?<![!\\])\[([^[\]]+)\]\([^()\s]*(?:\([^()\s]*\)[^()\s]*)*\)/g;

/** Shows some text of a note as it looks there, but with nothing to click. */
export function renderSnippet(element: HTMLElement, text: string, noteId: string | undefined): void {
  // What makes a line an item, a heading or a quotation means nothing to one that stands alone.
  renderInlineMarkdown(element, withoutLineStart(text).replace(MARKDOWN_LINK, "$1"), {
    ...(noteId !== undefined && { sourceNoteId: noteId }),
    renderLinks: false,
    hideBlockAnchors: true,
  });
}
