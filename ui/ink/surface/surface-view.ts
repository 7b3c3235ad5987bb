import { clamp } from "../../../shared/clamp";
import { buildElement } from "../../kit/build-element";
import { scrollerOf } from "../../kit/scroller";
import { INK_LIMITS } from "../../records/ink/constants";
import { inkEncodedSize, inkRoom } from "../../records/ink/ink-document";
import { inkTableSize } from "../../records/ink/sheet-versions";
import type { InkPointSample, InkSheet } from "../../records/ink/types";
import type { InkGesturePreview } from "../contracts/edit-controller";
import type { InkBounds, InkPoint } from "../contracts/geometry";
import type { InkLayout } from "../contracts/layout";
import type { InkLinkDecoration } from "../contracts/links";
import type { InkPan, InkViewPlacement } from "../contracts/pen-input";
import type { InkRenderer, InkWetRenderer } from "../contracts/renderer";
import type { InkEditingSession, InkSessionState } from "../contracts/session";
import type { InkSurfaceMode } from "../contracts/surface";
import { uniteBounds } from "../geometry/bounds";
import { inkLinkDecorations } from "../links/decorations";
import { INK_ROW_HEIGHT, inkPaper, pageScale, wrapWidthForView } from "../previews/page-geometry";
import { createInkRenderer } from "../renderers/ink-renderer";
import { createInkWetRenderer } from "../renderers/wet-renderer";
import { resolveInkTheme } from "../toolbar/theme";
import {
  BACKING_BYTES,
  BYTES_PER_PIXEL,
  DEFAULT_EDIT_HEIGHT,
  DEFAULT_PREVIEW_ROWS,
  FEW_STROKES,
  FLASH_MS,
  FOLLOW_BELOW,
  FOLLOW_DELAY_MS,
  FOLLOW_TARGET,
  MAX_EDIT_HEIGHT,
  MAX_ZOOM,
  MIN_EDIT_HEIGHT,
  MIN_ZOOM,
  NEARLY_FULL,
  NEARLY_FULL_REARM,
  OVERSCROLL,
  REVEAL_MARGIN,
  SCROLL_MS,
} from "./constants";
import { type HeldPlace, heightOfPlace, holdPlace } from "./held-place";
import { LayoutCache } from "./layout-cache";
import { SurfaceOverlay } from "./overlay";
import { SidewaysBar } from "./sideways-bar";
import { clippingAncestors, type VisibleBand, visibleBand } from "./visible-band";

/** What the view draws, asked for anew at each pass. */
export interface ViewContent {
  readonly mode: InkSurfaceMode;
  readonly sheet: InkSheet | null;
  readonly session: InkEditingSession | null;
  readonly state: InkSessionState | null;
  readonly selection: InkBounds | null;
  readonly gesture: InkGesturePreview | null;
}

export interface ViewPorts {
  /** Outside editing the wheel belongs to whatever holds the page. */
  readonly isInert: boolean;
  content(): ViewContent;
  /** The rows are about to wrap at another width: the writing in progress has to find its place first. */
  settle(wrapWidth: number): void;
  isPointerDown(): boolean;
  isMissing(link: InkLinkDecoration): boolean;
  notify(text: string): void;
  /** Whether there is no memory for what is in view. */
  onCapacity(isFull: boolean): void;
  /** After each pass; null when nothing is seen. */
  onDrawn(place: DrawnPlace | null): void;
}

/** In sheet units, so that it holds at any width. */
export interface PlaceOnPage {
  readonly y: number;
  readonly zoom: number;
  /** The words at that height, which stand elsewhere on a page of another width. */
  readonly held: HeldPlace | null;
}

/** Where the page was drawn last. */
export interface DrawnPlace {
  readonly band: VisibleBand;
  readonly transform: InkViewPlacement;
}

type Reveal = { readonly kind: "bookmark" | "link"; readonly id: string };

/** Draws the part of a sheet that is in view, and moves the page under the pen. */
export class SurfaceView {
  /** What the pen writes on. */
  readonly input = buildElement("div", {
    class: "ink-input",
    tabindex: "0",
    role: "application",
    "aria-label": "Handwritten page",
  });
  readonly sideways = new SidewaysBar((by) => this.moveSideways(this.transform.x - by));
  readonly layouts = new LayoutCache();
  private readonly band = buildElement("div", { class: "ink-band", "aria-hidden": "true" });
  private readonly overlay = new SurfaceOverlay();
  private readonly ink: InkRenderer;
  private readonly wet: InkWetRenderer;
  private readonly endings = new AbortController();
  private readonly themes: MutationObserver;

