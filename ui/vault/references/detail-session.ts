import type { CanvasDetailOptions, ReferenceReadContext } from "./ports";
import type { CanvasCardDetail, ReferenceRow } from "./records";

/** Finds out what a card of a canvas shows. */
export interface ReferenceDetailService {
  canvasDetail(row: ReferenceRow, options?: CanvasDetailOptions): Promise<CanvasCardDetail>;
}

/** Reads and parses each file once for all the previews of a panel, until something may have changed. */
export class ReferenceDetailSession implements ReferenceReadContext {
  private readonly reads = new Map<string, Promise<unknown>>();
  private readonly parses = new Map<string, Promise<unknown>>();
  private closed = false;

  constructor(private readonly service: ReferenceDetailService) {}

  async load(row: ReferenceRow, options: { readonly signal?: AbortSignal } = {}): Promise<CanvasCardDetail> {
    if (this.closed) throw new Error("Reference detail session is closed");
    return this.service.canvasDetail(row, { ...options, context: this });
  }

  /** A read that failed is tried again by the next caller. */
  readOnce<T>(key: string, read: () => Promise<T>): Promise<T> {
    const known = this.reads.get(key);
    if (known) return known as Promise<T>;
    const reading = read();
    this.reads.set(key, reading);
    reading.catch(() => {
      if (this.reads.get(key) === reading) this.reads.delete(key);
    });
    return reading;
  }

  /** A text that can't be parsed stays so. */
  parseOnce<T>(key: string, parse: () => Promise<T> | T): Promise<T> {
    const known = this.parses.get(key);
    if (known) return known as Promise<T>;
    const parsing = new Promise<T>((resolve) => resolve(parse()));
    this.parses.set(key, parsing);
    return parsing;
  }

  invalidate(): void {
    this.reads.clear();
    this.parses.clear();
  }

  destroy(): void {
    this.closed = true;
    this.invalidate();
  }
}
