/*
 * Plans whole previews in the small world of `testPlannerPorts` and checks what becomes of the
 * rows. Most tests give a header, some rows and the notes that exist, then compare
 * classifications, codes or operations. Failures are brought about by replacing a port with one
 * that misbehaves. The last two call the template and id functions directly.
 */
import { expect, it, vi } from "vitest";
import { MAX_IMPORT_PREVIEW_ROWS } from "../routines/limits";
import { testRoutine } from "../routines/test-routine";
import { importCreateNoteId } from "./ids";
import { planImportRoutinePreview } from "./plan-preview";
import { renderTemplate } from "./template";
import { testPlannerPorts } from "./test-ports";

/**
 * The cells of the rows below stand in this order.
 */
const HEADER = ["ID", "Name", "Amount", "Status"];
const { mappings } = testRoutine();
/**
 * With "clear", an empty cell takes the property away. Some tests spread this mapping and change
 * its conversion or property.
 */
const status = {
  id: "m2",
  sourceField: "Status",
  property: "status",
  conversion: "text",
  blank: "clear",
  audit: null,
} as const;

// The header is in row 4, so the ten records are rows 5 to 14, and each shows another way for a
// row to end.
it("says for each row what will become of it, and why", async () => {
  const routine = testRoutine({
    source: { ...testRoutine().source, headerRow: 4 },
    mappings: [{ ...mappings[0]!, audit: { policyId: "p", keepLatest: 3 } }, status],
  });
  // Some values have a meaning in the test ports: "gone" takes a note out of scope, and an amount
  // of 13 is refused by the audit check. The row of empty cells is a blank record, while the last
  // one has an amount but no identity.
  const rows = [
    HEADER,
    ["same", "", "1", ""],
    ["other", "", "2", "gone"],
    ["new", "Ada", "3", "open"],
    ["twice", "", "4", ""],
    ["outside", "", "5", ""],
    ["word", "", "1.234,56", ""],
    ["full", "Max", "13", ""],
    ["slash", "a/b", "6", ""],
    ["", "", "", ""],
    ["", "", "7", ""],
  ];
  const note = (id: string, customer: string, values = {}) => ({ id, values: { customer, ...values } });
  const ports = testPlannerPorts(routine, rows, [
    note("a", "same", { amount: 1 }),
    note("b", "other", { amount: 1, status: "x" }),
    note("c", "twice"),
    note("d", "twice"),
    { ...note("e", "outside"), isOutside: true },
  ]);
  const preview = await planImportRoutinePreview("r1", ports);
  // The last column is the id of the note or, where the row has none, the number of conflicts: 2
  // for "twice", 1 for "outside".
  expect(
    preview.rows.map((row) => [
      row.sourceRow,
      row.classification,
      row.diagnosticCode,
      row.note?.id ?? row.conflicts.length,
    ]),
  ).toEqual([
    [5, "unchanged", null, "a"],
    [6, "update", null, "b"],
    [7, "create", null, 0],
    [8, "note-duplicate", "duplicate-note-match", 2],
    [9, "out-of-scope-match", "out-of-scope-match", 1],
    [10, "conversion-error", "invalid-conversion", 0],
    [11, "audit-capacity-failure", "audit-capacity-failure", 0],
    [12, "diagnostic", "invalid-create-title", 0],
    [13, "blank-error", "blank-record", 0],
    [14, "diagnostic", "missing-identity", 0],
  ]);
  // Operations needn't stand in the order of the rows: the create from row 7 comes before the
  // update from row 6.
  expect(preview.operations).toMatchObject([
    {
      kind: "create",
      destination: { folder: "Customers", title: "Ada", body: null },
      properties: { amount: 3, status: "open" },
      identityProperty: "customer",
    },
    { kind: "update", note: { id: "b", propertiesRevision: "rev-b" }, willLeaveScope: true },
  ]);
  expect(preview.operations[1]?.changes).toMatchObject([
    { property: "amount", current: 1, desired: 2, audit: { policyId: "p" } },
    { property: "status", current: "x", desired: "gone" },
  ]);
  // The cell "1.234,56" is traced back to its column and mapping.
  expect(preview.diagnostics.find(({ code }) => code === "invalid-conversion")).toMatchObject({
    field: "Amount",
    mappingId: "m1",
    sourceRow: 10,
  });
  // The blank record counts as a source record too. The two plain diagnostics are the title with a
  // slash and the missing identity.
  expect(preview.counts).toMatchObject({
    sourceRecords: 10,
    operations: 2,
    classifications: { update: 1, diagnostic: 2 },
  });

  // The routine can be named by a string or in an object. Equal input must give an equal preview,
  // ids included.
  const again = await planImportRoutinePreview({ routineId: "r1" }, ports);
  expect(again).toEqual(preview);
});

