/*
 * Checks how fields are collected for a note type and how values are judged before writing. The
 * first test passes one context through resolving, collecting and the type chain; the second runs
 * a table of definitions and values through editingFieldSpec and validatePropertyValue.
 */
import { expect, it } from "vitest";
import type { PropertyFieldSpec } from "../../note/properties/field-spec";
import {
  collectPropertyFieldSchemas,
  editingFieldSpec,
  noteTypeChain,
  resolveEditingNoteType,
  validatePropertyValue,
} from "./editing-schemas";

it("knows the fields of a type, and prefers those it is given", () => {
  // The key "shelf" is both defined as a list and given as a text field, so its label shows which
  // source won.
  const context = {
    definitions: { book: { label: "Book", properties: ["pages", "shelf", "gone"].map((key) => ({ key })) } },
    propertyDefinitions: { pages: { type: "number", min: 1 }, shelf: { type: "list", options: ["a", "b"] } },
    fields: { shelf: { key: "shelf", label: "Given", type: "text" } as PropertyFieldSpec },
  } as const;
  const resolved = resolveEditingNoteType(context, "book");
  const schemas = collectPropertyFieldSchemas(context, "book", resolved);
  expect(schemas.get("shelf")?.label).toBe("Given");
  expect(schemas.get("pages")).toMatchObject({ type: "number", decimals: 0, min: 1 });
  expect(noteTypeChain("book", resolved, {})).toEqual(["note", "book"]);
});

// "c" passes only where new options are allowed, and "" passes although it is no option.
// "2024-02-30" has the right form but names no real day.
it.each([
  [{ type: "list", options: ["a", "b"] }, "c", "Choose a value from the Mood options."],
  [{ type: "list", options: ["a", { value: "b" }] }, "b", null],
  [{ type: "list", options: ["a"], allowNewOptions: true }, "c", null],
  [{ type: "list", options: ["a"] }, "", null],
  [{ type: "number", max: 3 }, 4, "Enter 3 or less."],
  [{ type: "number" }, "many", "Enter a number."],
  [{ type: "date" }, "2024-02-30", "Enter a date as YYYY-MM-DD."],
  [{ type: "text" }, { a: 1 }, "Enter a text."],
] as const)("checks a value before it is written: %j %j", (definition, value, problem) => {
  expect(validatePropertyValue(editingFieldSpec("mood", { ...definition, label: "Mood" }), value)).toBe(problem);
});