  private transform: InkViewPlacement = { scale: 1, x: 0, y: 0 };
  private setting = { firstRow: 0, zoom: 1 };
  /** What the last change of the width kept in view, for the next one, as long as nobody moves the page. */
  private kept: { readonly place: HeldPlace; readonly y: number } | null = null;
  private rows = DEFAULT_PREVIEW_ROWS;
  private editHeight = DEFAULT_EDIT_HEIGHT;
  private clipping: readonly HTMLElement[] | null = null;
  private predictions: readonly InkPointSample[] = [];
  private reveal: Reveal | null = null;
  /** Where reading began. Whoever hasn't scrolled since finds the page again as it was. */
  private readAt: { readonly place: PlaceOnPage; readonly scrollTop: number } | null = null;
  /** Where reading begins once the page is drawn for it. */
  private toRead: { readonly place: PlaceOnPage; readonly foundAt: number | null } | null = null;
  private flashing: { readonly link: string | null; readonly box: InkBounds | null } | null = null;
  private isNearlyFull = false;
  private isShown = false;
  private frame = 0;
  private scrolling = 0;
  private followTimer = 0;
  private flashTimer = 0;

  constructor(private readonly ports: ViewPorts) {
    this.input.append(this.band);
    this.ink = createInkRenderer(this.band);
    this.wet = createInkWetRenderer(this.band);
    this.band.append(this.overlay.element);
    // The page takes its place before it is read: what lies below it mustn't jump.
    this.setInputHeight(this.rows * INK_ROW_HEIGHT);
    const { signal } = this.endings;
    const draw = () => this.schedule();
    window.addEventListener("scroll", draw, { capture: true, passive: true, signal });
    window.addEventListener("resize", draw, { signal });
    this.themes = new MutationObserver(draw);
    this.themes.observe(document.documentElement, { attributes: true });
  }

  destroy(): void {
    this.endings.abort();
    this.themes.disconnect();
    cancelAnimationFrame(this.frame);
    cancelAnimationFrame(this.scrolling);
    clearTimeout(this.followTimer);
    clearTimeout(this.flashTimer);
    this.ink.destroy();
    this.wet.destroy();
  }

  /** Out of sight, a surface holds no pixels. */
  setShown(isShown: boolean): void {
    this.isShown = isShown;
    this.clipping = null;
    this.schedule();
  }

  setRows(rows: number): void {
    if (rows === this.rows) return;
    this.rows = rows;
    if (!this.ports.content().sheet) this.setInputHeight(rows * INK_ROW_HEIGHT);
    this.schedule();
  }

  setEditHeight(height: number): void {
    this.editHeight = clamp(height, MIN_EDIT_HEIGHT, MAX_EDIT_HEIGHT);
    this.schedule();
  }

  setView(view: { readonly firstRow: number; readonly zoom: number }): void {
    this.setting = view;
    this.schedule();
  }

  setPredictions(samples: readonly InkPointSample[]): void {
    this.predictions = samples;
    this.schedule();
  }

  /** Where the sheet lies in the input element. */
  placement(): InkViewPlacement {
    return this.transform;
  }

  /** Back to the first row, as when editing begins, or to where the page was left. */
  reset(place?: PlaceOnPage): void {
    const { sheet } = this.ports.content();
    this.toRead = null;
    this.readAt = null;
    if (place) this.setting = { ...this.setting, zoom: place.zoom };
    if (sheet) {
      const start = this.startingView(sheet);
      const layout = place?.held && this.refreshLayout(sheet);
      const y = (layout && heightOfPlace(layout, place!.held!)) ?? place?.y;
      this.transform = y === undefined ? start : { ...start, y: -y * start.scale };
    }
    this.schedule();
  }

  /** What lies at the upper edge while somebody writes. */
  placeOnPage(): PlaceOnPage {
    const y = -this.transform.y / this.transform.scale;
    const layout = this.layouts.latest();
    return { y, zoom: this.setting.zoom, held: layout && holdPlace(layout, y) };
  }

