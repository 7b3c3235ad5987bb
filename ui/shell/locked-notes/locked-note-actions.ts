/*
 * Carries out what a person asks of locked notes: opening them, locking a note, removing a lock
 * and changing the password. Each action first gets the dialogs answered and only then changes the
 * vault, with failures told in a toast and a result of false. Locking and removing a lock both
 * need the locker open, so they go through `ensureLockerUnlocked`, and both do their work inside
 * `withoutEditors`, which has the note's editors closed meanwhile. All outside help comes through
 * `LockedNotePorts`, filled up by `withDefaults`.
 */
import { messageOf } from "../../../shared/error-message";
import { isErrorNamed } from "../../../shared/fs/errors";
import { whatPrivateMeans, whoGets } from "../../editor/kit/agree-to-carry";
import { showConfirmDialog } from "../../kit/dialogs";
import { keepTyping } from "../../kit/keep-typing";
import { showToast } from "../../kit/toast";
import { announceNoteLock } from "../../note-session/lock-notices";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { requireVaultData } from "../../vault/data-layer/workspace-scope";
import { isWithheld } from "../../vault/index/withheld";
import { getLockerBiometricUnlock, type LockerBiometricUnlock } from "./biometric-unlock";
import { askChangePassword, askNewPassword, askPassword } from "./password-dialogs";

/** What the actions ask of the vault and the person. Tests answer in their place. */
export interface LockedNotePorts {
  readonly data: VaultDataLayer;
  readonly confirm: typeof showConfirmDialog;
  readonly toast: (message: string) => void;
  readonly askNewPassword: typeof askNewPassword;
  readonly askPassword: typeof askPassword;
  readonly askChangePassword: typeof askChangePassword;
  /**
   * Null where the device offers no such unlocking. The password is then the only way.
   */
  readonly biometric: Pick<LockerBiometricUnlock, "isEnabled" | "unlock" | "handlePasswordChanged"> | null;
  sleep(milliseconds: number): Promise<void>;
}

/** An editor lets a note go once its last words are saved. */
const BUSY_RETRIES = 25;
/**
 * 25 retries at 120 ms make 3000 ms of waiting in all, besides the time that the attempts
 * themselves take.
 */
const BUSY_WAIT_MS = 120;

/** Sets the password up, or asks for it, until the locked notes are open. False when the person gave up. */
export async function ensureLockerUnlocked(given: Partial<LockedNotePorts> = {}): Promise<boolean> {
  const ports = withDefaults(given);
  const { data, toast, biometric } = ports;
  const { state } = data.getLockerStatus();
  if (state === "unlocked") return true;
  // A dismissed or failed prompt isn't the end: control falls through to the password dialog.
  if (state === "locked" && biometric?.isEnabled() && (await biometric.unlock())) return true;
  if (state === "unconfigured") {
    const password = await ports.askNewPassword();
    if (password === null) return false;
    try {
      await data.setupLocker(password);
      return true;
    } catch (error) {
      // Another device or window has set one meanwhile: that one opens the notes.
      if (!isErrorNamed(error, "LockerExistsError")) {
        toast(`Could not set up locked notes: ${messageOf(error)}`);
        return false;
      }
    }
  }
  // Reached with a locker that was locked from the start, and with one that turned out to have
  // been set up elsewhere in the meantime.
  return enterLockerPassword(ports);
}

/** Asks for a password until it opens some of the locked notes, also while others are open. False when the person gave up. */
export async function enterLockerPassword(given: Partial<LockedNotePorts> = {}): Promise<boolean> {
  const { data, toast, askPassword } = withDefaults(given);
  // The first dialog shows no error. Each wrong password brings it back with one, and only
  // success, giving up or another kind of failure leaves the loop.
  for (let error = ""; ; ) {
    const password = await askPassword({ error });
    if (password === null) return false;
    try {
      await data.unlockLocker(password);
      return true;
    } catch (failure) {
      if (!isErrorNamed(failure, "LockerPasswordError")) {
        toast(`Could not unlock: ${messageOf(failure)}`);
        return false;
      }
      error = "Incorrect password.";
    }
  }
}

