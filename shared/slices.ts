import { nextTurn } from "./fs/next-turn";

/** Well under the 50 ms after which people notice that a window doesn't answer. */
const SLICE_MS = 12;
/** For what nobody waits for: somebody may be typing meanwhile. */
export const SHORT_SLICE_MS = 5;

/** When the work in the present turn of the event loop is due to rest, and whether that is known of this turn. */
const turn = { end: 0, isKnown: false };

function beginTurn(): void {
  turn.end = performance.now() + SLICE_MS;
  if (turn.isKnown) return;
  turn.isKnown = true;
  void nextTurn().then(() => {
    turn.isKnown = false;
  });
}

/**
 * Parts long work so that everything else in the window goes on: `if (slices.due()) await slices.rest()`. Works that
 * follow each other in one turn share its time, or together they would hold up the window all the same.
 */
export class Slices {
  constructor(private readonly milliseconds = SLICE_MS) {
    if (!turn.isKnown) beginTurn();
  }

  due(): boolean {
    if (!turn.isKnown) beginTurn();
    return performance.now() >= turn.end - SLICE_MS + this.milliseconds;
  }

  async rest(): Promise<void> {
    await nextTurn();
    beginTurn();
  }
}

/** So many times as long as such work took, the rest goes on without it. */
const RESTS = 10;
const LONGEST_REST_MS = 1000;

/**
 * How long work that follows every change stays away after it took so long. While thousands of notes change one after
 * the other, most of the time is left to that.
 */
export function restAfter(milliseconds: number): number {
  return Math.min(milliseconds * RESTS, LONGEST_REST_MS);
}

/** Goes through the steps of a long work without holding anybody up, and gives what they come to. */
export async function inSlices<Result>(steps: Iterable<unknown, Result>, signal?: AbortSignal): Promise<Result> {
  const slices = new Slices();
  const iterator = steps[Symbol.iterator]();
  for (let step = iterator.next(); ; step = iterator.next()) {
    if (step.done) return step.value;
    if (!slices.due()) continue;
    await slices.rest();
    signal?.throwIfAborted();
  }
}

/** Goes through the steps at once. */
export function atOnce<Result>(steps: Iterable<unknown, Result>): Result {
  const iterator = steps[Symbol.iterator]();
  for (let step = iterator.next(); ; step = iterator.next()) if (step.done) return step.value;
}

const PART_BYTES = 128 * 1024;

/** Copies bytes part by part: some systems take long to hand out memory for many of them. */
export async function copyInSlices(bytes: Uint8Array): Promise<Uint8Array<ArrayBuffer>> {
  const copy = new Uint8Array(bytes.length);
  await inSlices(partsOf(bytes, (part, at) => copy.set(part, at)));
  return copy;
}

/** The steps of a work on many bytes. */
export function* partsOf(bytes: Uint8Array, work: (part: Uint8Array, at: number) => void): Generator<void, void> {
  for (let at = 0; at < bytes.length; at += PART_BYTES) {
    work(bytes.subarray(at, at + PART_BYTES), at);
    yield;
  }
}
