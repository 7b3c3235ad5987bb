import { parseNumberText, showNumber } from "../note/properties/number-text";
import { buildElement, type ElementAttributes } from "./build-element";

export interface NumberInputOptions {
  readonly value?: number | null | undefined;
  readonly min?: number | undefined;
  readonly max?: number | undefined;
  /** How far an arrow key leads. */
  readonly step?: number | undefined;
  /** The same, as a property has it: 2 stands for steps of 0.01. */
  readonly decimals?: number | undefined;
  readonly placeholder?: string | undefined;
}

/**
 * A field for numbers. The browser's own drops what it can't read without a word: "2,5" would become 25, and a letter typed
 * over a selected number would erase it. `numberIn` reads it, and `parseNumberText` where nothing and no number differ.
 */
export function createNumberInput(options: NumberInputOptions, attributes: ElementAttributes = {}): HTMLInputElement {
  const { value = null, min, max, placeholder } = options;
  const step = stepOf(options);
  const input = buildElement("input", {
    type: "text",
    inputmode: "decimal",
    role: "spinbutton",
    autocomplete: "off",
    ...{ step, min, max, placeholder },
    "aria-valuemin": min,
    "aria-valuemax": max,
    ...attributes,
  });
  if (value !== null) input.value = showNumber(value);
  input.addEventListener("keydown", (event) => {
    const direction = event.key === "ArrowUp" ? 1 : event.key === "ArrowDown" ? -1 : 0;
    const isOther = event.isComposing || event.shiftKey || event.ctrlKey || event.metaKey || event.altKey;
    const number = parseNumberText(input.value) || 0;
    if (direction === 0 || isOther || Number.isNaN(parseNumberText(input.value))) return;
    event.preventDefault();
    const next = number + direction * (Number(step) || 1);
    // A step that isn't exact in the computer's numbers leaves no trace of that.
    const exact = Number(next.toFixed(Math.max(decimalsOf(number), decimalsOf(Number(step) || 1))));
    input.value = showNumber(Math.min(max ?? exact, Math.max(min ?? exact, exact)));
    // A text that a program has set is no change for the browser.
    for (const type of ["input", "change"]) input.dispatchEvent(new Event(type, { bubbles: true }));
  });
  return input;
}

/** The number in a field, or null where nothing stands there, or nothing that is one. */
export function numberIn({ value }: Pick<HTMLInputElement, "value">): number | null {
  const number = parseNumberText(value);
  return number === "" || Number.isNaN(number) ? null : number;
}

function decimalsOf(number: number): number {
  return Math.min(20, /\.(\d+)/.exec(String(number))?.[1]?.length ?? 0);
}

function stepOf({ step, decimals }: NumberInputOptions): string {
  if (step !== undefined) return String(step);
  if (decimals === undefined || decimals < 0) return "any";
  return decimals === 0 ? "1" : (1 / 10 ** decimals).toFixed(decimals);
}
