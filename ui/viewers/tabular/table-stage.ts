import { buildElement } from "../../kit/build-element";
import { formatBytes } from "../format-bytes";
import type { PreviewRendererInput } from "../preview-renderer";
import {
  createContentHeader,
  createViewAction,
  createViewMessage,
  createViewNotice,
  overLimitText,
} from "../view-parts";
import { createGrid, type GridOptions, type TableGrid } from "./grid";
import type { TableFile } from "./table-file";

export const SEPARATOR = " · ";

export const formatCount = (count: number): string => count.toLocaleString();

/** Shown in place of a table. */
export interface FailureOptions {
  readonly retry?: (() => void) | undefined;
}

/**
 * What both kinds of tables stand in: a line with the file's name, notices, and a stage that shows one thing at a
 * time. Also reads the file, once for the whole life of the view.
 */
export class TableStage {
  readonly controls = buildElement("div", { class: "table-view-controls" });
  readonly tabs = buildElement("div", {
    class: "table-view-tabs",
    role: "tablist",
    "aria-label": "Sheets",
    hidden: true,
  });
  private readonly notices = buildElement("div", { class: "table-view-notices" });
  private readonly stage = buildElement("div", { class: "table-view-stage" });
  private readonly header: ReturnType<typeof createContentHeader>;
  private readonly lifetime = new AbortController();
  private grid: TableGrid | null = null;
  private file: TableFile | null = null;
  /** In bytes, once it is known. */
  private size: number | null = null;

  constructor(
    private readonly container: HTMLElement,
    readonly input: PreviewRendererInput,
    private readonly openFile: (bytes: Uint8Array) => TableFile,
  ) {
    this.header = createContentHeader(input.path, input.viewer.label, this.controls);
    container.replaceChildren(this.header.element, this.notices, this.stage, this.tabs);
    container.classList.add("file-preview-body-tabular");
  }

  /** Fires when the view ends. */
  get signal(): AbortSignal {
    return this.lifetime.signal;
  }

  isAlive(): boolean {
    return !this.lifetime.signal.aborted && this.input.isCurrent();
  }

  destroy(): void {
    this.lifetime.abort("file-viewer-destroyed");
    this.grid?.destroy();
    this.grid = null;
    this.file?.close();
    this.file = null;
    this.container.classList.remove("file-preview-body-tabular");
  }

  /** The file; null when it came too late, or when it is too large, which is said. */
  async read(signal: AbortSignal): Promise<TableFile | null> {
    if (this.file) return this.file;
    const { viewer } = this.input;
    const bytes = await this.input.readBytes({ maxBytes: viewer.maxBytes, signal });
    if (!this.isAlive() || signal.aborted) return null;
    this.size = bytes.length;
    this.setFacts();
    if (viewer.maxBytes !== null && bytes.length > viewer.maxBytes) {
      this.showFailure(overLimitText(bytes.length, viewer));
      return null;
    }
    this.file = this.openFile(bytes);
    return this.file;
  }

  /** What is known of the file, after its kind and size. */
  setFacts(...facts: readonly string[]): void {
    const size = this.size === null ? [] : [formatBytes(this.size)];
    this.header.setFacts([this.input.viewer.label, ...size, ...facts].join(SEPARATOR));
  }

  setNotices(texts: readonly string[]): void {
    const notices = texts.length > 0 ? [createViewNotice(texts.join(" "))] : [];
    this.notices.replaceChildren(...notices);
  }

  setFailureNotice(text: string): void {
    this.notices.replaceChildren(createViewNotice(text, true));
  }

  showLoading(text: string, cancel: () => void): void {
    const cancelButton = createViewAction("Cancel", cancel);
    this.show(buildElement("p", { class: "file-preview-loading", role: "status" }, text, cancelButton));
  }

  showFailure(text: string, { retry }: FailureOptions = {}): void {
    const fallback = this.input.fallbackActions();
    const actions =
      retry || fallback
        ? buildElement("div", { class: "table-view-actions" }, retry && createViewAction("Try again", retry), fallback)
        : null;
    this.show(createViewMessage(text, { isFailure: true, actions }));
  }

  showEmpty(text: string): void {
    this.show(createViewMessage(text));
  }

  showSource(text: string): void {
    this.show(buildElement("pre", { class: "table-view-source", tabindex: "0", "aria-label": "Source", text }));
  }

  showGrid(options: GridOptions): void {
    const grid = createGrid(options);
    // Whoever opened the file by key waits for its cells.
    const isAwaited = document.activeElement === this.container;
    this.show(grid.element);
    this.grid = grid;
    grid.refresh();
    if (isAwaited) grid.scroller.focus({ preventScroll: true });
  }

  private show(element: HTMLElement): void {
    this.grid?.destroy();
    this.grid = null;
    this.stage.replaceChildren(element);
  }
}

/** Lets only the latest reading of a view touch the screen, and ends the one before. */
export class LatestReading {
  private current: AbortController | null = null;

  constructor(private readonly stage: TableStage) {
    stage.signal.addEventListener("abort", () => this.current?.abort("cancelled"));
  }

  start(reason: string): { readonly signal: AbortSignal; isLatest(): boolean; cancel(): void } {
    this.current?.abort(reason);
    const own = new AbortController();
    this.current = own;
    return {
      signal: own.signal,
      isLatest: () => this.current === own && this.stage.isAlive(),
      cancel: () => own.abort("cancelled"),
    };
  }
}

/** The code of an error, which is the same whether a worker or the page itself threw it. */
export function codeOf(error: unknown): string {
  const code = (error as { code?: unknown } | null)?.code;
  return typeof code === "string" ? code : "";
}
