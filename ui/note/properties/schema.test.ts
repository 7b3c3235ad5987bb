import { afterEach, describe, expect, it, vi } from "vitest";
import { nextTurn } from "../../../shared/fs/next-turn";
import { createNoteTypeRegistry } from "../types/registry";
import type { PropertyDefinitions } from "./definition";
import { PropertyDefinitionStore } from "./definition-store";
import { derivedDependencies } from "./derived-values";
import {
  detectUnregisteredProperties,
  inferPropertyDefinition,
  inferPropertyDefinitions,
  inferPropertyType,
} from "./infer";
import { buildNotePropertySchema, notePropertyField } from "./schema";
import { installPropertyServices, type PropertyServices } from "./services";

/**
 * Numbers stand here as text or empty, as a settings file may hold them. `pages` drives several
 * results: 600 is above 500 and turns bold, and half of it is 300.
 */
const definitions: PropertyDefinitions = {
  isbn: { type: "text", label: "ISBN" },
  mood: { type: "list", options: ["good", { value: "bad", icon: "emoji:🙁", bg: "#101010" }], allowNewOptions: true },
  pages: {
    type: "number",
    min: "1",
    max: "",
    conditionalFormatting: { rules: [{ operator: "gt", value: "500", value2: "", style: { bold: true } }] },
  },
  half: { type: "calculated", expression: "pages / 2" },
  readers: { type: "rollup", via: { property: "readBook" }, calc: "count" },
  readBook: { type: "reference", query: "type:book" },
};

/**
 * Does nothing until a vault is opened. The hook calls it through an arrow function, because
 * `openVault` puts a new function here each time. Tests without a vault call the previous one
 * again, so it has to bear repeated calls.
 */
let uninstall = () => {};
afterEach(() => uninstall());

/**
 * Opens the vault and returns its registry. What a test passes in `services` is spread last and
 * replaces the defaults, but the registry still rests on the store made here. The functions that
 * write definitions are empty, so nothing is kept.
 */
async function openVault(services: Partial<PropertyServices> = {}) {
  const store = new PropertyDefinitionStore({
    getPropertyDefs: async () => ({
      ...definitions,
      $builtins: {
        version: 1,
        properties: { due: { format: "long" }, status: { optionColors: { done: { color: "#0a0" } } } },
      },
    }),
    changePropertyDefs: async () => ({}),
    registerPropertyDefs: async () => [],
  });
  const registry = createNoteTypeRegistry({
    data: {
      getNoteTypeDefs: async () => ({
        definitions: { book: { label: "Book", properties: [{ key: "pages" }, { key: "isbn" }, { key: "readers" }] } },
      }),
    },
    customProperties: store,
    markPropertyDefinitionsChanged: () => store.markPropertyDefinitionsChanged(),
  });
  await registry.ensureLoaded();
  uninstall = installPropertyServices({
    store,
    currentTheme: () => "light",
    calculations: {
      createDerivedValueResolver: () => undefined,
      // Ignores the expression and always halves `pages`. It reads the value through `getValue`,
      // so the test also covers how the schema hands values to a calculation.
      evaluateCalculatedProperty: (_, __, { getValue }) => {
        const value = Number(getValue("pages")) / 2;
        return { ok: true, value, display: String(value), error: null };
      },
    },
    relations: {
      // Hands the stored definition back as the resolved relation. That is how `readBook`, the
      // property in its `via`, gets into the dependencies expected below.
      resolveDerivedSpec: (definition) => definition as { kind: "rollup"; via: { property: string } },
      derivedValueType: () => "number",
      derivedDisplayText: (result) => String(result?.value),
      collectFormulaRelations: () => [],
    },
    derivedValues: { evaluateDerived: (id) => ({ readers: { status: "ok", value: 3, ids: [id, "n2"] } }) },
    mealPlanningSlots: () => ["breakfast", "dinner"],
    ...services,
  });
  return registry;
}
const keys = (schema: { rows: readonly { key: string }[] }) => schema.rows.map((row) => row.key);

