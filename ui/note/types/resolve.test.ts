/*
 * Checks how a type name and the vault's definitions become a resolved type, which changes of type
 * a note may make, and what a type picker offers. Definitions with faults must still give a usable
 * answer, with the faults listed in `problems`. Names such as “constructor” and “toString” recur
 * because a careless lookup would find them on any object.
 */
import { describe, expect, it } from "vitest";
import type { NoteTypeDefinitions } from "./note-type";
import { resolveNoteType } from "./resolve";
import { checkNoteTypeTransition } from "./transitions";
import { noteTypeFieldOptions } from "./type-field-options";

/**
 * Shared by the cases below. `loans` counts notes that point to a book through `lentBook`, and
 * `city` reads `town` by way of `publisher`, so both depend on another property.
 */
const propertyDefinitions = {
  isbn: { type: "text" },
  author: { type: "text" },
  constructor: { type: "text" },
  publisher: { type: "reference", query: "type:publisher" },
  loans: { type: "rollup", via: { property: "lentBook" }, calc: "count" },
  lentBook: { type: "reference", query: "type:book" },
  city: { type: "lookup", path: ["publisher", "town"] },
  secret: { type: "text", hidden: true },
  total: { type: "calculated", expression: "1" },
} as const;

function resolve(type: string, definitions: Record<string, object>) {
  // Adds a label and an empty property list, so a case states just what matters to it.
  const all = Object.fromEntries(
    Object.entries(definitions).map(([name, own]) => [name, { label: name, properties: [], ...own }]),
  );
  return resolveNoteType(type, { definitions: all as NoteTypeDefinitions, propertyDefinitions });
}
const codes = (type: ReturnType<typeof resolve>) => type.problems.map((problem) => problem.code);

describe("a custom type", () => {
  it("inherits properties in place, folder and template, but never icon and colour", () => {
    // “novel” repeats `author` from “book”. The entry keeps its second place, its origin “book”
    // and `header`, and gains `create` and a trimmed label.
    const novel = resolve("novel", {
      book: {
        icon: "📕",
        folder: "books",
        template: "Book",
        properties: [{ key: "isbn", create: true }, { key: "author", header: true }, { key: "constructor" }],
      },
      novel: { extends: "book", folder: null, properties: [{ key: "author", create: true, headerLabel: " By " }] },
    });
    expect(novel.chain).toEqual(["note", "book", "novel"]);
    expect(novel.properties).toEqual([
      { key: "isbn", create: true, from: "book" },
      { key: "author", create: true, from: "book", header: true, headerLabel: "By" },
      { key: "constructor", create: false, from: "book" },
    ]);
    expect(novel.createFields.map((entry) => entry.key)).toEqual(["isbn", "author"]);
    expect(novel.headerProperties.map((entry) => entry.key)).toEqual(["author"]);
    // A folder of null is a choice and replaces “books”, while the template, not mentioned, is
    // inherited. The icon is the one of “note”, not the 📕 of “book”.
    expect(novel).toMatchObject({ folder: null, template: "Book", icon: "note", problems: [], behavioralType: "note" });
    expect(Object.isFrozen(novel.properties[0])).toBe(true);
  });

  // In the cycle, a leads to b and b back to a. The walk stops there, names a as the parent at
  // fault and lists the chain from the root down: note, b, a. An empty parent counts as none and
  // is no problem.
  it.each([
    ["a cycle", { a: { extends: "b" }, b: { extends: "a" } }, ["note", "b", "a"], "cycle", "a"],
    ["a built-in parent", { a: { extends: "event" } }, ["note", "a"], "behavioural-parent", "event"],
    ["a missing parent", { a: { extends: "constructor" } }, ["note", "a"], "unknown-parent", "constructor"],
    ["no parent", { a: { extends: "" } }, ["note", "a"], undefined, undefined],
  ])("goes on with the chain it has: %s", (_, definitions, chain, code, parent) => {
    const type = resolve("a", definitions);
    expect(type.chain).toEqual(chain);
    expect(type.problems.map((problem) => [problem.code, problem.parent])).toEqual(code ? [[code, parent]] : []);
    // A fault in the ancestry doesn't stop people from making notes of the type.
    expect(type.creatable).toBe(true);
  });

  it("reports a chain that reaches the limit", () => {
    const chainOf = (length: number) =>
      resolve(
        "t0",
        Object.fromEntries(Array.from({ length }, (_, i) => [`t${i}`, i + 1 < length ? { extends: `t${i + 1}` } : {}])),
      );
    expect(codes(chainOf(63))).toEqual([]);
    expect(codes(chainOf(64))).toEqual(["resolution-limit"]);
  });

  it("leaves out what it can't have and says why", () => {
    const type = resolve("book", {
      book: {
        properties: [
          { key: "" },
          { key: "created" },
          { key: "toString" },
          { key: "secret" },
          { key: "total" },
          { key: "loans", create: true },
          { key: "city" },
        ],
      },
    });
    expect(type.properties).toEqual([]);
    // Worked-out properties are listed apart from the stored ones. Both stay in spite of their
    // problems: `loans` loses just the wish to be asked for, and `city` lacks its `publisher`.
    expect(type.derivedProperties.map((entry) => [entry.key, entry.kind])).toEqual([
      ["loans", "rollup"],
      ["city", "lookup"],
    ]);
    // Seven keys give six messages, in the order of the keys, because `total` is left out without
    // one.
    expect(type.problems.map((problem) => problem.message)).toEqual([
      "One of its properties has no name.",
      "Types can't have the property “created”.",
      "There is no property “toString” any more.",
      "Types can't have the property “secret”.",
      "“loans” is worked out by itself, so new notes can't ask for it.",
      "“city” takes its value by way of “publisher”, which “book” doesn't have.",
    ]);
    // `lentBook` points to books, so the same count that suits “book” makes no sense on “film”.
    const film = resolve("film", { film: { properties: [{ key: "loans" }] } });
    expect(film.problems.map((problem) => problem.message)).toEqual([
      "“loans” counts notes that lead to notes of the type “book”, not “film”.",
    ]);
  });
});

