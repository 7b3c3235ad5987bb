/*
 * Makes the labelled controls that the menu's sections are put together from. The controls take a
 * starting value and a callback, keep their state in the input element, and call back only when a
 * person changes them. The number field also remembers its last accepted value and lets its owner
 * replace it through show().
 */
import { buildElement, type ElementChild, uniqueElementId } from "../../../kit/build-element";
import { createNumberInput, numberIn } from "../../../kit/number-input";

/** What the sections of the menu are made of. */

export function fieldset(className: string, legend: string, ...children: ElementChild[]): HTMLElement {
  return buildElement("fieldset", { class: className }, buildElement("legend", { text: legend }), children);
}

export interface Choice<Value extends string> {
  readonly value: Value;
  readonly label: string;
  readonly hint?: string;
}

/** A few choices of which one holds. Choosing it again tells nobody. */
export function radioOptions<Value extends string>(options: {
  readonly namePrefix: string;
  readonly dataName: string;
  readonly choices: readonly Choice<Value>[];
  readonly value: Value;
  readonly onChoose: (value: Value) => void;
}): HTMLElement[] {
  // Radios with the same name form one group in the page. Without a fresh name, two open sets
  // would clear each other's choice.
  const name = uniqueElementId(options.namePrefix);
  return options.choices.map(({ value, label, hint }) => {
    // Change fires on the radio that becomes checked, not on the one that loses its check, so the
    // value of this choice is the right one to tell.
    const input = buildElement("input", { type: "radio", name, value, onChange: () => options.onChoose(value) });
    // If no choice equals the given value, none is checked.
    input.checked = value === options.value;
    return buildElement(
      "label",
      { class: "kit-check quimbel-search-card-mode-option", [`data-${options.dataName}`]: value },
      input,
      buildElement(
        "span",
        null,
        label,
        hint && buildElement("span", { class: "quimbel-search-card-mode-hint", text: hint }),
      ),
    );
  });
}

export function switchRow(options: {
  readonly label: string;
  readonly dataName: string;
  readonly isOn: boolean;
  readonly onChange: (isOn: boolean) => void;
}): HTMLElement {
  const input = buildElement("input", {
    type: "checkbox",
    role: "switch",
    [`data-${options.dataName}`]: true,
    // The browser has flipped the switch before change fires, so this reads the new state.
    onChange: () => options.onChange(input.checked),
  });
  input.checked = options.isOn;
  return buildElement(
    "label",
    { class: "quimbel-search-card-label-toggle-row" },
    buildElement("span", { text: options.label }),
    buildElement("span", { class: "quimbel-search-card-label-toggle" }, input),
  );
}

/** A field for a whole number. What is no number gives way to what stood there before. */
export function numberField(options: {
  readonly label: string;
  readonly dataName: string;
  readonly value: number;
  readonly max: number;
  readonly onChange: (value: number) => void;
}): { readonly element: HTMLInputElement; show(value: number): void } {
  // Kept beside the element, because the field itself may hold text that is half typed or no
  // number.
  let shown = options.value;
  const element = createNumberInput(
    { min: 0, max: options.max },
    {
      class: "kit-input",
      "aria-label": options.label,
      [`data-${options.dataName}`]: true,
      onChange: () => {
        const typed = numberIn(element);
        // Cuts off the fraction, then clamps. With a max of 5, the number 7 becomes 5, 2.8 becomes
        // 2 and -2 becomes 0. The field is rewritten first, so that what is told below equals what
        // is seen. Without a number the old value returns and nobody is told.
        show(typed === null ? shown : Math.min(options.max, Math.max(0, Math.trunc(typed))));
        if (typed !== null) options.onChange(shown);
      },
    },
  );
  // Takes the value unclamped and without calling onChange, so owners can set the field and not
  // cause a second change.
  const show = (value: number) => {
    shown = value;
    element.value = String(value);
  };
  show(options.value);
  return { element, show };
}
