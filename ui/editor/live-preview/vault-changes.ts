import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";

/** Links that lead nowhere yet are drawn anew this long after the vault changed, not at each of many changes. */
const QUIET_MS = 300;

export type ChangingVault = Pick<VaultDataLayer, "onVaultChange">;

interface Watch {
  readonly listeners: Set<() => void>;
  stop(): void;
}

const watches = new WeakMap<ChangingVault, Watch>();

/** Calls some time after notes of the vault were added, renamed, removed or got another status. */
export function whenVaultChanges(vault: ChangingVault | null, listener: () => void): () => void {
  if (!vault) return () => {};
  let watch = watches.get(vault);
  if (!watch) {
    watch = watchVault(vault);
    watches.set(vault, watch);
  }
  const { listeners, stop } = watch;
  listeners.add(listener);
  return () => {
    if (!listeners.delete(listener) || listeners.size > 0) return;
    watches.delete(vault);
    stop();
  };
}

/** A long note has hundreds of pictures and links. They share one look at the vault. */
function watchVault(vault: ChangingVault): Watch {
  const listeners = new Set<() => void>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const stopListening = vault.onVaultChange(() => {
    clearTimeout(timer);
    timer = setTimeout(() => {
      for (const listener of [...listeners]) listener();
    }, QUIET_MS);
  });
  return {
    listeners,
    stop() {
      stopListening();
      clearTimeout(timer);
    },
  };
}
