/*
 * Checks how a note's type change is planned, which plans and options pass validation, and how a
 * chain of custom types is resolved. One set of type definitions serves the planner as well as the
 * chain cases at the end. Plans are made through `change`, and the second suite takes one good
 * plan and replaces single members of it, so a refusal can be traced to the member replaced. The
 * date is handed to the planner, so no result depends on the clock.
 */
import { describe, expect, it } from "vitest";
import type { NoteTypeDefinitions } from "./note-type";
import {
  frontmatterMatchesTypeChangeEvidence,
  hasValidTypeChain,
  typePropertyKeys,
  validateTypeChangeOptions,
  validateTypeChangePlan,
} from "./type-change-plan";
import { planNoteTypeChange } from "./type-change-planner";

/**
 * `novel` inherits from `book`, `loop` and `pool` extend each other, and `party` extends a name
 * with no entry here. The key `constructor` is also a member that plain objects inherit, so a
 * lookup that ignores ownership would find something false.
 */
const definitions: NoteTypeDefinitions = {
  book: { label: "Book", properties: [{ key: "isbn" }, { key: "author" }, { key: "read" }, { key: "tags" }] },
  novel: { label: "Novel", extends: "book", properties: [{ key: "constructor" }] },
  loop: { label: "Loop", extends: "pool", properties: [] },
  pool: { label: "Pool", extends: "loop", properties: [] },
  party: { label: "Party", extends: "event", properties: [] },
};
/**
 * `read` has the default "today", which a plan turns into the `today` given below. The generations
 * 3 and 5 come back in the plan's evidence. `tags` has no property definition.
 */
const options = {
  snapshot: {
    definitions,
    propertyDefinitions: {
      isbn: { type: "text" },
      author: { type: "text", defaultValue: "Unknown" },
      read: { type: "date", defaultValue: "today" },
      constructor: { type: "list" },
    },
    generation: 3,
    propertyGeneration: 5,
    sourceRevision: `sha256:${"0".repeat(64)}`,
  },
  noteRevision: "frontmatter:1",
  today: "2026-03-01",
};
const change = (from: string, to: string, frontmatter: object) =>
  planNoteTypeChange(from, to, frontmatter as Record<string, unknown>, options);

describe("planning a change of type", () => {
  it("adds what the new type brings and the note lacks", () => {
    // `novel` brings its own key and the four of `book`. The note has `author` and an empty
    // `tags`, and being present is enough, so three are added: text without a default gives "",
    // the date gives 2026-03-01 and the list gives [].
    const plan = change("note", "novel", { title: "Dune", author: "Herbert", tags: [] });
    expect(plan.additions).toEqual([
      { key: "isbn", value: "" },
      { key: "read", value: "2026-03-01" },
      { key: "constructor", value: [] },
    ]);
    expect(plan).toMatchObject({ hasAdditions: true, hasRemovals: false, changed: true });
    expect(validateTypeChangePlan(plan)).toMatchObject({
      newType: "novel",
      evidence: {
        definitionGenerations: { noteTypes: 3, propertyDefinitions: 5 },
        frontmatterKeys: ["title", "author", "tags"],
      },
    });
  });

  it("offers what only the old type had, empty apart from filled", () => {
    // An `isbn` of one space counts as empty but is reported unchanged. `tags` belongs to `book`
    // and is filled, yet it appears in neither list, as validation refuses its removal.
    const plan = change("book", "note", { type: "book", title: "Dune", isbn: " ", author: "Herbert", tags: ["a"] });
    expect(plan.emptyRemovals).toEqual([{ key: "isbn", value: " " }]);
    expect(plan.valuedRemovals).toEqual([{ key: "author", value: "Herbert" }]);
  });

  // The lists are compared in order: `repeat` is expected before `status` although the note has
  // them the other way round. `lost` has no definition, so its `isbn` is not offered, even though
  // `book` has such a key.
  it.each([
    ["a built-in type brings nothing by itself", "note", "task", { title: "A" }, [], []],
    ["a habit keeps its settings", "habit", "note", { type: "habit", status: "active", habitSchedule: "x" }, [], []],
    ["a task gives up its own", "task", "note", { type: "task", status: "done", repeat: "" }, [], ["repeat", "status"]],
    ["an unknown type has nothing to lose", "lost", "note", { type: "lost", isbn: "1" }, [], []],
  ])("%s", (_, from, to, frontmatter, added, removed) => {
    const plan = change(from, to, frontmatter);
    expect([plan.additions, plan.removalCandidates.map((entry) => entry.key)]).toEqual([added, removed]);
  });

  it("removes only what the commit knows to be the old type's", () => {
    // The override gives `task` an `isbn`, but only the built-in key `due` becomes a candidate, so
    // `isbn` stays in the note.
    const builtinOverrides = { task: { properties: [{ key: "isbn" }] } };
    const plan = planNoteTypeChange("task", "note", { isbn: "1", due: "" }, { ...options, builtinOverrides });
    expect(plan.removalCandidates).toEqual([{ key: "due", value: "" }]);
  });

  it("knows when there is nothing to do", () => {
    expect(change("note", "note", { title: "A" }).changed).toBe(false);
  });
});

