/*
 * Asks for passwords in dialogs and hands back what was typed, or null when cancelled. The three
 * exported questions differ in their texts and fields; `askFor` builds the inputs, shows the
 * dialog and empties the inputs afterwards. Where a new password is chosen, the question is
 * repeated with an error until the answer is complete and both entries agree. Whether an existing
 * password is right is left to the caller, who can pass an error to `askPassword` when asking
 * again.
 */
import { buildElement } from "../../kit/build-element";
import { createField } from "../../kit/controls";
import { showConfirmDialog } from "../../kit/dialogs";
import "./locked-notes.css";

const NO_RECOVERY = "There is no recovery key. If you forget this password, every locked note is lost for good.";

interface Field {
  readonly label: string;
  readonly autocomplete: "new-password" | "current-password";
}

interface Asking {
  readonly heading: string;
  readonly message: string;
  readonly confirmText: string;
  readonly fields: readonly Field[];
  readonly error?: string;
}

/** Asks for a new password, until both fields agree. Null when cancelled. */
export async function askNewPassword(): Promise<string | null> {
  const fields: readonly Field[] = [
    { label: "Password", autocomplete: "new-password" },
    { label: "Repeat password", autocomplete: "new-password" },
  ];
  let error = "";
  while (true) {
    // Every round builds new, empty inputs, so after an error all fields must be typed again.
    const answer = await askFor({
      heading: "Set a password for locked notes",
      message: `One password unlocks all your locked notes. ${NO_RECOVERY}`,
      confirmText: "Set password",
      fields,
      error,
    });
    if (!answer) return null;
    const [password = "", repeated] = answer;
    // Emptiness is looked at first, because two empty fields would agree with each other.
    if (password === "") error = "Enter a password.";
    else if (password !== repeated) error = "The passwords do not match.";
    else return password;
  }
}

/** Asks for the password as it is. Null when cancelled. */
export async function askPassword({ error = "" }: { readonly error?: string } = {}): Promise<string | null> {
  const answer = await askFor({
    heading: "Unlock locked notes",
    message: "Enter your locked-notes password.",
    confirmText: "Unlock",
    fields: [{ label: "Password", autocomplete: "current-password" }],
    error,
  });
  // Confirming an empty field gives an empty string, not null, so callers can tell it from
  // cancelling.
  return answer?.[0] ?? null;
}

export interface PasswordChange {
  readonly oldPassword: string;
  readonly newPassword: string;
}

export async function askChangePassword(): Promise<PasswordChange | null> {
  const fields: readonly Field[] = [
    { label: "Current password", autocomplete: "current-password" },
    { label: "New password", autocomplete: "new-password" },
    { label: "Repeat new password", autocomplete: "new-password" },
  ];
  let error = "";
  while (true) {
    const answer = await askFor({
      heading: "Change locked-notes password",
      message: `Locked notes are not rewritten. ${NO_RECOVERY}`,
      confirmText: "Change password",
      fields,
      error,
    });
    if (!answer) return null;
    const [oldPassword = "", newPassword = "", repeated] = answer;
    // The first fault found is the one shown: with all three fields empty, only the current
    // password is asked for.
    if (oldPassword === "") error = "Enter your current password.";
    else if (newPassword === "") error = "Enter a new password.";
    else if (newPassword !== repeated) error = "The new passwords do not match.";
    else return { oldPassword, newPassword };
  }
}

/**
 * Answers with the values in the order of `fields`, which the callers rely on when they take them
 * apart.
 */
async function askFor({ fields, error = "", ...dialog }: Asking): Promise<readonly string[] | null> {
  const inputs = fields.map(({ autocomplete }) =>
    buildElement("input", { type: "password", class: "kit-input", autocomplete, spellcheck: "false" }),
  );
  const bodyNode = buildElement(
    "div",
    { class: "locker-dialog-body" },
    fields.map(({ label }, index) => createField(label, inputs[index]!)),
    error !== "" && buildElement("p", { class: "locker-dialog-error", role: "alert", text: error }),
  );
  bodyNode.addEventListener("keydown", (event) => {
    // While an input method is composing, Enter belongs to it and must not send the form.
    if (event.key !== "Enter" || event.isComposing) return;
    event.preventDefault();
    const buttons = bodyNode.closest("[data-quimbel-dialog]")?.querySelectorAll("button");
    // Takes the last button of the dialog to be the confirm button. Were another one placed after
    // it, Enter would press that instead.
    if (buttons) buttons[buttons.length - 1]?.click();
  });
  // Awaited only further down: the focus has to move while the dialog is open, not once it has
  // been answered.
  const answer = showConfirmDialog({ ...dialog, cancelText: "Cancel", danger: false, bodyNode });
  // The dialog has given its confirm button the focus. Whoever types at once must not press it.
  inputs[0]?.focus();
  const isConfirmed = await answer;
  // Read before the inputs are emptied below, which happens after a cancel too, so that no
  // password stays in the elements.
  const values = isConfirmed ? inputs.map(({ value }) => value) : null;
  for (const input of inputs) input.value = "";
  return values;
}
