/**
 * Keeps the discovery of outside changes in one vault to one window at a time. Waits for the other window
 * and answers the function that lets the lock go. Without named locks on this platform nothing is held.
 */
export async function acquireDiscoveryLock(
  vaultKey: string,
  locks: Pick<LockManager, "request"> | undefined = globalThis.navigator?.locks,
): Promise<() => void> {
  if (!locks) return () => {};
  return new Promise((resolve, reject) => {
    locks
      .request(
        `quimbel-discovery:${vaultKey}`,
        { mode: "exclusive" },
        () =>
          new Promise<void>((release) => {
            resolve(release);
          }),
      )
      .catch(reject);
  });
}
