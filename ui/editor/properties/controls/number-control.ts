/*
 * Connects a number field to `createTypedInput`, with `take` as the way from typed text to a
 * stored number.
 */
import { createNumberInput } from "../../../kit/number-input";
import { readTypedNumber } from "../field-values";
import { type CreateControl, numberFieldText } from "./control";
import { createTypedInput } from "./typed-input";

export const createNumberControl: CreateControl = ({ container, field, value, onChange, options, name }) => {
  const input = createNumberInput(field, { class: "prop-number-input", "aria-label": name });
  container.append(input);
  return createTypedInput({
    input,
    value,
    options,
    show: numberFieldText,
    // A problem gives null and leaves the property alone. A number clears the last error, goes
    // out, and comes back as the text for it.
    take(text) {
      const { number, problem } = readTypedNumber(field, text);
      options.onError?.(problem ? new Error(problem) : null);
      if (problem) return null;
      onChange(number);
      return numberFieldText(number);
    },
    onReset: () => options.onError?.(null),
  });
};
