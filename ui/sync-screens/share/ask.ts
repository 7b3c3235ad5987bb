/*
 * Small dialogs for sharing: a question with yes or no, a request for the account password, and a
 * plain message. Only the question gives an answer back, as a promise. The password goes to the
 * caller's function, and the dialog stays until that succeeds.
 */
import { buildElement, shownText } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import { createModalShell } from "../../kit/modal-shell";
import { createDialogForm, createPasswordField } from "../dialog-form";
import "../dialogs.css";

/**
 * The texts of one question. The caller words them; the dialog adds only "Cancel".
 */
export interface SharingQuestion {
  readonly heading: string;
  readonly message: string;
  readonly confirmText: string;
  /** Paragraphs below the message. */
  readonly details?: readonly string[];
  /** False where nothing is lost by it. */
  readonly danger?: boolean;
}

/** Asks before a change that others notice. Whoever doesn't answer has said no. */
export function confirmSharingChange(question: SharingQuestion): Promise<boolean> {
  // Without a word from the caller the change counts as dangerous, so a harmless one has to say so
  // with danger: false.
  const { heading, message, confirmText, details = [], danger = true } = question;
  return new Promise((resolve) => {
    // Cancelling resolves with false and doesn't reject, so callers need no catch for a no.
    const shell = createModalShell({ testIdPrefix: "sharing-confirm", onCancel: () => resolve(false) });
    shell.titleEl.textContent = shownText(heading);
    const cancel = createButton({ label: "Cancel", onClick: () => shell.cancel() });
    const confirm = createButton({
      label: confirmText,
      kind: danger ? "danger" : "primary",
      onClick: () => {
        // This has to be close() and not cancel(), which would resolve with false first. A promise
        // keeps its first answer.
        shell.close();
        resolve(true);
      },
    });
    // Message and details become one paragraph each, in that order. Without details there is just
    // the message.
    shell.body.append(...[message, ...details].map((text) => buildElement("p", { text })));
    shell.footer.append(cancel, confirm);
    shell.askWithCare();
    // The focus lies on "Cancel", so a hasty Enter changes nothing.
    cancel.focus();
  });
}

/** The key of the open shared folder has changed, and this device can't open the new one by itself. */
export function askForSharePassword(submit: (password: string) => Promise<void>): void {
  // There is no "Cancel" button here, and nobody is told if the dialog is closed without a
  // password.
  const shell = createModalShell({ testIdPrefix: "sharing-key-update" });
  shell.titleEl.textContent = "Sharing key update required";
  const password = createPasswordField("Account password", "current-password");
  const form = createDialogForm({
    testId: "sharing-key-update",
    submitLabel: "Update sharing key",
    content: [
      buildElement("p", {
        text: "The owner has given this folder a new key. Enter your account password, and this device gets it. Your files and edits stay.",
      }),
      password.element,
    ],
    onSubmit: async () => {
      if (password.input.value === "") throw new Error("Enter your account password.");
      // If submit throws, close is never reached, and another password can be tried.
      await submit(password.input.value);
      shell.close();
    },
  });
  shell.body.append(form.element);
  shell.footer.append(form.submit);
  password.input.focus();
}

/**
 * Returns at once, without waiting for the reader to close the message.
 */
export function showSharingMessage(heading: string, message: string): void {
  const shell = createModalShell({ testIdPrefix: "sharing-message" });
  shell.titleEl.textContent = shownText(heading);
  const close = createButton({ label: "Close", onClick: () => shell.close() });
  shell.body.append(buildElement("p", { text: message }));
  shell.footer.append(close);
  close.focus();
}