  /** Reading goes on at this place. For a page that scrolls as a whole, below its controls. */
  readFrom(place: PlaceOnPage): void {
    this.toRead = { place, foundAt: null };
    this.schedule();
  }

  /** What lies at the upper edge while somebody reads such a page. */
  placeRead(): PlaceOnPage {
    if (this.toRead) return this.toRead.place;
    const scrollTop = scrollerOf(this.input)?.scrollTop ?? 0;
    if (this.readAt?.scrollTop === scrollTop) return this.readAt.place;
    const y = (scrollTop - this.transform.y) / this.transform.scale;
    const layout = this.layouts.latest();
    return { y, zoom: this.setting.zoom, held: layout && holdPlace(layout, y) };
  }

  private scrollToRead(layout: InkLayout): void {
    const { toRead } = this;
    const { mode, sheet } = this.ports.content();
    if (!toRead || mode !== "preview" || !sheet) return;
    const { place, foundAt } = toRead;
    const { scale } = this.transform;
    const y = (place.held && heightOfPlace(layout, place.held)) ?? place.y;
    const { minY, maxY } = inkPaper(layout, sheet.page);
    const top = Math.min(y - minY, maxY - minY - this.editHeight / scale) * scale;
    const scroller = scrollerOf(this.input);
    // The page gets its whole height with one of the next passes.
    if (top > 0 && (!scroller || scroller.scrollHeight - scroller.clientHeight < top)) return;
    if (scroller) scroller.scrollTop = Math.max(0, top);
    this.readAt = { place, scrollTop: scroller?.scrollTop ?? 0 };
    // The bar that scrolls the page takes some of its width, and the rows may wrap anew.
    const isSettled = foundAt === layout.wrapWidth;
    this.toRead = isSettled ? null : { place, foundAt: layout.wrapWidth };
    if (!isSettled) this.schedule();
  }

  schedule(): void {
    if (this.frame === 0 && !this.endings.signal.aborted) {
      this.frame = requestAnimationFrame(() => {
        this.frame = 0;
        this.draw();
      });
    }
  }

  // Moving the page

  /** Moves the page by layout pixels. Tells whether it could move at all. */
  scrollBy(dx: number, dy: number): boolean {
    this.stopFollowing();
    const before = this.transform;
    this.transform = this.clampView({ ...before, x: before.x - dx, y: before.y - dy });
    const moved = this.transform.x !== before.x || this.transform.y !== before.y;
    if (moved) this.schedule();
    return moved;
  }

  pan({ dx, dy, zoom, center }: InkPan): void {
    const before = this.transform;
    const wanted = clamp(this.setting.zoom * zoom, MIN_ZOOM, MAX_ZOOM);
    if (wanted !== this.setting.zoom) {
      const factor = wanted / this.setting.zoom;
      this.setting = { ...this.setting, zoom: wanted };
      this.transform = {
        scale: before.scale * factor,
        x: center.x - (center.x - before.x) * factor,
        y: center.y - (center.y - before.y) * factor,
      };
    }
    this.scrollBy(-dx, -dy);
    this.schedule();
  }

  /** The page goes on upwards once the pen has come near its end. */
  follow(point: InkPoint): void {
    clearTimeout(this.followTimer);
    this.followTimer = window.setTimeout(() => {
      if (this.ports.content().mode !== "editing" || this.ports.isPointerDown()) return;
      const band = this.visibleBand();
      const y = point.y * this.transform.scale + this.transform.y - band.top;
      if (y > band.height * FOLLOW_BELOW) this.scrollSmoothly(this.transform.y - (y - band.height * FOLLOW_TARGET));
    }, FOLLOW_DELAY_MS);
  }

  /** Whoever moves the page themselves isn't taken back to where they wrote last. */
  private stopFollowing(): void {
    clearTimeout(this.followTimer);
    cancelAnimationFrame(this.scrolling);
  }