it("leaves out a number that other values of its column make doubtful", async () => {
  // Each row has a new identity and a valid title, so that a code can come from the amount alone.
  const codesOf = async (amounts: readonly string[]) => {
    const rows = [HEADER, ...amounts.map((amount, index) => [`new ${index}`, "Ada", amount, ""])];
    const preview = await planImportRoutinePreview("r1", testPlannerPorts(testRoutine(), rows, []));
    return preview.rows.map(({ diagnosticCode }) => diagnosticCode);
  };
  // "1.234,50" shows that points part thousands in this column, which makes "2.500" doubtful.
  // "0.125" can't be read that way and stays a number.
  expect(await codesOf(["2.500", "1.234,50", "0.125"])).toEqual(["doubtful-number", "invalid-conversion", null]);
  // "n/a" is no number and says nothing about points, so "2.500" is taken as it is.
  expect(await codesOf(["2.500", "n/a"])).toEqual([null, "invalid-conversion"]);
});

it("lists every row that concerns a note, however many others a workbook has", async () => {
  // These rows have a name but no identity, so each is a diagnostic. They alone fill the preview.
  const others = Array.from({ length: MAX_IMPORT_PREVIEW_ROWS }, () => ["", "x", "", ""]);
  const rows = [HEADER, ...others, ["same", "", "1", ""], ["other", "", "2", ""]];
  const notes = [
    { id: "a", values: { customer: "same", amount: 1 } },
    { id: "b", values: { customer: "other", amount: 1 } },
  ];
  const preview = await planImportRoutinePreview("r1", testPlannerPorts(testRoutine(), rows, notes));
  // Two rows too many, and two are left out. They must be diagnostics, because the rows of both
  // notes are still there at the end.
  expect(preview.omittedRows).toBe(2);
  expect(preview.rows.slice(-3).map(({ classification }) => classification)).toEqual([
    "diagnostic",
    "unchanged",
    "update",
  ]);
});

it.each([
  ["a list", "text", ["x", "y"], "x, y", "x"],
  ["a date with its time", "date", "2026-05-03T14:30", "2026-05-03", "2026-05-04"],
] as const)("leaves %s as it is where the cell says the same", async (_, conversion, held, same, other) => {
  // Both notes hold the same value. The first cell says the same as the note, the second something
  // else.
  const rows = [HEADER, ["a", "", "", same], ["b", "", "", other]];
  const notes = ["a", "b"].map((customer) => ({ id: customer, values: { customer, status: held } }));
  const ports = testPlannerPorts(testRoutine({ mappings: [{ ...status, conversion }] }), rows, notes);
  const preview = await planImportRoutinePreview("r1", ports);
  expect(preview.rows.map(({ classification }) => classification)).toEqual(["unchanged", "update"]);
});

it.each([
  ["Road, Inc., b, new,c", ["Road, Inc.", "b", "new", "c"]],
  ["2, 3", [2, "3"]],
  ["b", ["b"]],
])("changes the items of a list to those of the cell: %s", async (cell, desired) => {
  // "Road" is the beginning of "Road, Inc.", which has a comma of its own, and 2 is a number. The
  // result follows the cell: items it doesn't name are dropped, and a new "3" stays text.
  const notes = [{ id: "a", values: { customer: "a", status: ["b", 2, "Road", "Road, Inc."] } }];
  const ports = testPlannerPorts(testRoutine({ mappings: [status] }), [HEADER, ["a", "", "", cell]], notes);
  const { operations } = await planImportRoutinePreview("r1", ports);
  expect(operations[0]?.changes).toMatchObject([{ desired }]);
});

it("takes a property away where the cell is empty and that is wanted", async () => {
  const routine = testRoutine({
    mappings: [status],
    create: { ...testRoutine().create, defaults: { status: "new", since: "2026" } },
  });
  // The first note loses its status, the second has none to lose and gets no operation, and the
  // new note goes without the default.
  const rows = [HEADER, ["has", "", "", ""], ["lacks", "", "", ""], ["new", "Ada", "", ""]];
  const { operations } = await planImportRoutinePreview(
    "r1",
    testPlannerPorts(routine, rows, [
      { id: "a", values: { customer: "has", status: "x" } },
      { id: "b", values: { customer: "lacks" } },
    ]),
  );
  expect(operations).toMatchObject([
    { note: { id: "a" }, changes: [{ desired: null, desiredPresent: false }] },
    { properties: { since: "2026" }, changes: [] },
  ]);
  // `toMatchObject` would let a leftover status pass, so the properties are compared in full here.
  expect(operations[1]).toHaveProperty("properties", { since: "2026" });
});

