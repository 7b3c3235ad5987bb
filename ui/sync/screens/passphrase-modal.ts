import { MIN_PASSPHRASE_LENGTH } from "../../../shared/account/credentials";
import { buildElement } from "../../shell/kit/build-element";
import { createButton, createField } from "../../shell/kit/controls";
import { createModalShell } from "../../shell/kit/modal-shell";
import { createDialogForm, createPasswordField } from "./dialog-form";
import "./dialogs.css";

export interface PassphraseModalOptions {
  /** A new passphrase is typed twice. */
  readonly mode: "connect" | "create";
  readonly subtitle: string;
  /** Does what the passphrase is for. What it throws is shown, and the dialog stays. */
  readonly onSubmit: (passphrase: string) => Promise<void>;
  readonly onCancel?: () => void;
}

/** Asks for the passphrase that protects a vault, until it works or is cancelled. */
export function openPassphraseModal({ mode, subtitle, onSubmit, onCancel }: PassphraseModalOptions): void {
  const isNew = mode === "create";
  const shell = createModalShell({ testIdPrefix: "passphrase-modal", onCancel: () => onCancel?.() });
  shell.titleEl.textContent = isNew ? "Choose a passphrase" : "Enter the passphrase";
  const passphrase = createPasswordField("Passphrase", isNew ? "new-password" : "off", {
    ...(isNew && { hint: `At least ${MIN_PASSPHRASE_LENGTH} characters. Four or five words make a good one.` }),
  });
  const repeated = isNew ? createPasswordField("Repeat passphrase", "new-password") : null;
  const form = createDialogForm({
    testId: "passphrase-modal",
    submitLabel: isNew ? "Create vault" : "Connect",
    content: [buildElement("p", { class: "sync-dialog-hint", text: subtitle }), passphrase.element, repeated?.element],
    onSubmit: async () => {
      const typed = passphrase.input.value;
      if (typed === "") throw new Error("Enter the passphrase.");
      if (isNew && typed.length < MIN_PASSPHRASE_LENGTH) {
        throw new Error(`A passphrase needs at least ${MIN_PASSPHRASE_LENGTH} characters.`);
      }
      if (repeated && repeated.input.value !== typed) throw new Error("The passphrases do not match.");
      await onSubmit(typed);
      shell.close();
    },
  });
  shell.body.append(form.element);
  shell.footer.append(createButton({ label: "Cancel", onClick: () => shell.cancel() }), form.submit);
  passphrase.input.focus();
}

export interface JoinModalOptions {
  readonly onSubmit: (pairingCode: string, passphrase: string) => Promise<void>;
}

/** Asks for the code that another device shows, and for the vault's passphrase. */
export function openJoinModal({ onSubmit }: JoinModalOptions): void {
  const shell = createModalShell({ testIdPrefix: "join-modal" });
  shell.titleEl.textContent = "Connect with a pairing code";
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
        text: "On a device that already syncs, open Settings → Sync and choose “Pair another device”.",
      }),
      createField("Pairing code", code),
      passphrase.element,
    ],
    onSubmit: async () => {
      if (code.value.trim() === "") throw new Error("Enter the pairing code.");
      if (passphrase.input.value === "") throw new Error("Enter the passphrase.");
      await onSubmit(code.value.trim(), passphrase.input.value);
      shell.close();
    },
  });
  shell.body.append(form.element);
  shell.footer.append(createButton({ label: "Cancel", onClick: () => shell.cancel() }), form.submit);
  code.focus();
}
