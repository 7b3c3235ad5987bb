import { clamp } from "../../../shared/clamp";
import type { MindmapMeasuredSize } from "../contracts/layout";
import { TEXT_MAX_WIDTH, TEXT_MIN_WIDTH } from "../layout/constants";
import { measureNaturalWidths } from "./measure-labels";

/** A label that is being typed grows in steps, so that not every letter moves the map. */
const TYPING_STEP = 28;

const PICTURE_WIDTH = 240;

type Report = (sizes: readonly (readonly [id: string, size: MindmapMeasuredSize])[]) => void;

/** Measures the nodes as they are drawn, and tells of all changes of a frame in one go. */
export class NodeMeter {
  private readonly elements = new Map<string, HTMLElement>();
  private readonly ids = new WeakMap<Element, string>();
  private readonly waiting = new Set<string>();
  /** The boxes as last measured: the observer also tells of each element that is new to it. */
  private readonly boxes = new WeakMap<Element, string>();
  private frame = 0;
  private readonly observer = new ResizeObserver((entries) => {
    for (const { target } of entries) {
      const id = this.ids.get(target);
      if (id !== undefined && this.boxes.get(target) !== boxOf(target as HTMLElement)) this.request(id);
    }
  });
  private readonly listening = new AbortController();

  constructor(private readonly report: Report) {
    const { signal } = this.listening;
    const measureAll = () => {
      for (const id of this.elements.keys()) this.request(id);
    };
    window.addEventListener("resize", measureAll, { signal });
    document.fonts.addEventListener("loadingdone", measureAll, { signal });
  }

  elementOf(id: string): HTMLElement | undefined {
    return this.elements.get(id);
  }

  /** Follows a node's element until the answer is called. */
  register(id: string, element: HTMLElement): () => void {
    this.elements.set(id, element);
    this.ids.set(element, id);
    this.observer.observe(element);
    this.request(id);
    return () => {
      this.observer.unobserve(element);
      if (this.elements.get(id) === element) this.elements.delete(id);
    };
  }

  /** Measures a node with the next frame, as after a change of its text. */
  request(id: string): void {
    this.waiting.add(id);
    this.frame ||= requestAnimationFrame(() => this.flush());
  }

  /** Measures now what waits for the next frame. */
  flush(): void {
    cancelAnimationFrame(this.frame);
    this.frame = 0;
    const measured = [...this.waiting].flatMap((id) => {
      const element = this.elements.get(id);
      return element ? [{ id, element }] : [];
    });
    this.waiting.clear();
    if (measured.length === 0) return;
    const widths = measureNaturalWidths(measured.map(({ element }) => element));
    for (const { element } of measured) this.boxes.set(element, boxOf(element));
    this.report(measured.flatMap(({ id, element }, i) => sizeOf(id, element, widths[i] ?? null)));
  }

  dispose(): void {
    cancelAnimationFrame(this.frame);
    this.listening.abort();
    this.observer.disconnect();
    this.elements.clear();
    this.waiting.clear();
  }
}

function boxOf({ offsetWidth, offsetHeight }: HTMLElement): string {
  return `${offsetWidth} ${offsetHeight}`;
}

function sizeOf(id: string, element: HTMLElement, natural: number | null): [string, MindmapMeasuredSize][] {
  const { offsetWidth, offsetHeight } = element;
  if (offsetWidth === 0 || offsetHeight === 0) return [];
  const isTyping = element.matches(".is-editing");
  const textWidth = natural !== null && isTyping ? Math.ceil((natural + 8) / TYPING_STEP) * TYPING_STEP : natural;
  if (element.matches(".is-image")) return [[id, { width: PICTURE_WIDTH, height: offsetHeight }]];
  if (element.matches(".canvas-mindmap-preview")) {
    const width = textWidth === null ? offsetWidth : clamp(textWidth, TEXT_MIN_WIDTH, TEXT_MAX_WIDTH);
    return [[id, { width, height: offsetHeight }]];
  }
  return [[id, { width: offsetWidth, height: offsetHeight, ...(textWidth !== null && { textWidth }) }]];
}
