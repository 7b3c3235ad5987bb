import type { DataLayerInternals } from "../internals";

export interface WantedTurns {
  readonly notes?: readonly string[];
  /** By their paths: settings, and Markdown files without an id. */
  readonly documents?: readonly string[];
}

/**
 * Runs work while nobody writes any of these files. The turns of all notes are asked for at once, so that two such calls
 * never each have one that the other waits for. Whoever has a note may wait for a document, so those come after them.
 */
export async function withTurns<T>(
  data: DataLayerInternals,
  { notes = [], documents = [] }: WantedTurns,
  work: () => Promise<T>,
): Promise<T> {
  let release = () => {};
  const released = new Promise<void>((resolve) => {
    release = resolve;
  });
  const turns: Promise<void>[] = [];
  const enter = (ask: (hold: () => Promise<void>) => Promise<void>) =>
    new Promise<void>((entered, fail) => {
      const turn = ask(() => {
        entered();
        return released;
      });
      turn.catch(fail);
      turns.push(turn);
    });
  try {
    await Promise.all([...new Set(notes)].map((id) => enter((hold) => data._lockedWrite(id, hold))));
    await Promise.all([...new Set(documents)].map((path) => enter((hold) => data._lockedVaultConfigWrite(path, hold))));
    return await work();
  } finally {
    release();
    await Promise.allSettled(turns);
  }
}
