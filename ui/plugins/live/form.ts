import { buildElement, uniqueElementId } from "../../kit/build-element";
import { createNumberInput, numberIn } from "../../kit/number-input";
import { showNumber } from "../../note/properties/number-text";
import { checkLiveUiFormSubmission, LONG_TEXT } from "./ui-check";
import type { LiveUiFormField, LiveUiNodeOf, LiveUiValues, LiveUiView } from "./ui-records";

type Control = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

const CONTROL = "data-live-ui-field-id";

/** What somebody has entered into a form and hasn't sent. */
export interface EnteredForm {
  readonly values: ReadonlyMap<string, Entered>;
  /** Where they are: in a field, or at the button. */
  readonly focus:
    | (Pick<Partial<HTMLInputElement>, "selectionStart" | "selectionEnd"> & { readonly fieldId: string })
    | null;
}

interface Entered {
  readonly type: LiveUiFormField["type"];
  readonly value: string | number | boolean | null;
}

/**
 * Draws the fields of a form. `before` is what the form showed, and `sent` what has gone to the plug-in since: what
 * somebody has typed after that stays in fields that are still there.
 */
export function drawLiveForm(
  form: HTMLFormElement,
  node: LiveUiNodeOf<"form">,
  before: LiveUiNodeOf<"form"> | null,
  sent: LiveUiValues | null,
): void {
  const { fields, submitLabel = "Save", disabled, loading } = node;
  const isIdle = !disabled && !loading;
  const entered = readEntered(form, before?.fields ?? [], sent);
  form.replaceChildren(
    ...fields.map(buildLiveFormField),
    buildElement("button", {
      type: "submit",
      class: "kit-button kit-button--primary quimbel-live-ui-submit",
      text: submitLabel,
      disabled: !isIdle,
      "aria-busy": loading === true,
    }),
  );
  // A field to which the plug-in has given another value shows that one.
  const isAsBefore = ({ id, value }: LiveUiFormField) => before?.fields.find((each) => each.id === id)?.value === value;
  putEntered(form, fields.filter(isAsBefore), entered);
}

export function readEntered(
  form: HTMLFormElement,
  fields: readonly LiveUiFormField[],
  sent: LiveUiValues | null,
): EnteredForm {
  /** How much of a text has gone, where somebody is writing on behind it. */
  const sentLength = (id: string, value: unknown) => {
    const text = sent?.[id];
    return typeof text === "string" && typeof value === "string" && value.startsWith(text) ? text.length : 0;
  };
  const values = fields.flatMap((field) => {
    const { id, type } = field;
    const control = controlOf(form, id);
    // Of a number stays what stands there: behind "3," more may follow.
    const textFor = (given: unknown) =>
      type !== "number" ? given : typeof given === "number" ? showNumber(given) : "";
    const value = control && (type === "number" ? control.value : entryOf(field, control));
    if (!control || value === textFor(sent ? sent[id] : initialValue(field))) return [];
    const isWritten = type === "text" || type === "textarea";
    return [[id, { type, value: isWritten ? String(value).slice(sentLength(id, value)) : value }] as const];
  });
  const focused = form.contains(document.activeElement) ? (document.activeElement as HTMLInputElement) : null;
  const fieldId = focused?.getAttribute(CONTROL) ?? "";
  const gone = sentLength(fieldId, focused?.value);
  const place = (at: number | null | undefined) => (typeof at === "number" ? Math.max(0, at - gone) : null);
  const [selectionStart, selectionEnd] = [place(focused?.selectionStart), place(focused?.selectionEnd)];
  return { values: new Map(values), focus: focused && { fieldId, selectionStart, selectionEnd } };
}

/** Fills in what was entered into a form like this one, and leads back to where somebody was typing. */
export function putEntered(
  form: HTMLFormElement,
  fields: readonly LiveUiFormField[],
  { values, focus }: EnteredForm,
): void {
  for (const { id, type } of fields) {
    const known = values.get(id);
    if (known?.type === type) setValue(controlOf(form, id)!, known.value);
  }
  if (!focus) return;
  const next = controlOf(form, focus.fieldId);
  (next ?? form.querySelector("button"))?.focus({ preventScroll: true });
  const { selectionStart, selectionEnd = null } = focus;
  // Whoever is typing in the middle of a text goes on there.
  const isText = next && "selectionStart" in next && next.selectionStart !== null;
  if (isText && typeof selectionStart === "number") next.setSelectionRange(selectionStart, selectionEnd);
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
      const { value, min, max, step } = field;
      return createNumberInput({ value, min, max, step }, { class: "kit-input" });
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

function entryOf({ type }: LiveUiFormField, control: Control): Entered["value"] {
  if (type === "checkbox") return (control as HTMLInputElement).checked;
  if (type === "number") return control.value.trim() === "" ? null : (numberIn(control) ?? Number.NaN);
  return control.value;
}

/** What a field holds before anybody enters anything. */
function initialValue({ type, value }: LiveUiFormField): Entered["value"] {
  return value ?? { text: "", textarea: "", select: "", number: null, checkbox: false }[type];
}

function setValue(control: Control, value: Entered["value"]): void {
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
