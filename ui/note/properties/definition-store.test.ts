/*
 * Exercises the store of property definitions against a small file in memory, then the renaming of
 * choices against a test vault. DefinitionsFile parses its text anew for each read and does its
 * changes one after another, so tests can change the text behind the store's back or let calls
 * overlap. The first group looks at what ends up in the file, the second at the store's own copy:
 * when it is reloaded, kept or dropped. The last tests cover the choice of editor and renaming
 * across notes.
 */
import { beforeEach, describe, expect, it, vi } from "vitest";
import type { PlainObject } from "../../../shared/json/values";
import { noteText, openTestVault } from "../../vault/data-layer/test-vault";
import type { PropertyDefinition } from "./definition";
import { type PropertyDefinitionData, PropertyDefinitionStore } from "./definition-store";
import { editPropertyDefinition } from "./edit-definition";
import { isRenamingOptions, renameListOptionValues } from "./rename-option-values";

/** The definitions file with the queue that the data layer gives it. */
class DefinitionsFile implements PropertyDefinitionData {
  /**
   * Counts only changes made through changePropertyDefs, not registrations.
   */
  writes = 0;
  private queue: Promise<unknown> = Promise.resolve();

  constructor(public text: string) {}

  get map() {
    return JSON.parse(this.text) as Record<string, PropertyDefinition>;
  }
  async getPropertyDefs(): Promise<unknown> {
    // Reads don't wait in the queue, so they see the text as it is at that moment, even with
    // changes pending.
    return JSON.parse(this.text);
  }
  changePropertyDefs(change: (map: PlainObject) => boolean): Promise<PlainObject> {
    return this.inTurn(async () => {
      // Without a prototype, "constructor" is a key like any other in this map.
      const map: PlainObject = Object.assign(Object.create(null), this.map);
      // A change that returns false leaves the text untouched and isn't counted.
      if (change(map)) {
        this.writes += 1;
        this.text = JSON.stringify(map);
      }
      return map;
    });
  }
  registerPropertyDefs(map: Readonly<Record<string, PropertyDefinition>>) {
    return this.inTurn(async () => {
      const current = this.map;
      const added = Object.keys(map).filter((key) => !Object.hasOwn(current, key));
      // The current definitions are spread last and win, so registering never overwrites one; only
      // the keys that were new are returned.
      this.text = JSON.stringify({ ...map, ...current });
      return added;
    });
  }
  private inTurn<T>(work: () => Promise<T>): Promise<T> {
    const turn = this.queue.then(work);
    // The queue goes on from a copy with its failure swallowed, so a failed change rejects for its
    // own caller and the next one still runs.
    this.queue = turn.catch(() => {});
    return turn;
  }
}

let file: DefinitionsFile;
let store: PropertyDefinitionStore;
beforeEach(() => {
  file = new DefinitionsFile('{"mood":{"type":"list","label":"Mood","options":["High"],"showInFileBrowser":true}}');
  store = new PropertyDefinitionStore(file);
});

