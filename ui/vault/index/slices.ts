import { nextTurn } from "../../../shared/fs/next-turn";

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

/**
 * Prepares items ahead of the one in hand, `atOnce` at a time, and gives the results in order. What fails to be
 * prepared fails when its turn comes.
 */
export async function* prepareAhead<Item, Result>(
  items: Iterable<Item> | AsyncIterable<Item>,
  atOnce: number,
  prepare: (item: Item) => Promise<Result>,
): AsyncGenerator<{ readonly item: Item; readonly result: Promise<Result> }, void, void> {
  const waiting: { item: Item; result: Promise<Result> }[] = [];
  for await (const item of items) {
    const result = prepare(item);
    // The work may end before its turn comes; whoever takes it still gets the failure.
    result.catch(() => {});
    waiting.push({ item, result });
    if (waiting.length >= atOnce) yield waiting.shift()!;
  }
  yield* waiting;
}
