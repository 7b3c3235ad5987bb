import { parseNumberText } from "../../note/properties/number-text";
import { buildElement, uniqueElementId } from "../build-element";
import { createButton, createSelect } from "../controls";
import { createNumberInput } from "../number-input";
import "./settings.css";

// The rows and controls that every page of settings is made of. A control gets its present value and tells what
// became of it; where that is stored is its owner's matter.

export type Writer<T = string> = (value: T) => void;

export interface SettingsOption {
  readonly value: string;
  readonly label: string;
}

export interface SettingsRowOptions {
  /** Names the row for whoever leads here. */
  readonly id?: string;
  /** Words by which people look for it and that its texts lack. */
  readonly keywords?: string;
}

const FIELDS = "input, select, textarea";

/** A setting: what it is, what it does, and the control that changes it. The search of the settings finds it by all of these. */
export function createSettingsRow(
  label: string,
  description: string,
  control: HTMLElement,
  { id, keywords }: SettingsRowOptions = {},
): HTMLElement {
  const field = control.matches(FIELDS) ? control : control.querySelector<HTMLElement>(FIELDS);
  const note = description
    ? buildElement("span", { class: "settings-label-desc", id: uniqueElementId("setting"), text: description })
    : null;
  if (field) {
    field.id ||= uniqueElementId("setting");
    const isNamed = field.hasAttribute("aria-label") || control.querySelector(`[for="${field.id}"]`) !== null;
    if (!isNamed) field.setAttribute("aria-label", label);
    if (note && !field.hasAttribute("aria-describedby")) field.setAttribute("aria-describedby", note.id);
  }
  const row = buildElement(
    "div",
    { class: "settings-row" },
    buildElement("label", { class: "settings-label", for: field?.id }, label, note),
    buildElement("div", { class: "settings-control" }, control),
  );
  if (id) row.dataset.settingId = id;
  if (keywords) row.dataset.keywords = keywords;
  return row;
}

/** Rows under a title of their own. */
export function createSettingsSection(title: string, ...content: (Node | string | null | false)[]): HTMLElement {
  return buildElement(
    "section",
    { class: "settings-section" },
    buildElement("h2", { class: "settings-section-title", text: title }),
    buildElement("div", { class: "settings-section-body" }, content),
  );
}

/** Says what became of an action beside it. */
export function createSettingsStatus(): HTMLElement {
  return buildElement("p", { class: "settings-status", role: "status" });
}

export function createSettingsSelect(
  options: readonly SettingsOption[],
  value: string,
  write: Writer,
): HTMLSelectElement {
  return createSelect({
    choices: options.map((option) => [option.value, option.label]),
    value,
    onChoose: write,
    attributes: { class: "settings-select kit-input" },
  });
}

export function createSettingsSwitch(value: boolean, write: Writer<boolean>): HTMLInputElement {
  const input = buildElement("input", {
    type: "checkbox",
    class: "settings-switch",
    role: "switch",
    onChange: () => write(input.checked),
  });
  input.checked = value;
  return input;
}

/** Tells of the text when it is committed, not of each key. */
export function createSettingsTextInput(
  value: string | null | undefined,
  placeholder: string | null | undefined,
  write: Writer,
  extraClass = "",
): HTMLInputElement {
  const input = buildElement("input", {
    type: "text",
    class: `settings-input kit-input ${extraClass}`.trim(),
    placeholder: placeholder ?? "",
    autocomplete: "off",
    onChange: () => write(input.value),
  });
  input.value = value ?? "";
  return input;
}

/** What a number counts, behind its field. */
export function createUnit(text: string): HTMLElement {
  return buildElement("span", { class: "settings-unit", text });
}

export interface NumberWriter {
  (value: string): void;
  /** The value as it is stored now, which the field then shows. */
  current(): number | string;
}

export interface SettingsNumberOptions {
  readonly min: number;
  readonly max: number;
  readonly label: string;
  readonly step?: number;
  readonly onChange: NumberWriter;
}

/** A whole number. What the store made of an entry is what the field shows afterwards. */
export function createSettingsNumberInput(value: number | string, options: SettingsNumberOptions): HTMLInputElement {
  const { label, onChange, ...limits } = options;
  const input = createNumberInput(limits, {
    class: "settings-input settings-input--narrow kit-input",
    "aria-label": label,
    onChange: () => {
      const typed = parseNumberText(input.value);
      if (!Number.isNaN(typed)) onChange(String(typed));
      input.value = String(onChange.current());
    },
  });
  input.value = String(value);
  return input;
}

/** Joins a writer with the way to read back what it stored. */
export function numberWriter(write: Writer, current: () => number | string): NumberWriter {
  return Object.assign((value: string) => write(value), { current });
}

export interface PickerOptions {
  readonly value: string | null;
  readonly title: string;
  readonly placeholder?: string;
  /** What the field shows for a value. */
  describe(value: string | null): string;
  /** Asks the person for one; "" or nothing is a cancel. */
  pick(request: { readonly title: string; readonly value: string }): Promise<string | null | undefined>;
  onChange(value: string | null): void;
}

/** Something that is chosen from a list, and never typed. */
export function createPicker(options: PickerOptions): HTMLElement {
  const { title, placeholder = "" } = options;
  let value = options.value;
  const input = buildElement("input", {
    type: "text",
    class: "settings-input kit-input",
    readonly: true,
    placeholder,
    "aria-label": title,
  });
  const button = (label: string, onClick: () => void) => {
    const element = createButton({ label, small: true, onClick });
    element.classList.add("settings-btn", "settings-btn--secondary");
    return element;
  };
  const set = (next: string | null) => {
    value = next;
    options.onChange(next);
    show();
  };
  const choose = button("Choose", async () => {
    choose.disabled = true;
    try {
      const picked = await options.pick({ title, value: value ?? "" });
      if (picked) set(picked);
    } finally {
      choose.disabled = false;
      choose.focus();
    }
  });
  const clear = button("Clear", () => set(null));
  show();
  return buildElement("div", { class: "plugin-setting-reference-control" }, input, choose, clear);

  function show(): void {
    input.value = options.describe(value);
    clear.hidden = !value;
  }
}
