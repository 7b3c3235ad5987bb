/*
 * Prepares frontmatter_set operations whose value is a text, and hands on all others untouched.
 * Built-in fields go before the vault's own definitions. A field known to neither is marked
 * isUndefined, so that applying it can judge the value by its text.
 */
import type { PropertyDefinitions } from "../../../../ui/note/properties/definition";
import { fieldKindOf } from "../../../../ui/note/properties/field-kinds";
import { propertyKindOf, valueTypeOf } from "../../../../ui/note/properties/kinds";
import { ownValue } from "../../../../ui/note/properties/plain-data";
import { BUILTIN_PROPERTY_FIELDS } from "../../../../ui/note/types/builtins";
import type { VaultOperation } from "./operations";

/** The same operations with numbers and ticks in place of their texts, where the property holds such values. */
export function withMeantValues(
  operations: readonly VaultOperation[],
  definitions: PropertyDefinitions,
): readonly VaultOperation[] {
  return operations.map((operation) => {
    const { op, field = "", value } = operation;
    if (op !== "frontmatter_set" || typeof value !== "string") return operation;
    const builtin = ownValue(BUILTIN_PROPERTY_FIELDS, field);
    const definition = ownValue(definitions, field);
    if (!builtin && !definition) return { ...operation, isUndefined: true };
    const type = builtin ? (fieldKindOf(builtin).values ?? "text") : valueTypeOf(definition);
    // Where the kind has no reader, or the reader yields null or undefined, the text stays. A 0 or
    // false that was read is kept.
    return { ...operation, value: propertyKindOf({ type }).read?.(value) ?? value };
  });
}
