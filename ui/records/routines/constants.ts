// What the records of tasks, habits and flashcards leave open. Files depend on the names and versions.

/** The days on which habits can have check-ins. The weeks and months around them have names of four digits too. */
export const HABIT_DAYS = { first: "1900-01-01", last: "9998-12-31" } as const;

/** The most steps from one due date to the next: more than there are days from year 0 to year 9999. */
export const MAX_REPEAT_STEPS = 4_000_000;

/** The limits of a rule or a schedule that a note holds as JSON on one line. */
export const STORED_RULE_BOUNDS = { maxBytes: 64 * 1024, maxDepth: 16 } as const;

/** The version that check-ins are written in. */
export const habitOccurrenceVersion = 2;
/** The info text of the code block that holds a habit's check-ins. */
export const HABIT_LOG_INFO = "quimbel-habit-completions";

export const MAX_HABIT_AMOUNT = 1_000_000_000_000;
export const MAX_HABIT_UNIT_LENGTH = 64;
export const MAX_HABIT_NOTE_LENGTH = 2000;
export const MAX_HABIT_INTERVAL_DAYS = 3660;
export const HABIT_GRID_WEEKS = { min: 1, max: 260, usual: 12 } as const;
/** The longest range whose check-ins can be asked for at once: five years, whichever they are. */
export const MAX_HABIT_RANGE_DAYS = 5 * 366;

/** Where a vault keeps which occurrences of its repeating tasks are done. */
export const TASK_OCCURRENCES_PATH = ".quimbel/task-occurrences.json";
export const TASK_OCCURRENCES_VERSION = 1;
export const TASK_OCCURRENCES_BOUNDS = { maxBytes: 64 * 1024 * 1024, maxDepth: 16 } as const;
export const DEFAULT_TASK_HISTORY_LIMIT = 365;

export const FLASHCARD_REVIEWS_HEADING = "Reviews";
/** What a card under review that lost its difficulty is taken to have. */
export const DEFAULT_FLASHCARD_DIFFICULTY = 5;