describe("the properties of a note", () => {
  it("can be filled in when somebody gave them to its type, and can't be removed before", async () => {
    const noteTypeRegistry = await openVault();
    const book = { frontmatter: { type: "book", isbn: "1" }, noteTypeRegistry };
    // The type lists `pages` but the note lacks it, so the row appears only on request and has
    // nothing to remove. `isbn` is held and can go.
    const { byKey } = buildNotePropertySchema({ ...book, withEmptyTypeProperties: true });
    expect([byKey.get("pages"), byKey.get("isbn")]).toMatchObject([
      { type: "number", removable: false },
      { removable: true },
    ]);
    expect(buildNotePropertySchema(book).byKey.has("pages")).toBe(false);
  });

  it("stand in the order of title, type, the person's choice, the type's, the note's", async () => {
    const noteTypeRegistry = await openVault();
    const schema = buildNotePropertySchema({
      noteTypeRegistry,
      frontmatter: {
        id: "n1",
        title: "Dune",
        type: "book",
        zebra: 1,
        due: "2026-01-01",
        isbn: "x",
        pages: 600,
        created: "2020",
      },
      savedOrder: ["due", "title", "missing"],
    });
    // `title` stays first although the saved order puts `due` before it, and `missing` makes no
    // row. `pages` precedes `isbn` as in the type, not as in the note. Computed rows come last,
    // even `readers`, which the type lists too. `id` and `created` get no row.
    expect(keys(schema)).toEqual(["title", "type", "due", "pages", "isbn", "zebra", "half", "readers"]);
    expect(schema.byKey.get("due")).toMatchObject({
      type: "formatted-date",
      dateFormat: "long",
      configurable: true,
      removable: true,
      editable: false,
    });
    // The stored "1" has to arrive as the number 1.
    expect(schema.byKey.get("pages")).toMatchObject({ type: "number", min: 1, conditionalStyle: { bold: true } });
    expect(schema.byKey.get("half")).toMatchObject({ classification: "calculated", calculatedResult: { value: 300 } });
    expect(schema.byKey.get("readers")).toMatchObject({
      derivedRelation: "rollup",
      calculatedResult: { value: 3, display: "3" },
    });
    expect(schema.byKey.get("zebra")).toMatchObject({ type: "number", label: "zebra" });
    expect(schema.byKey.get("type")?.options).toContain("book");
    // Keys without a row are classified too. `constructor` must be unknown, or a member that every
    // object inherits would pass for a property.
    expect(schema.classifyKey("created")).toBe("unsupported");
    expect(schema.classifyKey("constructor")).toBe("unknown");
    expect(derivedDependencies("n1", "book", { registry: noteTypeRegistry })).toMatchObject({
      active: true,
      ready: true,
      ids: new Set(["n1", "n2"]),
      rollupProperties: new Set(["readBook"]),
    });
  });

  // The brackets around `__proto__` make it a key of the note's own; written plainly, it would
  // address the prototype instead. `half` is added to each expected list, since it is computed
  // even for notes without `pages`.
  it.each([
    ["a plain note", "note", { title: "A" }, ["title"]],
    ["a note that says so", "note", { title: "A", type: "note", tags: [] }, ["title", "type", "tags"]],
    [
      "a habit",
      "habit",
      { type: "habit", due: "x", habitUnit: "km", status: "paused", location: "Rome" },
      ["title", "type", "status", "location"],
    ],
    [
      "keys of any name",
      "note",
      { constructor: "a", ["__proto__"]: "b", calendarId: "c" },
      ["title", "constructor", "__proto__"],
    ],
  ])("fit its type: %s", async (_, noteType, frontmatter, expected) => {
    await openVault();
    expect(keys(buildNotePropertySchema({ noteType, frontmatter }))).toEqual([...expected, "half"]);
  });

  it.each([
    ["flashcard", "state", "Review state", "read-only"],
    ["note", "state", "state", "addressable"],
    ["recipe", "difficulty", "difficulty", "addressable"],
    ["event", "duration", "duration", "addressable"],
    // Under this name, its text is written into a note.
    ["note", "content", "content", "read-only"],
  ])("are the application's only where it fills them: in a %s, %s", async (noteType, key, label, classification) => {
    const noteTypeRegistry = await openVault();
    const options = { noteType, frontmatter: { type: noteType, [key]: "x" }, noteTypeRegistry };
    const shown = { label, classification };
    // The whole schema and the search for a single field have to agree, or a panel and a lone
    // field would treat the same key differently.
    expect(buildNotePropertySchema(options).byKey.get(key)).toMatchObject(shown);
    expect(notePropertyField(key, options)).toMatchObject(shown);
  });

  it("can't be written where someone else writes them", async () => {
    await openVault();
    const event = { type: "event", title: "Call", start: "2026-01-01", allDay: true, mood: "good" };
    const managed = buildNotePropertySchema({
      noteType: "event",
      frontmatter: event,
      customValues: { calendarManaged: true },
    });
    // The calendar's own fields are closed, while `mood`, which somebody added, can still be
    // written. With `readOnly` for the whole note, not even that remains.
    expect([...managed.addressable.keys()]).toEqual(["mood"]);
    expect(managed.byKey.get("start")).toMatchObject({
      type: "formatted-date",
      classification: "policy-managed",
      readOnly: true,
    });
    expect(managed.byKey.get("type")).toMatchObject({ readOnly: true, options: ["event"] });
    expect(buildNotePropertySchema({ noteType: "event", frontmatter: event, readOnly: true }).addressable.size).toBe(0);
  });

  it("show without the settings that somebody mistyped in the file", async () => {
    const mistyped = {
      n: { type: "number", label: {}, decimals: 500 },
      r: { type: "reference", query: 5 },
      l: { type: "list", options: [{ value: "a", label: {} }] },
    };
    // Only the reading function is given, hence the cast. The definitions are loaded before the
    // schema is built, because building it doesn't wait.
    const store = new PropertyDefinitionStore({ getPropertyDefs: async () => mistyped } as never);
    await store.loadDefs();
    await openVault({ store });
    // The first row is the title, which appears although the note has none. Each damaged setting
    // falls back alone: a label to the key or value, the query to all notes, the decimals to 0.
    // `toFixed` would throw at 500.
    expect(buildNotePropertySchema({ frontmatter: { n: 1, r: "", l: "a" } }).rows.slice(1)).toMatchObject([
      { label: "n", decimals: 0 },
      { referenceQuery: "type:note" },
      { optionLabels: { a: "a" } },
    ]);
  });

  // A list with one entry can use the field of its kind, but two numbers or two choices need a
  // list. References take several as they are.
  it.each([
    ["mood", "good", "list-select"],
    ["mood", ["good"], "list-select"],
    ["mood", ["good", "bad"], "list"],
    ["pages", [120], "number"],
    ["pages", [120, 140], "list"],
    ["readBook", "[[Dune]]", "reference"],
    ["readBook", ["[[Dune]]", "[[Emma]]"], "reference"],
  ])("have room for each value that a note holds: %s, %j", async (key, value, type) => {
    await openVault();
    expect(notePropertyField(key, { frontmatter: { [key]: value } })?.type).toBe(type);
  });

  it("are found one by one, held or not", async () => {
    await openVault();
    const options = { noteType: "habit", frontmatter: { slot: "brunch" } };
    // `brunch` is no slot of the meal plan, yet it is offered because the note holds it.
    expect(notePropertyField("slot", options)?.options).toEqual(["breakfast", "dinner", "brunch"]);
    expect(notePropertyField("status", options)?.options).toEqual(["", "active", "paused", "archived"]);
    // The short colour `#0a0` from the settings comes out written in full.
    expect(notePropertyField("status", options)?.optionColors).toEqual({ done: { color: "#00aa00" } });
    for (const key of ["title", "id", "habitUnit", "constructor", 7])
      expect(notePropertyField(key, options)).toBeNull();
    const note = { noteType: "habit", frontmatter: { type: "habit", isbn: 1, mood: "bad", due: "x", location: "" } };
    for (const [key, field] of buildNotePropertySchema({ ...note, mode: "field" }).byKey) {
      const isShown = !["title", "hidden", "unsupported"].includes(field.classification);
      // Comparing as JSON also checks the order of the fields, and treats one that is undefined
      // like one that is absent. Titles, hidden and unsupported keys are in the schema, but must
      // give null when asked for singly.
      expect(JSON.stringify([key, notePropertyField(key, note)])).toBe(JSON.stringify([key, isShown ? field : null]));
    }
    // The cast gets a wrong mode past the type check. It has to throw rather than pass for another
    // mode.
    expect(() => buildNotePropertySchema({ mode: "list" as "panel" })).toThrow(
      "Unknown note property schema mode: list",
    );
  });
});

