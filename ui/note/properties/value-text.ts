const MAX_SHOWN = 200;

/** A property's value in a few words, for lists of what has changed. */
export function propertyValueText(value: unknown, isPresent = true): string {
  if (!isPresent || value === undefined || value === null) return "nothing";
  if (value === "") return "empty";
  const isPlainList = Array.isArray(value) && value.every((item) => typeof item !== "object");
  const text = isPlainList ? value.join(", ") : typeof value === "object" ? JSON.stringify(value) : String(value);
  return text.length > MAX_SHOWN ? `${text.slice(0, MAX_SHOWN - 1)}…` : text || "empty";
}

/** A value with records in it, as other programs write them. No text field could give it back. */
export function isNested(value: unknown): value is object {
  if (Array.isArray(value)) return value.some((item) => typeof item === "object" && item !== null);
  return typeof value === "object" && value !== null;
}
