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

/** Has the items come as fast as they can, however long whoever takes them is busy with earlier ones. */
export async function* takeAhead<Item>(items: AsyncIterable<Item>): AsyncGenerator<Item, void, void> {
  const waiting: Item[] = [];
  let state: "coming" | "all-here" | "called-off" = "coming";
  let wake = () => {};
  const take = async () => {
    try {
      for await (const item of items) {
        if (state === "called-off") return;
        waiting.push(item);
        wake();
      }
    } finally {
      if (state === "coming") state = "all-here";
      wake();
    }
  };
  const taken = take();
  // Whoever takes them gets the failure after what came before it.
  taken.catch(() => {});
  try {
    while (state === "coming" || waiting.length > 0) {
      if (waiting.length > 0) yield waiting.shift()!;
      else await new Promise<void>((resolve) => (wake = resolve));
    }
    await taken;
  } finally {
    state = "called-off";
  }
}
