import type { FrontmatterValue } from "../../note/text/records";
import type { MealSummary } from "../../records/meals/meal-summary";
import type { HabitLifecycle, HabitOccurrence, HabitSchedule, HabitTarget } from "../../records/routines/types";

/**
 * Names a Markdown file, whoever wrote it: a note by its id, a file without one by "bare:" and its path. Such a file gets
 * an id with the first change of its text or properties, and the old key goes on naming it.
 */
export type FileKey = string;

/**
 * What the index keeps of a note, so that lists, searches, links and calendars need not read its file. A change
 * of the note puts a new record in place of the old one, so whoever holds a record can tell by its identity
 * whether it is still the current one. A value of the wrong kind in the note's header is absent here.
 */
export interface NoteMeta extends TaskAndEventFields, HabitFields {
  /** Of a file without an id, its key. */
  readonly id: FileKey;
  /** One of the built-in types. A custom type stands in `custom.type`, and this is "note". */
  readonly type: string;
  readonly title: string;
  /** The note's folder, empty at the root of the vault. */
  readonly subdir: string;
  readonly filename: string;
  /** The file's time of change in milliseconds, exactly as the storage reported it. */
  readonly lastModified: number;
  /** Only on files without an id that have changed since the index knows them: their earliest time of change. */
  readonly seenSince?: number;
  /** As the header lists them: a tag such as 2024 is a number. */
  readonly tags?: readonly FrontmatterValue[];
  /** Only on events that the calendar service manages: whether nobody touched the part of the body it wrote. */
  readonly calendarManagedBodyValid?: boolean;
  readonly private?: true;
  readonly created?: string;
  readonly updated?: string;
  readonly drawingFile?: string;
  readonly inkFile?: string;
  readonly mealPlanning?: MealSummary;
  /** The properties without a field here. Ask only for what the map itself holds: any text can be a key. */
  readonly custom?: CustomProperties;
  /** Keys that stand only within other properties. Notes are found by them, but they are no properties of the vault. */
  readonly innerKeys?: readonly string[];
  /** The note's text is sealed; the record holds nothing of it. */
  readonly locked?: true;
  readonly lockedAssets?: readonly string[];
  /** Where the first clash begins that nobody has settled: a line of the text, from 0. */
  readonly clashLine?: number;
}

export type CustomProperties = Readonly<Record<string, FrontmatterValue | undefined>>;

export interface TaskAndEventFields {
  readonly status?: string;
  readonly priority?: string;
  readonly due?: string;
  readonly date?: string;
  /** A date or a date with a time; any other text stays a custom property. */
  readonly start?: string;
  readonly end?: string;
  readonly allDay?: boolean;
  readonly attendees?: readonly string[];
  readonly habitQuantity?: number;
  readonly habitUnit?: string;
  readonly habitMode?: string;
  readonly isRecurring?: boolean;
  readonly repeatFrequency?: string;
}

/** What is worked out for habits, so that their calendars need not read the notes. */
export interface HabitFields {
  readonly habitSchedule?: HabitSchedule;
  readonly habitScheduleSource?: HabitScheduleSource;
  readonly habitScheduleLegacyKind?: string;
  readonly habitScheduleLegacyReason?: string;
  readonly habitScheduleLegacyMapping?: unknown;
  readonly habitTimezone?: string;
  readonly habitPausedUntil?: string;
  readonly habitLifecycle?: HabitLifecycle;
  readonly habitTarget?: HabitTarget;
  readonly habitRecent?: HabitRecent;
}

/** The same where each field is there. Null is what a note doesn't have. */
export type AllHabitFields = { readonly [Key in keyof HabitFields]-?: Exclude<HabitFields[Key], undefined> | null };

export type HabitScheduleSource = "canonical" | "legacy" | "unscheduled" | "invalid";

/** A habit's latest completions: as much as calendars show, however long its log is. */
export interface HabitRecent {
  readonly version: number;
  /** The first and the last day it covers, as YYYY-MM-DD. */
  readonly from: string;
  readonly to: string;
  readonly recordLimit: number;
  /** The version of the records. */
  readonly sourceVersion: number;
  readonly records: readonly HabitOccurrence[];
  /**
   * How many days were done in a row up to the one before a day, which is the first that was covered then. Weeks, for a
   * habit that asks for a number of check-ins a week.
   */
  readonly earlierStreak?: { readonly before: string; readonly days: number };
  readonly omittedBefore: boolean;
  readonly omittedAfter: boolean;
  /** More completions fell between the two days than are kept. */
  readonly truncated: boolean;
  readonly legacyRecords: number;
  readonly malformedRecordsOmitted: boolean;
}

/** Any other file of the vault that people can link to. */
export interface AssetMeta {
  readonly path: string;
  readonly subdir: string;
  readonly filename: string;
  /** In lower case, without the dot; empty when the name has none. */
  readonly extension: string;
  readonly lastModified: number;
}

/** What a Markdown file was when the index read it last. */
export interface SourceFingerprintRecord {
  readonly size: number;
  readonly modifiedAt: number;
  /** SHA-256 in lower-case hexadecimal. */
  readonly hash?: string;
}

/** Files that claim the same note id. All stay as they are; the index shows one of them. */
export interface DuplicateNoteIdEntry {
  readonly id: string;
  readonly candidates: readonly DuplicateNoteIdCandidate[];
}

export interface DuplicateNoteIdCandidate {
  readonly id: string;
  readonly path: string;
  readonly title: string;
  /** This is the file the index shows. */
  readonly indexed: boolean;
  readonly updated?: string;
  readonly type?: string;
  readonly private?: true;
}

export type AssetLookup =
  /** The vault's files haven't all been seen yet. */
  | { readonly state: "unknown" }
  | { readonly state: "missing" }
  | { readonly state: "found"; readonly path: string; readonly ambiguous: boolean };
