/*
 * Purges the notes of events that ended longer ago than the retention allows, by a timer and on
 * request. The timer runs only in the active phase, in a personal workspace, and after `setDays`
 * has accepted a number. Each purge collects the expired notes from the index, hands them one by
 * one to `removeEvent`, and commits their shared batch at the end. The same number of days gives
 * the cutoff that is handed out to callers.
 */
import {
  CALENDAR_EVENT_RETENTION_DAYS,
  CALENDAR_MAX_EVENT_RETENTION_DAYS,
  CALENDAR_MIN_EVENT_RETENTION_DAYS,
} from "../../../../shared/calendar/constants";
import { buildCalendarFeedTombstone } from "../../../../shared/calendar/operations";
import { Slices } from "../../../../shared/slices";
import { calendarNoteExpired } from "../../../records/calendar/reconciliation";
import { DAY_MS } from "../../../records/history/constants";
import { agreedTime } from "../../history/retention-clock";
import { createIndexChangeBatch, hasIndexChanges } from "../../index/change-batch";
import type { IndexChangeBatch } from "../../index/changes";
import type { NoteMeta } from "../../index/records";
import type { DataLayerInternals } from "../internals";
import { CALENDAR_CHANGE_ORIGIN } from "../operations/calendar-events";
import { removeEvent } from "./remove-event";

const PURGE_INTERVAL_MS = 60 * 60_000;

/** Moves the notes of events that are long over into the trash, from time to time. */
export class EventRetention {
  private days = CALENDAR_EVENT_RETENTION_DAYS;
  /** Nothing goes before somebody has said how long it is to stay. */
  private isGiven = false;
  private isActive = false;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private running: Promise<unknown> | null = null;
  /** Notes that hold words, as they were when that was found. */
  private readonly kept = new WeakSet<NoteMeta>();

  constructor(private readonly data: DataLayerInternals) {
    data.phases.onChange((phase) => {
      this.isActive = phase === "active";
      this.schedule(0);
    });
  }

  /** Events that ended before this moment have no note. */
  cutoff(now: number): number {
    // With 30 days, an event that ended 31 days before `now` lies before the cutoff, one that
    // ended 29 days before it doesn't.
    return now - this.days * DAY_MS;
  }

  setDays(days: number): void {
    const [min, max] = [CALENDAR_MIN_EVENT_RETENTION_DAYS, CALENDAR_MAX_EVENT_RETENTION_DAYS];
    if (!Number.isSafeInteger(days) || days < min || days > max) {
      throw new RangeError(`Calendar event retention must be a whole number from ${min} to ${max}.`);
    }
    // The first call goes on even with the default number, because it is what sets `isGiven` and
    // so lets the timer start.
    if (this.isGiven && days === this.days) return;
    this.days = days;
    this.isGiven = true;
    // A purge under way plans the next one when it ends, and that one uses the new number.
    if (!this.running) this.schedule(0);
  }

  async purge(now: number): Promise<{ readonly events: number }> {
    const { data } = this;
    if (!data.workspace.isPersonal) return { events: 0 };
    // Catches NaN, infinities and numbers beyond what a Date can hold.
    if (Number.isNaN(new Date(now).getTime())) {
      throw new RangeError("Calendar event retention time must be a valid instant.");
    }
    const check = data.workspace.guard();
    const cutoff = this.cutoff(now);
    const slices = new Slices();
    const expired: NoteMeta[] = [];
    for (const meta of data.index.listNoteMetaOfType("event")) {
      if (slices.due()) await slices.rest();
      // `kept` goes by the object, not the id: once the index holds a new object for a note, it is
      // examined again.
      if (!this.kept.has(meta) && calendarNoteExpired(meta, cutoff)) expired.push(meta);
    }
    const batch = createIndexChangeBatch(CALENDAR_CHANGE_ORIGIN);
    let events = 0;
    try {
      for (const meta of expired) {
        if (slices.due()) await slices.rest();
        check();
        if (await this.remove(meta, now, batch)) events += 1;
      }
    } finally {
      if (hasIndexChanges(batch)) await data.index.commitAndSaveIndexChanges(batch, { deferSave: true });
    }
    return { events };
  }

  private async remove(meta: NoteMeta, now: number, batch: IndexChangeBatch): Promise<boolean> {
    const operation = buildCalendarFeedTombstone(meta, now);
    if (!operation) return false;
    try {
      const outcome = await removeEvent(this.data, operation.change, batch, now);
      if (outcome === "kept") this.kept.add(meta);
      return outcome === "trashed";
    } catch (error) {
      console.warn("calendar event retention skipped an occurrence", meta.id, error);
      // One note that can't be removed is left for a later purge and doesn't hold up the others.
      return false;
    }
  }

  private schedule(delay: number): void {
    // At most one timer is pending, so a call with 0 replaces the hourly wait.
    clearTimeout(this.timer);
    if (!this.isActive || !this.isGiven || !this.data.workspace.isPersonal) return;
    this.timer = setTimeout(() => {
      this.running = this.purgeByClock().finally(() => {
        this.running = null;
        this.schedule(PURGE_INTERVAL_MS);
      });
    }, delay);
  }

  private async purgeByClock(): Promise<void> {
    const { data } = this;
    try {
      const now = await agreedTime(data.fs, data.now());
      // Without a finite time nothing is purged, and the next try comes an hour later.
      if (Number.isFinite(now)) await this.purge(now);
    } catch (error) {
      console.warn("calendar event retention purge failed", error);
    }
  }
}
