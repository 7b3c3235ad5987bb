import type { DataLayerInternals } from "../internals";

/**
 * Runs work while nobody writes any of these notes. All turns are asked for at once, so that two such calls never
 * each have a note that the other waits for.
 */
export async function withNoteTurns<T>(
  data: DataLayerInternals,
  noteIds: readonly string[],
  work: () => Promise<T>,
): Promise<T> {
  let release = () => {};
  const released = new Promise<void>((resolve) => {
    release = resolve;
  });
  const turns: Promise<void>[] = [];
  const entries = noteIds.map(
    (noteId) =>
      new Promise<void>((enter, fail) => {
        const turn = data._lockedWrite(noteId, () => {
          enter();
          return released;
        });
        turn.catch(fail);
        turns.push(turn);
      }),
  );
  try {
    await Promise.all(entries);
    return await work();
  } finally {
    release();
    await Promise.allSettled(turns);
  }
}
