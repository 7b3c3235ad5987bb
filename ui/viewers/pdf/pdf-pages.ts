import { buildElement } from "../../kit/build-element";
import { openPdf, type PDFDocumentProxy, PdfWorker, pageCountOf, wasRenderingCancelled } from "./pdf-document";

/** How far from what is in view pages begin to be drawn, in pixels. */
const DRAW_MARGIN = 200;
/** Pages are drawn for a width of the screen; larger ones would cost more than they show in a small view. */
const MAX_WIDTH = 1200;

/** Shows the pages of a PDF below each other, to be looked at. Each is drawn once it comes near to what is in view. */
export async function mountPdfPages(host: HTMLElement, bytes: Uint8Array, signal: AbortSignal): Promise<void> {
  const worker = new PdfWorker();
  worker.onTooComplexPage((index) => {
    host.children[index]?.replaceChildren(buildElement("p", { text: "This page is too complex to be shown." }));
  });
  const opened = await openPdf(worker, bytes, { password: "", signal });
  const { document: pdf } = opened;
  const drawing = new AbortController();
  const letGo = () => {
    drawing.abort();
    void opened.destroy();
  };
  if (signal.aborted) return letGo();
  // Cards come and go while one moves over a canvas. What none of them shows any more would fill the memory.
  signal.addEventListener("abort", letGo, { once: true });
  const first = await pdf.getPage(1);
  const { width, height } = first.getViewport({ scale: 1 });
  if (signal.aborted) return;
  const pages = Array.from({ length: pageCountOf(pdf) }, (_, index) => {
    const page = buildElement("div", { class: "pdf-preview-page", "data-page": index + 1 });
    page.style.aspectRatio = `${width} / ${height}`;
    return page;
  });
  host.replaceChildren(...pages);
  const observer = new IntersectionObserver(
    (entries) => {
      for (const { isIntersecting, target } of entries) {
        if (!isIntersecting) continue;
        observer.unobserve(target);
        drawPage(pdf, target as HTMLElement, drawing.signal).catch((error: unknown) => {
          if (!wasRenderingCancelled(error) && !drawing.signal.aborted) console.warn("A page can't be drawn:", error);
        });
      }
    },
    { root: host, rootMargin: `${DRAW_MARGIN}px` },
  );
  for (const page of pages) observer.observe(page);
  signal.addEventListener("abort", () => observer.disconnect(), { once: true });
}

async function drawPage(pdf: PDFDocumentProxy, place: HTMLElement, signal: AbortSignal): Promise<void> {
  const page = await pdf.getPage(Number(place.dataset["page"]));
  if (signal.aborted) return;
  const size = page.getViewport({ scale: 1 });
  const width = Math.min(MAX_WIDTH, Math.max(place.clientWidth, 1) * Math.max(window.devicePixelRatio, 1) * 1.5);
  const viewport = page.getViewport({ scale: width / size.width });
  const canvas = buildElement("canvas", { width: Math.round(viewport.width), height: Math.round(viewport.height) });
  const task = page.render({ canvas, viewport });
  signal.addEventListener("abort", () => task.cancel(), { once: true });
  await task.promise;
  if (signal.aborted) return;
  place.style.aspectRatio = `${size.width} / ${size.height}`;
  place.replaceChildren(canvas);
}
