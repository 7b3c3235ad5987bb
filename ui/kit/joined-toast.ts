import { showToast, type ToastOptions } from "./toast";

/** One message for all that is of a kind: a full disk refuses many notes at once. It stays until somebody answers it. */
export class JoinedToast<T> {
  private readonly items = new Map<string, T>();
  private dismiss = () => {};
  private isDue = false;

  constructor(private readonly describe: (items: readonly T[]) => ToastOptions) {}

  /** Takes an item in, in place of an earlier one of its key. The answer takes it out again. */
  add(key: string, item: T): () => void {
    this.items.delete(key);
    this.items.set(key, item);
    this.drawSoon();
    return () => {
      if (this.items.get(key) !== item) return;
      this.items.delete(key);
      this.drawSoon();
    };
  }

  /** Once for all that comes and goes together. */
  private drawSoon(): void {
    if (this.isDue) return;
    this.isDue = true;
    queueMicrotask(() => {
      this.isDue = false;
      this.draw();
    });
  }

  private draw(): void {
    this.dismiss();
    if (this.items.size === 0) return;
    this.dismiss = showToast({
      ...this.describe([...this.items.values()]),
      duration: 0,
      onDismiss: ({ reason }) => {
        // Whoever has answered knows of these. The next message is about what comes after.
        if (reason !== "programmatic") this.items.clear();
      },
    });
  }
}
