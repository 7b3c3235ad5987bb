import { useCallback, useSyncExternalStore } from "react";
import { isNoteLockChanging, subscribeNoteLockNotices } from "../../../ui/note-session/lock-notices";
import type { VaultDataLayer } from "../../../ui/vault/data-layer/vault-data-layer";

/** Whether a note is locked and nobody has opened the locked notes: no card may show its text any longer then. */
export function useSealed(vault: VaultDataLayer, noteId: string): boolean {
  const follow = useCallback(
    (listener: () => void) => {
      const stops = [
        vault.onLockerChange(listener),
        vault.onFileChange(noteId, listener),
        subscribeNoteLockNotices(listener),
      ];
      return () => {
        for (const stop of stops) stop();
      };
    },
    [vault, noteId],
  );
  return useSyncExternalStore(
    follow,
    () => isNoteLockChanging(noteId) || (vault.getFile(noteId)?.locked === true && !vault.getLockerStatus().isOpen),
  );
}
