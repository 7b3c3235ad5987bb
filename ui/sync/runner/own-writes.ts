/** Whoever deletes a file in a window is seen to have done so within seconds. */
const REMEMBERED = 50_000;

/** Remembers where the application itself wrote or deleted last: nobody is asked again whether that was meant. */
export class OwnWrites {
  private readonly times = new Map<string, number>();

  add(path: string): void {
    // The newest come last.
    this.times.delete(path);
    this.times.set(path, Date.now());
    const [oldest] = this.times.keys();
    if (this.times.size > REMEMBERED) this.times.delete(oldest!);
  }

  /** 0 where it didn't. */
  lastAt(path: string): number {
    return this.times.get(path) ?? 0;
  }
}
