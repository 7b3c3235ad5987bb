import { parseNumberText, validateFieldValue } from "../field-values";
import { type CreateControl, textOf } from "./control";
import { createNumberInput } from "./number-input";
import { createTypedInput } from "./typed-input";

export const createNumberControl: CreateControl = ({ container, field, value, onChange, options, name }) => {
  const input = createNumberInput(field, { class: "prop-number-input", "aria-label": name });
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
