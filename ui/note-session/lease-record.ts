/** One view's place in an entry. */
export class LeaseRecord {
  isActive = true;
  readonly localOrigin = Object.freeze({ name: "note-session-lease" });
  /** Its listeners and histories, each ended with the lease. */
  private readonly ends = new Set<() => void>();

  /** The answer ends it early. */
  endWithLease(end: () => void): () => void {
    const once = () => {
      if (this.ends.delete(once)) end();
    };
    this.ends.add(once);
    return once;
  }

  end(): void {
    this.isActive = false;
    for (const end of [...this.ends]) end();
  }
}
