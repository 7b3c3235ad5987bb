import { showToast } from "../kit/toast";
import type { SyncStatus } from "../records/sync/sync-status";
import { OWN_SIGN_OUT_KEY, readDeviceKey, writeDeviceKey } from "../vault/startup/device-keys";

/** Whoever signs out here knows that nothing syncs, and isn't told again and again. */
export function rememberOwnSignOut(isOut: boolean): void {
  writeDeviceKey(localStorage, OWN_SIGN_OUT_KEY, isOut ? "yes" : null);
}

let dismiss: (() => void) | null = null;

/**
 * Says for as long as it is so that somebody has signed this device out from elsewhere, as a new password does: what is
 * written here stays here. To be called with every status of sync.
 */
export function showSignedOut(status: SyncStatus, signIn: () => void): void {
  const isSignedOut = status.kind === "idle" && status.reason === "signed-out";
  if (!isSignedOut && status.kind !== "idle") rememberOwnSignOut(false);
  const isToTell = isSignedOut && readDeviceKey(localStorage, OWN_SIGN_OUT_KEY) === null;
  if (isToTell === (dismiss !== null)) return;
  dismiss?.();
  dismiss = isToTell
    ? showToast({
        message: "This device was signed out of its account. What you write here stays here until you sign in.",
        action: { label: "Sign in", onClick: signIn },
        duration: 0,
      })
    : null;
}
