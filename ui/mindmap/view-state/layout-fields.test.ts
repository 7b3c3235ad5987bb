/*
 * Checks that layout commands are read as the right field changes, and that the differences
 * between two states can be written back. The plans run against one small state and are compared
 * by key, before and after.
 */
import { describe, expect, it } from "vitest";
import { MISSING_FIELD } from "../contracts/view-state";
import { diffLayoutFields, planLayoutFields, withLayoutFields } from "./layout-fields";

/**
 * Anchor "a" has a position and "b" has none, so a change of "b" must report its old values as
 * missing.
 */
const PRESENT = { layout: { direction: "balanced" }, overrides: { a: { x: 1, y: 2 } } };
const summary = (changes: ReturnType<typeof planLayoutFields>) =>
  changes.map(({ key, before, after }) => [key, before, after]);

describe("planLayoutFields", () => {
  it.each([
    ["a name", { direction: "left" }, [["layout.direction", "balanced", "left"]]],
    [
      "a position",
      { anchorKey: "b", after: { x: 3, y: 4 } },
      [
        ["overrides.b.x", MISSING_FIELD, 3],
        ["overrides.b.y", MISSING_FIELD, 4],
      ],
    ],
    [
      "a removal",
      { fields: [{ path: ["overrides", "a"], after: null, afterExists: false }] },
      [["overrides.a", { x: 1, y: 2 }, MISSING_FIELD]],
    ],
    ["a map of fields", { fields: { showBlocks: true } }, [["showBlocks", MISSING_FIELD, true]]],
    [
      "two states, limited to what was meant",
      {
        before: { overrides: { a: { x: 1, y: 2 } }, viewport: { x: 0 } },
        after: { overrides: { a: { x: 1, y: 5 }, constructor: { x: 0, y: 0 } }, viewport: { x: 9 } },
        paths: ["overrides"],
      },
      [
        ["overrides.a.y", 2, 5],
        ["overrides.constructor.x", MISSING_FIELD, 0],
        ["overrides.constructor.y", MISSING_FIELD, 0],
      ],
    ],
  ])("reads %s", (_, command, expected) => {
    // In the last row the viewport differs too, but isn't among the paths, so no change of it is
    // expected.
    expect(summary(planLayoutFields(command, PRESENT))).toEqual(expected);
  });

  it("needs the value before of a change that is already made", () => {
    // Without the option, "balanced" would be taken from the present state.
    const plan = () => planLayoutFields({ direction: "left" }, PRESENT, { requireBefore: true });
    expect(plan).toThrow("Missing before value for layout.direction");
  });
});

it("takes a list as one field, and writes fields of any name back", () => {
  const before = { collapsed: ["a", "b"], overrides: {} };
  // Parsing makes `__proto__` a member of its own, where an object literal would set the
  // prototype.
  const after = { collapsed: ["a", "c"], overrides: JSON.parse('{"__proto__":{"x":1}}') };
  const changes = diffLayoutFields(before, after);
  expect(changes.map(({ key }) => key)).toEqual(["collapsed", "overrides.__proto__.x"]);
  const written = withLayoutFields(
    before,
    changes.map(({ key, after: value }) => ({ path: key, value, exists: true })),
  );
  expect(written).toEqual(after);
  // Writing that field must not have given every object an `x`.
  expect(({} as { x?: number }).x).toBeUndefined();
});