describe("changing property definitions", () => {
  it("edits a definition as it was last saved, also while that is on its way to the file", async () => {
    // Not awaited on purpose: the editor has to start from this definition before the file holds
    // it.
    void store.savePropertyDefinition("mood", { type: "list", label: "Spirits" });
    const edited = await editPropertyDefinition(
      "mood",
      { openPropertyConfigPanel: async (_, { key, def }) => ({ name: key, def }), showPromptDialog: async () => null },
      store,
    );
    // The saved definition replaces the old one whole, so the options from the file are gone.
    expect(edited?.def).toEqual({ type: "list", label: "Spirits" });
  });

  it("keeps the choices that notes elsewhere have got while somebody edits the others", async () => {
    await store.loadDefs();
    const edited = await editPropertyDefinition(
      "mood",
      {
        async openPropertyConfigPanel(_, { key }) {
          // Plays another writer that adds "Calm" after the editor has read the definition.
          file.text = file.text.replace('"High"', '"High","Calm"');
          return { name: key, def: { type: "list", options: [{ value: "Low" }] } };
        },
        showPromptDialog: async () => null,
      },
      store,
    );
    await store.savePropertyDefinition("mood", edited!.def as PropertyDefinition, edited!.seen);
    // "High" was seen by the editor and taken out, so it goes. "Calm" appeared later, so its
    // absence from the edit is no removal and it is added at the end.
    expect(file.map["mood"]).toEqual({ type: "list", options: [{ value: "Low" }, { value: "Calm" }] });
  });

  it("loses none of the changes that overlap", async () => {
    // All calls start before any has finished, so each must build on the file as the one before
    // left it.
    await Promise.all([
      store.savePropertyDefinition("isbn", { type: "text" }),
      store.registerPropertyDefinitions({ author: { type: "text" } }),
      store.saveBuiltinPropertyConfig("due", {
        columnWidth: "240.6",
        columnMinWidth: 0,
        format: "custom",
        customFormat: "  ",
      }),
      store.savePropertyDefinition("constructor", { type: "number", showInFileBrowser: true }),
      store.addListOptionFromEditor("mood", "high"),
      store.deletePropertyDefinition("nothing"),
    ]);
    // The width "240.6" is rounded to 241, while the zero width and the blank format are dropped.
    // "high" matches "High" and adds nothing. The number property loses its file browser flag, so
    // "mood" keeps its own.
    expect(file.map).toEqual({
      mood: { type: "list", label: "Mood", options: ["High"], showInFileBrowser: true },
      isbn: { type: "text" },
      author: { type: "text" },
      constructor: { type: "number" },
      $builtins: { version: 1, properties: { due: { columnWidth: 241, format: "custom" } } },
    });
    // The settings of built-in properties share the file but stay out of the snapshot; they are
    // read through their own method.
    expect(Object.keys(store.getPropertyDefinitionsSnapshot()).sort()).toEqual([
      "author",
      "constructor",
      "isbn",
      "mood",
    ]);
    expect(store.getBuiltinPropertyConfig("due")).toEqual({ columnWidth: 241, format: "custom" });
    // Empty settings remove the entry, and with the last entry the whole $builtins key goes.
    await store.saveBuiltinPropertyConfig("due", {});
    expect(file.map).not.toHaveProperty("$builtins");
  });

  it("shows one property in the file browser", async () => {
    await store.savePropertyDefinition("stage", { type: "list", showInFileBrowser: true });
    // Saving the flag on one property takes it from the one that had it.
    expect(file.map["mood"]).not.toHaveProperty("showInFileBrowser");
    expect(file.map["stage"]).toHaveProperty("showInFileBrowser", true);
  });

  it("adds a typed choice once, where that is allowed", async () => {
    // An existing choice is found regardless of case and outer blanks and is returned as stored.
    // That needs neither a write nor leave to add options.
    expect(await store.addListOptionFromEditor("mood", " HIGH ")).toEqual({ value: "High" });
    expect(file.writes).toBe(0);
    await expect(store.addListOptionFromEditor("mood", "Low")).rejects.toThrow("does not allow new options");
    await store.savePropertyDefinition("mood", { ...file.map["mood"], allowNewOptions: true });
    expect(await store.addListOptionFromEditor("mood", "Low")).toEqual({ value: "Low" });
    // The older choice keeps its plain text form beside the new object.
    expect(file.map["mood"]?.options).toEqual(["High", { value: "Low" }]);
  });

  // "PRIVATE" is refused as the built-in "Private", so a different letter case doesn't make a new
  // name.
  it.each([
    ["status", {}, "“Status” is a built-in property."],
    ["PRIVATE", {}, "“Private” is a built-in property."],
    ["$builtins", {}, "“$builtins” is kept by Quimbel."],
    ["a\nb", {}, "A property name can't contain a line break."],
    ["friend", { type: "reference", query: " " }, "Say which notes can be chosen."],
    ["odd", [], "The settings of the property “odd” are damaged."],
  ])("refuses %s before anything is written", async (key, definition, message) => {
    // The sound definition comes first, to show that one bad entry stops the whole registration
    // and not just its own part.
    const all = { fine: {}, [key]: definition as PropertyDefinition };
    await expect(store.savePropertyDefinition(key, definition as PropertyDefinition)).rejects.toThrow(message);
    await expect(store.registerPropertyDefinitions(all)).rejects.toThrow(message);
    expect(Object.keys(file.map)).toEqual(["mood"]);
  });
});

describe("the copy of the definitions", () => {
  it("moves its revision with the content, and keeps showing the old one until the new is there", async () => {
    await store.loadDefs();
    // With nothing changed, this call serves to read the current revision.
    const revision = store.markPropertyDefinitionsChanged();
    store.invalidateDefsCache();
    expect(Object.keys(store.getPropertyDefinitionsSnapshot())).toEqual(["mood"]);
    await store.loadDefs();
    // The reload brought the same content, so the revision stays.
    expect(store.markPropertyDefinitionsChanged()).toBe(revision);
    // Without an invalidation the next load keeps the copy it has and doesn't notice the new text.
    file.text = "{}";
    await store.loadDefs();
    expect(Object.keys(store.getPropertyDefinitionsSnapshot())).toEqual(["mood"]);
    store.invalidateDefsCache();
    await store.loadDefs();
    expect(store.markPropertyDefinitionsChanged()).toBeGreaterThan(revision);
  });

  it("gives what the file holds now to a load that a change overtook", async () => {
    const load = store.loadDefs();
    // The load is already under way here; it must not answer with the content from before the
    // invalidation.
    store.invalidateDefsCache();
    file.text = '{"later":{}}';
    expect(Object.keys(await load)).toEqual(["later"]);
  });

  it("takes nothing from a vault that was left meanwhile", async () => {
    const load = store.loadDefs();
    const save = store.savePropertyDefinition("isbn", { type: "text" });
    // With true the copy is emptied at once instead of shown until the next load, and the load and
    // save still running may not fill it again.
    store.invalidateDefsCache(true);
    await Promise.all([load, save]);
    expect(store.getPropertyDefinitionsSnapshot()).toEqual({});
    // The save was asked for before the vault was left, so it still reaches the file.
    expect(file.map).toHaveProperty("isbn");
  });
});

