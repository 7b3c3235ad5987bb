import { expect, it, vi } from "vitest";
import type { NoteMeta } from "../../vault/index/records";
import { MAX_DERIVED_COLUMNS } from "../relations/limits";
import * as relations from "../relations/relations";
import type { SearchRecord } from "../result";
import { createDerivedColumnPlan, DerivedValueStore, prepareDerivedAccess } from "./derived-columns";
import { collectTotalsSpecs, computeSearchTotals } from "./totals";

const defs = {
  Project: { type: "reference" },
  Estimate: { type: "number" },
  Photo: { type: "image" },
};
const task = (id: string, estimate: unknown): NoteMeta => ({
  id,
  type: "task",
  title: id,
  subdir: "",
  filename: `${id}.md`,
  lastModified: 0,
  custom: { Project: "house", Estimate: estimate as number },
});
const tasks = [task("a", 2), task("b", 3), task("c", "x")];
const rows: SearchRecord[] = [
  { id: "garden", type: "note", title: "Garden" },
  { id: "house", type: "note", title: "House" },
];

function prepare(known: relations.Relations = relations) {
  let visits = 0;
  const deps = {
    getNote: () => ({ status: "missing", meta: null }) as const,
    visitRelated: (_: string, id: string, __: unknown, visitor: (note: NoteMeta) => boolean) => {
      visits += 1;
      if (id === "house") tasks.every(visitor);
    },
    compileFilter: () => () => true,
  };
  const specs = {
    hours: relations.resolveDerivedSpec(
      { kind: "rollup", via: { property: "Project" }, calc: "sum", field: "Estimate" },
      defs,
    ),
    photo: relations.resolveDerivedSpec({ kind: "lookup", path: ["Project", "Photo"] }, defs),
  };
  return { plan: createDerivedColumnPlan(specs, known, deps), countVisits: () => visits };
}

it("works a column out once per day and state of the vault", () => {
  vi.useFakeTimers({ now: new Date(2026, 0, 1, 22) });
  const { plan, countVisits } = prepare();
  const store = new DerivedValueStore();
  const access = (generation: number) =>
    prepareDerivedAccess(rows, plan, relations, [{ property: "derived:hours" }], { owner: store, generation, store })!;
  expect(rows.map((row) => access(1).value(row, "hours"))).toEqual([0, 5]);
  expect(countVisits()).toBe(2);
  access(2);
  expect(countVisits()).toBe(4);
  vi.setSystemTime(new Date(2026, 0, 2, 8));
  access(2);
  expect(countVisits()).toBe(6);
  vi.useRealTimers();
});

it("keeps what a search had no time to finish from the others", () => {
  const hurried = { ...relations, ROLLUP_MAX_SOURCES_PER_CALL: 1 } as unknown as relations.Relations;
  const use = { owner: null, generation: 1, store: new DerivedValueStore() };
  const hours = [hurried, relations].map((known) => {
    const access = prepareDerivedAccess(rows, prepare(known).plan, relations, [{ property: "derived:hours" }], use)!;
    return [access.value(rows[1]!, "hours"), access.completeness(rows[1]!, "hours")];
  });
  expect(hours).toEqual([
    [2, "atLeast"],
    [5, "partial"],
  ]);
});

it("totals a column, and says when values were left out", async () => {
  const store = new DerivedValueStore();
  const rules = [{ property: "derived:hours" }];
  const access = prepareDerivedAccess(rows, prepare().plan, relations, rules, { owner: null, generation: 1, store });
  const totals = collectTotalsSpecs(
    {
      all: { calc: "sum", property: "derived:hours" },
      names: { calc: "count", property: "title" },
      odd: { calc: "list" },
    },
    relations,
  );
  expect(await computeSearchTotals(rows, totals, relations, access)).toEqual({
    all: { calc: "sum", value: 5, partial: true },
    names: { calc: "count", value: 2, partial: false },
  });

  const doubled = new Map([["doubled", { calc: "sum", property: "custom:Doubled" } as const]]);
  const formula = { Doubled: { type: "calculated", expression: "prop('Estimate') * 2" } };
  expect(await computeSearchTotals(tasks.slice(0, 2), doubled, relations, null, formula)).toMatchObject({
    doubled: { value: 10 },
  });
});

it("refuses columns that the search doesn't have, that have no order, and too many", () => {
  const { plan } = prepare();
  const use = { owner: null, generation: 1, store: new DerivedValueStore() };
  const sortBy = (id: string) => () =>
    prepareDerivedAccess(rows, plan, relations, [{ property: `derived:${id}` }], use);
  expect(sortBy("gone")).toThrow("Derived column “gone” is not part of this search.");
  expect(sortBy("photo")).toThrow("Derived column “photo” cannot be sorted, filtered or grouped.");
  const many = Object.fromEntries(Array.from({ length: MAX_DERIVED_COLUMNS + 1 }, (_, index) => [`c${index}`, {}]));
  expect(() => createDerivedColumnPlan(many, relations, {} as never)).toThrow(
    expect.objectContaining({ code: "derived-column-limit" }),
  );
});
