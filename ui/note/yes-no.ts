const YES = /^(?:true|yes|y|on|1)$/i;
const NO = /^(?:false|no|n|off|0)$/i;

/**
 * What a value says where a yes or a no is asked for, however a program or a person has spelt it; null for anything else.
 * Only who asks knows that it is one: `country: no` is a text.
 */
export function readYesNo(value: unknown): boolean | null {
  if (typeof value === "boolean") return value;
  if (typeof value !== "string" && typeof value !== "number") return null;
  const text = String(value).trim();
  return YES.test(text) ? true : NO.test(text) ? false : null;
}

/** Whether a checkbox with this value is switched on. */
export function isChecked(value: unknown): boolean {
  return readYesNo(value) === true;
}
