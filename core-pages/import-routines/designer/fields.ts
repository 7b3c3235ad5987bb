/*
 * Builds the form pieces that the steps of the designer share: labelled controls with their
 * errors, text inputs, checkboxes and radio groups. A caller passes the present value and a
 * callback, and an edit reaches the draft only through that callback. The elements show the state
 * at the moment they were built. A radio group, for one, builds content for the choice that held
 * then, so the caller has to draw anew before another choice shows its content.
 */
import { buildElement, uniqueElementId } from "../../../ui/kit/build-element";
import { createField } from "../../../ui/kit/controls";
import type { DraftErrorKey } from "../draft/draft";
import { describeDoubledColumns } from "../draft/value-checks";
import type { DesignerState } from "./state";

export interface DraftFieldOptions {
  readonly hint?: string | undefined;
  /** What may be missing here. */
  readonly error?: DraftErrorKey;
}

/** A control of the draft with its label, and below it what is wrong with it. */
export function createDraftField(
  state: DesignerState,
  label: string,
  control: HTMLElement,
  { hint, error }: DraftFieldOptions = {},
): HTMLElement {
  const field = createField(label, control, hint);
  // A `data-field` that the control already carries is kept, so a caller can set its own key
  // before wrapping the control here.
  control.dataset["field"] ??= label;
  const message = error && state.errors[error];
  if (message) {
    const id = uniqueElementId("problem");
    // The control may be a wrapper, such as a box around an input. The ARIA attributes then go to
    // the first input or select inside it, and with neither inside, only the message is shown.
    const input = control.matches("input, select, textarea") ? control : control.querySelector("input, select");
    input?.setAttribute("aria-invalid", "true");
    input?.setAttribute("aria-errormessage", id);
    field.append(buildElement("p", { class: "import-problem", role: "alert", id, text: message }));
  }
  return field;
}

/** Which columns of the sample are missing among the choices, and why. */
export function createDoubledNotice({ sample }: DesignerState): HTMLElement | null {
  const text = sample.inspection && describeDoubledColumns(sample.inspection.table);
  return text ? buildElement("p", { class: "import-warning", text }) : null;
}

/** A line of text that is taken over with each key, without drawing anything anew. */
export function createTextInput(
  value: string,
  write: (value: string) => void,
  attributes: Readonly<Record<string, unknown>> = {},
): HTMLInputElement {
  const input = buildElement("input", {
    type: "text",
    class: "kit-input",
    autocomplete: "off",
    // `input` is read when the event fires, by which time the constant is set. As `attributes` is
    // spread last, an `onInput` or `class` of the caller's replaces the one given here.
    onInput: () => write(input.value),
    ...attributes,
  });
  input.value = value;
  return input;
}

export function createCheck(
  label: string,
  isChecked: boolean,
  write: (isChecked: boolean) => void,
  attributes: Readonly<Record<string, unknown>> = {},
): HTMLElement {
  const input = buildElement("input", {
    type: "checkbox",
    "data-field": label,
    onChange: () => write(input.checked),
    ...attributes,
  });
  input.checked = isChecked;
  return buildElement("label", { class: "kit-check" }, input, buildElement("span", { text: label }));
}

/** Choices of which one holds, each with what belongs to it. */
export function createRadioGroup<Value extends string>(
  legend: string,
  chosen: Value,
  choices: readonly {
    readonly value: Value;
    readonly label: string;
    /** Shown below the chosen one. */
    readonly content?: () => HTMLElement;
  }[],
  choose: (value: Value) => void,
): HTMLFieldSetElement {
  // Radios with the same name exclude each other, so each group gets a name of its own.
  const name = uniqueElementId("choice");
  return buildElement(
    "fieldset",
    { class: "import-choices" },
    buildElement("legend", { class: "kit-field-label", text: legend }),
    choices.map(({ value, label, content }) => {
      const input = buildElement("input", {
        type: "radio",
        name,
        value,
        "data-field": value,
        onChange: () => choose(value),
      });
      // When `chosen` matches no choice, no radio is checked and no content is built.
      input.checked = value === chosen;
      return buildElement(
        "div",
        { class: "import-choice" },
        buildElement("label", { class: "kit-check" }, input, buildElement("span", { text: label })),
        input.checked && content ? buildElement("div", { class: "import-choice-content" }, content()) : null,
      );
    }),
  );
}
