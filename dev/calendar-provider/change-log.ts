import type { Occurrence, StandInCalendar, Window } from "./calendars";

interface Place {
  readonly calendar: StandInCalendar;
  readonly window: Window;
  readonly known: ReadonlyMap<string, string>;
}

export interface Changes {
  readonly changed: readonly Occurrence[];
  readonly removed: readonly string[];
  readonly window: Window;
  /** The place after them. */
  readonly next: string;
}

/** Remembers what each reader has, and says what is different since. */
export class ChangeLog {
  private readonly places = new Map<string, Place>();

  /** The place of somebody who has read everything within a time. */
  mark(calendar: StandInCalendar, window: Window): string {
    const name = `place${this.places.size + 1}`;
    const known = new Map(calendar.occurrences(window).map((one) => [one.id, JSON.stringify(one)]));
    this.places.set(name, { calendar, window, known });
    return name;
  }

  /** Null for a place that is no longer known. */
  since(name: string): Changes | null {
    const place = this.places.get(name);
    if (!place) return null;
    const { calendar, window, known } = place;
    const now = calendar.occurrences(window);
    const ids = new Set(now.map(({ id }) => id));
    return {
      changed: now.filter((one) => known.get(one.id) !== JSON.stringify(one)),
      removed: [...known.keys()].filter((id) => !ids.has(id)),
      window,
      next: this.mark(calendar, window),
    };
  }

  forget(): void {
    this.places.clear();
  }
}
