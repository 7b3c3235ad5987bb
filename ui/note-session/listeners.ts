/** Who wants to hear of one kind of change. A failing listener harms neither the others nor the change itself. */
export class Listeners<T> {
  private readonly entries = new Set<{ readonly listener: (value: T) => void }>();

  add(listener: (value: T) => void): () => void {
    // An entry of its own, so that the same function can listen twice.
    const entry = { listener };
    this.entries.add(entry);
    return () => this.entries.delete(entry);
  }

  call(value: T): void {
    for (const entry of [...this.entries]) {
      if (!this.entries.has(entry)) continue;
      try {
        entry.listener(value);
      } catch (error) {
        console.error("A view of an open note failed to follow a change:", error);
      }
    }
  }
}
