import { clamp } from "../../shared/clamp";
import { buildElement } from "../../ui/kit/build-element";
import {
  createTextLayer,
  type PageViewport,
  type PDFDocumentProxy,
  type PDFPageProxy,
  pageCountOf,
  type RenderTask,
  wasRenderingCancelled,
} from "../../ui/viewers/pdf/pdf-document";

/** Pages before and after the current one that are drawn ahead. */
const RENDER_RADIUS = 2;
/** Pages further away than this give back their memory. */
const KEPT_RADIUS = 4;
const RENDERS_AT_ONCE = 2;
/** How far below the viewer's top the page begins that counts as the one in view. */
const TOP_LINE = 16;
/** A page needs no more pixels than any screen shows; at a high zoom it would fill the memory. */
const MAX_CANVAS_PIXELS = 2 ** 24;
/** Fonts and pictures that many pages shared are forgotten after so many pages. */
const PAGES_BETWEEN_CLEANUPS = 60;

export interface PageView {
  readonly scale: number;
  /** In degrees: 0, 90, 180 or 270. */
  readonly rotation: number;
}

type PageStatus = "idle" | "queued" | "rendering" | "rendered" | "error";

export interface PageSlot {
  readonly pageIndex: number;
  /** Has the size of the page. */
  readonly element: HTMLElement;
  status: PageStatus;
  /** There once the page was to be drawn: most pages of a long document never are. */
  inside: PageInside | null;
}

interface PageInside {
  readonly surface: HTMLElement;
  readonly highlights: HTMLElement;
}

interface PageSize {
  readonly width: number;
  readonly height: number;
}

interface RenderedSlot extends PageSlot {
  /** At 100 %, where the page isn't like the first. */
  ownSize: PageSize | null;
  canvas: HTMLCanvasElement | null;
  text: HTMLElement | null;
  renderTask: RenderTask | null;
  /** Tells one render of the page from the next. */
  attempt: object | null;
}

export interface PageColumnPorts {
  /** They were tried before. */
  readonly tooComplexPages: ReadonlySet<number>;
  onCurrentPage(pageIndex: number): void;
  /** The page is there and has its size. */
  onRendered(slot: PageSlot): void;
}

export function pageText(pageIndex: number): string {
  return `Page ${pageIndex + 1}`;
}

/** The pages of one document below each other. Only those around the one in view are drawn. */
export class PageColumn {
  private slots: RenderedSlot[] = [];
  private queue: number[] = [];
  private active = 0;
  private current = 0;
  private view: PageView = { scale: 1, rotation: 0 };
  private renderedSinceCleanup = 0;
  private isDestroyed = false;
  private frame = 0;
  private readonly listening = new AbortController();
  private readonly column = buildElement("div", { class: "pdf-pages" });

  private constructor(
    private readonly viewer: HTMLElement,
    private readonly pdf: PDFDocumentProxy,
    /** The first page as it is; the others are taken to be like it until they are drawn. */
    private readonly firstPage: PageViewport,
    private readonly ports: PageColumnPorts,
  ) {}

  static async open(viewer: HTMLElement, pdf: PDFDocumentProxy, ports: PageColumnPorts): Promise<PageColumn> {
    const page = await pdf.getPage(1);
    const firstPage = page.getViewport({ scale: 1 });
    page.cleanup();
    return new PageColumn(viewer, pdf, firstPage, ports);
  }

  /** Lays all pages out, and draws those around `start`. */
  show(view: PageView, start: number): void {
    this.view = view;
    this.slots = Array.from({ length: pageCountOf(this.pdf) }, (_, index) => this.createSlot(index));
    for (const index of this.ports.tooComplexPages) this.giveUp(index);
    this.sizePages();
    this.column.replaceChildren(...this.slots.map(({ element }) => element));
    this.viewer.replaceChildren(this.column);
    this.viewer.addEventListener("scroll", () => this.followScrolling(), { signal: this.listening.signal });
    this.current = clamp(start, 0, this.slots.length - 1);
    if (this.current > 0) this.slots[this.current]?.element.scrollIntoView({ block: "start" });
    this.renderAroundPage(this.current);
  }

