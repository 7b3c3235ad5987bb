/** The application's own writes of notes that are on their way to the disk. */
export class OwnWrites {
  private readonly writes = new Map<
    string,
    { count: number; readonly ended: Promise<void>; readonly end: () => void }
  >();

  start(noteId: string): void {
    const running = this.writes.get(noteId);
    if (running) {
      running.count += 1;
      return;
    }
    let end = () => {};
    const ended = new Promise<void>((resolve) => {
      end = resolve;
    });
    this.writes.set(noteId, { count: 1, ended, end });
  }

  end(noteId: string): void {
    const running = this.writes.get(noteId);
    if (!running) return;
    running.count -= 1;
    if (running.count > 0) return;
    this.writes.delete(noteId);
    running.end();
  }

  has(noteId: string): boolean {
    return this.writes.has(noteId);
  }

  /** Resolves once no write of the note is under way. */
  async settled(noteId: string): Promise<void> {
    for (let running = this.writes.get(noteId); running; running = this.writes.get(noteId)) await running.ended;
  }
}
