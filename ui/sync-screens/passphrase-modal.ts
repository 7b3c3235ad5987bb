/*
 * Builds the dialogs in which a vault's passphrase is entered, chosen or changed, and the one that
 * takes a pairing code with it. Each checks its fields first and then hands the values to the
 * caller's onSubmit. An error thrown on the way leaves the dialog open with what was typed, for
 * another try. Only after success does the dialog close, and what the caller wants done next runs
 * after that.
 */
import { MIN_PASSPHRASE_LENGTH } from "../../shared/account/credentials";
import { messageOf } from "../../shared/error-message";
import { buildElement } from "../kit/build-element";
import { createButton, createField } from "../kit/controls";
import { createModalShell } from "../kit/modal-shell";
import { createDialogForm, createPasswordField, type PasswordField } from "./dialog-form";
import "./dialogs.css";

/**
 * The caller decides what the passphrase does. The dialog knows only whether it is a new one, and
 * checks length and repetition in that case alone.
 */
export interface PassphraseModalOptions {
  /** A new passphrase is typed twice. */
  readonly mode: "connect" | "create";
  readonly subtitle: string;
  /**
   * Does what the passphrase is for. What it throws is shown, and the dialog stays. What it gives is done once the dialog
   * is closed.
   */
  readonly onSubmit: (passphrase: string) => Promise<(() => void) | undefined>;
  /**
   * Runs when the dialog is cancelled, not when it closes after a submit that worked.
   */
  readonly onCancel?: () => void;
}

/** Asks for the passphrase that protects a vault, until it works or is cancelled. */
export function openPassphraseModal({ mode, subtitle, onSubmit, onCancel }: PassphraseModalOptions): void {
  const isNew = mode === "create";
  const shell = createModalShell({ testIdPrefix: "passphrase-modal", onCancel: () => onCancel?.() });
  shell.titleEl.textContent = isNew ? "Choose a passphrase" : "Enter the passphrase";
  const passphrase = createPasswordField(
    "Passphrase",
    isNew ? "new-password" : "off",
    isNew ? { hint: NEW_PASSPHRASE_HINT } : {},
  );
  // Null when connecting. The submit handler below takes this as the sign that there is nothing to
  // compare.
  const repeated = isNew ? createPasswordField("Repeat passphrase", "new-password") : null;
  const form = createDialogForm({
    testId: "passphrase-modal",
    submitLabel: isNew ? "Create vault" : "Connect",
    content: [buildElement("p", { class: "sync-dialog-hint", text: subtitle }), passphrase.element, repeated?.element],
    onSubmit: async () => {
      // An empty field gets its own message, ahead of the one about length that a new passphrase
      // would otherwise meet.
      if (passphrase.input.value === "") throw new Error("Enter the passphrase.");
      // An existing passphrase goes on exactly as typed, without a check of its length: whether it
      // fits is for onSubmit to find out.
      const next = await onSubmit(repeated ? readNewPassphrase(passphrase, repeated) : passphrase.input.value);
      // Closed before next runs, so that whatever next opens doesn't end up beneath this dialog.
      shell.close();
      next?.();
    },
  });
  shell.body.append(form.element);
  shell.footer.append(createButton({ label: "Cancel", onClick: () => shell.cancel() }), form.submit);
  passphrase.input.focus();
}

/**
 * Stands below the function that uses it, which works because the function is only called once the
 * module has loaded.
 */
const NEW_PASSPHRASE_HINT = `At least ${MIN_PASSPHRASE_LENGTH} characters. Four or five words make a good one.`;

/**
 * Gives the new passphrase or throws the text that the form shows. Length comes before repetition:
 * a short passphrase is reported as short even if both fields differ. Nothing is trimmed, so
 * spaces at the ends count and must be repeated too.
 */
function readNewPassphrase(passphrase: PasswordField, repeated: PasswordField): string {
  const typed = passphrase.input.value;
  if (typed.length < MIN_PASSPHRASE_LENGTH) {
    throw new Error(`A passphrase needs at least ${MIN_PASSPHRASE_LENGTH} characters.`);
  }
  if (repeated.input.value !== typed) throw new Error("The passphrases do not match.");
  return typed;
}

