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

/** Goes through the steps of a long work without holding anybody up. */
export async function inSlices(steps: Iterable<unknown>): Promise<void> {
  const slices = new Slices();
  for (const _ of steps) if (slices.due()) await slices.rest();
}