  private scrollSmoothly(target: number): void {
    cancelAnimationFrame(this.scrolling);
    const from = this.transform.y;
    const length = matchMedia("(prefers-reduced-motion: reduce)").matches ? 0 : SCROLL_MS;
    const start = performance.now();
    const step = (now: number) => {
      if (this.ports.content().mode !== "editing" || this.ports.isPointerDown()) return;
      const t = length === 0 ? 1 : clamp((now - start) / length, 0, 1);
      this.transform = this.clampView({ ...this.transform, y: from + (target - from) * (1 - (1 - t) ** 3) });
      this.schedule();
      if (t < 1) this.scrolling = requestAnimationFrame(step);
    };
    this.scrolling = requestAnimationFrame(step);
  }

  /** The page from its first row on, no matter what it is moved to sideways. */
  private startingView(sheet: InkSheet): InkViewPlacement {
    const scale = pageScale(sheet.page, this.setting.zoom);
    const first = this.paperOf(sheet).minY + this.setting.firstRow * sheet.page.lineHeight;
    return { scale, x: this.clampSideways(sheet, this.transform.x, scale), y: -first * scale };
  }

  /** Keeps the page where some of it can be seen. */
  private clampView({ x, y }: InkViewPlacement): InkViewPlacement {
    const { sheet } = this.ports.content();
    if (!sheet) return this.transform;
    const scale = pageScale(sheet.page, this.setting.zoom);
    const { minY, maxY } = this.paperOf(sheet);
    const top = -minY * scale;
    const bottom = this.input.clientHeight * (1 - OVERSCROLL) - maxY * scale;
    return { scale, x: this.clampSideways(sheet, x, scale), y: clamp(y, Math.min(top, bottom), top) };
  }

  private clampSideways(sheet: InkSheet, x: number, scale: number): number {
    const { minX, maxX } = this.paperOf(sheet);
    // Half a pixel too wide is no reason to scroll.
    return clamp(x, Math.min(0, Math.ceil(this.input.clientWidth - maxX * scale)), -minX * scale);
  }

  private paperOf(sheet: InkSheet): InkBounds {
    const layout = this.layouts.latest();
    return layout ? inkPaper(layout, sheet.page) : { minX: 0, minY: 0, maxX: sheet.page.width, maxY: 0 };
  }

  /** Outside editing the page lies on something that scrolls up and down. */
  private readonly scrollByWheel = (event: WheelEvent): void => {
    if (event.ctrlKey || event.defaultPrevented) return;
    const unit = event.deltaMode === WheelEvent.DOM_DELTA_LINE ? 32 : 1;
    const [dx, dy] = event.shiftKey && event.deltaX === 0 ? [event.deltaY, 0] : [event.deltaX, event.deltaY];
    const moved = isWriting(this.ports.content().mode)
      ? this.scrollBy(dx * unit, dy * unit)
      : Math.abs(dx) > Math.abs(dy) && this.moveSideways(this.transform.x - dx * unit);
    if (moved) event.preventDefault();
  };

  /** While nobody has to be asked, the wheel moves what the page lies on at once. */
  private followWheel(isMovable: boolean): void {
    if (isMovable) this.input.addEventListener("wheel", this.scrollByWheel, { passive: false });
    else this.input.removeEventListener("wheel", this.scrollByWheel);
  }

  /** Tells whether it could move at all. */
  private moveSideways(x: number): boolean {
    const { sheet } = this.ports.content();
    const before = this.transform;
    if (sheet) this.transform = { ...before, x: this.clampSideways(sheet, x, before.scale) };
    const moved = this.transform.x !== before.x;
    if (moved) this.schedule();
    return moved;
  }

  private showSideways({ sheet, mode }: ViewContent): void {
    const { scale, x } = this.transform;
    const { minX, maxX } = this.paperOf(sheet!);
    // The first part of the page is in view to begin with, also where ink lies further left.
    this.sideways.show(Math.floor((maxX - minX) * scale), this.input.clientWidth, -minX * scale - x);
    this.followWheel(isWriting(mode) || (!this.sideways.element.hidden && !this.ports.isInert));
  }

  // Showing a place

  revealLink(id: string): void {
    this.reveal = { kind: "link", id };
    this.schedule();
  }

  revealBookmark(id: string): void {
    this.reveal = { kind: "bookmark", id };
    this.schedule();
  }

