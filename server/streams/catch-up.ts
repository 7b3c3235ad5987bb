import { clockOfRevision, SET_BACK_LIFT } from "../../shared/account/revision-names";
import type { World } from "../ports";
import { clockAt, type StoredRevision, type StreamRecords } from "../records/stream-records";
import type { RevisionRules } from "./revision-rules";

/** Heads that are looked at in one go. */
const STEP = 2000;
/** New revisions may have come since the records were set back. */
const MARGIN = 100_000;
/** No server loses more. A clock that somebody made up must not use up all numbers. */
const MOST_LOST = 10_000_000_000;
const HOUR = 3_600_000;
/** Characters of the lost addresses that go into one frame. The next connection brings the others. */
const MAX_MISSING_LENGTH = 16 * 1024 * 1024;

export interface CatchUpPage<Change> {
  readonly changes: readonly Change[];
  /** Whether the device has every head with this page. */
  readonly isLast: boolean;
}

export interface PageOptions<Change> {
  readonly maxRevisions: number;
  readonly maxBytes: number;
  /** A revision as it goes into a frame, and what it takes there. Null for what isn't for the device. */
  render(revision: StoredRevision): { readonly change: Change; readonly bytes: number } | null;
}

/** Finds out what a device lacks, and gives it page by page in the order of the stream. */
export class CatchUp {
  /** The clocks of heads that the device has or can't take. */
  private readonly settled = new Set<number>();
  private readonly lost: string[] = [];
  private lostLength = 0;
  private clock = 0;

  private readonly records: StreamRecords;
  private readonly rules: RevisionRules;
  private readonly world: World;

  constructor(
    private readonly stream: number,
    sources: { readonly records: StreamRecords; readonly rules: RevisionRules; readonly world: World },
  ) {
    this.records = sources.records;
    this.rules = sources.rules;
    this.world = sources.world;
  }

  /** Addresses whose revisions the device has and this server has lost. */
  get missing(): readonly string[] {
    return this.lost;
  }

  /** About how many revisions are still to come. */
  get remaining(): number {
    return Math.max(0, this.records.countHeads(this.stream, this.clock) - this.settled.size);
  }

  /** The revision up to which the device has everything with the pages so far. `resume` goes on there. */
  get cursor(): string | null {
    return this.records.revision(this.stream, this.clock)?.revId ?? null;
  }

  /** Takes in what a device has, or one part of it. */
  takeKnown(known: Readonly<Record<string, string | null>>): void {
    for (const [address, revId] of Object.entries(known)) {
      if (revId === null) continue;
      const head = this.records.head(this.stream, address);
      if (head?.revId === revId && this.hasBytes(head)) this.settled.add(head.clock);
      else if (head?.revId === revId || this.isLost(revId, head)) {
        // What the device has counts as newer than the head.
        if (head) this.settled.add(head.clock);
        this.lostLength += address.length;
        if (this.lostLength <= MAX_MISSING_LENGTH) this.lost.push(address);
      }
    }
  }

  takeSuppressed(suppressed: Readonly<Record<string, string | null>>): void {
    for (const [address, revId] of Object.entries(suppressed)) {
      const head = this.records.head(this.stream, address);
      if (head && head.revId === revId) this.settled.add(head.clock);
    }
  }

  /** The device itself made this revision meanwhile. */
  takeOwn(revision: StoredRevision): void {
    this.settled.add(revision.clock);
  }

  /** Goes on after the last revision of a page. One that this server doesn't know starts from the beginning. */
  resume(revId: string): void {
    this.clock = this.rules.find(this.stream, revId)?.clock ?? 0;
  }

  /** The next page. It rests between its steps, and none of them takes long. */
  *next<Change>({ maxRevisions, maxBytes, render }: PageOptions<Change>): Generator<void, CatchUpPage<Change>> {
    const changes: Change[] = [];
    let room = maxBytes;
    for (;;) {
      const wanted = Math.min(STEP, maxRevisions + this.settled.size);
      const clocks = this.records.headClocks(this.stream, this.clock, wanted);
      if (clocks.length === 0) return { changes, isLast: true };
      for (const clock of clocks) {
        const revision = this.settled.has(clock) ? undefined : this.records.revision(this.stream, clock);
        const rendered = revision && render(revision);
        if (rendered) {
          room -= rendered.bytes;
          if (room < 0 && changes.length > 0) return { changes, isLast: false };
          changes.push(rendered.change);
        }
        this.settled.delete(clock);
        this.clock = clock;
        if (changes.length === maxRevisions) return { changes, isLast: false };
      }
      yield;
    }
  }

  /** Whether the file of a blob is still there. Backups of records and of files may differ in age. */
  private hasBytes(head: StoredRevision): boolean {
    return head.blobHash === null || this.records.blobSize(this.stream, head.blobHash) !== undefined;
  }

  /** Whether this server gave a revision and has lost it: its clock tells that it came after the head. */
  private isLost(revId: string, head: StoredRevision | undefined): boolean {
    const lost = clockOfRevision(revId);
    const current = this.records.clock(this.stream);
    const now = this.world.now();
    const latest = clockAt(now);
    if (lost === null || !current || lost <= (head?.clock ?? 0)) return false;
    if (lost > Math.max(current.clock, latest) + MOST_LOST) return false;
    if (this.rules.find(this.stream, revId)) return false;
    // Whoever set the records back should have lifted the clocks. New revisions must come after the lost ones.
    const { clock, liftedAt } = current;
    if (lost > clock - MARGIN && (liftedAt === null || now - liftedAt >= HOUR)) {
      this.records.liftClock(this.stream, Math.max(lost + SET_BACK_LIFT, latest), now);
    }
    return true;
  }
}
