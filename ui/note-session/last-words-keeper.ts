import { LAST_WORDS_DELAY_MS } from "./limits";
import type { NoteSessionPorts, UnsavedWords } from "./ports";
import type { NoteSessionIdentity } from "./records";

/** Hands the text to the host, for a window that ends before it is in the file. */
export class LastWordsKeeper {
  /** Runs until the host has the newest text. */
  private timer: unknown = null;
  private hasHandedOver = false;

  constructor(
    private readonly identity: NoteSessionIdentity,
    private readonly ports: Pick<NoteSessionPorts, "keepLastWords" | "setTimer" | "clearTimer">,
  ) {}

  /** `handOver` is called soon after the first of several keys. */
  keySoon(handOver: () => void): void {
    this.timer ??= this.ports.setTimer(handOver, LAST_WORDS_DELAY_MS);
  }

  handOver(words: UnsavedWords): void {
    this.tell(words);
  }

  /** The text is in the file, or where the next start finds it. */
  takeBack(): void {
    this.tell(null);
  }

  private tell(words: UnsavedWords | null): void {
    if (this.timer !== null) this.ports.clearTimer(this.timer);
    this.timer = null;
    if (!words && !this.hasHandedOver) return;
    this.hasHandedOver = words !== null;
    this.ports.keepLastWords(words, this.identity);
  }
}
