import { parseNumberText } from "../../../note/properties/number-text";
import { validateFieldValue } from "../field-values";
import type { CreateControl } from "./control";
import { createNumberInput, numberFieldText } from "./number-input";
import { createTypedInput } from "./typed-input";

export const createNumberControl: CreateControl = ({ container, field, value, onChange, options, name }) => {
  const input = createNumberInput(field, { class: "prop-number-input", "aria-label": name });
  container.append(input);
  return createTypedInput({
    input,
    value,
    options,
    show: numberFieldText,
    take(text) {
      const number = parseNumberText(text);
      const problem = validateFieldValue(field, number);
      options.onError?.(problem ? new Error(problem) : null);
      if (problem) return null;
      onChange(number);
      return numberFieldText(number);
    },
    onReset: () => options.onError?.(null),
  });
};
