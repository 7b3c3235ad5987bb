/*
 * Steps back and forward through copies of whole records, with the present one held between a past
 * and a future list. A commit pushes the present into the past and empties the future, unless it
 * joins the step before. Copies are shallow, so objects inside a record are shared with the
 * caller.
 */
import { jsonEqual } from "../../../shared/json/values";
import { MAX_SNAPSHOTS, SNAPSHOT_COALESCE_MS } from "./constants";

export interface SnapshotHistoryOptions {
  /** The present one included; at least 2. */
  readonly maxEntries?: number;
  readonly coalesceWindowMs?: number;
}

export interface SnapshotCommitOptions {
  /** Joins the step before, when that is only a moment ago. */
  readonly coalesce?: boolean;
  /** In milliseconds. */
  readonly now?: number;
}

/** Back and forward through flat records, such as the places at which a map was looked at. */
export class SnapshotHistory<Item extends object> {
  private past: readonly Item[] = [];
  private future: readonly Item[] = [];
  private present: Item;
  private committedAt = 0;
  private hasCoalesced = false;
  private readonly room: number;
  private readonly window: number;

  constructor(initial: Item, { maxEntries, coalesceWindowMs }: SnapshotHistoryOptions = {}) {
    this.present = { ...initial };
    // The present takes one place of the total: 5 entries leave room for 4 in the past, and 1 is
    // raised to 2.
    this.room = Math.max(Math.floor(Number(maxEntries)) || MAX_SNAPSHOTS, 2) - 1;
    this.window = Number.isFinite(coalesceWindowMs) ? Math.max(coalesceWindowMs!, 0) : SNAPSHOT_COALESCE_MS;
  }

  get current(): Item {
    return { ...this.present };
  }

  get canBack(): boolean {
    return this.past.length > 0;
  }

  get canForward(): boolean {
    return this.future.length > 0;
  }

  commit(item: Item, { coalesce = false, now = Date.now() }: SnapshotCommitOptions = {}): void {
    if (jsonEqual(item, this.present)) return;
    // Both commits must ask to be joined, and the time counts from the latest one. With a window
    // of 500, commits at 1000, 1300 and 1700 make one step.
    const joins = coalesce && this.hasCoalesced && now - this.committedAt <= this.window;
    if (!joins) this.past = [...this.past, this.present].slice(-this.room);
    this.present = { ...item };
    this.future = [];
    this.committedAt = now;
    this.hasCoalesced = coalesce;
  }

  back(): Item | null {
    const last = this.past.at(-1);
    if (!last) return null;
    this.past = this.past.slice(0, -1);
    this.future = [this.present, ...this.future].slice(0, this.room);
    return this.goTo(last);
  }

  forward(): Item | null {
    const next = this.future[0];
    if (!next) return null;
    this.future = this.future.slice(1);
    this.past = [...this.past, this.present].slice(-this.room);
    return this.goTo(next);
  }

  reset(item: Item): void {
    this.past = [];
    this.future = [];
    this.committedAt = 0;
    this.goTo({ ...item });
  }

  /**
   * Ends any joining, so that the next commit can't swallow the record just returned to.
   */
  private goTo(item: Item): Item {
    this.present = item;
    this.hasCoalesced = false;
    return this.current;
  }
}
