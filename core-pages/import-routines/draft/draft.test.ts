/*
 * Pins down how drafts, suggestions and value checks behave, using small tables made in place
 * instead of files. It covers the way from a stored routine to a draft and back, the guesses about
 * types, properties and identifying columns, the wording of warnings, the audit of retention
 * changes and the cleaning of a search view's seed. Many cases are about values that a careless
 * reading would change, such as leading zeros or points that may part thousands.
 */
import { expect, it } from "vitest";
import type { NormalizedTable } from "../../../ui/import/normalized-table";
import { testRoutine } from "../../../ui/import/routines/test-routine";
import { findIdentityColumn, usableColumns } from "../../../ui/import/tables/columns";
import { auditRetentionChanges, createRoutineDraft, draftToRoutineInput, routineToDraft } from "./draft";
import { identityTypeFor, normalizeSearchViewSeed, suggestConversions, suggestMappings } from "./suggestions";
import { describeDoubledColumns, describeIdentityColumn, describeUnreadableValues } from "./value-checks";

/**
 * The first row serves as the headers and also stays in the rows. The cast lets the tests leave
 * out whatever else a table has.
 */
const table = (...rows: readonly (readonly string[])[]) => ({ headers: rows[0], rows }) as unknown as NormalizedTable;

it("gives a saved routine back as it was, whatever its notes are found by", () => {
  const folder = { label: "Folder: Sales (old)", sourceKind: "manual" } as const;
  // One routine as the helper makes it, one with a search query and one with a folder. The
  // folder's query is made by the conversion itself, so the test doesn't repeat how it is written.
  for (const routine of [
    testRoutine(),
    testRoutine({
      query: { query: "type:client status:active" },
      provenance: { label: "Mine", sourceKind: "saved-view" },
    }),
    testRoutine({
      query: draftToRoutineInput({
        ...createRoutineDraft(),
        scope: { kind: "folder", folder: "/Sales (old)/", query: "", entireConfirmed: false, provenance: null },
      }).query,
      provenance: folder,
    }),
  ]) {
    // These three belong to a stored routine and not to the input, so they are taken off before
    // comparing.
    const { version: _, id: _id, revision: _revision, ...input } = routine;
    expect(draftToRoutineInput(routineToDraft(routine))).toEqual(input);
  }
});

// As numbers, “007” would become 7 and twenty digits would lose their exact value, so both stay
// text. One such value is enough to decide for the whole column, while an empty cell among others
// doesn't count against a type.
it.each([
  [["1", "2.5", "1.234,56"], "number"],
  [["2025-12-31", "31.12.2025"], "date"],
  [["yes", "no", ""], "boolean"],
  [["007", "12"], "text"],
  [["+4915112345678", "+493012345"], "text"],
  [["12345678901234567890"], "text"],
  [["+5", "-3"], "number"],
  [["12 Main Street", "4"], "text"],
  [["", ""], "text"],
])("takes %j for a %s", (values, expected) => {
  expect(suggestConversions(table(["A"], ...values.map((value) => [value])))["A"]).toBe(expected);
});

// Even where the property holds numbers, a single value with leading zeros or a letter makes the
// comparison one of strings.
it.each([
  [["1", "20", ""], "number"],
  [["0007", "12"], "string"],
  [["1234567890", "044117271X"], "string"],
  [["978", "123456789X"], "string"],
])("compares %j with a property of numbers as %s", (values, expected) => {
  const sample = table(["No"], ...values.map((value) => [value]));
  expect(identityTypeFor("number", "No", sample)).toBe(expected);
});

it("offers each column the property of its name, and each property once", () => {
  const offered = [
    { id: "stage", label: "Sales stage", type: "text" },
    { id: "price", label: "price", type: "number" },
  ];
  // “sales stage” matches the label of the first property and takes it, so “Stage” has to create
  // its own. The identifying column gets no mapping, and a line break in a header becomes a space.
  const mappings = suggestMappings(["ID", "sales stage", "Stage", "Price", "Home\ncity"], "ID", offered);
  expect(mappings.map(({ sourceField, property, createProperty }) => [sourceField, property, createProperty])).toEqual([
    ["sales stage", "stage", false],
    ["Stage", "Stage", true],
    ["Price", "price", false],
    ["Home\ncity", "Home city", true],
  ]);
  // The emoji takes two UTF-16 units, the 128th and 129th. The name has to end before it and not
  // halfway through.
  const [answer] = suggestMappings([`${"a".repeat(127)}😀 and why?`], "ID", offered);
  expect(answer?.property).toBe("a".repeat(127));
});

