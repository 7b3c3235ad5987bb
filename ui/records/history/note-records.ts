import { ownValue, recordFrom } from "../../note/properties/plain-data";
import type { NoteFrontmatter } from "../../note/text/records";
import { type BuiltinNoteType, CALENDAR_MANAGED_KEYS } from "../../note/types/builtins";
import { noteTypeOf } from "../../note/types/type-names";
import { isChecked } from "../../note/yes-no";
import { isManagedCalendarNote } from "../calendar/event-frontmatter";
import { withManagedBlockOf, withoutManagedBlock } from "../calendar/managed-body";
import { takeOutReviews, withReviews, withReviewsOf } from "../routines/flashcard-reviews";
import { joinHabitLogs, withCheckInsOf, withoutHabitLog } from "../routines/habit-log";
import { withoutPauses, withPausesOf } from "../routines/habit-pauses";
import { FLASHCARD_STEP_FIELDS, hasLaterStep } from "../routines/routine-step";
import { withoutTaskProgress, withTaskProgressOf } from "../routines/task-progress";

// Beside a person's words, notes hold what the application has recorded: check-ins, reviews, what a calendar says. A
// text that is restored, merged into another note or a template for new ones brings words, and records only where they
// are true.

/** A note taken apart. */
export interface NoteText {
  readonly frontmatter: NoteFrontmatter;
  readonly content: string;
}

/** Where records go when their note is merged into another one. Elsewhere they would say something else, or nothing. */
type Reach = "any note" | "notes of this type" | "no other note";

interface RecordsOfKind {
  /** The properties that are records. */
  readonly properties: readonly string[];
  readonly reach: Reach;
  /**
   * What they say once the note gets an earlier text; one given as undefined is removed. By default what they say now, or
   * what the earlier text says where they say nothing now.
   */
  readonly restore?: (earlier: NoteFrontmatter, present: NoteFrontmatter) => NoteFrontmatter;
  /** An earlier body with what was recorded in the present one, beside what only the earlier one has. */
  readonly restoreBody?: (earlier: string, present: string) => string;
  /** The body without what stays behind when it goes into another note. */
  readonly leaveBehind?: (body: string) => string;
  /** What a note has of them that is made from such a template. Nothing by default. */
  readonly begin?: (template: NoteFrontmatter) => NoteFrontmatter;
  /** Which notes of the type have such records. All by default. */
  readonly isIn?: (note: NoteFrontmatter) => boolean;
}

const NONE: RecordsOfKind = { properties: [], reach: "any note" };

const NOTE_RECORDS: Readonly<Record<BuiltinNoteType, RecordsOfKind>> = {
  habit: {
    properties: ["status", "habitSchedule"],
    reach: "any note",
    restore: (earlier, present) => ({
      ...saidNow(["status"], earlier, present),
      habitSchedule: withPausesOf(earlier["habitSchedule"], present["habitSchedule"]),
    }),
    restoreBody: withCheckInsOf,
    begin: ({ habitSchedule }) => ({ habitSchedule: withoutPauses(habitSchedule) }),
  },
  flashcard: {
    properties: FLASHCARD_STEP_FIELDS,
    reach: "notes of this type",
    restore: (earlier, present) => pick(FLASHCARD_STEP_FIELDS, hasLaterStep(earlier, present) ? earlier : present),
    restoreBody: withReviewsOf,
  },
  task: {
    properties: ["due", "status", "repeat", "remindAt"],
    reach: "any note",
    restore: withTaskProgressOf,
    begin: withoutTaskProgress,
  },
  recipe: { properties: ["timesCooked", "lastCooked"], reach: "notes of this type" },
  meal: {
    properties: ["mealStatus", "cookedAfter"],
    reach: "no other note",
    // A meal that was cooked counts for its recipe, on its day. Its title tells of both.
    restore: (_, present) =>
      pick(
        ["mealStatus", "cookedAfter", ...(present["cookedAfter"] ? ["title", "date", "slot", "recipe"] : [])],
        present,
      ),
  },
  event: {
    properties: [...CALENDAR_MANAGED_KEYS],
    reach: "no other note",
    isIn: isManagedCalendarNote,
    restore: (_, present) => pick([...CALENDAR_MANAGED_KEYS], present),
    restoreBody: withManagedBlockOf,
    leaveBehind: withoutManagedBlock,
  },
  note: NONE,
  journal: NONE,
  menu: NONE,
  "shopping-list": NONE,
  ingredient: NONE,
  canvas: NONE,
  drawing: NONE,
  ink: NONE,
  email: NONE,
};

