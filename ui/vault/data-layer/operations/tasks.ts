import type { TaskOccurrenceRecord } from "../../../records/routines/types";
import type { ChangeOrigin } from "./notes";

export interface TaskChangeOptions {
  /** Names the change in History. */
  readonly source?: string;
  readonly origin?: ChangeOrigin;
}

/** What became of a repeating task once an occurrence of it is done. */
export interface TaskCompletion {
  /** Null when that was the last one. */
  readonly nextDue: string | null;
  readonly seriesEnded: boolean;
}

export interface DoneTaskOccurrence extends TaskCompletion {
  readonly title: string;
  /** Who completed it, as History names it. */
  readonly source: string;
  /** Makes the occurrence due again. Fails when the task was moved on since. */
  undo(): Promise<void>;
}

export interface TaskOperations {
  /** Sets how a task comes back; null or undefined lets it end with the present occurrence. */
  updateTaskRepeat(noteId: string, rule: unknown, options?: TaskChangeOptions): Promise<void>;
  /** What was done of a repeating task, the latest first. */
  listTaskOccurrences(noteId: string): Promise<readonly TaskOccurrenceRecord[]>;
  /** Ticks off the present occurrence of a repeating task and moves the task on to the next one. */
  completeTaskOccurrence(
    noteId: string,
    options?: TaskChangeOptions & {
      readonly completedAt?: unknown;
      /** Hears of it in the application's place, and offers the way back itself. */
      readonly onDone?: ((done: DoneTaskOccurrence) => void) | undefined;
    },
  ): Promise<TaskCompletion>;
}
