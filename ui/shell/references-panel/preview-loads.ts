const LOADS_AT_ONCE = 4;

/** Loads the previews that are in view, a few at a time. */
export class PreviewLoads {
  private readonly loaders = new Map<Element, () => void>();
  private readonly queue: (() => Promise<void>)[] = [];
  private running = 0;
  private readonly observer =
    typeof IntersectionObserver === "undefined"
      ? null
      : new IntersectionObserver((entries) => {
          for (const { isIntersecting, target } of entries) if (isIntersecting) this.loaders.get(target)?.();
        });

  /** Calls the loader each time the element comes into view, and at once if it is there. */
  watch(element: Element, loader: () => void): void {
    this.loaders.set(element, loader);
    // Only an element that is new to it is looked at again.
    this.observer?.unobserve(element);
    this.observer?.observe(element);
    if (!this.observer) loader();
  }

  /**
   * Runs the work after what waits already. Whoever adds it looks again, when its turn comes, whether it is still
   * wanted, and answers for its failures.
   */
  add(work: () => Promise<void>): void {
    this.queue.push(work);
    this.startNext();
  }

  unwatchAll(): void {
    this.observer?.disconnect();
    this.loaders.clear();
  }

  private startNext(): void {
    while (this.running < LOADS_AT_ONCE) {
      const work = this.queue.shift();
      if (!work) return;
      this.running += 1;
      const end = () => {
        this.running -= 1;
        this.startNext();
      };
      work().then(end, end);
    }
  }
}
