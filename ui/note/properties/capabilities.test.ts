/*
 * Checks that the hand-written tables of built-in properties fit together, and that a property's
 * definition leads to the right family of conditions.
 */
import { describe, expect, it } from "vitest";
import { BUILT_IN_NOTE_TYPES, BUILTIN_PROPERTY_CATALOG, BUILTIN_PROPERTY_FIELDS } from "../types/builtins";
import { BUILTIN_PROPERTY_CAPABILITIES, conditionalTypeOf, conditionOperatorsFor } from "./capabilities";

describe("the built-in tables", () => {
  it("agree with each other", () => {
    // The counts change with every property added or removed, so they must be updated together
    // with the tables.
    expect(Object.keys(BUILTIN_PROPERTY_CAPABILITIES)).toHaveLength(62);
    expect(BUILTIN_PROPERTY_CATALOG).toHaveLength(40);
    const fields = new Set(Object.keys(BUILTIN_PROPERTY_FIELDS));
    // Listing the stray keys, not just counting them, makes a failure name them.
    expect(Object.keys(BUILTIN_PROPERTY_CAPABILITIES).filter((key) => !fields.has(key))).toEqual([]);
    const used = BUILT_IN_NOTE_TYPES.flatMap((row) => [...row.identity, ...row.materialisable, ...row.protected]);
    expect(used.filter((key) => !fields.has(key))).toEqual([]);
    // Header keys must be a subset of the materialisable ones.
    for (const row of BUILT_IN_NOTE_TYPES)
      expect(row.materialisable).toEqual(expect.arrayContaining([...row.headerKeys]));
  });
});

it.each([
  ["a formula of truth values", { type: "calculated", valueType: "boolean" }, "checkbox"],
  ["a formula of dates", { type: "calculated", valueType: "date" }, "date"],
  ["a formula without a type", { type: "calculated" }, "number"],
  ["a list", "list", "text"],
  ["nothing", undefined, "text"],
])("finds the conditions for %s", (_, definition, family) => {
  expect(conditionalTypeOf(definition)).toBe(family);
  // toBe compares identity, so both calls must return the very same array, not equal copies.
  expect(conditionOperatorsFor(definition)).toBe(conditionOperatorsFor({ type: family }));
});
