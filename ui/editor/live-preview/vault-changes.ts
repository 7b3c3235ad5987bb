import { getWorkspaceScope } from "../../vault/data-layer/workspace-scope";

/** Links that lead nowhere yet are drawn anew this long after the vault changed, not at each of many changes. */
const QUIET_MS = 300;

const listeners = new Set<() => void>();
let stopWatching: (() => void) | null = null;
let timer: ReturnType<typeof setTimeout> | undefined;

/** Calls some time after notes of the open vault were added, renamed, removed or got another status. */
export function whenVaultChanges(listener: () => void): () => void {
  listeners.add(listener);
  stopWatching ??= watchVault();
  return () => {
    listeners.delete(listener);
    if (listeners.size > 0) return;
    stopWatching?.();
    stopWatching = null;
    clearTimeout(timer);
  };
}

function watchVault(): (() => void) | null {
  const data = getWorkspaceScope().dataLayer;
  return (
    data?.onVaultChange(() => {
      clearTimeout(timer);
      timer = setTimeout(() => {
        for (const listener of [...listeners]) listener();
      }, QUIET_MS);
    }) ?? null
  );
}
