import { messageOf } from "../../shared/error-message";
import { buildElement, type ElementChild, uniqueElementId } from "../kit/build-element";
import { createButton, createField } from "../kit/controls";
import { wrapPasswordInput } from "../kit/password-input";

export interface DialogFormOptions {
  /** Names the form's elements for tests. */
  readonly testId: string;
  readonly submitLabel: string;
  readonly content: readonly ElementChild[];
  /** What it throws is shown, and everything typed stays. */
  readonly onSubmit: () => Promise<void>;
}

export interface DialogForm {
  readonly element: HTMLFormElement;
  /** Stands in the dialog's footer. Enter in a field presses it, too. */
  readonly submit: HTMLButtonElement;
  showError(text: string): void;
  /** Keeps the form from being sent until it is let go. */
  hold(isHeld: boolean): void;
}

/** Fields of a dialog that are sent together, once at a time. */
export function createDialogForm({ testId, submitLabel, content, onSubmit }: DialogFormOptions): DialogForm {
  const id = uniqueElementId("auth-form");
  const error = buildElement("p", {
    class: "sync-form-error",
    role: "alert",
    hidden: true,
    "data-testid": `${testId}-error`,
  });
  const submit = createButton({
    label: submitLabel,
    kind: "primary",
    attributes: { type: "submit", form: id, "data-testid": `${testId}-submit`, "data-busy": "false" },
  });
  const element = buildElement("form", { id, class: "sync-form", novalidate: true }, ...content, error);
  element.addEventListener("submit", async (event) => {
    event.preventDefault();
    if (submit.disabled) return;
    showError("");
    const focused = document.activeElement;
    setBusy(true);
    try {
      await onSubmit();
    } catch (failure) {
      showError(messageOf(failure));
    } finally {
      setBusy(false);
      // A button that can't be pressed loses the focus, unless it went to a field that has to be filled in.
      const isInField = element.contains(document.activeElement);
      if (focused === submit && submit.isConnected && !isInField) submit.focus();
    }
  });
  let isHeld = false;
  return {
    element,
    submit,
    showError,
    hold(isNowHeld) {
      isHeld = isNowHeld;
      submit.disabled = isHeld || submit.dataset.busy === "true";
    },
  };

  function showError(text: string): void {
    error.textContent = text;
    error.hidden = text === "";
    // A long form hides its end.
    if (text) error.scrollIntoView({ block: "nearest" });
  }

  function setBusy(isBusy: boolean): void {
    submit.disabled = isBusy || isHeld;
    submit.dataset.busy = String(isBusy);
    element.setAttribute("aria-busy", String(isBusy));
    // An error would seem to be about what was typed since.
    for (const input of element.querySelectorAll("input")) input.readOnly = isBusy;
  }
}

/** A field for an e-mail address. */
export function createEmailInput(value: string): HTMLInputElement {
  return buildElement("input", {
    type: "email",
    class: "kit-input",
    autocomplete: "email",
    spellcheck: "false",
    placeholder: "name@example.org",
    value,
  });
}

export interface PasswordField {
  readonly input: HTMLInputElement;
  readonly element: HTMLElement;
}

export function createPasswordField(
  label: string,
  autocomplete: "current-password" | "new-password" | "off",
  { placeholder, hint }: { readonly placeholder?: string; readonly hint?: string } = {},
): PasswordField {
  const input = buildElement("input", {
    type: "password",
    class: "kit-input",
    autocomplete,
    spellcheck: "false",
    placeholder,
    id: uniqueElementId("field"),
  });
  const field = createField(label, input, hint);
  const slot = buildElement("span");
  input.replaceWith(slot);
  slot.replaceWith(wrapPasswordInput(input, label));
  return { input, element: field };
}
