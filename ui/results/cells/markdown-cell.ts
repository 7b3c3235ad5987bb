/*
 * Renders a Markdown text into a cell by one of two ways. A single line without a block marker
 * goes through the inline renderer; anything else, or any text with `block` set, goes through the
 * full one.
 */
import type { TickTask } from "../../editor/kit/preview/render-blocks";
import { renderInlineMarkdown, renderMarkdown } from "../../editor/kit/preview/render-markdown";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";

export interface MarkdownCellOptions {
  readonly vault: VaultDataLayer;
  /** Keeps a single paragraph as one. */
  readonly block?: boolean;
  readonly sourceNoteId?: string;
  readonly tickTask?: TickTask;
}

/** What a line needs to be more than running text. */
const BLOCK_START = /^[^\S\n]*(?:[-*+>#|]|\d+[.)]|```|~~~|\$\$)/m;

/** Shows a text as Markdown in a cell. */
export function renderMarkdownCell(element: HTMLElement, markdown: string, options: MarkdownCellOptions): void {
  const { vault, block = false, sourceNoteId, tickTask } = options;
  const context = { dataModule: vault, ...(sourceNoteId && { sourceNoteId }) };
  // The test is loose on purpose of speed over nothing else: `1.5 km` matches as `1.` does and
  // takes the full way too.
  if (!block && !markdown.includes("\n") && !BLOCK_START.test(markdown)) {
    renderInlineMarkdown(element, markdown, context);
    return;
  }
  void renderMarkdown(element, markdown, {
    ...context,
    interactive: tickTask !== undefined,
    tickTask: tickTask ?? null,
  });
  // Without `block`, a lone paragraph gives its content straight to the cell. Two paragraphs or a
  // list stay as they are.
  const [only] = element.children;
  if (!block && element.children.length === 1 && only instanceof HTMLParagraphElement) {
    only.replaceWith(...only.childNodes);
  }
}