/** Locks a note after asking. Pages that show it close its editor first. True once it is locked. */
export async function lockNoteWithDialogs(noteId: string, given: Partial<LockedNotePorts> = {}): Promise<boolean> {
  // A password that is typed at once must not end up in the note, or in its name.
  const handOverTyping = keepTyping({ isSecret: true });
  const usual = withDefaults(given);
  // The argument is evaluated first, so the dialog has already been called for when the typing is
  // handed over. Its promise is passed on untouched.
  const opened = <T>(answer: T): T => {
    handOverTyping(true);
    return answer;
  };
  // Only the dialogs that `lockNote` can bring up are wrapped. `ensureLockerUnlocked` fills in
  // defaults again, but given ports win there, so the wrapped ones stay in use.
  const ports: LockedNotePorts = {
    ...usual,
    confirm: (options) => opened(usual.confirm(options)),
    askNewPassword: () => opened(usual.askNewPassword()),
    askPassword: (options) => opened(usual.askPassword(options)),
  };
  try {
    // Without `await` the `finally` would run as soon as the promise exists, while the dialogs are
    // still to come.
    return await lockNote(noteId, ports);
  } finally {
    // Also reached when no dialog came up, as for a note that can't be locked.
    handOverTyping(false);
  }
}

async function lockNote(noteId: string, ports: LockedNotePorts): Promise<boolean> {
  const { data, toast } = ports;
  const eligibility = await data.getLockEligibility(noteId);
  // An open editor is no obstacle here, since `withoutEditors` has it closed before the note is
  // locked.
  if (!eligibility.ok && eligibility.reason !== "open-in-editor") {
    toast(eligibility.message);
    return false;
  }
  if (!(await ensureLockerUnlocked(ports))) return false;
  const message =
    "Its properties and text are encrypted with your locked-notes password. Earlier copies on this device (History and sync safety copies) are removed. Copies on the sync server go when its next cleanup runs. What the vault's settings hold of its properties, such as their names and choices, stays readable.";
  const note = data.getFile(noteId);
  // Null for a note that is gone or withheld, and the question then has only its general text.
  const others = note && !isWithheld(note) ? await whatPrivateMeans(data, noteId, "locked") : null;
  const isSure = await ports.confirm({
    heading: "Lock this note?",
    message: others ? `${message}\n\n${others}` : message,
    confirmText: "Lock note",
    cancelText: "Cancel",
    danger: false,
  });
  // Declining leaves the note as it was, but a password that was set up just before remains.
  if (!isSure) return false;
  const result = await withoutEditors(noteId, ports, () => data.lockNote(noteId), "Could not lock the note");
  if (!result) return false;
  // Read after the locking, when the note's entry can tell of its locked attachments.
  const hasFiles = (data.getFile(noteId)?.lockedAssets ?? []).length > 0;
  // One to three sentences: a note with attachments whose copies are all removed gets the first
  // two.
  toast(
    [
      "Note locked.",
      ...(hasFiles ? ["Attachments in locked notes aren't encrypted."] : []),
      ...(result.value.copiesRemoved ? [] : ["Some earlier copies could not be removed."]),
    ].join(" "),
  );
  return true;
}

/**
 * Turns a locked note back into an ordinary one after asking. The locker is opened before the
 * question, which depends on the note's content being readable: `whoGetsUnlocked` loads the note
 * to see whether it is private. False when the person gives up or the vault fails.
 */
