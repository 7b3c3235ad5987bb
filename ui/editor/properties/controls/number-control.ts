import { buildElement } from "../../../shell/kit/build-element";
import { parseNumberText, validateFieldValue } from "../field-values";
import { type CreateControl, textOf } from "./control";
import { createTypedInput } from "./typed-input";

export const createNumberControl: CreateControl = ({ container, field, value, onChange, options, name }) => {
  const { decimals, min, max, placeholder } = field;
  const input = buildElement("input", {
    type: "number",
    class: "prop-number-input",
    step: decimals === undefined || decimals < 0 ? undefined : stepOf(decimals),
    min,
    max,
    placeholder,
    "aria-label": name,
  });
  container.append(input);
  return createTypedInput({
    input,
    value,
    options,
    show: textOf,
    take(text) {
      // What the browser can't read as a number arrives as an empty text, and would erase the value.
      const number = input.validity?.badInput ? Number.NaN : parseNumberText(text);
      const problem = validateFieldValue(field, number);
      options.onError?.(problem ? new Error(problem) : null);
      if (problem) return null;
      onChange(number);
      return textOf(number);
    },
    onReset: () => options.onError?.(null),
  });
};

function stepOf(decimals: number): string {
  return decimals === 0 ? "1" : (1 / 10 ** decimals).toFixed(decimals);
}
