/*
 * Checks planTableUpdates on a table that prepareHeaderlessTable made, with notes keyed by
 * identity. The four rows cover a note that changes, two notes for one value, a value without a
 * note, and a note that agrees already.
 */
import { expect, it } from "vitest";
import { planTableUpdates, prepareHeaderlessTable, type TabularNoteSnapshot } from "./tables";

const noteOf = (id: string, values: TabularNoteSnapshot["values"]): TabularNoteSnapshot => {
  return { id, title: id, path: `${id}.md`, values, propertiesRevision: `revision of ${id}`, updatedAt: "" };
};

it("says what each row changes in its notes, and why others change nothing", () => {
  const rows = [
    ["one", "7", ""],
    ["two", "x", "open"],
    ["none", "1", "open"],
    ["same", "1", "open"],
  ];
  const mapping = { audit: null, conversion: "text", blank: "clear" } as const;
  const mappings = [
    { ...mapping, id: "a", sourceField: "column2", property: "amount", conversion: "number" },
    { ...mapping, id: "b", sourceField: "column3", property: "status" },
  ] as const;
  const table = prepareHeaderlessTable(rows, { sourceField: "column1", type: "string" }, mappings);
  const notes = new Map([
    ['s:"one"', [noteOf("a", { amount: 1, status: "old" })]],
    ['s:"two"', [noteOf("c", {}), noteOf("b", { status: "open" })]],
    ['s:"same"', [noteOf("d", { amount: 1, status: "open" })]],
  ]);
  const planned = planTableUpdates(table, notes, mappings);
  // Row 3 matches both b and c. Its "x" is no number, so amount stays out of the changes, and b is
  // "open" already, which leaves only c with a plan. Row 5 agrees with its note and gets none.
  expect(planned.plans).toMatchObject([
    { id: "a", row: 2, changes: { amount: 7, status: null }, expectedPropertiesRevision: "revision of a" },
    { id: "c", row: 3, displayChanges: [{ property: "status", current: null, desired: "open" }] },
  ]);
  expect(planned).toMatchObject({ unmatchedValues: ["none"], duplicateNoteValues: ["two"], diagnosticCount: 4 });
  // The bad cell is reported twice because it is converted anew for each of the two notes.
  expect(planned.diagnostics.map(({ code, coordinate }) => [code, coordinate.row, coordinate.field])).toEqual([
    ["duplicate-note-match", 3, null],
    ["invalid-conversion", 3, "column2"],
    ["invalid-conversion", 3, "column2"],
    ["unmatched-identity", 4, null],
  ]);
});
