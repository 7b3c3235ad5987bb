import { isBoolean, isContractVersion, isCount } from "../../../shared/calendar/checks";
import { CALENDAR_MAX_CURSOR_CHARS } from "../../../shared/calendar/constants";
import { type CalendarFeedChange, eventKeyOfChange, isCalendarFeedChange } from "../../../shared/calendar/feed-records";
import { asPlainObject } from "../../../shared/json/values";
import type { SyncStateStore } from "../../records/sync/state-store";

/** One of two sets of entries: the vault mirrors one while the other is being filled. */
export type Generation = "a" | "b";

/** How far the vault mirrors the feed. */
export interface CalendarActiveState {
  readonly version: 1;
  readonly generation: Generation;
  readonly checkpoint: number;
  readonly highWaterVersion: number;
}

/** How far the reading of all events has come. */
export interface CalendarStagingState {
  readonly version: 1;
  readonly generation: Generation;
  readonly snapshotVersion: number;
  readonly cursor: string | null;
  readonly lastEventKey: string | null;
  readonly events: number;
  readonly done: boolean;
}

const isGeneration = (value: unknown): value is Generation => value === "a" || value === "b";

function isActiveState(value: unknown): value is CalendarActiveState {
  const { version, generation, checkpoint, highWaterVersion } = asPlainObject(value);
  return isContractVersion(version) && isGeneration(generation) && isCount(checkpoint) && isCount(highWaterVersion);
}

function isStagingState(value: unknown): value is CalendarStagingState {
  const { version, generation, snapshotVersion, cursor, lastEventKey, events, done } = asPlainObject(value);
  const isKept = (text: unknown) =>
    text === null || (typeof text === "string" && text.length <= CALENDAR_MAX_CURSOR_CHARS);
  return (
    isContractVersion(version) &&
    isGeneration(generation) &&
    isCount(snapshotVersion) &&
    isKept(cursor) &&
    isKept(lastEventKey) &&
    isCount(events) &&
    isBoolean(done) &&
    (!done || cursor === null)
  );
}

/** So many records go in one write. */
const CLEARED_AT_ONCE = 500;

/** What the device keeps of one vault's feed: the newest change of each event, and how far it has come. */
export class ReplicaStore {
  private readonly prefix: string;

  constructor(
    private readonly state: SyncStateStore,
    private readonly scope: string,
    serverVaultId: string,
    /** Hears of a record that nobody can read. What it told is found out anew. */
    private readonly onCorrupt: (code: string) => void,
  ) {
    this.prefix = `calendar-feed:${encodeURIComponent(serverVaultId)}:`;
  }

  async readActive(): Promise<CalendarActiveState | null> {
    const value = await this.state.get(this.scope, this.activeKey);
    if (value === undefined || isActiveState(value)) return value ?? null;
    this.onCorrupt("calendar-active-state-corrupt");
    return null;
  }

  /** Never one that would write over the events that the vault mirrors. */
  async readStaging(active: CalendarActiveState | null): Promise<CalendarStagingState | null> {
    const value = await this.state.get(this.scope, this.stagingKey);
    if (value === undefined) return null;
    if (isStagingState(value) && value.generation !== active?.generation) return value;
    await this.forgetStaging();
    this.onCorrupt("calendar-staging-state-corrupt");
    return null;
  }

  writeActive(active: CalendarActiveState): Promise<void> {
    return this.write([[this.activeKey, active]]);
  }

  writeStaging(staging: CalendarStagingState): Promise<void> {
    return this.write([[this.stagingKey, staging]]);
  }

  forgetStaging(): Promise<void> {
    return this.write([[this.stagingKey, undefined]]);
  }

  /** The staged events are the ones that count from now on. */
  activate(active: CalendarActiveState): Promise<void> {
    return this.write([
      [this.activeKey, active],
      [this.stagingKey, undefined],
    ]);
  }

  writeChanges(generation: Generation, changes: readonly CalendarFeedChange[]): Promise<void> {
    return this.write(changes.map((change) => [this.entries(generation) + eventKeyOfChange(change), change]));
  }

  /** In the order of the events' keys. */
  async *changes(generation: Generation): AsyncGenerator<CalendarFeedChange> {
    for await (const [, value] of this.state.entries(this.scope, this.entries(generation))) {
      if (isCalendarFeedChange(value)) yield value;
    }
  }

  async clear(generation: Generation): Promise<void> {
    let keys: string[] = [];
    const remove = async () => {
      await this.write(keys.map((key) => [key, undefined]));
      keys = [];
    };
    for await (const [key] of this.state.entries(this.scope, this.entries(generation))) {
      if (keys.push(key) === CLEARED_AT_ONCE) await remove();
    }
    await remove();
  }

  async clearAll(): Promise<void> {
    // First of all: without it, nobody takes a part of the events for all of them.
    await this.write([
      [this.activeKey, undefined],
      [this.stagingKey, undefined],
    ]);
    await this.clear("a");
    await this.clear("b");
  }

  private get activeKey(): string {
    return `${this.prefix}active`;
  }

  private get stagingKey(): string {
    return `${this.prefix}staging`;
  }

  private entries(generation: Generation): string {
    return `${this.prefix}events-${generation}:`;
  }

  private write(changes: readonly (readonly [string, unknown])[]): Promise<void> {
    return this.state.write(this.scope, new Map(changes));
  }
}
