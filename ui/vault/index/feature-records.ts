// What features keep on index records. Their own modules say what is inside.

export type HabitSchedule = Readonly<Record<string, unknown>>;
export type HabitTarget = Readonly<Record<string, unknown>>;
export interface HabitOccurrence {
  readonly date: string;
  readonly legacyVersion?: 1;
}
export type MealSummary = Readonly<Record<string, unknown>>;
