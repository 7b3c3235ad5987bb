import { asPlainObject } from "../../../../shared/json/values";
import { addCalendarDays } from "../../../records/calendar/dates";
import { type DateKey, weekOfDateKey } from "../../../records/routines/date-keys";
import type { CalendarRow, ResolveCalendarColor } from "../calendar-rows";
import {
  type CalendarDayRow,
  compareDayRows,
  type DayRangeOf,
  dayRanges,
  decorateRowForDay,
  fallsOnDay,
} from "../day-rows";
import { datesOf, toPlannerRow } from "./dated-notes";

/** A record with its dates as it has them. */
interface DatedRecord {
  readonly record: unknown;
  readonly start: string;
  readonly end: string;
}

/** Between the day that a record names and the one on which it is shown lie at most two, whatever the time zones. */
const ZONE_DAYS = 3;
const WEEK = 7;

/** What a planner shows by its date. Years of notes have one: their rows are made for the weeks that are looked at. */
export class DatedRows {
  private dated: readonly DatedRecord[] = [];
  /** What may lie in each week, by its first day. */
  private readonly weeks = new Map<DateKey, readonly CalendarRow[]>();
  /** What each day has, until something changes. */
  private readonly days = new Map<DateKey, readonly CalendarDayRow[]>();
  private isEmpty: boolean | null = null;
  /** By record: of thousands, an import changes a few at a time. */
  private rows = new WeakMap<object, CalendarRow | null>();
  private rangeOf: DayRangeOf;

  constructor(
    private timeZone: string,
    private readonly resolveCalendarColor: ResolveCalendarColor,
  ) {
    this.rangeOf = dayRanges(timeZone);
  }

  replace(records: readonly unknown[]): void {
    this.dated = records.map((record) => {
      const { start, end } = datesOf(asPlainObject(record));
      return { record, start: String(start).trim(), end: String(end ?? "").trim() };
    });
    this.isEmpty = null;
    this.forgetDays();
  }

  /** Rows have their colour from the moment they are made. */
  recolor(): void {
    this.rows = new WeakMap();
    this.forgetDays();
  }

  /** Who travels sees at what time things are where they are now. False for whoever is still there. */
  moveTo(timeZone: string): boolean {
    if (timeZone === this.timeZone) return false;
    this.timeZone = timeZone;
    this.rangeOf = dayRanges(timeZone);
    this.recolor();
    return true;
  }

  private forgetDays(): void {
    this.weeks.clear();
    this.days.clear();
  }

  get hasAny(): boolean {
    this.isEmpty ??= !this.someSince("", () => true);
    return !this.isEmpty;
  }

  /** Whether any row that ends on a day or later is as asked for. */
  someSince(date: DateKey, isWanted: (row: CalendarRow) => boolean): boolean {
    const since = addCalendarDays(date, -ZONE_DAYS) ?? "";
    return this.dated.some((dated) => {
      const row = mayLast(dated, since) ? this.rowOf(dated.record) : null;
      return row !== null && isWanted(row);
    });
  }

  /** In the order in which the day shows them. */
  onDay(date: DateKey): readonly CalendarDayRow[] {
    let rows = this.days.get(date);
    if (!rows) {
      const range = this.rangeOf(date);
      rows = range
        ? this.inWeek(weekOfDateKey(date, "monday").from)
            .filter((row) => fallsOnDay(row, range))
            .map((row) => decorateRowForDay(row, range))
            .sort(compareDayRows)
        : [];
      this.days.set(date, rows);
    }
    return rows;
  }

  private inWeek(week: DateKey): readonly CalendarRow[] {
    let rows = this.weeks.get(week);
    if (!rows) {
      const from = addCalendarDays(week, -ZONE_DAYS) ?? "";
      const to = addCalendarDays(week, WEEK + ZONE_DAYS) ?? "~";
      const near = this.dated.filter((dated) => dated.start <= to && mayLast(dated, from));
      rows = near.flatMap(({ record }) => this.rowOf(record) ?? []);
      this.weeks.set(week, rows);
    }
    return rows;
  }

  private rowOf(record: unknown): CalendarRow | null {
    const known = asPlainObject(record);
    let row = this.rows.get(known);
    if (row === undefined) {
      row = toPlannerRow(record, this.timeZone, this.resolveCalendarColor);
      this.rows.set(known, row);
    }
    return row;
  }
}

/** Whether a record may lie on a day or after it. An end that is none says nothing. */
function mayLast({ start, end }: DatedRecord, date: string): boolean {
  return start >= date || end >= date;
}
