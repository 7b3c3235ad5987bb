/*
 * Builds a modal dialog with a message, a cancel button and a danger button that runs the caller's
 * action. The dialog closes once that action has succeeded; a failure is told inside it, and the
 * person can try again or cancel.
 */
import { messageOf } from "../../shared/error-message";
import { buildElement, shownText } from "../kit/build-element";
import { createButton } from "../kit/controls";
import { createModalShell } from "../kit/modal-shell";
import "./dialogs.css";

export interface ConfirmModalOptions {
  readonly title: string;
  readonly message: string;
  readonly confirmLabel: string;
  /**
   * Has to reject when the action fails: a promise that resolves closes the dialog as a success.
   */
  readonly onConfirm: () => Promise<void>;
}

/** Asks before something that can't be undone, and stays until that has worked. */
export function showConfirmModal({ title, message, confirmLabel, onConfirm }: ConfirmModalOptions): void {
  const shell = createModalShell({ testIdPrefix: "confirm-modal" });
  shell.titleEl.textContent = shownText(title);
  const error = buildElement("p", { class: "sync-form-error", role: "alert", hidden: true });
  const cancel = createButton({ label: "Cancel", onClick: () => shell.cancel() });
  const confirm = createButton({
    label: confirmLabel,
    kind: "danger",
    onClick: async () => {
      // Disabled while the action runs, so that a second click can't start it twice. Only a
      // failure enables it again.
      confirm.disabled = true;
      error.hidden = true;
      try {
        await onConfirm();
        shell.close();
      } catch (failure) {
        error.textContent = messageOf(failure);
        error.hidden = false;
        confirm.disabled = false;
        // The person may have cancelled while the action was running, and a closed dialog must not
        // take the focus.
        if (!shell.isClosed()) confirm.focus();
      }
    },
  });
  shell.body.append(buildElement("p", { text: message }), error);
  shell.footer.append(cancel, confirm);
  shell.askWithCare();
  // The focus starts on the harmless button, so that pressing Enter at once doesn't confirm.
  cancel.focus();
}
