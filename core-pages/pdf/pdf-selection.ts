import type { PdfAnnotation } from "../../ui/editor/kit/interactions/pdf-annotations";
import type { PDFDocumentProxy } from "../../ui/viewers/pdf/pdf-document";
import { type PageRect, toPageRects } from "./highlight-rects";

export type PdfSelection =
  | { readonly ok: true; readonly pageIndex: number; readonly text: string; readonly rects: readonly PageRect[] }
  | { readonly ok: false; readonly message: string };

const refuse = (message: string): PdfSelection => ({ ok: false, message });

/** What is selected in a PDF, as a place on one of its pages. */
export function readPdfSelection(viewer: HTMLElement): PdfSelection {
  const selection = document.getSelection();
  const range = selection && selection.rangeCount > 0 ? selection.getRangeAt(0) : null;
  const text = normalizeSelectedText(selection?.toString() ?? "");
  if (!range || text === "") return refuse("Select text in the PDF first.");
  const ends = [range.startContainer, lastNodeOf(range)].map(elementOf);
  if (!ends.every((end) => viewer.contains(end))) return refuse("Select text inside the PDF viewer.");
  const [page, lastPage] = ends.map((end) => end?.closest<HTMLElement>(".pdf-page"));
  if (!page || page !== lastPage) return refuse("Select text on a single PDF page.");
  if (!ends.every((end) => end?.closest(".pdf-text-layer"))) {
    return refuse("This PDF page has no selectable text yet.");
  }
  const surface = page.querySelector(".pdf-page-surface")?.getBoundingClientRect();
  if (!surface || surface.width === 0 || surface.height === 0) return refuse("This PDF page is still rendering.");
  const rects = toPageRects(boxesOfText(range, page), surface);
  if (rects.length === 0) return refuse("Select text in the PDF first.");
  return { ok: true, pageIndex: Number(page.dataset.pageIndex), text, rects };
}

/** A selection that reaches to the end of a text ends before the first thing after it, which may be the next page. */
function lastNodeOf({ endContainer, endOffset, startContainer, commonAncestorContainer }: Range): Node {
  if (endOffset > 0 || endContainer === startContainer) return endContainer;
  const isInText = (node: Node) => elementOf(node)?.closest(".pdf-text-layer");
  const walker = document.createTreeWalker(commonAncestorContainer, NodeFilter.SHOW_TEXT, (node) =>
    isInText(node) ? NodeFilter.FILTER_ACCEPT : NodeFilter.FILTER_SKIP,
  );
  walker.currentNode = endContainer;
  return walker.previousNode() ?? endContainer;
}

/** Where the selected letters stand. The boxes of the elements around them may be as large as the page. */
function boxesOfText(range: Range, page: HTMLElement): DOMRect[] {
  const walker = document.createTreeWalker(page.querySelector(".pdf-text-layer") ?? page, NodeFilter.SHOW_TEXT);
  const boxes: DOMRect[] = [];
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    if (!range.intersectsNode(node)) continue;
    const part = document.createRange();
    part.selectNodeContents(node);
    if (node === range.startContainer) part.setStart(node, range.startOffset);
    if (node === range.endContainer) part.setEnd(node, range.endOffset);
    boxes.push(...part.getClientRects());
  }
  return boxes;
}

function elementOf(node: Node): Element | null {
  return node instanceof Element ? node : node.parentElement;
}

/** Lines end where the page did, in the middle of sentences and of words. */
export function normalizeSelectedText(text: string): string {
  return text
    .replace(/(\p{L})[-\u00AD\u2010][^\S\n]*\n\s*(?=\p{Ll})/gu, "$1")
    .replace(/\s+/g, " ")
    .trim();
}

/** Whether the page that an annotation names still holds its text. */
export async function standsIn(document: PDFDocumentProxy, annotation: PdfAnnotation | null): Promise<boolean> {
  const text = lettersOf(annotation?.text ?? "");
  if (!annotation || text === "" || annotation.pageIndex >= document.numPages) return false;
  const page = await document.getPage(annotation.pageIndex + 1);
  const { items } = await page.getTextContent();
  return lettersOf(items.map((item) => ("str" in item ? item.str : "")).join("")).includes(text);
}

/** What stays of a text however its lines are broken and its words divided. */
function lettersOf(text: string): string {
  return text.normalize("NFKC").replace(/[\s\-\u00AD\u2010]+/g, "");
}

/**
 * Keeps a selection where the pointer is. The texts of a page lie apart from each other, and a browser takes the
 * space between them for the end of the page. An empty block behind the text last reached catches that.
 */
export function steadySelection(viewer: HTMLElement, signal: AbortSignal): void {
  const guard = document.createElement("div");
  guard.className = "pdf-selection-guard";
  let before: Range | null = null;
  viewer.addEventListener(
    "pointerup",
    () => {
      guard.remove();
      before = null;
    },
    { signal },
  );
  document.addEventListener(
    "selectionchange",
    () => {
      const selection = document.getSelection();
      const range = selection && selection.rangeCount > 0 ? selection.getRangeAt(0) : null;
      if (!range || range.collapsed || !viewer.contains(range.commonAncestorContainer)) {
        guard.remove();
        before = null;
        return;
      }
      const isStartMoving =
        before !== null &&
        (range.compareBoundaryPoints(Range.END_TO_END, before) === 0 ||
          range.compareBoundaryPoints(Range.START_TO_END, before) === 0);
      const reached = elementOf(isStartMoving ? range.startContainer : lastNodeOf(range));
      const layer = reached?.closest(".pdf-text-layer");
      if (reached && layer && reached !== layer && reached !== guard) {
        if (isStartMoving) reached.before(guard);
        else reached.after(guard);
      }
      before = range.cloneRange();
    },
    { signal },
  );
}
