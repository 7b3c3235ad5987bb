/*
 * Mounts a handwriting surface in a card and fits its number of rows to the card's height.
 * fillCard does the measuring and runs after a change of page or mode, of the host's size, or of
 * the view's zoom.
 */
import type { InkCardPreview, InkCardPreviewOptions } from "../../item-card/ink-preview";
import type { InkPage } from "../../records/ink/types";
import { pageScale } from "../previews/page-geometry";
import { mountInkNoteSurface } from "../surface/note-surface";

const FIRST_ROWS = 6;

/** Shows as many rows of a handwritten page as the card has room for. */
export function mountInkCard(
  host: HTMLElement,
  noteId: string,
  { editable = false, onRows, onWriting }: InkCardPreviewOptions,
): InkCardPreview {
  let page: InkPage | null = null;
  let isWriting = false;
  let zoom = 1;
  let rows = FIRST_ROWS;
  const fillCard = () => {
    // A host without width isn't laid out, so its height would say nothing.
    if (host.clientWidth === 0) return;
    const height = host.clientHeight - surface.element.querySelector<HTMLElement>(".ink-input")!.offsetTop;
    surface.setEditHeight(height);
    if (!page) return;
    // Rounded up, so that a row cut off at the bottom still fills the card: a height of 250 with
    // rows of 40 gives 7.
    rows = Math.max(1, Math.ceil(height / (page.lineHeight * pageScale(page, zoom))));
    surface.setRows(rows);
  };
  const surface = mountInkNoteSurface(host, noteId, {
    rows: FIRST_ROWS,
    editable,
    hoverToEdit: editable,
    openLinksOnTap: false,
    onState({ mode, sheet, rowCount }) {
      if (rowCount !== null) onRows?.(rowCount);
      const hasTools = mode !== "preview";
      // Reports that change neither the page object nor whether tools are out need no new
      // measuring.
      if (hasTools === isWriting && (!sheet || sheet.page === page)) return;
      isWriting = hasTools;
      onWriting?.(isWriting);
      page = sheet?.page ?? page;
      // The first report comes before the surface is there.
      queueMicrotask(fillCard);
    },
  });
  surface.element.classList.add("ink-surface--embedded");
  // Two quick dots of a pen are no wish to open the note.
  surface.element.addEventListener("dblclick", (event) => isWriting && event.stopPropagation());
  const sizes = new ResizeObserver(fillCard);
  sizes.observe(host);
  return {
    setView(view) {
      ({ zoom } = view);
      surface.setView(view);
      fillCard();
    },
    visibleRows: () => rows,
    destroy() {
      sizes.disconnect();
      surface.destroy();
    },
  };
}