  private applyReveal(sheet: InkSheet, layout: InkLayout): void {
    const { reveal } = this;
    if (!reveal) return;
    const isBookmark = reveal.kind === "bookmark";
    if (isBookmark && !(sheet.bookmarks && Object.hasOwn(sheet.bookmarks, reveal.id))) {
      this.reveal = null;
      this.ports.notify("That bookmark no longer exists");
      return;
    }
    const box = isBookmark ? bookmarkBox(sheet, layout, reveal.id) : linkBox(sheet, layout, reveal.id);
    // Its strokes may come with a later version of the sheet.
    if (!box) return;
    this.reveal = null;
    this.flashing = isBookmark ? { link: null, box } : { link: reveal.id, box: null };
    this.scrollTo(box);
    clearTimeout(this.flashTimer);
    this.flashTimer = window.setTimeout(() => {
      this.flashing = null;
      this.schedule();
    }, FLASH_MS);
  }

  private scrollTo(box: InkBounds): void {
    const { sheet, mode } = this.ports.content();
    if (!sheet) return;
    const scale = pageScale(sheet.page, this.setting.zoom);
    const band = this.visibleBand();
    const { x } = this.transform;
    const isInView = box.minX * scale + x >= 0 && box.maxX * scale + x <= this.input.clientWidth;
    if (!isInView) this.moveSideways(REVEAL_MARGIN - box.minX * scale);
    if (mode === "editing") {
      this.stopFollowing();
      const y = -box.minY * scale + Math.max(80, band.height * 0.35);
      this.transform = this.clampView({ ...this.transform, y });
      return;
    }
    const scroller = scrollerOf(this.input);
    if (!scroller) return;
    const above = this.input.getBoundingClientRect().top - scroller.getBoundingClientRect().top;
    const inPage = (box.minY * scale + this.startingView(sheet).y) * band.zoom;
    scroller.scrollTop = Math.max(0, scroller.scrollTop + above + inPage - scroller.clientHeight * 0.35);
  }

  // Drawing

  private draw(): void {
    const { sheet } = this.ports.content();
    if (!this.isShown || !sheet || this.input.clientWidth < 1) {
      this.clear();
      return;
    }
    const layout = this.refreshLayout(sheet);
    const content = this.ports.content();
    if (!layout || !content.sheet) return;
    this.applyReveal(content.sheet, layout);
    this.placeInput(content, layout);
    this.scrollToRead(layout);
    const band = this.visibleBand();
    if (band.height <= 0) {
      this.clear();
      return;
    }
    this.band.style.top = `${band.top}px`;
    this.band.style.height = `${band.height}px`;
    this.showSideways(content);
    this.paint(content, layout, band);
    this.ports.onDrawn({ band, transform: this.transform });
  }

  private clear(): void {
    this.ink.clear();
    this.wet.clear();
    this.overlay.clear();
    this.ports.onDrawn(null);
  }

  /** Lays the sheet out at the present width. Also called before anything asks where ink lies. */
  refreshLayout(sheet: InkSheet): InkLayout | null {
    const { mode, state } = this.ports.content();
    // Too high a page would be scrolled by a bar, which takes some of its width.
    if (isWriting(mode)) this.setInputHeight(this.editHeight);
    const scale = pageScale(sheet.page, this.setting.zoom);
    const wrap = wrapWidthForView(sheet, this.input.clientWidth, scale);
    const isHeld = state?.gesture === true;
    const before = this.layouts.wrapWidth();
    if (before !== null && before !== wrap && !isHeld && state?.segmentation?.active) this.ports.settle(before);
    const present = this.ports.content().sheet;
    const last = this.layouts.latest();
    const layout = present && this.layouts.refresh(present, wrap, isHeld);
    if (layout && last && this.layouts.wrapWidth() !== before) this.keepPlace(last, layout);
    return layout;
  }

  /** Whoever widens a pane goes on reading and writing where they were. */
  private keepPlace(last: InkLayout, layout: InkLayout): void {
    // A preview shows what it was told to show.
    if (this.ports.content().mode === "preview") return;
    const { y, scale } = this.transform;
    const place = this.kept?.y === y ? this.kept.place : holdPlace(last, -y / scale);
    const height = place && heightOfPlace(layout, place);
    if (height === null) return;
    this.transform = { ...this.transform, y: -height * scale };
    this.kept = { place: place!, y: this.transform.y };
  }

