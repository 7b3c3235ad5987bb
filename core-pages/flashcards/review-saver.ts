import { countOf } from "../../shared/count-of";
import { messageOf } from "../../shared/error-message";
import type { FlashcardRating } from "../../ui/routines/records/flashcard-review";

/** An answer on its way into its card's note. */
export interface CardReview {
  readonly noteId: string;
  readonly rating: FlashcardRating;
  /** When it was given, which counts also when it is written later. */
  readonly time: number;
  readonly onSaved: () => void;
}

/** Writes answers behind the back of whoever studies, and keeps those that couldn't be written. */
export class ReviewSaver {
  private readonly running = new Set<CardReview>();
  private readonly failures = new Map<CardReview, string>();

  constructor(
    private readonly write: (review: CardReview) => Promise<unknown>,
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
    this.failures.delete(review);
    let failed = false;
    try {
      await this.write(review);
      review.onSaved();
    } catch (error) {
      failed = true;
      this.failures.set(review, messageOf(error) || "The review could not be saved.");
    }
    this.running.delete(review);
    this.onChange(failed);
  }

  retry(): void {
    for (const review of [...this.failures.keys()]) void this.save(review);
  }
}
