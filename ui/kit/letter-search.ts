/** Letters typed within this time search for one word. */
const PAUSE_MS = 700;

/** Finds the entry of a menu or list that begins with the letters that are typed. */
export class LetterSearch {
  private typed = "";
  private typedAt = Number.NEGATIVE_INFINITY;

  /** What the key leads to, from the item at `at` on. Undefined for keys that are no letters, and without a match. */
  find<T>(event: KeyboardEvent, items: readonly T[], at: number, labelOf: (item: T) => string): T | undefined {
    if (event.ctrlKey || event.metaKey || event.altKey) return undefined;
    const fresh = event.timeStamp - this.typedAt > PAUSE_MS;
    if (event.key.length !== 1 || (event.key === " " && (fresh || !this.typed))) return undefined;
    this.typed = (fresh ? "" : this.typed) + event.key.toLocaleLowerCase();
    this.typedAt = event.timeStamp;
    // The same letter again steps through the entries that begin with it.
    const repeated = [...this.typed].every((letter) => letter === this.typed[0]);
    const wanted = repeated ? this.typed[0]! : this.typed;
    const start = Math.max(0, repeated ? at + 1 : at);
    return [...items.slice(start), ...items.slice(0, start)].find((item) =>
      labelOf(item).toLocaleLowerCase().startsWith(wanted),
    );
  }
}
