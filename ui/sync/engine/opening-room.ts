import { MAX_OPENED_BYTES } from "../../records/sync/constants";

/**
 * How much of what has come lies open in memory at the same time. A few sealed bytes may hold very many, and whoever
 * shares a folder could send hundreds of such files at once.
 */
export class OpeningRoom<Item> {
  private readonly open = new Map<Item, number>();
  private readonly waiting = new Map<Item, { readonly bytes: number; goOn(): void }>();
  private openBytes = 0;

  constructor(
    /** What has come, in the order in which it is dealt with. */
    private readonly items: () => readonly Item[],
    private readonly most = MAX_OPENED_BYTES,
  ) {}

  /** Resolves once there is room for an item, which has it until it leaves. */
  enter(item: Item, bytes: number): Promise<void> {
    return new Promise((goOn) => {
      this.leave(item);
      this.waiting.set(item, { bytes, goOn });
      this.letIn();
    });
  }

  isWaiting(item: Item): boolean {
    return this.waiting.has(item);
  }

  leave(item: Item): void {
    this.waiting.get(item)?.goOn();
    this.waiting.delete(item);
    this.openBytes -= this.open.get(item) ?? 0;
    if (this.open.delete(item)) this.letIn();
  }

  private letIn(): void {
    while (this.waiting.size > 0) {
      const fits = [...this.waiting].find(([, { bytes }]) => this.openBytes + bytes <= this.most);
      const next = fits ?? this.firstOfAll();
      if (!next) return;
      const [item, { bytes, goOn }] = next;
      this.waiting.delete(item);
      this.open.set(item, bytes);
      this.openBytes += bytes;
      goOn();
    }
  }

  /** One before everything that is open: all of that may be waiting for it, and would never make room. */
  private firstOfAll() {
    const item = this.items().find((one) => this.open.has(one) || this.waiting.has(one));
    const waiting = item === undefined ? undefined : this.waiting.get(item);
    return waiting && ([item!, waiting] as const);
  }
}
