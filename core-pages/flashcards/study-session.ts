import type { FlashcardRating } from "../../ui/records/routines/flashcard-review";
import type { StudyDirection, StudyQueueEntry } from "./study-queue";

/** What a session counts, and where in its questions it stands. */
export class StudySession {
  index = 0;
  /** Cards whose last side was answered. */
  completed = 0;
  /** Sides answered. */
  answered = 0;
  reviewed = 0;
  again = 0;
  endedEarly = false;
  /** What was said of the sides that were asked first. */
  private readonly pendingRatings = new Map<string, FlashcardRating>();
  private readonly lastPromptById: ReadonlyMap<string, number>;

  constructor(
    readonly queue: readonly StudyQueueEntry[],
    readonly direction: StudyDirection,
  ) {
    this.lastPromptById = new Map(queue.map(({ id }, position) => [id, position]));
  }

  get entry(): StudyQueueEntry | null {
    return this.queue[this.index] ?? null;
  }

  get oneSideDone(): number {
    return this.pendingRatings.size;
  }

  get notChecked(): number {
    return Math.max(0, this.lastPromptById.size - this.completed - this.oneSideDone);
  }

  /**
   * Takes the answer to the present question and goes on to the next one. Gives the rating to save, the lowest of the
   * card's sides, or null while the card comes again.
   */
  rate(rating: FlashcardRating): FlashcardRating | null {
    const { entry } = this;
    if (!entry) return null;
    const { id } = entry;
    const lowest = Math.min(rating, this.pendingRatings.get(id) ?? rating) as FlashcardRating;
    const isLast = this.lastPromptById.get(id) === this.index;
    this.answered += 1;
    this.index += 1;
    if (!isLast) {
      this.pendingRatings.set(id, lowest);
      return null;
    }
    this.pendingRatings.delete(id);
    this.completed += 1;
    return lowest;
  }

  /** Passes over a card that is gone. */
  skip(): void {
    this.index += 1;
  }

  countSaved(rating: FlashcardRating): void {
    this.reviewed += 1;
    if (rating === 1) this.again += 1;
  }
}
