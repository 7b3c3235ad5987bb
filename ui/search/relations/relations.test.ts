/*
 * Tests lookups, rollups, their checks and their use in formulas against one small set of notes.
 * The helpers build raw specs, which go through `resolveDerivedSpec` before an evaluator gets
 * them, so the cases cover resolving as well as evaluating. The definitions and notes at the top
 * are shared, and expected numbers follow from them: changing a note there shifts the results of
 * several cases.
 */
import { describe, expect, it } from "vitest";
import type { PropertyDefinitions } from "../../note/properties/definition";
import type { NoteMeta } from "../../vault/index/records";
import { filterFieldFor } from "../filters/fields";
import { evaluateCalculatedProperty } from "../formulas/calculated";
import { reduceAggregate } from "./aggregate";
import { compareDerivedValues, derivedFilterDefinition, derivedSortKey } from "./columns";
import { collectFormulaRelations, createDerivedValueResolver, validateCalculatedProperty } from "./formula-relations";
import { describeRollup, referenceQueryType } from "./labels";
import { MAX_LOOKUP_HOPS } from "./limits";
import { createLookupEvaluator } from "./lookup";
import { checkRelationSpec, resolveDerivedSpec } from "./resolve";
import { createRollupEvaluator, type RollupOptions } from "./rollup";
import type { RelationSpec } from "./spec";

/**
 * Total and the two calculated properties are here for contrast: a lookup may end at Double, which
 * is worked out for the note, but not at the rollup Total. Broken divides by zero, so its formula
 * fails for whatever note it is asked.
 */
const defs: PropertyDefinitions = {
  Project: { type: "reference", label: "Project" },
  Owner: { type: "reference" },
  Estimate: { type: "number" },
  Done: { type: "checkbox" },
  Name: { type: "text" },
  Total: { type: "rollup" },
  Double: { type: "calculated", expression: "prop('Estimate') * 2" },
  Broken: { type: "calculated", expression: "1 / 0" },
};

const note = (id: string, custom: NoteMeta["custom"] = {}): NoteMeta => ({
  id,
  type: "note",
  title: `Title ${id}`,
  subdir: "",
  filename: `${id}.md`,
  lastModified: 0,
  custom,
});
/**
 * Lookups run from a row to house and on to bea, while rollups gather t1, t2 and t3, which point
 * back at house. The text in the Estimate of t2 and the missing Done of t3 are deliberate: they
 * bring out partial sums and unchecked boxes.
 */
const notes = new Map(
  [
    note("house", { Owner: "bea", Estimate: 5 }),
    note("bea"),
    note("t1", { Project: "house", Estimate: 2, Name: "Alpha", Done: true }),
    note("t2", { Project: "house", Estimate: "x", Name: "alpha", Done: true }),
    note("t3", { Project: "house", Estimate: 3, Name: "Beta" }),
  ].map((meta) => [meta.id, meta] as const),
);
const related = {
  getNote: (id: string) => {
    const meta = notes.get(id);
    if (meta) return { status: "ok", meta } as const;
    // The id "far" stands for a note that exists but may not be read; other unknown ids are
    // missing.
    return { status: id === "far" ? "unreadable" : "missing", meta: null } as const;
  },
  visitRelated: (property: string, id: string, _: unknown, visitor: (meta: NoteMeta) => boolean) => {
    // A visitor that returns false ends the walk, which is how a rollup can stop at its limit.
    for (const meta of notes.values()) if (meta.custom?.[property] === id && !visitor(meta)) return;
  },
};

const lookup = (...path: string[]): RelationSpec => ({ kind: "lookup", path });
/**
 * Takes any string as calculation, so the result is untyped data that the check has to judge.
 */
const rollup = (calc: string, field?: string) => ({ kind: "rollup", via: { property: "Project" }, calc, field });

