import { buildElement, uniqueElementId } from "../../kit/build-element";
import { checkLiveUiFormSubmission, LONG_TEXT } from "./ui-check";
import type { LiveUiFormField, LiveUiNodeOf, LiveUiValues, LiveUiView } from "./ui-records";

type Control = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

const CONTROL = "data-live-ui-field-id";

/**
 * Draws the fields of a form. `before` is what the form showed: what somebody has typed since then stays in fields that
 * are still there.
 */
export function drawLiveForm(
  form: HTMLFormElement,
  node: LiveUiNodeOf<"form">,
  before: LiveUiNodeOf<"form"> | null,
): void {
  const { fields, submitLabel = "Save", disabled, loading } = node;
  const isIdle = !disabled && !loading;
  const typed = new Map(
    (before?.fields ?? []).flatMap((field) => {
      const control = controlOf(form, field.id);
      return control ? [[field.id, { type: field.type, value: entryOf(field, control) }] as const] : [];
    }),
  );
  const focused = form.contains(document.activeElement) ? document.activeElement : null;
  const { selectionStart, selectionEnd } = (focused ?? {}) as Partial<HTMLInputElement>;
  form.replaceChildren(
    ...fields.map((field) => {
      const wrapper = buildLiveFormField(field);
      const known = typed.get(field.id);
      const isNewValue = before?.fields.find((each) => each.id === field.id)?.value !== field.value;
      const control = controlIn(wrapper);
      if (known?.type === field.type && !isNewValue) setValue(control, known.value);
      return wrapper;
    }),
    buildElement("button", {
      type: "submit",
      class: "kit-button kit-button--primary quimbel-live-ui-submit",
      text: submitLabel,
      disabled: !isIdle,
      "aria-busy": loading === true,
    }),
  );
  if (!focused) return;
  const next = controlOf(form, focused.getAttribute(CONTROL) ?? "");
  (next ?? form.querySelector("button"))?.focus({ preventScroll: true });
  // Whoever is typing in the middle of a text goes on there.
  const isText = next && "selectionStart" in next && next.selectionStart !== null;
  if (isText && typeof selectionStart === "number") next.setSelectionRange(selectionStart, selectionEnd!);
}

function controlIn(element: Element): Control {
  return element.querySelector<Control>(`[${CONTROL}]`)!;
}

export function buildLiveFormField(field: LiveUiFormField): HTMLElement {
  const control = buildControl(field);
  // The same form may stand in several places.
  control.id = uniqueElementId("live-field");
  control.name = field.id;
  control.setAttribute(CONTROL, field.id);
  control.disabled = field.disabled === true;
  if ("required" in field) control.required = field.required === true;
  const isCheckbox = field.type === "checkbox";
  const label = buildElement(
    "label",
    { for: control.id, class: isCheckbox ? "kit-check" : "kit-field-label" },
    isCheckbox && control,
    field.label,
  );
  return buildElement("div", { class: "quimbel-live-ui-form-field kit-field" }, label, !isCheckbox && control);
}

function buildControl(field: LiveUiFormField): Control {
  switch (field.type) {
    case "textarea":
    case "text": {
      const control = buildElement(field.type === "text" ? "input" : "textarea", { class: "kit-input" });
      control.maxLength = field.maxLength ?? LONG_TEXT;
      control.placeholder = field.placeholder ?? "";
      control.value = field.value ?? "";
      return control;
    }
    case "number": {
      const { min, max, step, value = "" } = field;
      const control = buildElement("input", { type: "number", class: "kit-input", min, max, step: step ?? "any" });
      control.value = String(value);
      return control;
    }
    case "checkbox": {
      const control = buildElement("input", { type: "checkbox" });
      control.checked = field.value === true;
      return control;
    }
    case "select": {
      const options = field.options.map(({ value, label, disabled }) =>
        buildElement("option", { value, text: label, disabled: disabled === true }),
      );
      const control = buildElement("select", { class: "kit-input" }, options);
      control.value = field.value ?? "";
      return control;
    }
  }
}

function controlOf(form: HTMLFormElement, fieldId: string): Control | null {
  return form.querySelector<Control>(`[${CONTROL}="${CSS.escape(fieldId)}"]`);
}

function entryOf({ type }: LiveUiFormField, control: Control): string | number | boolean | null {
  if (type === "checkbox") return (control as HTMLInputElement).checked;
  if (type === "number") return control.value === "" ? null : (control as HTMLInputElement).valueAsNumber;
  return control.value;
}

function setValue(control: Control, value: string | number | boolean | null): void {
  if (typeof value === "boolean") (control as HTMLInputElement).checked = value;
  else control.value = value === null ? "" : String(value);
}

/** What somebody entered, as it may travel to the plug-in. Throws when it doesn't fit the form. */
export function readLiveFormValues(form: HTMLFormElement, node: LiveUiNodeOf<"form">, view: LiveUiView): LiveUiValues {
  const values = node.fields.map((field) => {
    const control = controlOf(form, field.id);
    if (!control) throw new Error("The host form control is unavailable.");
    return [field.id, entryOf(field, control)] as const;
  });
  return checkLiveUiFormSubmission(view, node.id, Object.fromEntries(values));
}

/** One line at the end of a form says that it can't be sent. */
export function showLiveFormError(form: HTMLFormElement, isWrong: boolean): void {
  form.querySelector(".quimbel-live-ui-error")?.remove();
  if (!isWrong) return;
  const text = "The form values are invalid.";
  form.append(buildElement("div", { class: "quimbel-live-ui-error", role: "alert", text }));
}