it("opens the editor that fits the property", async () => {
  file.text = '{"total":{"type":"rollup","label":"Total"}}';
  await store.loadDefs();
  const opened: unknown[] = [];
  const dialogs = {
    openPropertyConfigPanel: async (_: unknown, property: object) => {
      opened.push(property);
      return null;
    },
    showPromptDialog: async (options: object) => {
      opened.push(options);
      // A blank answer is not a cancelled one: the edit goes through, and the label falls back to
      // the property's name.
      return "  ";
    },
  };
  await editPropertyDefinition("due", dialogs, store);
  await editPropertyDefinition("new", dialogs, store);
  expect(await editPropertyDefinition("total", dialogs, store)).toEqual({
    name: "total",
    def: { type: "rollup", label: "total" },
  });
  // Only the rollup gets the plain prompt, with its present label filled in. The unknown "new"
  // starts as a text property.
  expect(opened).toMatchObject([
    { key: "due", builtin: true, def: { label: "Due", conditionalType: "date" } },
    { key: "new", builtin: false, def: { type: "text" } },
    { heading: "Edit rollup property", defaultValue: "Total" },
  ]);
});

it("gives all files the new value of a renamed choice, and passes over the one it can't change", async () => {
  // The last file has no id, a comment in its header, a number as a value and a property name in
  // decomposed Unicode, all of which renaming must cope with.
  const { data, fs, text } = await openTestVault({
    "A.md": noteText("a", "A", "", "mood: High\n"),
    "B.md": noteText("b", "B", "", "mood: Low\n"),
    "C.md": noteText("c", "C", "", "mood: High\n"),
    "D.md": noteText("d", "D", "", "mood: [High, Low]\n"),
    "Theirs.md": `---\nmood: High # mine\nstars: 5\n${"größe".normalize("NFD")}: L\n---\nText\n`,
  });
  // Makes each file step on C.md fail, while the other notes can be written.
  fs.beforeStep = ({ path }) => {
    if (path.includes("C.md")) throw new Error("No access");
  };
  vi.spyOn(console, "error").mockImplementation(() => {});
  const renaming = renameListOptionValues("mood", { High: "Great" }, data);
  // The flag is up as soon as the call returns, before anything is awaited, and down again once
  // the renaming ends, even with a failure in it.
  expect(isRenamingOptions()).toBe(true);
  // A, D and the file without an id are changed. B never had the choice, and the failure on C
  // doesn't keep D from its turn.
  expect(await renaming).toEqual({ changed: 3, failed: ["C"], reason: "No access" });
  expect(isRenamingOptions()).toBe(false);
  fs.beforeStep = null;
  // In a list only the matching item is replaced, and the note that failed keeps its old value.
  expect(data.listFiles().map(({ custom }) => custom?.["mood"])).toEqual([
    "Great",
    "Low",
    "High",
    ["Great", "Low"],
    "Great",
  ]);
  // Nobody has written in it, so it needs no id.
  expect(await text("Theirs.md")).toMatch(/^---\nmood: Great # mine\nstars: 5\n.*\n---\nText\n$/);
  // The header holds the number 5, yet it matches the key "5", so values are compared as text.
  expect(await renameListOptionValues("stars", { "5": "Best" }, data)).toMatchObject({ changed: 1 });
  expect(await text("Theirs.md")).toContain("stars: Best\n");
  // The name is found although the file spells it in decomposed form, and the rewritten line keeps
  // the file's spelling.
  expect(await renameListOptionValues("größe", { L: "Large" }, data)).toMatchObject({ changed: 1 });
  expect(await text("Theirs.md")).toContain(`${"größe".normalize("NFD")}: Large\n`);
  expect(await renameListOptionValues("mood", {}, data)).toMatchObject({ changed: 0 });
  await data.shutdown();
  vi.restoreAllMocks();
});
