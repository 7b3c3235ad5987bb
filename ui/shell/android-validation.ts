/*
 * Puts a validation hook on the global object, through which an outside driver can exercise the
 * Android storage of the open vault. The hook works with the application's own bindings, vault
 * data and access switch, and is stopped when the page goes away.
 */
import { handwritingMerger } from "../ink/merge/merge-ink-file";
import { createSyncedVault } from "../sync/runner/open-vault";
import { ObjectStoreSyncStateStore } from "../sync/safety/state-store";
import { getSyncPerformanceCounters } from "../sync/sync-measurements";
import { createValidationReceiver } from "../sync/validation-receiver";
import { createValidationHook, type ValidationHook } from "../vault/android/validation/hook";
import { requireVaultData } from "../vault/data-layer/workspace-scope";
import { androidAccess } from "./android-access";
import { androidVault } from "./android-vault";
import { windowVault } from "./window-vault";

declare global {
  var __quimbel_android_preimage_validation__: ValidationHook | undefined;
}

/** Lets a driver outside the application try how this phone keeps files. */
export function installAndroidValidation(): void {
  // Asked for anew each time, since a change of access can replace the adapters while the hook
  // lives on.
  const storage = () => windowVault.storage.getVaultAdapters();
  const hook = createValidationHook({
    store: localStorage,
    bindings: androidVault.bindings,
    storage,
    data: requireVaultData,
    // The switch is told not to reload, as a reload would take the hook away with the page.
    switchBackend: (backend) => androidAccess.switchAndroidStorageBackend(backend, { reload: false }),
    createReceiver: async (checkpoint) => {
      // Needs an open vault; without adapters the destructuring throws and the returned promise
      // rejects.
      const { fs, storageAdapter } = storage()!;
      return createValidationReceiver({
        vault: createSyncedVault(fs, requireVaultData()),
        state: new ObjectStoreSyncStateStore(),
        handwriting: handwritingMerger,
        storageAdapter,
        checkpoint,
      });
    },
    counters: getSyncPerformanceCounters,
  });
  globalThis.__quimbel_android_preimage_validation__ = hook;
  window.addEventListener("pagehide", () => void hook.stop(), { once: true });
}