  private placeInput({ mode, sheet }: ViewContent, layout: InkLayout): void {
    if (isWriting(mode)) {
      this.transform = this.clampView(this.transform);
      this.warnWhenFull(sheet!, layout);
      return;
    }
    this.transform = this.startingView(sheet!);
    this.setInputHeight(Math.ceil(this.rows * sheet!.page.lineHeight * this.transform.scale));
  }

  private setInputHeight(height: number): void {
    const value = `${height}px`;
    if (this.input.style.height !== value) this.input.style.height = value;
  }

  private warnWhenFull(sheet: InkSheet, { rowCount }: InkLayout): void {
    const rowShare = rowCount / (INK_LIMITS.rows * NEARLY_FULL);
    const inkShare = FEW_STROKES / strokesLeft(sheet);
    const share = Math.max(rowShare, inkShare);
    if (share < NEARLY_FULL_REARM) this.isNearlyFull = false;
    if (share < 1 || this.isNearlyFull) return;
    this.isNearlyFull = true;
    const [rows, most] = [rowCount, INK_LIMITS.rows].map((count) => count.toLocaleString());
    const extent = rowShare >= 1 ? ` (${rows} of ${most} rows)` : "";
    this.ports.notify(`This note is nearly full${extent}. Start a new note to keep writing.`);
  }

  private visibleBand(): VisibleBand {
    // A pane that is split moves with all that it shows, and leaves some of them behind.
    if (!this.clipping?.every((ancestor) => ancestor.contains(this.input))) {
      this.clipping = clippingAncestors(this.input);
    }
    return visibleBand(this.input, this.clipping);
  }

  private paint(
    { mode, sheet, session, state, selection, gesture }: ViewContent,
    layout: InkLayout,
    band: VisibleBand,
  ) {
    const width = this.input.clientWidth;
    const { height } = band;
    const transform = { ...this.transform, y: this.transform.y - band.top };
    const sharpest = Math.sqrt(BACKING_BYTES / (width * height * BYTES_PER_PIXEL));
    const dpr = Math.min((window.devicePixelRatio || 1) * band.zoom, sharpest);
    const theme = resolveInkTheme(this.input);
    const area = { transform, width, height, dpr, theme };

    const drawn = this.layouts.drawnLayout(state?.segmentation?.active ?? null)!;
    const results = [this.ink.render({ ...area, sheet: sheet!, layout: drawn })];
    const stroke = session?.strokePreview();
    if (stroke) results.push(this.wet.render({ ...area, ...stroke, predictions: this.predictions }));
    else if (mode === "editing") this.wet.rest();
    else this.wet.clear();

    this.overlay.draw({
      transform,
      width,
      height,
      lineHeight: sheet!.page.lineHeight,
      pageWidth: this.layouts.wrapWidth() ?? sheet!.page.width,
      links: sheet!.links ? inkLinkDecorations(sheet!, layout) : [],
      isMissing: this.ports.isMissing,
      flashingLink: this.flashing?.link ?? null,
      flashingBox: this.flashing?.box ?? null,
      editing: mode === "editing" ? { selection, preview: gesture } : null,
    });
    this.ports.onCapacity(results.some(({ status }) => status === "capacity"));
  }
}

/** While somebody writes, the page has a fixed height and moves within it. */
function isWriting(mode: InkSurfaceMode): boolean {
  return mode === "editing" || mode === "leaving";
}

/** As long as those that are there. */
function strokesLeft(sheet: InkSheet): number {
  const count = inkTableSize(sheet.strokes);
  return count === 0 ? Number.POSITIVE_INFINITY : (inkRoom(sheet) * count) / inkEncodedSize(sheet);
}

function linkBox(sheet: InkSheet, layout: InkLayout, id: string): InkBounds | null {
  const link = sheet.links ? inkLinkDecorations(sheet, layout).find((decoration) => decoration.id === id) : undefined;
  return link ? unionOf(link.segments.map(({ box }) => box)) : null;
}

function bookmarkBox(sheet: InkSheet, layout: InkLayout, id: string): InkBounds | null {
  const strokes = new Set(sheet.bookmarks![id]!.strokeIds);
  return unionOf(layout.renderIndex.entries.filter((entry) => strokes.has(entry.id)).map(({ bounds }) => bounds));
}

function unionOf(boxes: readonly InkBounds[]): InkBounds | null {
  return boxes.reduce<InkBounds | null>(uniteBounds, null);
}