describe("a built-in type", () => {
  it("takes what the vault overrides", () => {
    const task = resolveNoteType("task", {
      propertyDefinitions,
      builtinOverrides: {
        task: {
          folder: null,
          color: "#112233",
          properties: [
            { key: "due", header: false },
            { key: "isbn", create: true },
          ],
        },
      },
    });
    expect(task).toMatchObject({ label: "Task", chain: ["task"], folder: null, icon: "task", color: "#112233" });
    // Overrides are merged into the built-in list: `due` keeps its place and `isbn`, which is new,
    // goes to the end.
    expect(task.properties.map((entry) => entry.key)).toEqual(["status", "priority", "due", "repeat", "isbn"]);
    // `due` was taken out of the header by its override, and `isbn` never asked to be there.
    expect(task.headerProperties.map((entry) => entry.key)).toEqual(["status", "priority", "repeat"]);
    expect(task.createFields.map((entry) => entry.key)).toEqual(["isbn"]);
  });

  // An empty or missing name means “note”. An unknown name is kept as it is and marked unknown.
  it.each([
    ["", "note", true, []],
    [undefined, "note", true, []],
    ["constructor", "constructor", false, ["unknown-type"]],
  ])("answers for any name: %s", (name, label, known, problems) => {
    const type = resolveNoteType(name, {});
    expect(type.name).toBe(label);
    expect(type.unknown).toBe(!known);
    expect(codes(type)).toEqual(problems);
  });
});

// An unknown type such as “lost” may be left but not entered. “event” and “recipe” are closed to
// this kind of change, though keeping “event” as it is counts as unchanged. “book” is known
// through `customTypes`.
it.each([
  ["note", "task", "generic", null],
  ["note", "book", "generic", null],
  ["lost", "note", "generic", null],
  ["event", "event", "unchanged", null],
  ["event", "note", "specialized", "specialized-source"],
  ["note", "recipe", "specialized", "specialized-destination"],
  ["note", "constructor", "forbidden", "unknown-destination"],
  ["", "note", "forbidden", "invalid-type"],
])("changes %s to %s: %s", (from, to, mode, reason) => {
  const allowed = mode === "generic" || mode === "unchanged";
  expect(checkNoteTypeTransition(from, to, { customTypes: ["book"] })).toMatchObject({ mode, reason, allowed });
});

it("offers a type picker what the note can become", () => {
  const registry = {
    getNoteTypes: () => ({ zine: { label: "Zine", properties: [] }, book: { label: "Book", properties: [] } }),
    // Reading `registry` inside its own definition works because the function runs after the
    // object exists.
    resolve: (name = "note") => resolveNoteType(name, { definitions: registry.getNoteTypes() }),
  };
  const lost = noteTypeFieldOptions("lost", { registry });
  // The unknown value of the note comes first, so that the picker can show it.
  expect(lost.options.slice(0, 2)).toEqual(["lost", "note"]);
  // Custom types come last and sorted, although “zine” was defined before “book”.
  expect(lost.options.slice(-2)).toEqual(["book", "zine"]);
  expect(lost.optionLabels["lost"]).toBe("lost (unknown)");
  expect(lost.optionGroups.map((group) => group.label)).toEqual(["Current value", "Built-in types", "Custom types"]);
  // A note that is an event can't become anything else here, so its own type is the one option.
  expect(noteTypeFieldOptions("event", { registry })).toMatchObject({ options: ["event"], readOnly: true });
});