describe("a lookup", () => {
  const evaluate = (spec: RelationSpec, row: NoteMeta) =>
    createLookupEvaluator(resolveDerivedSpec(spec, defs), related)(row);

  // The third entry is what the row's Project holds. With "" there is no reference to follow, so
  // no id is reported, while "gone" is named even though no note was found.
  it.each([
    ["reads the note it reaches", lookup("Project", "Estimate"), "house", { status: "ok", value: 5, display: "5" }],
    ["shows a reference by its title", lookup("Project", "Owner"), "house", { value: "bea", title: "Title bea" }],
    ["works out a property there", lookup("Project", "Double"), "house", { value: 10 }],
    ["says that a formula failed there", lookup("Project", "Broken"), "house", { display: "#ERR", value: null }],
    ["finds no such property", lookup("Project", "Nothing"), "house", { status: "empty" }],
    ["has nowhere to go", lookup("Project", "Estimate"), "", { status: "empty", ids: [] }],
    ["misses a note", lookup("Project", "Estimate"), "gone", { status: "missing", ids: ["gone"] }],
    ["may not read a note", lookup("Project", "Estimate"), "far", { status: "unreadable" }],
  ])("%s", (_, spec, project, expected) => {
    expect(evaluate(spec, note("row", { Project: project }))).toMatchObject(expected);
  });
});

describe("a rollup", () => {
  const evaluate = (spec: unknown, options?: RollupOptions, id = "house") =>
    createRollupEvaluator(resolveDerivedSpec(spec, defs), related, options)(note(id));

  // Estimates 2, "x" and 3 add up to 5, and the unusable "x" makes the sum partial. Done is set on
  // two notes of three, hence 67%. Alpha and alpha are one value to the unique list, which leaves
  // two. The largest Double is 3 * 2.
  it.each([
    [rollup("count"), { value: 3, display: "3", completeness: null }],
    [rollup("sum", "Estimate"), { value: 5, display: "5 (partial)", completeness: "partial" }],
    [rollup("percentChecked", "Done"), { display: "67%" }],
    [rollup("list", "title"), { value: 3, display: "Title t1, Title t2, Title t3" }],
    [rollup("uniqueList", "Name"), { value: 2, display: "alpha, Beta" }],
    [rollup("max", "Double"), { value: 6 }],
  ])("gathers %j", (spec, expected) => {
    expect(evaluate(spec)).toMatchObject(expected);
  });

  it("says when a limit ended it, and only then", () => {
    // Three notes with a limit of three are complete, since nothing was left out; only a limit of
    // two cuts the list short.
    expect(evaluate(rollup("list", "title"), { maxSourcesPerRow: 3 }).completeness).toBeNull();
    expect(evaluate(rollup("list", "title"), { maxSourcesPerRow: 2 }).completeness).toBe("atLeast");
    // Both calls draw on the same object: the first uses three of the four, so the second sees one
    // note and shows "1+".
    const budget = { remaining: 4 };
    expect(evaluate(rollup("count"), { budget }).display).toBe("3");
    expect(evaluate(rollup("count"), { budget }).display).toBe("1+");
  });

  // No note has bea as its Project, so there is nothing to average, but a sum of nothing is a real
  // 0.
  it("of nothing is empty, but for sums and counts", () => {
    expect(evaluate(rollup("avg", "Estimate"), {}, "bea")).toMatchObject({ status: "empty", value: null });
    expect(evaluate(rollup("sum", "Estimate"), {}, "bea")).toMatchObject({ status: "ok", value: 0 });
  });
});

// The second entry is the expected problem and the third the property at fault, where one can be
// named. The long path has seven names, one more than five hops and a field allow.
it.each<[unknown, string, string?]>([
  [lookup("Project"), "invalid-spec"],
  [lookup(...Array.from({ length: MAX_LOOKUP_HOPS + 2 }, () => "Project")), "invalid-spec"],
  [lookup("Name", "Owner"), "hop-not-reference", "Name"],
  [lookup("Project", "Total"), "terminal-derived", "Total"],
  [{ ...rollup("count"), via: { property: "Name" } }, "via-not-reference", "Name"],
  [rollup("sum", "Name"), "calc-field-mismatch", "Name"],
  [{ ...rollup("count"), filter: "(" }, "rollup-filter-invalid"],
  [{ ...rollup("count"), filter: "status:todo words" }, "rollup-filter-not-metadata"],
])("refuses %j", (spec, error, key) => {
  expect(checkRelationSpec(spec, defs)).toEqual({ ok: false, error, ...(key && { key }) });
});

