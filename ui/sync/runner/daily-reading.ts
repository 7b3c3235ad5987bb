import { STATE_KEYS } from "../../records/sync/constants";
import type { SyncStateStore } from "../../records/sync/state-store";
import { CONTENT_PARTS } from "../engine/unseen-changes";

export interface DailyReadingPorts {
  /** Looks into the files of one part. */
  readPart(part: number): Promise<void>;
  readonly state: SyncStateStore;
  readonly scope: string;
  now(): number;
}

/** A start has enough to do. */
const FIRST_MS = 5 * 60_000;
/** Between two parts. */
const STEP_MS = 10_000;
/** Whoever types saves far more often. */
const QUIET_MS = 60_000;
const DAY_MS = 24 * 60 * 60_000;
const HOUR_MS = 60 * 60_000;

interface Round {
  readonly begunAt: number;
  /** The next one. 0 once all are done. */
  readonly part: number;
}

/** Has all files read once a day, a few at a time and while nobody writes. What a round hasn't reached goes on next time. */
export class DailyReading {
  private timer: ReturnType<typeof setTimeout> | undefined;
  private lastWriteAt = Number.NEGATIVE_INFINITY;

  constructor(private readonly ports: DailyReadingPorts) {
    this.wakeIn(FIRST_MS);
  }

  /** Somebody writes here. */
  putOff(): void {
    this.lastWriteAt = this.ports.now();
  }

  dispose(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
  }

  private wakeIn(ms: number): void {
    const wake = async () => {
      const { timer } = this;
      const next = await this.goOn().catch((error: unknown) => {
        console.warn("[sync] the files could not be read", error);
        return HOUR_MS;
      });
      if (this.timer === timer) this.wakeIn(next);
    };
    this.timer = setTimeout(() => void wake(), ms);
  }

  /** Gives when there is more to do. */
  private async goOn(): Promise<number> {
    const { state, scope, now, readPart } = this.ports;
    const { part, begunAt } = ((await state.get(scope, STATE_KEYS.dailyReading)) as Round | undefined) ?? NEVER;
    const since = now() - begunAt;
    // Less than none has passed if the clock was set back.
    if (part === 0 && since >= 0 && since < DAY_MS) return Math.min(HOUR_MS, DAY_MS - since);
    if (now() - this.lastWriteAt < QUIET_MS) return QUIET_MS;
    await readPart(part);
    const next: Round = { begunAt: part === 0 ? now() : begunAt, part: (part + 1) % CONTENT_PARTS };
    await state.write(scope, new Map([[STATE_KEYS.dailyReading, next]]));
    return STEP_MS;
  }
}

const NEVER: Round = { begunAt: Number.NEGATIVE_INFINITY, part: 0 };
