/*
 * Works out when reminders are due, to when they can be put off and how those moments read. Rows
 * go through splitReminders to become sorted lists, while a preset id goes through presetOf to a
 * time and a label. The functions take the current time as an argument or have it as a default,
 * and keep no state between calls. Times are milliseconds, and days and hours are those of the
 * local zone.
 */
import { dayKeyOfValue } from "../../../shared/day-keys";
import { remindAtKey, reminderTime } from "../../records/routines/task-reminder";
import { isTaskOpen } from "../../records/routines/task-state";
import { localDateTimeText } from "../../records/search/date-display";
import type { NoteMeta } from "../../vault/index/records";

export { remindAtKey, reminderTime };

export const reminderAlarmKey = "reminderAlarm";

export type TaskRow = Pick<NoteMeta, "id" | "title" | "status" | "due" | "custom">;

export interface Reminder {
  readonly row: TaskRow;
  /**
   * Milliseconds since the epoch, read from the row's remindAt value.
   */
  readonly at: number;
}

export interface SplitReminders {
  readonly due: readonly Reminder[];
  readonly upcoming: readonly Reminder[];
  /** When the next one is due. */
  readonly nextAt: number | null;
}

/** The reminders of open tasks: those whose time has come, oldest first, and those to come, soonest first. */
export function splitReminders(rows: readonly TaskRow[], now: number): SplitReminders {
  const reminders = rows
    .flatMap((row): Reminder[] => {
      // Tasks that aren't open and values that give no time drop out here, so the lists hold real
      // moments.
      const at = isTaskOpen(row) ? reminderTime(row.custom?.[remindAtKey]) : null;
      return at === null ? [] : [{ row, at }];
    })
    .sort((a, b) => a.at - b.at);
  // A reminder for exactly now is due and not upcoming, so each one lands in one of the two lists.
  const upcoming = reminders.filter(({ at }) => at > now);
  return { due: reminders.filter(({ at }) => at <= now), upcoming, nextAt: upcoming[0]?.at ?? null };
}

// Postponing

const HOUR_MS = 3_600_000;
const EVENING = 18;

interface Preset {
  readonly id: string;
  readonly action: string;
  readonly label: string;
  /**
   * May lie in the past: "evening" gives 18:00 of the same day even at 20:00. Callers have to
   * compare it with now.
   */
  time(now: number): number;
}

const atHour = (now: number, days: number, hour: number) => {
  const date = new Date(now);
  // Date carries days over the end of a month: 31 March plus 1 is 1 April. Counting in days rather
  // than in 24 hours also keeps the hour when the clocks change.
  return new Date(date.getFullYear(), date.getMonth(), date.getDate() + days, hour).getTime();
};
/**
 * Sunday is 0 and gives 1, Wednesday is 3 and gives 5. Monday gives 7 % 7 = 0, which becomes 7, so
 * "next week" isn't today.
 */
const daysUntilMonday = (now: number) => (8 - new Date(now).getDay()) % 7 || 7;

const PRESETS: readonly Preset[] = [
  { id: "10m", action: "In 10 min", label: "In 10 minutes", time: (now) => now + HOUR_MS / 6 },
  { id: "1h", action: "In 1 hour", label: "In an hour", time: (now) => now + HOUR_MS },
  { id: "evening", action: "This evening", label: "This evening", time: (now) => atHour(now, 0, EVENING) },
  { id: "tomorrow", action: "Tomorrow", label: "Tomorrow morning", time: (now) => atHour(now, 1, 9) },
  { id: "week", action: "Next week", label: "Next week", time: (now) => atHour(now, daysUntilMonday(now), 9) },
];

/**
 * The fallback is the second preset, "1h", so the order of the list matters.
 */
const presetOf = (id: unknown): Preset => PRESETS.find((preset) => preset.id === id) ?? PRESETS[1]!;

/** What a reminder can be put off by at one press. */
export const POSTPONE_OPTIONS = PRESETS.map(({ id, label }) => ({ value: id, label }));

export function resolvePostponePreset(setting: unknown, now: number): { readonly id: string; readonly action: string } {
  const { id, action, time } = presetOf(setting);
  // This label belongs to the fallback in postponeTime. The two have to change together, or the
  // button would promise another time than it sets.
  return { id, action: time(now) > now ? action : "Tomorrow evening" };
}

export function postponeTime(presetId: string, now: number): number {
  const time = presetOf(presetId).time(now);
  // In the evening "this evening" is over.
  return time > now ? time : atHour(now, 1, EVENING);
}

export function postponeMenuPresets(
  now: number,
): readonly { readonly label: string; readonly detail: string; readonly at: number }[] {
  // Leaves out what has passed instead of moving it: at 20:00 the menu has no entry for this
  // evening.
  return PRESETS.filter(({ time }) => time(now) > now).map(({ label, time }) => {
    const at = time(now);
    return { label, detail: formatMoment(at, now), at };
  });
}

// Texts

// A format keeps the time zone in which it was made, and people travel. These get what the clocks show.
const clockFormat = new Intl.DateTimeFormat(undefined, { hour: "numeric", minute: "2-digit", timeZone: "UTC" });
const dayFormat = new Intl.DateTimeFormat("en-GB", {
  weekday: "short",
  day: "numeric",
  month: "short",
  timeZone: "UTC",
});
/**
 * The offset is UTC minus local time in minutes: -540 in Tokyo, which adds nine hours, so a format
 * in UTC prints the local clock. It is asked for the moment itself, so summer time is right for
 * that date.
 */
const shownByClocks = (time: number) => time - new Date(time).getTimezoneOffset() * 60_000;
const clockAt = (time: number) => clockFormat.format(shownByClocks(time));
const dayAt = (time: number) => dayFormat.format(shownByClocks(time));

function formatMoment(at: number, now: number): string {
  const isToday = new Date(at).toDateString() === new Date(now).toDateString();
  return isToday ? clockAt(at) : `${dayAt(at)}, ${clockAt(at)}`;
}

export function reminderDetailText({ due }: TaskRow, at: number, now = Date.now()): string {
  const moment = formatMoment(at, now);
  // Names the due day after the moment of the reminder. A due value that gives no time falls back
  // to the day of the reminder.
  return due ? `${moment} · due ${dayAt(reminderTime(dayKeyOfValue(due)) ?? at)}` : moment;
}

export function reminderNotificationBody({ due }: TaskRow): string {
  const time = due ? reminderTime(dayKeyOfValue(due)) : null;
  return time === null ? "It is time for this task." : `Due ${dayAt(time)}`;
}

/** What a field for a local date and time holds. */
export function toLocalDateTimeInput(time: number): string {
  return localDateTimeText(new Date(time));
}

export function fromLocalDateTimeInput(text: string): string | null {
  // A date and time without a zone is read as local time, and the result is the same moment in
  // UTC. Empty and unreadable texts both end as null.
  const time = text === "" ? Number.NaN : new Date(text).getTime();
  return Number.isNaN(time) ? null : new Date(time).toISOString();
}
