import { nextTurn } from "./fs/next-turn";

/** Well under the 50 ms after which people notice that a window doesn't answer. */
const SLICE_MS = 12;

/** Parts long work so that everything else in the window goes on: `if (slices.due()) await slices.rest()`. */
export class Slices {
  private end = performance.now() + SLICE_MS;

  due(): boolean {
    return performance.now() >= this.end;
  }

  async rest(): Promise<void> {
    await nextTurn();
    this.end = performance.now() + SLICE_MS;
  }
}

/** Goes through the steps of a long work without holding anybody up, and gives what they come to. */
export async function inSlices<Result>(steps: Iterable<unknown, Result>): Promise<Result> {
  const slices = new Slices();
  const iterator = steps[Symbol.iterator]();
  for (let step = iterator.next(); ; step = iterator.next()) {
    if (step.done) return step.value;
    if (slices.due()) await slices.rest();
  }
}

/** Goes through the steps at once. */
export function atOnce<Result>(steps: Iterable<unknown, Result>): Result {
  const iterator = steps[Symbol.iterator]();
  for (let step = iterator.next(); ; step = iterator.next()) if (step.done) return step.value;
}
