/**
 * The one way to wait until something is so. Whatever a condition asks about calls `changed` when it changes, and whoever
 * has it calls `end`: nobody waits for what can't come any more.
 */
export class Waits {
  private readonly waiting = new Set<() => void>();
  private isOver = false;

  /** True once the condition holds. False if everything has ended before, or after so long. */
  until(isSo: () => boolean, patienceMs?: number): Promise<boolean> {
    return new Promise((resolve) => {
      const end = (result: boolean) => {
        clearTimeout(timer);
        this.waiting.delete(check);
        resolve(result);
      };
      const check = () => {
        if (this.isOver) end(false);
        else if (isSo()) end(true);
      };
      const timer = patienceMs === undefined ? undefined : setTimeout(() => end(false), patienceMs);
      this.waiting.add(check);
      check();
    });
  }

  changed(): void {
    for (const check of [...this.waiting]) check();
  }

  end(): void {
    this.isOver = true;
    this.changed();
  }
}