describe("checking a plan", () => {
  const plan = change("note", "book", { title: "Dune" });
  // The keys differ (p0, p1 and so on), so a refusal comes from the count and not from a repeated
  // key. 127 is the most that passes.
  const many = (count: number) => Array.from({ length: count }, (_, i) => ({ key: `p${i}`, value: i }));
  // A list that contains itself has to be refused as an invalid entry; following it without a
  // guard would never end.
  const cycle: unknown[] = [];
  cycle.push(cycle);

  it.each([
    ["127 properties", { additions: many(127) }, null],
    ["128 properties", { additions: many(128) }, "A coordinated type change contains too many properties."],
    ["a removal without a value", { emptyRemovals: [{ key: "x" }] }, null],
    [
      "an addition without a value",
      { additions: [{ key: "x" }] },
      "Type-change additions contains an invalid property entry.",
    ],
    [
      "a third member",
      { additions: [{ key: "x", value: 1, more: 1 }] },
      "Type-change additions contains an invalid property entry.",
    ],
    [
      "a cycle",
      { additions: [{ key: "x", value: cycle }] },
      "Type-change additions contains an invalid property entry.",
    ],
    [
      "a key twice",
      { emptyRemovals: [{ key: "x" }, { key: "x" }] },
      "Type-change empty removals contains an invalid property entry.",
    ],
    [
      "both ways",
      { additions: [{ key: "x", value: 1 }], valuedRemovals: [{ key: "x" }] },
      "A type-change property cannot be added and removed together.",
    ],
    [
      "tags removed",
      { additions: [], valuedRemovals: [{ key: "tags" }] },
      "Protected note properties cannot be removed by a type change.",
    ],
    ["no list", { additions: {} }, "Type-change additions must be an array."],
    ["another kind", { kind: "x" }, "A coordinated type change requires a valid pure plan."],
    [
      "other evidence",
      { evidence: { ...plan.evidence, oldType: "x" } },
      "Type-change plan revision evidence is invalid.",
    ],
    [
      "no revision",
      { evidence: { ...plan.evidence, noteRevision: "" } },
      "Type-change plan revision evidence is invalid.",
    ],
  ])("%s", (_, altered, message) => {
    // The spread replaces whole members and leaves the shared `plan` as it was. That is why the
    // `tags` case also empties `additions`: only the removal is then left to refuse.
    const check = () => validateTypeChangePlan({ ...plan, ...altered });
    // Given an error object, `toThrow` wants the whole message to be equal; a plain string would
    // match any part of it.
    if (message) expect(check).toThrow(new TypeError(message));
    else expect(check).not.toThrow();
  });

  // The first row shows that the base options pass, so in each later row the one added or replaced
  // member must be what is refused.
  it.each([
    [{}, true],
    [{ changeOrigin: "x".repeat(193) }, false],
    [{ initialValues: { isbn: 1 } }, false],
    [{ initialValues: { title: "x" } }, false],
    [{ removalPolicy: "all" }, false],
  ])("options %j", (altered, valid) => {
    const given = {
      removalPolicy: "keep",
      noteRevision: () => "",
      currentDefinitionGenerations: () => ({}),
      ...altered,
    };
    const check = () => validateTypeChangeOptions(given);
    // `toBe` demands the same object back, not an equal copy.
    if (valid) expect(check()).toBe(given);
    else expect(check).toThrow("Coordinated type-change options are invalid.");
  });

  it("recognises a note that has changed already", () => {
    // `evidence` holds the note as it was before the change, and `undefined` in `changes` stands
    // for a removed key.
    const evidence = { evidence: { ...plan.evidence, frontmatter: { title: "A", updated: "1", old: [1] } } };
    const changes = { type: "book", old: undefined };
    const matches = (current: object) =>
      frontmatterMatchesTypeChangeEvidence(current as Record<string, unknown>, evidence, changes);
    // `updated` may differ from the evidence, here "2" against "1", but the next line shows that
    // it may not be missing. The last one fails because `old` is still there.
    expect(matches({ type: "book", title: "A", updated: "2" })).toBe(true);
    expect(matches({ type: "book", title: "A" })).toBe(false);
    expect(matches({ type: "book", title: "A", updated: "2", old: [1] })).toBe(false);
  });
});

// An empty list and null mean different things: `note` has a valid chain without keys, while a
// loop, a missing parent or an undefined type gives null. `task` has keys although its chain is
// not valid.
it.each([
  ["note", true, []],
  ["task", false, ["status", "priority", "due", "repeat"]],
  ["novel", true, ["isbn", "author", "read", "tags", "constructor"]],
  ["loop", false, null],
  ["party", false, null],
  ["constructor", false, null],
])("the chain of %s", (type, valid, keys) => {
  expect(hasValidTypeChain(definitions, type)).toBe(valid);
  // An empty array is truthy, so `[]` becomes an empty set and only null stays null.
  expect(typePropertyKeys(definitions, type)).toEqual(keys && new Set(keys));
});
