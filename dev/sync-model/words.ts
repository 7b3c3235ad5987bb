/** The words that the model's people write. No text has one by chance. */
export function wordsIn(text: string): string[] {
  return text.match(/\bw\d+_/g) ?? [];
}

/** Which words must be somewhere. */
export class Words {
  private count = 0;
  private readonly written = new Set<string>();
  private readonly removed = new Set<string>();
  private readonly copied = new Set<string>();

  next(): string {
    this.count += 1;
    return `w${this.count}_`;
  }

  write(word: string): void {
    this.written.add(word);
  }

  /** Somebody wanted them gone, or it can't be told any more. */
  remove(words: readonly string[]): void {
    for (const word of words) this.removed.add(word);
  }

  /** They are in several files now, and removed from one of them they aren't gone. */
  copy(words: readonly string[]): void {
    for (const word of words) this.copied.add(word);
  }

  missing(present: ReadonlySet<string>): string[] {
    return [...this.written].filter((word) => !this.removed.has(word) && !present.has(word));
  }

  returned(present: ReadonlySet<string>): string[] {
    return [...this.removed].filter((word) => !this.copied.has(word) && present.has(word));
  }
}