it("reduces values, and tells how many it could not use", () => {
  // Null counts as not checked, so one of three is checked.
  expect(reduceAggregate("percentChecked", [true, false, null]).value).toBeCloseTo(33.33);
  // "soon" is skipped because it is no date, but the empty string isn't counted as skipped. The
  // winning value keeps its time.
  expect(reduceAggregate("latest", ["2024-05-01", "soon", "2024-06-01T10:00", ""])).toEqual({
    value: "2024-06-01T10:00",
    skipped: 1,
  });
  expect(() => reduceAggregate("list", [])).toThrow("Unknown aggregate calculation: list");
});

it("sorts rows without a value last in both directions", () => {
  // Numbers are compared as numbers, so 2 comes before 10, which text order would turn round.
  const sorted = (direction: string) => [null, 2, 10].sort((a, b) => compareDerivedValues(a, b, direction));
  expect(sorted("asc")).toEqual([2, 10, null]);
  expect(sorted("desc")).toEqual([10, 2, null]);
  const lists = resolveDerivedSpec(lookup("Project", "Size"), {
    ...defs,
    Size: { type: "list", options: ["S", "L"] },
  })!;
  // The key is the place of the choice in the options, counted from 0, so L sorts after S as the
  // definition orders them and not by letter.
  expect(derivedSortKey(lists, { status: "ok", value: ["L"], display: "L", ids: [] })).toBe(1);
});

it("filters a lookup of tags by words, since there are no choices to tick", () => {
  const definition = derivedFilterDefinition(resolveDerivedSpec(lookup("Project", "tags"), defs)!);
  expect(filterFieldFor("derived:t", "Tags", definition)).toMatchObject({ type: "text" });
});

it("names a rollup, and the type that a reference leads to", () => {
  expect(describeRollup({ via: { property: "Project" }, calc: "count" }, defs)).toBe("Count (via Project)");
  expect(referenceQueryType("type:book tag:read")).toBe("book");
  // Neither an alternative nor a negated type pins one type, so both give null.
  expect(referenceQueryType("type:book OR type:film")).toBeNull();
  expect(referenceQueryType("-type:book")).toBeNull();
});

describe("relations in formulas", () => {
  const outer = { type: "calculated", expression: "prop('Inner') + 1" };
  const inner = { type: "calculated", expression: "lookup('Project', 'Estimate') * 2" };
  const all = { ...defs, Outer: outer, Inner: inner };

  // The lookup stands in Inner, not in Outer, so it is found only by following `prop('Inner')`.
  // With 4 as its answer, Inner is 4 * 2 = 8 and Outer is 9. The second evaluation must reuse that
  // answer, which is why the list of asked ids stays at one.
  it("are found through other calculated properties, and answered once each", () => {
    const relations = collectFormulaRelations(outer, all);
    expect([...relations.values()]).toEqual([lookup("Project", "Estimate")]);
    const asked: string[] = [];
    const data = {
      evaluateDerived: (id: string) => {
        asked.push(id);
        return { related: { status: "ok", value: 4 } };
      },
    };
    const resolver = createDerivedValueResolver("n", { defs: all, data })!;
    const context = { defs: all, getValue: () => null, related: resolver };
    expect(evaluateCalculatedProperty("Outer", outer, context).value).toBe(9);
    evaluateCalculatedProperty("Outer", outer, context);
    expect(asked).toEqual(["n"]);
    expect(resolver.pending).toBe(false);
  });

  it("say when they aren't ready", () => {
    const resolver = createDerivedValueResolver("n", { defs, data: { evaluateDerived: () => null } })!;
    // The resolver has to be called first, since `pending` tells of answers that were asked for
    // and weren't there.
    resolver(lookup("Project", "Estimate"));
    expect(resolver.pending).toBe(true);
  });

  // Null means that the expression may be stored. The third case is a property that names itself,
  // which the message shows as a path from Me back to Me.
  it.each([
    ["prop('Estimate') + 1", null],
    ["'open", "Unterminated string"],
    ["prop('Me')", "Calculated properties cannot depend on themselves: Me → Me"],
    [
      "lookup('Name', 'Owner')",
      'lookup("Name", "Owner") refers to properties that are not reference properties or do not exist.',
    ],
    [
      "rollup('Name', '', 'count')",
      'rollup("Name", …) refers to properties that are not reference properties or do not exist.',
    ],
  ])("are checked before they are stored: %s", (expression, problem) => {
    expect(validateCalculatedProperty("Me", expression, defs)).toBe(problem);
  });
});
