import { countOf } from "../../shared/count-of";
import { messageOf } from "../../shared/error-message";
import { followOpenDocument } from "../../ui/note-session/open-documents";
import type { FlashcardRating } from "../../ui/records/routines/flashcard-review";
import { DiskRetry } from "../../ui/vault/data-layer/writing/disk-retry";

/** An answer on its way into its card's note. */
export interface CardReview {
  readonly noteId: string;
  readonly rating: FlashcardRating;
  /** When it was given, which counts also when it is written later. */
  readonly time: number;
  readonly onSaved: () => void;
}

/**
 * Writes answers behind the back of whoever studies. Those that couldn't be written are tried again, also after the
 * page was left.
 */
export class ReviewSaver {
  private readonly running = new Set<CardReview>();
  private readonly failures = new Map<CardReview, string>();
  private readonly nextTry = new DiskRetry(() => this.retry());
  /** Lets the window close, which waits for the answers that aren't written. */
  private release: (() => void) | null = null;

  constructor(
    /** "gone" for a card that nobody can review any more. */
    private readonly write: (review: CardReview) => Promise<"written" | "kept-to-oneself" | "gone">,
    /** `failed` is true when somebody has to be told. */
    private readonly onChange: (failed: boolean) => void,
  ) {}

  get saving(): number {
    return this.running.size;
  }

  /** What couldn't be saved, in words; null when there is nothing. */
  get problem(): string | null {
    const [message] = this.failures.values();
    if (message === undefined) return null;
    const count = this.failures.size;
    return `${countOf(count, "review")} could not be saved: ${message}`;
  }

  async save(review: CardReview): Promise<void> {
    this.running.add(review);
    const told = this.failures.get(review);
    this.failures.delete(review);
    let failed = false;
    try {
      if ((await this.write(review)) !== "gone") review.onSaved();
    } catch (error) {
      const message = messageOf(error);
      failed = message !== told;
      this.failures.set(review, message);
      this.nextTry.wait();
      this.release ??= followOpenDocument(() => this.flush());
    }
    this.running.delete(review);
    if (this.running.size + this.failures.size === 0) {
      this.release?.();
      this.release = null;
    }
    this.onChange(failed);
  }

  retry(): void {
    for (const review of [...this.failures.keys()]) void this.save(review);
  }

  private async flush(): Promise<void> {
    await Promise.all([...this.failures.keys()].map((review) => this.save(review)));
    if (this.problem !== null) throw new Error(this.problem);
  }
}
