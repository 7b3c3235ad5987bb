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
