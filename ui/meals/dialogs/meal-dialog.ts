import { DateInput } from "../../editor/properties/controls/date-input";
import { buildElement } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import { keepsWrittenText } from "../../kit/dialogs";
import { type ModalShellHandle, openModalFrame } from "../../kit/modal-shell";
import "./meal-dialogs.css";

export interface MealDialogOptions<T = unknown> {
  readonly heading: string;
  readonly subtitle?: string;
  /** Any width that style sheets know: "520px". */
  readonly width?: string;
  /** Writes what was entered. The dialog closes after that, and keeps everything when it fails. */
  readonly save?: SaveMeal<T> | undefined;
}

export type SaveMeal<T> = (value: T) => Promise<unknown>;

export interface MealDialogHandle<T> {
  /** Takes the fields. */
  readonly body: HTMLElement;
  /** Holds the buttons. */
  readonly actions: HTMLElement;
  /** Adds a button at the end of the dialog. */
  button(label: string, onClick: () => void, options?: { readonly primary?: boolean }): HTMLButtonElement;
  /** Says what is wrong with what was entered; an empty text takes it back. */
  setError(text: string): void;
  close(value: T | null): void;
  /** What the dialog was closed with; null when it was cancelled. */
  readonly closed: Promise<T | null>;
}

/** A dialog for meals and recipes. It collects and checks what is entered, and its caller acts on it. */
export function openMealDialog<T>({ heading, subtitle, width, save }: MealDialogOptions<T>): MealDialogHandle<T> {
  let settle: (value: T | null) => void = () => {};
  const closed = new Promise<T | null>((resolve) => {
    settle = resolve;
  });
  // What was typed isn't lost to a stray press beside the card, nor a long text to a key.
  const shell: ModalShellHandle = openModalFrame({
    testIdPrefix: "meal-dialog",
    dismissOnPress: false,
    onCancel: () => settle(null),
    onBeforeEscape: () => keepsWrittenText(shell),
  });
  const { card, titleEl, body, footer } = shell;
  const error = buildElement("p", { class: "mp-dialog-error", role: "alert", hidden: true });
  card.classList.add("mp-dialog", "auth-modal-card--growing");
  if (width) card.style.width = width;
  titleEl.textContent = heading;
  if (subtitle) titleEl.after(buildElement("p", { class: "mp-dialog-subtitle", text: subtitle }));
  footer.before(error);
  return {
    body,
    actions: footer,
    button(label, onClick, { primary = false } = {}) {
      const button = createButton({ label, kind: primary ? "primary" : "secondary", onClick });
      footer.append(button);
      return button;
    },
    setError(text) {
      error.textContent = text;
      error.hidden = text === "";
    },
    close(value) {
      if (save && value !== null) {
        void shell.closeAfter(() => save(value)).then((isSaved) => isSaved && settle(value));
        return;
      }
      shell.close();
      settle(value);
    },
    closed,
  };
}

let lastField = 0;
const nextFieldId = () => `mp-field-${++lastField}`;

/** A control under its label. The label leads to it when it has an id. */
export function mealField(label: string, control: HTMLElement, { hint }: { readonly hint?: string } = {}): HTMLElement {
  return buildElement(
    "div",
    { class: "kit-field mp-field" },
    control.id
      ? buildElement("label", { class: "kit-field-label mp-field-label", for: control.id, text: label })
      : buildElement("div", { class: "kit-field-label mp-field-label", text: label }),
    control,
    hint && buildElement("p", { class: "kit-field-hint mp-field-hint", text: hint }),
  );
}

export interface MealInputOptions {
  readonly type?: string;
  readonly value?: string;
  readonly placeholder?: string;
  readonly ariaLabel?: string;
}

export function mealInput({ type = "text", value = "", placeholder, ariaLabel }: MealInputOptions): HTMLInputElement {
  const input = buildElement("input", {
    id: nextFieldId(),
    type,
    class: "kit-input mp-input",
    placeholder: placeholder || null,
    "aria-label": ariaLabel || null,
    autocomplete: "off",
  });
  input.value = value;
  return input;
}

/** `onInput` hears of each date that is understood while it is typed. */
export function mealDate(value: string, ariaLabel: string, onInput?: () => void): DateInput {
  return new DateInput({
    value,
    ...(onInput && { onInput }),
    attributes: { id: nextFieldId(), class: "kit-input mp-input", "aria-label": ariaLabel },
  });
}

/** Does what the dialog is for. The key mustn't press what has the focus once the dialog is gone. */
export function onEnter(input: HTMLElement, act: () => void): void {
  input.addEventListener("keydown", (event) => {
    if (event.key !== "Enter" || event.isComposing) return;
    event.preventDefault();
    act();
  });
}

export interface MealOption {
  readonly value: string;
  readonly label: string;
}

export function mealSelect(options: readonly MealOption[], value: string, ariaLabel?: string): HTMLSelectElement {
  const select = buildElement("select", {
    id: nextFieldId(),
    class: "kit-input mp-input mp-select",
    "aria-label": ariaLabel || null,
  });
  fillMealSelect(select, options, value);
  return select;
}

/** Offers other choices. Without the given one, the first is chosen. */
export function fillMealSelect(select: HTMLSelectElement, options: readonly MealOption[], value: string): void {
  select.replaceChildren(
    ...options.map(({ value: own, label }) => buildElement("option", { value: own, text: label })),
  );
  select.value = (options.find((option) => option.value === value) ?? options[0])?.value ?? "";
}

/** Fields side by side, as long as there is room. */
export function mealRow(...fields: readonly HTMLElement[]): HTMLElement {
  return buildElement("div", { class: "mp-row" }, fields);
}
