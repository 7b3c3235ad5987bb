import { renderInlineMarkdown } from "../../editor/kit/preview/render-markdown";

/** What makes a line an item, a heading or a quotation. It means nothing to a line that stands alone. */
const LINE_MARKER = /^(?:>\s*)*(?:#{1,6}\s+|(?:[-*+]|\d+[.)])\s+(?:\[.\]\s+)?)?/;
const MARKDOWN_LINK = /(?<![!\\])\[([^[\]]+)\]\([^()\s]*(?:\([^()\s]*\)[^()\s]*)*\)/g;

/** Shows some text of a note as it looks there, but with nothing to click. */
export function renderSnippet(element: HTMLElement, text: string, noteId: string | undefined): void {
  renderInlineMarkdown(element, text.replace(LINE_MARKER, "").replace(MARKDOWN_LINK, "$1"), {
    ...(noteId !== undefined && { sourceNoteId: noteId }),
    renderLinks: false,
    hideBlockAnchors: true,
  });
}
