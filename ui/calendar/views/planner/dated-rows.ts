import { asPlainObject } from "../../../../shared/json/values";
import { addCalendarDays } from "../../../records/calendar/dates";
import { type DateKey, weekOfDateKey } from "../../../records/routines/date-keys";
import { type CalendarEventIndex, createCalendarEventIndex } from "../calendar-event-index";
import type { CalendarRow, ResolveCalendarColor } from "../calendar-rows";
import type { CalendarDayRow } from "../day-rows";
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
  /** By the first day of each week. */
  private readonly weeks = new Map<DateKey, CalendarEventIndex>();
  /** The weeks whose index has what there is now. */
  private readonly current = new Set<DateKey>();
  /** What each day has, until something changes. */
  private readonly days = new Map<DateKey, readonly CalendarDayRow[]>();
  private isEmpty: boolean | null = null;
  /** By record: of thousands, an import changes a few at a time. */
  private rows = new WeakMap<object, CalendarRow | null>();

  constructor(
    private timeZone: string,
    private readonly resolveCalendarColor: ResolveCalendarColor,
  ) {}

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
    this.weeks.clear();
    this.recolor();
    return true;
  }

  private forgetDays(): void {
    this.current.clear();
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

  onDay(date: DateKey): readonly CalendarDayRow[] {
    let rows = this.days.get(date);
    if (!rows) {
      rows = this.indexOf(weekOfDateKey(date, "monday").from).rowsForDay(date);
      this.days.set(date, rows);
    }
    return rows;
  }

  private indexOf(week: DateKey): CalendarEventIndex {
    let index = this.weeks.get(week);
    if (!index) {
      index = createCalendarEventIndex({
        timeZone: this.timeZone,
        normalizeRow: (record) => this.rowOf(record),
      });
      this.weeks.set(week, index);
    }
    if (!this.current.has(week)) {
      const from = addCalendarDays(week, -ZONE_DAYS) ?? "";
      const to = addCalendarDays(week, WEEK + ZONE_DAYS) ?? "~";
      const near = this.dated.filter((dated) => dated.start <= to && mayLast(dated, from));
      index.rebuild(near.map(({ record }) => record));
      this.current.add(week);
    }
    return index;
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