  get currentPage(): number {
    return this.current;
  }

  /** Width and height of the first page at 100 %, as it is turned. */
  pageSize(rotation: number): PageSize {
    const { width, height } = this.firstPage;
    return rotation % 180 === 0 ? { width, height } : { width: height, height: width };
  }

  slot(pageIndex: number): PageSlot | null {
    return this.slots[pageIndex] ?? null;
  }

  /** Shows the pages at another size or turned, with the same place in view. What was drawn stays until it is anew. */
  setView(view: PageView): void {
    const top = this.slots[this.current];
    const height = top?.element.offsetHeight ?? 0;
    const offset = top && height > 0 ? (this.viewer.scrollTop - top.element.offsetTop) / height : 0;
    const turned = view.rotation !== this.view.rotation;
    this.view = view;
    for (const slot of this.slots) {
      if (slot.status === "idle") continue;
      this.cancel(slot);
      if (turned) this.empty(slot);
      if (slot.status !== "error") setStatus(slot, "idle");
    }
    this.sizePages();
    if (top) this.viewer.scrollTop = top.element.offsetTop + offset * top.element.offsetHeight;
    this.queue = [];
    this.renderAroundPage(this.current);
  }

  scrollToPage(pageIndex: number, behavior: ScrollBehavior = "smooth"): void {
    const index = clamp(pageIndex, 0, this.slots.length - 1);
    const slot = this.slots[index];
    if (!slot) return;
    const way = this.gentle(behavior, index);
    this.setCurrent(index);
    this.renderAroundPage(index);
    this.viewer.scrollTo({ top: slot.element.offsetTop - TOP_LINE / 2, behavior: way });
  }

  /** Brings a height within a page into view, given as a fraction of the page. */
  scrollToPlace(pageIndex: number, fraction: number, margin: number, behavior: ScrollBehavior): void {
    const slot = this.slots[pageIndex];
    if (!slot) return;
    const way = this.gentle(behavior, pageIndex);
    this.setCurrent(pageIndex);
    this.renderAroundPage(pageIndex);
    const top = slot.element.offsetTop + fraction * slot.element.offsetHeight - margin;
    this.viewer.scrollTo({ top: Math.max(0, top), behavior: way });
  }

  /** Hundreds of pages that fly by tell nobody where they went. */
  private gentle(behavior: ScrollBehavior, pageIndex: number): ScrollBehavior {
    const isNear = Math.abs(pageIndex - this.current) <= KEPT_RADIUS;
    return isNear && !matchMedia("(prefers-reduced-motion: reduce)").matches ? behavior : "instant";
  }

  destroy(): void {
    this.isDestroyed = true;
    cancelAnimationFrame(this.frame);
    this.listening.abort();
    for (const slot of this.slots) this.release(slot);
    this.column.remove();
  }

  private createSlot(pageIndex: number): RenderedSlot {
    const element = document.createElement("section");
    element.className = "pdf-page pdf-page--idle";
    element.dataset.pageIndex = String(pageIndex);
    element.ariaLabel = pageText(pageIndex);
    const nothing = { inside: null, ownSize: null, canvas: null, text: null, renderTask: null, attempt: null };
    return { pageIndex, element, status: "idle", ...nothing };
  }

  private giveUp(pageIndex: number): void {
    const slot = this.slots[pageIndex];
    if (!slot) return;
    this.furnish(slot);
    setStatus(slot, "error");
  }

  private furnish(slot: RenderedSlot): PageInside {
    if (slot.inside) return slot.inside;
    const highlights = buildElement("div", { class: "pdf-highlight-layer" });
    const surface = buildElement("div", { class: "pdf-page-surface" }, highlights);
    slot.element.append(surface, buildElement("span", { class: "pdf-page-label", text: pageText(slot.pageIndex) }));
    slot.inside = { surface, highlights };
    return slot.inside;
  }

