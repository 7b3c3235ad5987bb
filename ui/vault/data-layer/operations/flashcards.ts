import type { FlashcardSchedule } from "../../../records/routines/types";
import type { ChangeOrigin } from "./notes";

export interface FlashcardReviewOptions {
  /** When the card was asked, if not now. */
  readonly now?: Date | number | string;
  /** Names the change in History. */
  readonly source?: string;
  readonly origin?: ChangeOrigin;
}

export interface FlashcardOperations {
  /**
   * Writes into a flashcard how well it was known, from 1 for "again" to 4 for "easy", and gives when it is asked
   * next.
   */
  reviewFlashcard(noteId: string, rating: number, options?: FlashcardReviewOptions): Promise<FlashcardSchedule>;
}
