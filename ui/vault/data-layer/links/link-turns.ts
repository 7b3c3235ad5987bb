import type { DataLayerInternals } from "../internals";

/**
 * Runs a change of what links lead to, or of the links themselves: one at a time, because each tells what a link means
 * by the vault as it finds it. It begins once the scan of a start is through, which finds the links that were written
 * while the application was closed. Never wait for it in a note's turn, or in another turn of this kind.
 */
export function inLinkTurn<T>(data: DataLayerInternals, change: () => Promise<T>): Promise<T> {
  return data._lockedVaultConfigWrite(data._referenceOperationPath, async () => {
    await data._runDeferredScan();
    return change();
  });
}

/** Whether such a change would begin at once. */
export function isLinkTurnFree(data: DataLayerInternals): boolean {
  return !data._isScanOwed() && !data._isVaultConfigLocked(data._referenceOperationPath);
}

/** More would let others wait for too long. */
const MOST_IN_A_TURN = 8;

interface SharedTurn {
  readonly begun: Promise<void>;
  readonly changes: Promise<unknown>[];
}

const sharedTurns = new WeakMap<DataLayerInternals, SharedTurn>();

/** The same for changes that no link has to follow: some of them take one turn together, as the disk is what they wait for. */
export function inSharedLinkTurn<T>(data: DataLayerInternals, change: () => Promise<T>): Promise<T> {
  const open = sharedTurns.get(data);
  const turn = open && open.changes.length < MOST_IN_A_TURN ? open : openSharedTurn(data);
  const result = turn.begun.then(change);
  turn.changes.push(result);
  return result;
}

function openSharedTurn(data: DataLayerInternals): SharedTurn {
  const changes: Promise<unknown>[] = [];
  const begun = new Promise<void>((begin, fail) => {
    const run = async () => {
      begin();
      // Others may join meanwhile.
      for (let settled = -1; settled < changes.length; ) {
        settled = changes.length;
        await Promise.allSettled(changes);
      }
      if (sharedTurns.get(data) === turn) sharedTurns.delete(data);
    };
    inLinkTurn(data, run).catch((error) => {
      if (sharedTurns.get(data) === turn) sharedTurns.delete(data);
      fail(error);
    });
  });
  const turn: SharedTurn = { begun, changes };
  sharedTurns.set(data, turn);
  return turn;
}
