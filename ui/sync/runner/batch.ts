import type { VaultServerFrame } from "../../../shared/account/vault-frames";

export interface BatchProgress {
  readonly total: number;
  readonly completed: number;
  readonly remaining: number;
}

/** Counts how far a batch of changes has come: it begins with the first that waits, and ends when none does. */
export class Batch {
  private total = 0;
  private remaining = 0;

  /** Null while nothing waits. */
  follow(remaining: number): BatchProgress | null {
    if (remaining === 0) this.total = 0;
    else this.total += Math.max(0, remaining - this.remaining);
    this.remaining = remaining;
    const { total } = this;
    return remaining === 0 ? null : { total, completed: total - remaining, remaining };
  }
}

/** How many changes the server still keeps back, as it sends what a device has missed page by page. */
export class CatchUpCount {
  private received = 0;
  remaining = 0;

  begin(): void {
    this.received = 0;
    this.remaining = 0;
  }

  hear(frame: VaultServerFrame): void {
    // It tells about how many there are, and some may be replaced before they are sent.
    if (frame.type === "file-sync-ok") this.remaining = 0;
    if (frame.type !== "file-sync-catch-up") return;
    this.received += frame.revisions.length;
    this.remaining = Math.max(0, frame.totalChanges - this.received);
  }
}
