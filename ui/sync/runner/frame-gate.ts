import type { VaultServerFrame } from "../../../shared/account/vault-frames";

/** Passes frames on in their order. Whoever tries out how a phone takes changes in may hold up the pages of a catch-up. */
export class FrameGate {
  private line = 0;
  private last: Promise<void> | null = null;

  constructor(
    /** Missing where nobody tries anything out. */
    private readonly beforePage: (() => Promise<void>) | undefined,
    private readonly pass: (frame: VaultServerFrame) => void,
  ) {}

  take(frame: VaultServerFrame): void {
    const wait = frame.type === "file-sync-catch-up" ? this.beforePage : undefined;
    if (!wait && !this.last) {
      this.pass(frame);
      return;
    }
    const { line } = this;
    const passing = (async () => {
      await this.last;
      await wait?.();
      // What a line brought that is gone comes again over the next one.
      if (line === this.line) this.pass(frame);
    })()
      .catch((error: unknown) => console.warn("[sync]", error))
      .then(() => {
        if (this.last === passing) this.last = null;
      });
    this.last = passing;
  }

  /** Another line begins. */
  begin(): void {
    this.line += 1;
    this.last = null;
  }
}