it("names the value that a column's form has no place for", () => {
  const sample = table(["ID", "Due", "Sum"], ["1", "2025-01-02", "#REF!"], ["2", "31.12.2025", "x"]);
  // The last argument is the header's row. With 3, the first values are in row 4 and the second
  // ones in row 5.
  expect(describeUnreadableValues(sample, "Due", "date", 3)).toContain("“31.12.2025” in row 5");
  expect(describeUnreadableValues(sample, "Due", "text", 3)).toBeNull();
  // Text accepts any date or word, but an error value from a spreadsheet is still reported.
  expect(describeUnreadableValues(sample, "Sum", "text", 3)).toContain("“#REF!” in row 4");
});

it.each([
  [["83.200", "950"], "“83.200” is read as 83.2."],
  [["83.200", "0.125"], null],
  [["950"], null],
  [["83.200", "n/a"], "“n/a” in row 3 can't be read. Numbers are written like 1234.56. “83.200” is read as 83.2."],
  [["83.200", "1.234,50 €", "2.5"], "2 values can't be read, such as “83.200” in row 2."],
])("warns of points in %j that may part thousands: %s", (values, expected) => {
  const sample = table(["Size"], ...values.map((value) => [value]));
  const found = describeUnreadableValues(sample, "Size", "number", 1);
  // Only as much of the message is compared as the case spells out. Where null is expected nothing
  // is cut off, so any message at all fails the test.
  expect(found?.slice(0, expected?.length) ?? null).toBe(expected);
});

it("proposes a column that tells the rows apart, among those that can be chosen", () => {
  const sample = table(
    ["Column A", "City", "Sum", "sum", "Mail", "Column F"],
    ["0", "Rome", "1", "2", "ann@example.com", ""],
    ["1", "Rome", "3", "4", "bob@example.com", ""],
    ["", "", "", "", "", ""],
  );
  // The file's own header cells are blank for the first and last column, although both have a name
  // in the headers.
  const read = { ...sample, rows: [["", "City", "Sum", "sum", "Mail", ""], ...sample.rows.slice(1)] };
  // “Sum” and “sum” differ only in case, so neither can be chosen. Column F has neither a header
  // nor values; Column A has values and stays.
  expect(usableColumns(read)).toEqual(["Column A", "City", "Mail"]);
  // Column A tells the rows apart as well, with 0 and 1, but the column with a header of its own
  // is preferred. City repeats Rome.
  expect(findIdentityColumn(read)).toBe("Mail");
  expect(describeDoubledColumns(read)).toContain("“Sum”");
});

it("tells whether a column can identify rows", () => {
  // The third row has a name but no ID and is the one reported. The last row is blank throughout
  // and isn't counted.
  const sample = table(["ID", "Name"], ["1", "Ada"], ["2", "Ada"], ["", "Eve"], ["", ""]);
  expect(describeIdentityColumn(sample, { sourceField: "ID", type: "string" })?.text).toBe(
    "1 row has no usable value. They would be left alone.",
  );
  // Ada appears twice, so the name can't tell rows apart.
  expect(describeIdentityColumn(sample, { sourceField: "Name", type: "string" })?.isSound).toBe(false);
});

it("asks about histories that are shortened, and about new ones for what is there", () => {
  const [mapping] = testRoutine().mappings;
  const saved = { mappings: [{ ...mapping!, audit: { policyId: "p1", keepLatest: 20 } }] };
  const draft = routineToDraft(testRoutine(saved));
  // The draft still has the saved limit of 20, so there is nothing to ask.
  expect(auditRetentionChanges(saved, draft)).toEqual([]);
  draft.mappings[0]!.audit = { policyId: "p1", keepLatest: 5 };
  expect(auditRetentionChanges(saved, draft)).toMatchObject([
    { property: "amount", keepLatest: 5, previousKeepLatest: 20 },
  ]);
  // Without a saved routine no change is reported, although the draft's mapping still has an
  // audit.
  expect(auditRetentionChanges(null, draft)).toEqual([]);
});

it("takes from a search view only what it can use", () => {
  expect(normalizeSearchViewSeed({ query: " " })).toBeNull();
  expect(normalizeSearchViewSeed({ query: "x".repeat(8001) })).toBeNull();
  // A seed with a usable query is kept and its other parts are mended: the label 5 is no text and
  // gives way to the usual one, the null target is dropped, and the target without label or type
  // gets defaults.
  expect(
    normalizeSearchViewSeed({
      query: "type:book",
      provenance: { label: 5 },
      mappingTargets: [null, { property: "a" }],
    }),
  ).toEqual({
    query: "type:book",
    provenance: { sourceKind: "search-view", label: "Search view" },
    mappingTargets: [{ property: "a", label: "", type: "text" }],
    titleVisible: false,
  });
});
