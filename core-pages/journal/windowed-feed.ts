import { buildElement } from "../../ui/kit/build-element";
import { createButton } from "../../ui/kit/controls";

export interface FeedObserver {
  observe(element: Element): void;
  unobserve(element: Element): void;
  disconnect(): void;
}

export interface WindowedFeedOptions<Item, Data> {
  /** The container that scrolls and holds the items. */
  readonly element: HTMLElement;
  readonly getItems: () => readonly Item[];
  readonly keyOf: (item: Item) => string;
  /** Null leaves the item without an element. A failure does, too. */
  readonly loadItem: (item: Item) => Promise<Data | null>;
  /** Builds an item's element and puts it before another one. */
  readonly mountItem: (item: Item, data: Data, before: Element) => HTMLElement | null;
  readonly unmountItem: (item: Item, element: HTMLElement) => void;
  /** Whether an item may go when the window is trimmed. */
  readonly canUnmount?: (item: Item, element: HTMLElement) => boolean;
  readonly renderEnd?: (last: Item) => HTMLElement | null;
  readonly labels?: { readonly before: (count: number) => string; readonly after: (count: number) => string };
  readonly onChange?: () => void;
  readonly batchSize?: number;
  readonly maxMounted?: number;
  /** How far from the window a jump lets it grow instead of building it anew. */
  readonly nearThreshold?: number;
  readonly contextBefore?: number;
  readonly createObserver?: (
    report: (entries: readonly { readonly target: Element; readonly isIntersecting: boolean }[]) => void,
    root: Element,
  ) => FeedObserver | null;
}

export interface FeedJump {
  readonly element: HTMLElement | null;
  /** The window was built anew around the item. */
  readonly reset: boolean;
}

interface Mounted<Item> {
  readonly item: Item;
  /** Null for an item that couldn't be loaded. */
  readonly element: HTMLElement | null;
}

const TRIM_DELAY_MS = 200;

/**
 * A long list in one container, of which only a window is in the document. It grows where the reader comes near its
 * edge and shrinks at the far one, and nothing that is being read ever moves.
 */
export class WindowedFeed<Item, Data> {
  private readonly mounted = new Map<string, Mounted<Item>>();
  private start = 0;
  private end = 0;
  private isInitialised = false;
  private isDestroyed = false;
  private growsAt: "start" | "end" = "end";
  private readonly near = { start: false, end: false };
  private queue: Promise<unknown> = Promise.resolve();
  private waiting = 0;
  private trimming: ReturnType<typeof setTimeout> | undefined;
  private readonly observer: FeedObserver | null;
  private readonly resizes: ResizeWatch | null;
  private readonly startStatus = buildElement("div", { class: "feed-window-status feed-window-status--start" });
  private readonly endStatus = buildElement("div", { class: "feed-window-status feed-window-status--end" });
  private readonly startSentinel = createSentinel("start");
  private readonly endSentinel = createSentinel("end");
  private readonly batchSize: number;
  private readonly maxMounted: number;

  constructor(private readonly options: WindowedFeedOptions<Item, Data>) {
    const { element, batchSize = 14, maxMounted = 60, createObserver = observeIntersections } = options;
    this.batchSize = batchSize;
    this.maxMounted = maxMounted;
    element.prepend(this.startStatus, this.startSentinel);
    element.append(this.endSentinel, this.endStatus);
    element.addEventListener("scroll", this.scheduleTrim, { passive: true });
    this.observer = createObserver((entries) => this.takeReports(entries), element);
    this.resizes = watchResizes(element);
  }

  /** Shows an item, at first or from anywhere. Null when there is none with this key. */
  jumpTo(key: string): Promise<FeedJump | null> {
    return this.run(() => this.jump(key));
  }

  itemsChanged(): Promise<void> {
    return this.isInitialised ? this.run(() => this.reconcile()).then(() => {}) : Promise.resolve();
  }

  extendEnd(): Promise<void> {
    return this.isInitialised ? this.run(() => this.growEnd()).then(() => {}) : Promise.resolve();
  }

  extendStart(): Promise<void> {
    return this.isInitialised ? this.run(() => this.growStart()).then(() => {}) : Promise.resolve();
  }

  range(): { readonly start: number; readonly end: number } {
    return { start: this.start, end: this.end };
  }

  /** The items' own elements stay, for whoever made them. */
  destroy(): void {
    this.isDestroyed = true;
    clearTimeout(this.trimming);
    this.observer?.disconnect();
    this.resizes?.disconnect();
    this.options.element.removeEventListener("scroll", this.scheduleTrim);
    this.mounted.clear();
    for (const part of [this.startStatus, this.startSentinel, this.endSentinel, this.endStatus]) part.remove();
  }

  // One operation at a time, so that no two build the same part of the window.

