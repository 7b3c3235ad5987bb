import { buildElement, uniqueElementId } from "../../kit/build-element";

/** A field of a habit's dialogs, with a line for what is wrong with it. */
export interface DialogField {
  readonly element: HTMLElement;
  /** An empty text takes the message away. */
  tell(problem: string): void;
}

/** A list of choices goes into a group; any other control gets a label of its own. */
export function createDialogField(label: string, control: HTMLElement, hint?: string): DialogField {
  const isGroup = !control.matches("input, select, textarea");
  const id = uniqueElementId("habit-dialog");
  const problem = buildElement("p", {
    class: "habit-dialog-problem",
    id: `${id}-problem`,
    role: "alert",
    hidden: true,
  });
  const hintId = `${id}-hint`;
  const describedBy = `${problem.id}${hint ? ` ${hintId}` : ""}`;
  control.id = id;
  control.setAttribute("aria-describedby", describedBy);
  if (isGroup) {
    control.setAttribute("role", "group");
    control.setAttribute("aria-label", label);
  }
  const element = buildElement(
    "div",
    { class: "kit-field" },
    buildElement(isGroup ? "span" : "label", { class: "kit-field-label", for: isGroup ? undefined : id, text: label }),
    control,
    problem,
    hint && buildElement("p", { class: "kit-field-hint", id: hintId, text: hint }),
  );
  return {
    element,
    tell(message) {
      problem.textContent = message;
      problem.hidden = message === "";
      if (message === "") control.removeAttribute("aria-invalid");
      else control.setAttribute("aria-invalid", "true");
    },
  };
}

export function createInput(type: string, value: string | number | null, attributes = {}): HTMLInputElement {
  const input = buildElement("input", { type, class: "kit-input", autocomplete: "off", ...attributes });
  input.value = value === null ? "" : String(value);
  return input;
}

/** Marks each field whose name stands in one of the errors, and the first one gets the focus. False where none does. */
export function tellErrors(
  errors: readonly string[],
  fields: readonly (readonly [name: string, field: DialogField, message: string])[],
): boolean {
  const text = errors.join("\n");
  const wrong = fields.filter(([name]) => text.includes(name));
  for (const [, field, message] of wrong) field.tell(message);
  wrong[0]?.[1].element.querySelector<HTMLElement>("input, select, button")?.focus();
  return wrong.length > 0;
}