  /** The pages take the size of the first from the column, so that a thousand of them are sized in one go. */
  private sizePages(): void {
    const { width, height } = this.pageSize(this.view.rotation);
    const { style } = this.column;
    style.setProperty("--page-width", `${width * this.view.scale}px`);
    style.setProperty("--page-height", `${height * this.view.scale}px`);
    style.setProperty("--total-scale-factor", String(this.view.scale));
    for (const slot of this.slots) if (slot.ownSize) this.sizeAlone(slot, slot.ownSize);
  }

  private sizeAlone({ element }: PageSlot, { width, height }: PageSize): void {
    const { scale, rotation } = this.view;
    const [across, down] = rotation % 180 === 0 ? [width, height] : [height, width];
    element.style.width = `${across * scale}px`;
    element.style.height = `${down * scale}px`;
  }

  private learnSize(slot: RenderedSlot, { width, height }: PageSize): void {
    const first = this.firstPage;
    if (slot.ownSize || (Math.abs(width - first.width) < 0.5 && Math.abs(height - first.height) < 0.5)) return;
    slot.ownSize = { width, height };
    this.sizeAlone(slot, slot.ownSize);
  }

  private followScrolling(): void {
    cancelAnimationFrame(this.frame);
    this.frame = requestAnimationFrame(() => {
      const page = this.pageAtViewerTop();
      if (page === this.current) return;
      this.setCurrent(page);
      this.renderAroundPage(page);
    });
  }

  private setCurrent(pageIndex: number): void {
    if (pageIndex === this.current) return;
    this.current = pageIndex;
    this.ports.onCurrentPage(pageIndex);
  }

  /** The page whose top is nearest to the viewer's. */
  pageAtViewerTop(): number {
    const line = this.viewer.scrollTop + TOP_LINE;
    const topOf = (index: number) => this.slots[index]!.element.offsetTop;
    let low = 0;
    let high = this.slots.length - 1;
    if (high < 0) return this.current;
    while (low < high) {
      const middle = Math.ceil((low + high) / 2);
      if (topOf(middle) <= line) low = middle;
      else high = middle - 1;
    }
    const next = low + 1;
    return next < this.slots.length && topOf(next) - line < line - topOf(low) ? next : low;
  }

  /** Draws the pages around one, that one first, and forgets those far from it. */
  private renderAroundPage(center: number): void {
    const wanted = [center];
    for (let distance = 1; distance <= RENDER_RADIUS; distance += 1) wanted.push(center - distance, center + distance);
    for (const index of this.queue) {
      if (!wanted.includes(index) && this.slots[index]?.status === "queued") setStatus(this.slots[index]!, "idle");
    }
    this.queue = [];
    for (const index of wanted) {
      const slot = this.slots[index];
      if (slot?.status !== "idle" && slot?.status !== "queued") continue;
      setStatus(slot, "queued");
      this.queue.push(index);
    }
    for (const slot of this.slots) {
      if (slot.canvas || slot.attempt) if (Math.abs(slot.pageIndex - center) > KEPT_RADIUS) this.release(slot);
    }
    this.pump();
  }

  private pump(): void {
    // The page that is looked at has the reader to itself.
    const atOnce = () => (this.slots[this.current]?.status === "rendering" ? 1 : RENDERS_AT_ONCE);
    while (this.active < atOnce() && this.queue.length > 0 && !this.isDestroyed) {
      const slot = this.slots[this.queue.shift()!]!;
      this.active += 1;
      void this.render(slot).finally(() => {
        this.active -= 1;
        this.pump();
        this.cleanUp();
      });
    }
  }

  /** The reader keeps what pages have in common, and on the way through a long document that is ever more. */
  private cleanUp(): void {
    if (this.isDestroyed || this.active > 0 || this.renderedSinceCleanup < PAGES_BETWEEN_CLEANUPS) return;
    this.renderedSinceCleanup = 0;
    this.pdf.cleanup().catch(() => {
      // A page has begun to be drawn since; the next time will do.
    });
  }