export async function removeNoteLockWithDialogs(
  noteId: string,
  given: Partial<LockedNotePorts> = {},
): Promise<boolean> {
  const ports = withDefaults(given);
  if (!(await ensureLockerUnlocked(ports))) return false;
  const others = await whoGetsUnlocked(noteId, ports.data);
  const message =
    "The note becomes an ordinary note again: its text and properties are stored unencrypted, and it appears in search.";
  const isSure = await ports.confirm({
    heading: "Remove the lock?",
    message: others ? `${message}\n\n${others}` : message,
    confirmText: "Remove lock",
    cancelText: "Cancel",
    danger: true,
  });
  if (!isSure) return false;
  const remove = () => ports.data.removeNoteLock(noteId);
  if (!(await withoutEditors(noteId, ports, remove, "Could not remove the lock"))) return false;
  ports.toast("Lock removed.");
  return true;
}

/** Says who gets a note once it isn't locked. Null for one that is private all the same. */
async function whoGetsUnlocked(noteId: string, data: VaultDataLayer): Promise<string | null> {
  const note = await data.getForEditor(noteId);
  return note && !note.private ? whoGets(data, note.subdir, "it, with the files that it shows") : null;
}

export async function changeLockerPasswordWithDialogs(given: Partial<LockedNotePorts> = {}): Promise<boolean> {
  const ports = withDefaults(given);
  const { data, toast } = ports;
  // Without a password there is nothing to change, and setting one up belongs to locking the first
  // note.
  if (data.getLockerStatus().state === "unconfigured") {
    toast("Lock a note first to set up a locked-notes password.");
    return false;
  }
  // A wrong current password opens the dialog again. Giving up or any other failure ends the loop.
  while (true) {
    const change = await ports.askChangePassword();
    if (!change) return false;
    try {
      await data.changeLockerPassword(change.oldPassword, change.newPassword);
      // Comes after the change has succeeded, so a mistyped current password doesn't cost the
      // person their biometric unlocking.
      await ports.biometric?.handlePasswordChanged();
      toast("Locked-notes password changed.");
      return true;
    } catch (error) {
      if (!isErrorNamed(error, "LockerPasswordError")) {
        toast(`Could not change the password: ${messageOf(error)}`);
        return false;
      }
      toast("The current password is incorrect.");
    }
  }
}

/** Has all pages close the note, waits until its editors have let it go, and has the pages show it again. */
async function withoutEditors<T>(
  noteId: string,
  { toast, sleep }: LockedNotePorts,
  work: () => Promise<T>,
  failure: string,
): Promise<{ readonly value: T } | null> {
  // Sent before the first attempt, so that the editors can begin to save and close.
  announceNoteLock({ noteId, phase: "changing" });
  try {
    for (let retries = 0; ; retries += 1) {
      try {
        // The `await` keeps a rejection inside this `try`, where a busy note leads to another
        // attempt. The wrapping object lets callers tell a result of undefined or false from the
        // null of a failure.
        return { value: await work() };
      } catch (error) {
        // Only a busy note is worth waiting for. Other errors, and the 26th busy answer, go to the
        // outer `catch` and its toast.
        if (!isErrorNamed(error, "LockedNoteBusyError") || retries === BUSY_RETRIES) throw error;
        await sleep(BUSY_WAIT_MS);
      }
    }
  } catch (error) {
    toast(`${failure}: ${messageOf(error)}`);
    return null;
  } finally {
    // Sent after success and failure alike. Otherwise pages that closed the note would not be told
    // to show it again.
    announceNoteLock({ noteId, phase: "changed" });
  }
}

/**
 * What is given replaces the defaults, since it is spread last. That holds for a port given as
 * undefined too, so leave out those that should have their default. The open vault is required
 * only if no `data` is given.
 */
function withDefaults(given: Partial<LockedNotePorts>): LockedNotePorts {
  const data = given.data ?? requireVaultData();
  return {
    data,
    confirm: showConfirmDialog,
    toast: (message) => void showToast({ message }),
    askNewPassword,
    askPassword,
    askChangePassword,
    biometric: getLockerBiometricUnlock(),
    sleep: (milliseconds) => new Promise((resolve) => setTimeout(resolve, milliseconds)),
    ...given,
  };
}
