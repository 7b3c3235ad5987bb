/** In steps of drawing and pieces of text. Large maps have a tenth of it. */
const MAX_PAGE_WORK = 1_000_000;
/** A picture takes memory as well: so many of its points count as one step. */
const POINTS_OF_ONE_STEP = 200;

/** What the reader sends its worker, as far as it matters here. */
interface Request {
  readonly action?: string;
  readonly streamId?: number;
  readonly data?: { readonly pageIndex?: number };
}

interface Steps {
  readonly argsArray?: readonly unknown[];
}

/** What comes back. */
interface Answer {
  readonly action?: string;
  readonly streamId?: number;
  readonly chunk?: Steps & { readonly items?: readonly unknown[] };
  readonly data?: readonly unknown[];
}

/**
 * The worker that reads a PDF. It ends as soon as a page takes far more than any page needs: a few lines that repeat
 * each other would fill the memory, or keep the window drawing for years.
 */
export class LimitedPdfWorker {
  /** Hears which page it was, counted from zero. */
  onExcess: (pageIndex: number) => void = () => {};
  private readonly worker = new Worker(new URL("./pdf-worker.ts", import.meta.url), { type: "module" });
  private readonly pages = new Map<number, number>();
  private readonly work = new Map<number, number>();

  constructor() {
    // Listens first, and keeps what is too much from the reader.
    this.worker.addEventListener("message", (event: MessageEvent<Answer>) => {
      const pageIndex = this.pageOf(event.data);
      if (pageIndex === undefined) return;
      const work = (this.work.get(pageIndex) ?? 0) + workOf(event.data);
      this.work.set(pageIndex, work);
      if (work <= MAX_PAGE_WORK) return;
      event.stopImmediatePropagation();
      this.terminate();
      this.onExcess(pageIndex);
    });
  }

  addEventListener(type: "message", listener: (event: MessageEvent) => void, options?: AddEventListenerOptions): void {
    this.worker.addEventListener(type, listener, options);
  }

  postMessage(message: Request, transfer: Transferable[] = []): void {
    const { action, streamId, data } = message;
    if (streamId !== undefined && data?.pageIndex !== undefined) {
      this.pages.set(streamId, data.pageIndex);
      // A page that is drawn again begins anew.
      if (action === "GetOperatorList") this.work.delete(data.pageIndex);
    }
    this.worker.postMessage(message, transfer);
  }

  terminate(): void {
    this.worker.terminate();
  }

  private pageOf({ action, streamId, data }: Answer): number | undefined {
    if (streamId !== undefined) return this.pages.get(streamId);
    return action === "obj" && typeof data?.[1] === "number" ? data[1] : undefined;
  }
}

function workOf({ chunk, data }: Answer): number {
  if (chunk) return stepsOf(chunk, new Map()) + (chunk.items?.length ?? 0);
  const picture = data?.[3] as { readonly width?: number; readonly height?: number } | undefined;
  return ((picture?.width ?? 0) * (picture?.height ?? 0)) / POINTS_OF_ONE_STEP;
}

/** A pattern holds steps of its own, which are taken wherever it is used, and once for each tile that overlaps others. */
function stepsOf(steps: Steps, known: Map<Steps, number>): number {
  const { argsArray = [] } = steps;
  let total = known.get(steps);
  if (total !== undefined) return total;
  total = argsArray.length;
  for (const args of argsArray) {
    if (!Array.isArray(args) || args[0] !== "TilingPattern") continue;
    const [, , inner, , [x0, y0, x1, y1], stepX, stepY] = args as [
      string,
      unknown,
      Steps,
      unknown,
      number[],
      number,
      number,
    ];
    const tiles = (from = 0, to = 0, step = 1) => 1 + Math.abs((to - from) / step);
    total += stepsOf(inner, known) + tiles(x0, x1, stepX) * tiles(y0, y1, stepY);
  }
  known.set(steps, total);
  return total;
}
