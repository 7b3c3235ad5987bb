import { buildElement } from "../../../kit/build-element";
import type { PropertyFieldSpec } from "../../../note/properties/field-spec";
import { parseNumberText, showNumber } from "../../../note/properties/number-text";
import { textOf } from "./control";

/**
 * A field for numbers, with the steps and limits of its property. The browser's own drops what it can't read without a
 * word: "2,5" would become 25, and a letter typed over a selected number would erase it.
 */
export function createNumberInput(
  field: Pick<PropertyFieldSpec, "decimals" | "min" | "max" | "placeholder">,
  attributes: { readonly class?: string; readonly "aria-label"?: string | undefined } = {},
): HTMLInputElement {
  const { decimals, min, max, placeholder } = field;
  const step = stepOf(decimals);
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
    input.dispatchEvent(new Event("input", { bubbles: true }));
  });
  return input;
}

/** What the field shows of a value. One of another program that is no number stays as it is. */
export function numberFieldText(value: unknown): string {
  return typeof value === "number" && Number.isFinite(value) ? showNumber(value) : textOf(value);
}

function decimalsOf(number: number): number {
  return Math.min(20, /\.(\d+)/.exec(String(number))?.[1]?.length ?? 0);
}

function stepOf(decimals: number | undefined): string {
  if (decimals === undefined || decimals < 0) return "any";
  return decimals === 0 ? "1" : (1 / 10 ** decimals).toFixed(decimals);
}