  private run<T>(work: () => Promise<T>): Promise<T | null> {
    this.waiting += 1;
    const result = this.queue.then(async () => {
      try {
        return this.isDestroyed ? null : await work();
      } finally {
        this.waiting -= 1;
        if (this.waiting === 0 && !this.isDestroyed) this.settle();
      }
    });
    this.queue = result.catch(() => {});
    return result;
  }

  private settle(): void {
    this.showStatus();
    // A sentinel that is still near reports again, and loading goes on.
    for (const sentinel of [this.startSentinel, this.endSentinel]) {
      this.observer?.unobserve(sentinel);
      this.observer?.observe(sentinel);
    }
    this.scheduleTrim();
  }

  private takeReports(entries: readonly { readonly target: Element; readonly isIntersecting: boolean }[]): void {
    for (const { target, isIntersecting } of entries) {
      this.near[target === this.startSentinel ? "start" : "end"] = isIntersecting;
    }
    if (!this.isInitialised || this.isDestroyed || this.waiting > 0) return;
    if (this.near.end && this.end < this.items().length) void this.extendEnd();
    else if (this.near.start && this.start > 0) void this.extendStart();
  }

  private items(): readonly Item[] {
    return this.options.getItems();
  }

  // The window

  private async jump(key: string): Promise<FeedJump | null> {
    const { nearThreshold = 2 * this.batchSize } = this.options;
    const find = () => this.items().findIndex((item) => this.options.keyOf(item) === key);
    let index = find();
    if (index < 0) return null;
    const isFar = index >= this.end + nearThreshold || index < this.start - nearThreshold;
    const reset = !this.isInitialised || isFar || this.end === this.start;
    if (reset) {
      await this.rebuildAround(index);
      this.isInitialised = true;
    } else {
      while (index >= this.end && this.end < this.items().length && !this.isDestroyed) await this.growEnd();
      while (index < this.start && this.start > 0 && !this.isDestroyed) await this.growStart();
    }
    index = find();
    const item = this.items()[index];
    const element = item === undefined ? null : await this.mount(item, true);
    return { element, reset };
  }

  private async rebuildAround(index: number): Promise<void> {
    for (const key of [...this.mounted.keys()]) this.unmount(key);
    this.start = Math.max(0, index - (this.options.contextBefore ?? 3));
    this.end = Math.min(this.items().length, index + this.batchSize);
    this.growsAt = "end";
    await this.mountRange(this.start, this.end, false);
  }

  private async growEnd(): Promise<void> {
    const from = this.end;
    const to = Math.min(this.items().length, from + this.batchSize);
    this.growsAt = "end";
    await this.mountRange(from, to, false);
    this.end = to;
  }

  private async growStart(): Promise<void> {
    const to = this.start;
    const from = Math.max(0, to - this.batchSize);
    this.growsAt = "start";
    await this.mountRange(from, to, true);
    this.start = from;
  }

  private async mountRange(from: number, to: number, compensates: boolean): Promise<void> {
    for (const item of this.items().slice(from, to)) {
      if (this.isDestroyed) return;
      await this.mount(item, compensates);
    }
  }

  private async mount(item: Item, compensates: boolean): Promise<HTMLElement | null> {
    const { keyOf, loadItem, mountItem, onChange } = this.options;
    const key = keyOf(item);
    const present = this.mounted.get(key);
    if (present && (present.element === null || present.element.isConnected)) return present.element;
    // An item that can't be read must not keep the window from growing past it.
    const data = await loadItem(item).catch(() => null);
    if (this.isDestroyed) return null;
    const meanwhile = this.mounted.get(key);
    if (meanwhile?.element?.isConnected) return meanwhile.element;
    if (data === null) {
      this.mounted.set(key, { item, element: null });
      return null;
    }
    const before = this.elementAfter(key);
    const isAbove = before !== this.endSentinel && topOf(before) < topOf(this.options.element);
    let element: HTMLElement | null = null;
    this.keepingPlace(compensates && isAbove, () => {
      element = mountItem(item, data, before);
      this.mounted.set(key, { item, element });
      onChange?.();
    });
    if (element) this.resizes?.watch(element);
    return element;
  }

  private elementAfter(key: string): Element {
    const items = this.items();
    const index = items.findIndex((item) => this.options.keyOf(item) === key);
    for (const item of items.slice(index + 1)) {
      const element = this.mounted.get(this.options.keyOf(item))?.element;
      if (element?.isConnected) return element;
    }
    return this.endSentinel;
  }

  private unmount(key: string): void {
    const entry = this.mounted.get(key);
    if (!entry) return;
    this.mounted.delete(key);
    if (entry.element) this.resizes?.forget(entry.element);
    if (entry.element?.isConnected) this.options.unmountItem(entry.item, entry.element);
    this.options.onChange?.();
  }

