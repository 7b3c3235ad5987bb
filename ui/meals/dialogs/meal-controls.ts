import { buildElement } from "../../kit/build-element";
import { mealField } from "./meal-dialog";

/** A few exclusive choices side by side. */
export function segmentedButtons<T extends string>(
  options: readonly { readonly value: T; readonly label: string }[],
  current: T,
  onChange: (value: T) => void,
): HTMLElement {
  const buttons = options.map(({ value, label }) =>
    buildElement("button", {
      type: "button",
      class: "mp-seg-btn",
      "aria-pressed": String(value === current),
      text: label,
      onClick: (event) => {
        for (const button of buttons) button.setAttribute("aria-pressed", String(button === event.currentTarget));
        onChange(value);
      },
    }),
  );
  return buildElement("div", { class: "kit-segmented", role: "group" }, buttons);
}

export interface ServingsStepper {
  readonly el: HTMLElement;
  readonly value: number;
  set(value: number): void;
}

export function servingsStepper(initial: number, { min = 1, max = 99 } = {}): ServingsStepper {
  let value = initial;
  const shown = buildElement("span", { class: "mp-stepper-value", role: "status", text: String(value) });
  const set = (next: number) => {
    value = Math.min(max, Math.max(min, next));
    shown.textContent = String(value);
  };
  const step = (label: string, text: string, by: number) =>
    buildElement("button", { type: "button", text, "aria-label": label, onClick: () => set(value + by) });
  const el = buildElement(
    "div",
    { class: "mp-stepper", role: "group", "aria-label": "Servings" },
    step("Fewer servings", "−", -1),
    shown,
    step("More servings", "+", 1),
  );
  return {
    el,
    get value() {
      return value;
    },
    set,
  };
}

let lastExtras = 0;

/** What to buy besides the recipe, an item on each line. */
export function extrasTextarea(lines: readonly string[]): HTMLTextAreaElement {
  const area = buildElement("textarea", {
    id: `mp-extras-${++lastExtras}`,
    class: "kit-input mp-input mp-textarea",
    rows: 3,
    placeholder: "4 naan\nbag of salad",
  });
  area.value = lines.join("\n");
  return area;
}

export function extrasField(area: HTMLTextAreaElement): HTMLElement {
  return mealField("Also buy", area, { hint: "One item per line. Added to the shopping list." });
}

export function readExtrasLines(area: HTMLTextAreaElement): string[] {
  return area.value
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean);
}