/**
 * Unlike the other dialogs, this one reports by a text, since the change may end after the dialog
 * is gone.
 */
export interface ChangePassphraseModalOptions {
  /** What it throws is shown, and the dialog stays. */
  readonly onSubmit: (current: string, next: string) => Promise<void>;
  /** Told what became of it once the dialog is closed. */
  readonly onOutcome: (text: string) => void;
}

/** Asks for the passphrase of a vault and for the one that is to take its place. */
export function openChangePassphraseModal({ onSubmit, onOutcome }: ChangePassphraseModalOptions): void {
  const shell = createModalShell({ testIdPrefix: "change-passphrase-modal" });
  shell.titleEl.textContent = "Change passphrase";
  const current = createPasswordField("Current passphrase", "off");
  const next = createPasswordField("New passphrase", "new-password", { hint: NEW_PASSPHRASE_HINT });
  const repeated = createPasswordField("Confirm new passphrase", "new-password");
  const form = createDialogForm({
    testId: "change-passphrase-modal",
    submitLabel: "Change passphrase",
    content: [
      buildElement("p", {
        class: "sync-dialog-hint",
        text: "Devices that sync already go on by themselves. Keep the old passphrase until the new one is confirmed. Warning: losing the new one means losing your vault data.",
      }),
      current.element,
      next.element,
      repeated.element,
    ],
    onSubmit: async () => {
      // Checked outside the try, as the dialog is surely still open here and the form can show it.
      if (current.input.value === "") throw new Error("Enter the current passphrase.");
      try {
        await onSubmit(current.input.value, readNewPassphrase(next, repeated));
      } catch (error) {
        // The dialog can be cancelled while the change is under way, which doesn't stop the
        // change. The form is then gone, so the failure goes to onOutcome. While the dialog is
        // open, only the form shows it.
        if (shell.isClosed()) onOutcome(messageOf(error));
        throw error;
      }
      // Success is told in either case, even if the dialog was closed before.
      shell.close();
      onOutcome("Passphrase updated.");
    },
  });
  shell.body.append(form.element);
  shell.footer.append(createButton({ label: "Cancel", onClick: () => shell.cancel() }), form.submit);
  current.input.focus();
}

export interface JoinModalOptions {
  /** As with a passphrase alone. */
  readonly onSubmit: (pairingCode: string, passphrase: string) => Promise<(() => void) | undefined>;
}

/** Asks for the code that another device shows, and for the vault's passphrase. */
export function openJoinModal({ onSubmit }: JoinModalOptions): void {
  const shell = createModalShell({ testIdPrefix: "join-modal" });
  shell.titleEl.textContent = "Connect with a pairing code";
  // A plain text field, so that the code can be compared with the other device while typing.
  const code = buildElement("input", {
    type: "text",
    class: "kit-input",
    autocomplete: "off",
    spellcheck: "false",
    placeholder: "XXXX-XXXX-XXXX-XXXX",
  });
  const passphrase = createPasswordField("Passphrase of the vault", "off");
  const form = createDialogForm({
    testId: "join-modal",
    submitLabel: "Connect",
    content: [
      buildElement("p", {
        class: "sync-dialog-hint",
        text: "On a device that already syncs, open Settings → Sync and choose “Show pairing code”.",
      }),
      createField("Pairing code", code),
      passphrase.element,
    ],
    onSubmit: async () => {
      if (code.value.trim() === "") throw new Error("Enter the pairing code.");
      if (passphrase.input.value === "") throw new Error("Enter the passphrase.");
      // Spaces around a pasted code are dropped: " AB-CD " is sent as "AB-CD". Those in a
      // passphrase may belong to it and stay. Dashes and case are left for onSubmit to deal with.
      const next = await onSubmit(code.value.trim(), passphrase.input.value);
      shell.close();
      next?.();
    },
  });
  shell.body.append(form.element);
  shell.footer.append(createButton({ label: "Cancel", onClick: () => shell.cancel() }), form.submit);
  code.focus();
}