  /** Lets the content above the view grow or shrink without moving what is read. */
  private keepingPlace(isAbove: boolean, change: () => void): void {
    const { element } = this.options;
    const height = isAbove ? element.scrollHeight : 0;
    const top = isAbove ? element.scrollTop : 0;
    change();
    if (isAbove) element.scrollTop = top + element.scrollHeight - height;
  }

  private async reconcile(): Promise<void> {
    const items = this.items();
    const indexes = new Map(items.map((item, index) => [this.options.keyOf(item), index]));
    const surviving: number[] = [];
    for (const [key, { element }] of [...this.mounted]) {
      const index = indexes.get(key);
      if (index === undefined) this.unmount(key);
      else if (element && !element.isConnected) this.mounted.delete(key);
      else surviving.push(index);
    }
    if (items.length === 0) {
      this.start = 0;
      this.end = 0;
    } else if (surviving.length === 0) {
      await this.rebuildAround(Math.min(this.start, items.length - 1));
    } else {
      this.start = surviving.reduce((least, index) => Math.min(least, index));
      this.end = surviving.reduce((most, index) => Math.max(most, index)) + 1;
      await this.mountRange(this.start, this.end, true);
    }
  }

  private readonly scheduleTrim = (): void => {
    clearTimeout(this.trimming);
    if (this.mounted.size > this.maxMounted)
      this.trimming = setTimeout(() => void this.run(async () => this.trim()), TRIM_DELAY_MS);
  };

  private trim(): void {
    const items = this.items();
    while (this.end - this.start > this.maxMounted) {
      const index = this.growsAt === "end" ? this.start : this.end - 1;
      const item = items[index];
      const key = item === undefined ? undefined : this.options.keyOf(item);
      const entry = key === undefined ? undefined : this.mounted.get(key);
      if (key === undefined || !entry) return;
      const { element } = entry;
      // An item without an element takes no room, and stands in nobody's way.
      if (element && (!element.isConnected || this.options.canUnmount?.(entry.item, element) === false)) return;
      this.keepingPlace(this.growsAt === "end", () => this.unmount(key));
      if (this.growsAt === "end") this.start += 1;
      else this.end -= 1;
    }
  }

  private showStatus(): void {
    const { labels, renderEnd } = this.options;
    const items = this.items();
    const after = items.length - this.end;
    const more = (text: string | undefined, onClick: () => void) =>
      createButton({
        label: text ?? "Load more",
        kind: "quiet",
        onClick,
        attributes: { class: "kit-button kit-button--quiet feed-load-more" },
      });
    this.keepingPlace(true, () => {
      const needsButton = !this.observer && this.start > 0;
      this.startStatus.replaceChildren(
        ...(needsButton ? [more(labels?.before(this.start), () => void this.extendStart())] : []),
      );
    });
    const last = items.at(-1);
    const end = after <= 0 && last !== undefined ? renderEnd?.(last) : null;
    const button = !this.observer && after > 0 ? more(labels?.after(after), () => void this.extendEnd()) : null;
    this.endStatus.replaceChildren(...[end, button].filter((part) => part != null));
  }
}

function createSentinel(side: "start" | "end"): HTMLElement {
  return buildElement("div", { class: `feed-sentinel feed-sentinel--${side}`, "aria-hidden": "true" });
}

interface ResizeWatch {
  watch(item: Element): void;
  forget(item: Element): void;
  disconnect(): void;
}

/**
 * Holds the view still when an item above it grows or shrinks by itself: its picture has come, its editor was closed, or
 * another program wrote into it.
 */
function watchResizes(scroller: HTMLElement): ResizeWatch | null {
  if (typeof ResizeObserver !== "function") return null;
  const heights = new WeakMap<Element, number>();
  const observer = new ResizeObserver((entries) => {
    const edge = topOf(scroller);
    const resized = entries.map(({ target }) => ({ target, box: target.getBoundingClientRect() }));
    let grown = 0;
    for (const { target, box } of resized.sort((a, b) => a.box.top - b.box.top)) {
      const before = heights.get(target) ?? box.height;
      heights.set(target, box.height);
      // Those further up have moved this one already.
      if (box.top - grown + before <= edge) grown += box.height - before;
    }
    if (grown !== 0) scroller.scrollTop += grown;
  });
  return {
    watch(item) {
      heights.set(item, item.getBoundingClientRect().height);
      observer.observe(item);
    },
    forget: (item) => observer.unobserve(item),
    disconnect: () => observer.disconnect(),
  };
}

const topOf = (element: Element) => element.getBoundingClientRect().top;

function observeIntersections(
  report: (entries: readonly { readonly target: Element; readonly isIntersecting: boolean }[]) => void,
  root: Element,
): FeedObserver | null {
  if (typeof IntersectionObserver !== "function") return null;
  return new IntersectionObserver(report, { root, rootMargin: "150% 0px", threshold: 0 });
}
