/*
 * Builds a new schema from known keys whose values have the expected kind; other keys fall away
 * silently and the given schema stays untouched. Nested schemas under properties, items and anyOf
 * go through the same function. A type that is stated is set first, and types inferred from values
 * or structure merely fill a gap.
 */
import { hasOwn, isPlainObject, type PlainObject } from "../../../../shared/json/values";

const TEXTS = ["title", "description", "format", "pattern"];
const NUMBERS = [
  "minimum",
  "maximum",
  "minLength",
  "maxLength",
  "minItems",
  "maxItems",
  "minProperties",
  "maxProperties",
];

/** What of a JSON Schema the declarations of functions accept. They refuse a schema with anything else in it. */
export function toGeminiSchema(schema: unknown): Readonly<PlainObject> {
  if (!isPlainObject(schema)) return {};
  const { type, enum: values, properties, required, items, anyOf, propertyOrdering } = schema;
  const reduced: PlainObject = {};
  const copy = (names: readonly string[], kind: string) => {
    for (const name of names) if (typeof schema[name] === kind) reduced[name] = schema[name];
  };

  // ["string", "null"] becomes "string"; a list of nothing but "null" keeps "null".
  if (typeof type === "string") reduced["type"] = type;
  else if (Array.isArray(type)) reduced["type"] = type.find((one) => one !== "null") ?? type[0];
  copy(TEXTS, "string");
  copy(["nullable"], "boolean");

  const constant = hasOwn(schema, "const") && ["string", "number", "boolean"].includes(typeof schema["const"]);
  // A const counts as a list of one, but just when there is no enum list.
  const candidates: readonly unknown[] = Array.isArray(values) ? values : constant ? [schema["const"]] : [];
  if (candidates.length > 0) {
    // Values that aren't all strings are dropped and leave at most their type: [true, false] gives
    // "boolean".
    if (candidates.every((value) => typeof value === "string")) reduced["enum"] = candidates;
    const kind = commonType(candidates);
    if (kind) reduced["type"] ??= kind;
  }
  copy(NUMBERS, "number");

  if (isPlainObject(properties)) {
    const kept = Object.entries(properties).map(([name, property]) => [name, toGeminiSchema(property)] as const);
    reduced["properties"] = Object.fromEntries(kept);
    // A required name must have a property of its own in the reduced schema.
    const needed = textsOf(required).filter((name) => hasOwn(properties, name));
    if (needed.length > 0) reduced["required"] = needed;
  }
  if (isPlainObject(items)) reduced["items"] = toGeminiSchema(items);
  const choices = Array.isArray(anyOf) ? anyOf.filter(isPlainObject).map(toGeminiSchema) : [];
  if (choices.length > 0) reduced["anyOf"] = choices;
  if (Array.isArray(propertyOrdering)) reduced["propertyOrdering"] = textsOf(propertyOrdering);
  if (reduced["properties"]) reduced["type"] ??= "object";
  else if (reduced["items"]) reduced["type"] ??= "array";
  return reduced;
}

function commonType(values: readonly unknown[]): string | null {
  // Mixed kinds give null, so no type is inferred. [1, 2] is "integer", [1, 2.5] is "number".
  const [kind, ...others] = new Set(values.map((value) => typeof value));
  if (others.length > 0) return null;
  if (kind === "number") return values.every(Number.isInteger) ? "integer" : "number";
  return kind === "string" || kind === "boolean" ? kind : null;
}

function textsOf(value: unknown): readonly string[] {
  return Array.isArray(value) ? value.filter((entry) => typeof entry === "string") : [];
}
