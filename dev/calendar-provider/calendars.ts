import { wallTimeInZone } from "../../shared/day-keys";

const DAY = 24 * 60 * 60_000;

export interface Happening {
  readonly title: string;
  /** On the clocks of the zone, as "2026-03-02T09:00", or a day alone for an event that takes whole days. */
  readonly start: string;
  /** The first moment or day after it. */
  readonly end: string;
  readonly zone?: string;
  /** For ever, unless a number of times is given. */
  readonly repeats?: { readonly everyDays: number; readonly times?: number };
  readonly description?: string;
  readonly location?: string;
  readonly attendees?: readonly { readonly name: string; readonly email: string; readonly response?: string }[];
  readonly meeting?: string;
  readonly isTentative?: boolean;
}

/** One event, or one of a series, as it takes place. */
export interface Occurrence extends Omit<Happening, "start" | "end" | "repeats"> {
  readonly id: string;
  readonly seriesId: string | null;
  /** The series' own time for it, which stays when it is moved. */
  readonly originalStart: string;
  readonly isException: boolean;
  readonly allDay: boolean;
  readonly zone: string;
  /** As moments; whole days begin at midnight in UTC. */
  readonly start: number;
  readonly end: number;
  readonly updatedAt: number;
}

interface Entry {
  happening: Happening;
  updatedAt: number;
  /** What became of single ones, by their first day; null when one was called off. */
  readonly exceptions: Map<string, Partial<Happening> | null>;
}

export interface Window {
  readonly from: number;
  readonly to: number;
}

/** A calendar whose events a script adds, changes and removes. */
export class StandInCalendar {
  private readonly entries = new Map<string, Entry>();
  private made = 0;

  constructor(
    readonly id: string,
    readonly name: string,
    readonly color: string,
    readonly zone: string,
  ) {}

  add(happening: Happening): string {
    const id = `${this.id}event${++this.made}`;
    this.entries.set(id, { happening, updatedAt: Date.now(), exceptions: new Map() });
    return id;
  }

  change(id: string, changes: Partial<Happening>): void {
    const entry = this.entryOf(id);
    entry.happening = { ...entry.happening, ...changes };
    entry.updatedAt = Date.now();
  }

  /** Changes a single one of a series, by the day on which it was to be. Null calls it off. */
  changeOne(id: string, day: string, changes: Partial<Happening> | null): void {
    const entry = this.entryOf(id);
    entry.exceptions.set(day, changes && { ...entry.exceptions.get(day), ...changes });
    entry.updatedAt = Date.now();
  }

  remove(id: string): void {
    this.entries.delete(id);
  }

  /** What takes place within a time, in order. */
  occurrences({ from, to }: Window): readonly Occurrence[] {
    return [...this.entries]
      .flatMap(([id, entry]) => [...this.occurrencesOf(id, entry, to)])
      .filter((one) => one.end > from && one.start < to)
      .sort((a, b) => a.start - b.start);
  }

  private *occurrencesOf(id: string, { happening, updatedAt, exceptions }: Entry, to: number): Generator<Occurrence> {
    const { repeats, ...plain } = happening;
    if (!repeats) {
      yield this.toOccurrence(plain, { id, seriesId: null, originalStart: plain.start, isException: false, updatedAt });
      return;
    }
    for (let time = 0; time < (repeats.times ?? Number.POSITIVE_INFINITY); time += 1) {
      const shift = time * repeats.everyDays;
      const usual = { ...plain, start: movedBy(plain.start, shift), end: movedBy(plain.end, shift) };
      const day = usual.start.slice(0, 10);
      // Exceptions may come earlier than they were to be, though not by months.
      if (Date.parse(day) > to + 60 * DAY) return;
      const exception = exceptions.get(day);
      if (exception === null) continue;
      const name = { id: `${id}_${day.replaceAll("-", "")}`, seriesId: id, originalStart: usual.start, updatedAt };
      yield this.toOccurrence({ ...usual, ...exception }, { ...name, isException: exception !== undefined });
    }
  }

  private toOccurrence(
    happening: Happening,
    name: Pick<Occurrence, "id" | "seriesId" | "originalStart" | "isException" | "updatedAt">,
  ): Occurrence {
    const zone = happening.zone ?? this.zone;
    const [start, end] = [momentOf(happening.start, zone), momentOf(happening.end, zone)];
    return { ...happening, ...name, zone, allDay: isDay(happening.start), start, end };
  }

  private entryOf(id: string): Entry {
    const entry = this.entries.get(id);
    if (!entry) throw new Error(`There is no event ${id}.`);
    return entry;
  }
}

function isDay(time: string): boolean {
  return time.length === 10;
}

function movedBy(time: string, days: number): string {
  return new Date(Date.parse(time.slice(0, 10)) + days * DAY).toISOString().slice(0, 10) + time.slice(10);
}

/** Asking for the clocks of a zone takes long, and large calendars ask for the same times on every page. */
const moments = new Map<string, number>();

/** When the clocks of a zone show a time. */
export function momentOf(time: string, zone: string): number {
  if (isDay(time)) return Date.parse(time);
  const name = `${time} ${zone}`;
  const moment = moments.get(name) ?? findMoment(time, zone);
  moments.set(name, moment);
  return moment;
}

function findMoment(time: string, zone: string): number {
  const shown = Date.parse(`${time}Z`);
  const near = shown - (wallTimeInZone(shown, zone) - shown);
  return shown - (wallTimeInZone(near, zone) - near);
}
