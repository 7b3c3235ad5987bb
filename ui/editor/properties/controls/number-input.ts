import { buildElement } from "../../../kit/build-element";
import type { PropertyFieldSpec } from "../../../note/properties/field-spec";

/** A field for numbers, with the steps and limits of its property. */
export function createNumberInput(
  { decimals, min, max, placeholder }: PropertyFieldSpec,
  attributes: { readonly class?: string; readonly "aria-label"?: string | undefined } = {},
): HTMLInputElement {
  const input = buildElement("input", { type: "number", step: stepOf(decimals), min, max, placeholder, ...attributes });
  input.addEventListener("beforeinput", keepNumber);
  return input;
}

/**
 * The browser drops what it can't read in a number, without a word: "2,5" would become 25, and a letter typed over a
 * selected number would erase it.
 */
function keepNumber(event: InputEvent): void {
  const { data } = event;
  if (!data) return;
  const number = data.trim().replace(",", ".");
  const isNumeric = /^[\d.eE+-]*$/.test(number);
  if (isNumeric && number === data) return;
  event.preventDefault();
  // The one way to put a text at the caret of such a field that can be undone.
  if (isNumeric) document.execCommand("insertText", false, number);
}

function stepOf(decimals: number | undefined): string {
  if (decimals === undefined || decimals < 0) return "any";
  return decimals === 0 ? "1" : (1 / 10 ** decimals).toFixed(decimals);
}
