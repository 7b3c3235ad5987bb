import { pageScale } from "../previews/page-geometry";
import type { InkPage } from "../records/types";
import { mountInkNoteSurface } from "../surface/note-surface";

/** Shows the first rows of a handwritten page, as many as the card has room for. */
export function mountInkCard(host: HTMLElement, noteId: string): { destroy(): void } {
  let page: InkPage | null = null;
  const fit = () => {
    if (!page || host.clientWidth === 0) return;
    surface.setRows(Math.max(1, Math.ceil(host.clientHeight / (page.lineHeight * pageScale(page)))));
  };
  const surface = mountInkNoteSurface(host, noteId, {
    rows: 6,
    editable: false,
    openLinksOnTap: false,
    onState({ sheet }) {
      if (!sheet || sheet.page === page) return;
      page = sheet.page;
      // The first report comes before the surface is there.
      queueMicrotask(fit);
    },
  });
  const sizes = new ResizeObserver(fit);
  sizes.observe(host);
  return {
    destroy() {
      sizes.disconnect();
      surface.destroy();
    },
  };
}
