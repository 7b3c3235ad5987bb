/*
 * Runs an `AndroidCaptureIntake` for each vault that opens, bound to the data of that vault. The
 * function handed back to `whenVaultOpens` stops it again.
 */
import { showToast } from "../../kit/toast";
import { ensureJournalEntry } from "../../note-actions/journal/journal-entry";
import { shellActions } from "../../records/workspace/shell-actions";
import { getSettings } from "../../vault/settings/settings";
import { whenVaultOpens } from "../workspace-vault";
import { AndroidCaptureIntake, unsavedMessage } from "./android-intake";

/** Brings what other applications share, and what is said, into whichever vault is open. */
export function followAndroidCaptures(): void {
  whenVaultOpens((data) => {
    const intake = new AndroidCaptureIntake({
      data,
      showToast,
      getSettings,
      navigateToNote: (noteId) => shellActions.navigateToNote?.(noteId),
      // The callback has an open vault by then, so items needn't be held back.
      isVaultReady: () => true,
      ensureJournalEntry: (date) => ensureJournalEntry(data, date),
    });
    // Covers the first pass; later ones report their failures from within the intake.
    intake.start().catch((error) => showToast({ message: unsavedMessage(error) }));
    return () => void intake.stop();
  });
}
