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