/** What a note is, and not what it says: an earlier text changes nothing of it. */
const OF_THE_NOTE = ["id", "private", "inkFile", "drawingFile"];

/** The same for a note that gets an `earlier` text. Words that were private stay so. */
export function ofTheNote(earlier: NoteFrontmatter, present: NoteFrontmatter): NoteFrontmatter {
  return { ...pick(OF_THE_NOTE, present), ...(isChecked(earlier["private"]) && { private: true }) };
}

/** What a note holds once it gets an earlier text: the words of that time, and all records. */
export function restoredNote(earlier: NoteText, present: NoteText): NoteText {
  const [before, now] = [earlier, present].map(({ frontmatter }) => frontmatter) as [NoteFrontmatter, NoteFrontmatter];
  const { properties, restore = (...notes) => saidNow(properties, ...notes) } = recordsIn(now);
  // A status means something else in a note of another type.
  const recorded = noteTypeOf(before) === noteTypeOf(now) ? restore(before, now) : {};
  const frontmatter = { ...before, ...recorded, ...ofTheNote(before, now) };
  // Check-ins and reviews stay in the text, whatever the note becomes.
  const kinds = new Set([recordsIn(now), recordsIn(before)]);
  const content = [...kinds].reduce(
    (text, { restoreBody }) => restoreBody?.(text, present.content) ?? text,
    earlier.content,
  );
  return { frontmatter: recordFrom(Object.entries(frontmatter).filter(([, value]) => value !== undefined)), content };
}

/** What goes over from a note when it is merged into another one. */
export function movedNote<Note extends NoteText>(source: Note, target: NoteFrontmatter): Note {
  const { reach, properties, leaveBehind } = recordsIn(source.frontmatter);
  const isSameType = noteTypeOf(source.frontmatter) === noteTypeOf(target);
  if (reach === "any note" || (reach === "notes of this type" && isSameType)) return source;
  const frontmatter = Object.entries(source.frontmatter).filter(([name]) => !properties.includes(name));
  return { ...source, frontmatter: recordFrom(frontmatter), content: leaveBehind?.(source.content) ?? source.content };
}

/** What a template gives to the notes made from it: what somebody wrote there, and nothing that was done of it since. */
export function noteFromTemplate({ frontmatter, content }: NoteText): NoteText {
  const { properties, begin, leaveBehind } = recordsIn(frontmatter);
  const written = Object.entries(frontmatter).filter(([name]) => !properties.includes(name));
  const begun = Object.entries(begin?.(frontmatter) ?? {}).filter(([, value]) => value !== undefined);
  const [, text] = takeOutReviews("", withoutHabitLog(leaveBehind?.(content) ?? content)).texts;
  return { frontmatter: recordFrom([...written, ...begun]), content: text };
}

/** Joins the texts of two notes that become one, with the records of both in one place. */
export function joinNotes(target: string, source: string, join: (target: string, source: string) => string): string {
  const { texts, reviews } = takeOutReviews(...joinHabitLogs(target, source));
  return withReviews(join(...texts), reviews);
}

function recordsIn(note: NoteFrontmatter): RecordsOfKind {
  const records = NOTE_RECORDS[noteTypeOf(note) as BuiltinNoteType];
  return records.isIn?.(note) === false ? NONE : records;
}

function saidNow(names: readonly string[], earlier: NoteFrontmatter, present: NoteFrontmatter): NoteFrontmatter {
  const isSilent = names.every((name) => (ownValue(present, name) ?? null) === null);
  return pick(names, isSilent ? earlier : present);
}

function pick(names: readonly string[], note: NoteFrontmatter): NoteFrontmatter {
  return recordFrom(names.map((name) => [name, ownValue(note, name)] as const));
}
