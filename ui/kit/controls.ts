import type { IconNode } from "lucide";
import { buildElement, type ElementAttributes, type ElementChild, uniqueElementId } from "./build-element";
import { createIcon, type IconName } from "./icons";

export interface ButtonOptions {
  readonly label: string;
  /** "primary" for the one act a screen is about, "danger" for what deletes, "quiet" inside toolbars and rows. */
  readonly kind?: "primary" | "secondary" | "danger" | "quiet";
  readonly icon?: IconName | IconNode;
  readonly small?: boolean;
  readonly disabled?: boolean;
  readonly onClick?: (event: MouseEvent) => void;
  /** Further attributes, such as test ids. */
  readonly attributes?: ElementAttributes;
}

/** A button with a visible label. */
export function createButton(options: ButtonOptions): HTMLButtonElement {
  const { kind = "secondary", icon } = options;
  return buildElement(
    "button",
    {
      type: "button",
      class: `kit-button kit-button--${kind}${options.small ? " kit-button--small" : ""}`,
      disabled: options.disabled,
      onClick: options.onClick,
      ...options.attributes,
    },
    icon && createIcon(icon),
    buildElement("span", { text: options.label }),
  );
}

export interface IconButtonOptions {
  /** What it does: its name for a screen reader, and its tooltip. */
  readonly label: string;
  readonly icon: IconName | IconNode;
  /** Keys that do the same, shown in the tooltip. */
  readonly shortcut?: string;
  /** Given, the button is a switch that shows its state. */
  readonly pressed?: boolean;
  readonly disabled?: boolean;
  readonly onClick?: (event: MouseEvent) => void;
  readonly attributes?: ElementAttributes;
}

/** A square button that shows only an icon. */
export function createIconButton(options: IconButtonOptions): HTMLButtonElement {
  return buildElement(
    "button",
    {
      type: "button",
      class: "kit-icon-button",
      "aria-label": options.label,
      "aria-pressed": options.pressed === undefined ? undefined : String(options.pressed),
      "data-tooltip": options.label,
      "data-tooltip-keys": options.shortcut,
      disabled: options.disabled,
      onClick: options.onClick,
      ...options.attributes,
    },
    createIcon(options.icon),
  );
}

export interface SelectOptions {
  readonly choices: readonly (readonly [value: string, text: string])[];
  /** The chosen one; without it, the first. */
  readonly value?: string;
  /** Its name for a screen reader, where no label stands beside it. */
  readonly label?: string;
  readonly onChoose?: (value: string) => void;
  readonly attributes?: ElementAttributes;
}

/** One of several choices, which a press lists. */
export function createSelect({ choices, value, label, onChoose, attributes }: SelectOptions): HTMLSelectElement {
  const select = buildElement(
    "select",
    { class: "kit-input", "aria-label": label, onChange: onChoose && (() => onChoose(select.value)), ...attributes },
    choices.map(([choice, text]) => buildElement("option", { value: choice, text })),
  );
  if (value !== undefined) select.value = value;
  return select;
}

/** A control with its label above and, if there is something to know, a hint below. */
export function createField(label: string, control: HTMLElement, hint?: string): HTMLElement {
  if (!control.id) control.id = uniqueElementId("field");
  const hintId = `${control.id}-hint`;
  if (hint) control.setAttribute("aria-describedby", hintId);
  return buildElement("div", { class: "kit-field" }, [
    buildElement("label", { class: "kit-field-label", for: control.id, text: label }),
    control,
    hint && buildElement("p", { class: "kit-field-hint", id: hintId, text: hint }),
  ]);
}

export interface EmptyStateOptions {
  readonly icon: IconName | IconNode;
  /** What is missing, in a few words. */
  readonly title: string;
  /** What to do about it, in one sentence. */
  readonly text?: string;
  readonly actions?: ElementChild;
}

/** What a page or a list shows while there is nothing in it. */
export function createEmptyState(options: EmptyStateOptions): HTMLElement {
  return buildElement("div", { class: "kit-empty" }, [
    buildElement("span", { class: "kit-empty-icon" }, createIcon(options.icon, 24)),
    buildElement("h2", { class: "kit-empty-title", text: options.title }),
    options.text && buildElement("p", { class: "kit-empty-text", text: options.text }),
    options.actions && buildElement("div", { class: "kit-empty-actions" }, options.actions),
  ]);
}