// The catalogue of the test ports has no property "gone", so nothing may be written to it.
it.each([
  ["a mapping", { mappings: [{ ...status, property: "gone" }] }, "protected-mapping"],
  ["a default", { create: { ...testRoutine().create, defaults: { gone: 1 } } }, "protected-create-property"],
  ["nothing, as no notes are made", { create: { ...testRoutine().create, enabled: false } }, "create-disabled"],
])("writes nothing that the vault doesn't let %s write", async (_, change, code) => {
  // There are no notes, so without the changed routine this row would create one.
  const preview = await planImportRoutinePreview(
    "r1",
    testPlannerPorts(testRoutine(change), [HEADER, ["a", "A", "1", ""]]),
  );
  expect(preview.operations).toEqual([]);
  expect(preview.rows[0]?.diagnosticCode).toBe(code);
});

it("plans a file without a row, and asks for the moment all the same", async () => {
  // The clock of the test ports has no date context. The one expected here comes from a page of
  // the lookup, which must be opened even with nothing to look up.
  const preview = await planImportRoutinePreview("r1", testPlannerPorts(testRoutine(), [HEADER]));
  expect(preview).toMatchObject({ rows: [], operations: [], scope: { dateContext: { weekStart: "monday" } } });
});

it.each<[string, (ports: ReturnType<typeof testPlannerPorts>) => object, string]>([
  ["there is no routine", () => ({ routine: { getRoutine: async () => null } }), "routine-not-found"],
  ["it was called off", () => ({ cancellation: { signal: AbortSignal.abort() } }), "cancelled"],
  [
    "the lookup tells of another note than was asked for",
    ({ identityLookup }) => ({
      identityLookup: {
        ...identityLookup,
        // The answer is a real one except for its key, so that nothing else can be the reason for
        // the failure.
        openLookup: async (request: never) => {
          const session = await identityLookup.openLookup(request);
          const rows = session.firstPage.rows.map((row) => ({ ...row, identityKey: 's:"x"' }));
          return { ...session, firstPage: { ...session.firstPage, rows } };
        },
      },
    }),
    "identity-lookup-invalid",
  ],
])("gives no preview when %s", async (_, change, code) => {
  const ports = testPlannerPorts(testRoutine(), [HEADER, ["a", "A", "1", ""]]);
  await expect(planImportRoutinePreview("r1", { ...ports, ...change(ports) })).rejects.toMatchObject({ code });
});

it("lets go of a lookup that fails", async () => {
  // A page has two rows, so the third identity makes the planner ask for more.
  const ports = testPlannerPorts(testRoutine(), [HEADER, ["a", "", "", ""], ["b", "", "", ""], ["c", "", "", ""]]);
  const destroy = vi.fn();
  const { openLookup } = ports.identityLookup;
  const failing = {
    ...ports.identityLookup,
    openLookup: async (request: Parameters<typeof openLookup>[0]) => ({
      ...(await openLookup(request)),
      loadAfter: () => Promise.reject(new Error("stale")),
      destroy,
    }),
  };
  // The error of the port comes through as it was, and the session is still destroyed exactly
  // once.
  await expect(planImportRoutinePreview("r1", { ...ports, identityLookup: failing })).rejects.toThrow("stale");
  expect(destroy).toHaveBeenCalledOnce();
});

// The limit is 10 code units: four times "Ada" makes 12 and is refused. Single braces are plain
// text, and blanks inside the signs belong to the name, so "{{ Name }}" asks for a column that
// isn't there.
it.each([
  ["{{Name}} — {{ID}}", "Ada — 1"],
  ["{ID} }", "{ID} }"],
  ["{{ Name }}", null],
  ["a}}b", null],
  ["{{Name", null],
  ["{{}}", null],
  ["{{Name}}{{Name}}{{Name}}{{Name}}", null],
])("fills %j in", (template, expected) => {
  expect(renderTemplate(template, { Name: "Ada", ID: "1" }, 10)).toBe(expected);
});

it("names a created note by its operation", () => {
  const digits = "0123456789abcdef";
  // The 32 digits are kept in order except for two that a UUID reserves: the 13th, "c", becomes
  // the version 4, and the 17th, "0", becomes the variant 8.
  expect(importCreateNoteId(`tio1:${digits}${digits}`)).toBe("01234567-89ab-4def-8123-456789abcdef");
  expect(() => importCreateNoteId(`tio1:${digits}${digits.toUpperCase()}`)).toThrow(TypeError);
});