  private async render(slot: RenderedSlot): Promise<void> {
    const attempt = {};
    slot.attempt = attempt;
    setStatus(slot, "rendering");
    const isCurrent = () => slot.attempt === attempt && !this.isDestroyed;
    const { surface } = this.furnish(slot);
    let page: PDFPageProxy | null = null;
    try {
      page = await this.pdf.getPage(slot.pageIndex + 1);
      if (!isCurrent()) return;
      const { scale, rotation } = this.view;
      const viewport = page.getViewport({ scale, rotation: (page.rotate + rotation) % 360 });
      const canvas = await this.draw(slot, page, viewport);
      if (!isCurrent()) {
        discard(canvas);
        return;
      }
      this.learnSize(slot, page.getViewport({ scale: 1 }));
      discard(slot.canvas);
      slot.canvas = canvas;
      surface.prepend(canvas);
      await this.addText(slot, page, viewport, isCurrent);
      if (!isCurrent()) return;
      setStatus(slot, "rendered");
      this.renderedSinceCleanup += 1;
      this.ports.onRendered(slot);
    } catch (error) {
      if (!isCurrent() || wasRenderingCancelled(error)) return;
      console.error(`[pdf] Page ${slot.pageIndex + 1} failed to render:`, error);
      setStatus(slot, "error");
    } finally {
      if (slot.attempt === attempt) {
        slot.renderTask = null;
        slot.attempt = null;
        if (slot.status === "rendering") setStatus(slot, "idle");
      }
      page?.cleanup();
    }
  }

  private async draw(slot: RenderedSlot, page: PDFPageProxy, shown: PageViewport): Promise<HTMLCanvasElement> {
    const sharpest = Math.sqrt(MAX_CANVAS_PIXELS / (shown.width * shown.height));
    const ratio = Math.min(devicePixelRatio || 1, sharpest);
    const viewport = shown.clone({ scale: shown.scale * ratio });
    const canvas = buildElement("canvas", { class: "pdf-canvas" });
    canvas.width = Math.floor(viewport.width);
    canvas.height = Math.floor(viewport.height);
    slot.renderTask = page.render({ canvas, viewport });
    try {
      await slot.renderTask.promise;
      return canvas;
    } catch (error) {
      discard(canvas);
      throw error;
    }
  }

  private async addText(
    slot: RenderedSlot,
    page: PDFPageProxy,
    viewport: PageViewport,
    isCurrent: () => boolean,
  ): Promise<void> {
    try {
      const text = await createTextLayer(page, viewport);
      if (!isCurrent()) return;
      slot.text?.remove();
      slot.text = text;
      slot.inside?.surface.append(text);
    } catch (error) {
      if (isCurrent()) console.warn(`[pdf] Text layer for page ${slot.pageIndex + 1} failed:`, error);
    }
  }

  private cancel(slot: RenderedSlot): void {
    slot.renderTask?.cancel();
    slot.renderTask = null;
    slot.attempt = null;
  }

  private empty(slot: RenderedSlot): void {
    discard(slot.canvas);
    slot.canvas = null;
    slot.text?.remove();
    slot.text = null;
    slot.inside?.highlights.replaceChildren();
  }

  private release(slot: RenderedSlot): void {
    this.cancel(slot);
    this.empty(slot);
    if (slot.status !== "error") setStatus(slot, "idle");
  }
}

/** Frees the pixels at once: collecting the element may take long. */
function discard(canvas: HTMLCanvasElement | null): void {
  if (!canvas) return;
  canvas.width = 0;
  canvas.height = 0;
  canvas.remove();
}

function setStatus(slot: PageSlot, status: PageStatus): void {
  slot.status = status;
  const shown = status === "queued" ? "idle" : status;
  slot.element.className = `pdf-page pdf-page--${shown}`;
  slot.element.dataset.renderState = status;
}