describe("guessing a definition", () => {
  // Text that reads as a number counts as one beside real numbers, but "01234" stays text, as its
  // zero would be lost. Blank samples don't decide anything.
  it.each([
    [[true, false], "checkbox"],
    [[1, 2.5], "number"],
    [[1, "a"], "text"],
    [[52.5, "13.50"], "number"],
    [["01234"], "text"],
    [[], "text"],
    [["2026-01-31", " 2026-02-01T10:00 ", ""], "date"],
  ])("%j is %s", (samples, type) => {
    expect(inferPropertyType(samples)).toBe(type);
  });

  it("lets the window answer while it looks through many notes", async () => {
    // The real time is read before the clock is replaced. From then on each reading is 20 ms
    // later, so two notes take as long as many would.
    let now = performance.now();
    const clock = vi.spyOn(performance, "now").mockImplementation(() => (now += 20));
    let hasAnswered = false;
    // Queued before the search begins, so the flag tells whether the search let another turn in
    // before it ended.
    void nextTurn().then(() => {
      hasAnswered = true;
    });
    await detectUnregisteredProperties([{ custom: { film: 1 } }, { custom: { film: 2 } }], {});
    clock.mockRestore();
    expect(hasAnswered).toBe(true);
  });

  it("takes each choice once, and leaves known and built-in properties alone", async () => {
    // With the inner list there are 152 samples, of which at most 100 become choices.
    const many = Array.from({ length: 150 }, (_, i) => `v${i}`);
    const list = inferPropertyDefinition("Colour", [["Red", "red"], ...many], "list");
    expect(list.options).toHaveLength(100);
    expect(list.options?.[0]).toEqual({ value: "Red" });
    // Only `read` is left over: `isbn` is defined already, and the others are built in or kept by
    // the application.
    const header = { id: "1", title: "A", status: "done", isbn: 5, read: true, calendarId: "x" };
    expect(inferPropertyDefinitions(header, definitions)).toEqual({ read: { type: "checkbox", label: "read" } });
    // `year` also stands at the top level here, but `innerKeys` marks it as part of `film`, so it
    // isn't suggested.
    const nested = { custom: { film: { year: 1 }, year: 1, isbn: 1 }, innerKeys: ["year"] };
    expect((await detectUnregisteredProperties([nested], definitions)).map(({ key }) => key)).toEqual(["film"]);
    // A checkbox value and a text under one key leave only text as the type for both. The record
    // without `custom` adds nothing and must not fail.
    expect(
      await detectUnregisteredProperties([{ custom: header }, { custom: { read: "x" } }, {}], definitions),
    ).toEqual([{ key: "read", values: [true, "x"], count: 2, suggestedType: "text" }]);
  });
});
