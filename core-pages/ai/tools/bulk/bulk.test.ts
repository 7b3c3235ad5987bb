/*
 * Checks bulk edits from the single operation up to the whole tool. The first tests apply or
 * validate operations without a vault. The later ones plan and execute against the notes in memory
 * that vaultOf provides, whose texts a test can change between the question and the writing. The
 * answers are compared as the text that the model would get.
 */
import { expect, it } from "vitest";
import type { AssistantData, AssistantNote, AssistantToolContext } from "../../../../ui/ai/assistant/contracts";
import { joinToolAnswer } from "../../../../ui/ai/assistant/withhold-notes";
import { withMeantValues } from "./meant-values";
import { applyVaultOperations, diffFieldMaps, type VaultOperation, validateVaultOperations } from "./operations";
import { planVaultAction } from "./plan";
import { vaultAction } from "./vault-action";

/**
 * Returns the body and only those fields that differ afterwards, by their new value. A removed
 * field is listed as undefined. The fields are compared with the map that went in, which works
 * because applying operations copies it.
 */
const edit = (fields: Record<string, unknown>, body: string, ...operations: VaultOperation[]) => {
  const view = new Map(Object.entries(fields));
  const next = applyVaultOperations({ fields: view, body }, operations);
  return {
    ...Object.fromEntries(diffFieldMaps(view, next.fields).map((change) => [change.field, change.new])),
    body: next.body,
  };
};

it.each<[string, VaultOperation, object]>([
  ["a list from JSON text", { op: "frontmatter_set", field: "tags", value: '["a","b"]' }, { tags: ["a", "b"] }],
  ["a list from one word", { op: "frontmatter_set", field: "tags", value: "a" }, { tags: ["a"] }],
  ["a number that stays one", { op: "frontmatter_set", field: "count", value: "4" }, { count: 4 }],
  ["yes or no", { op: "frontmatter_set", field: "private", value: "true" }, { private: true }],
  ["a field that goes", { op: "frontmatter_delete", field: "mood" }, { mood: undefined }],
  ["a new name", { op: "frontmatter_rename", field: "mood", newField: "state" }, { mood: undefined, state: "good" }],
  ["a name that isn't there", { op: "frontmatter_rename", field: "no", newField: "state" }, {}],
  ["patterns in texts alone", { op: "frontmatter_regex", field: "*", find: "o+", replace: "0" }, { mood: "g0d" }],
  ["dollars as they are", { op: "body_replace", find: "$5.", replace: "$$x$$" }, { body: "costs $$x$$ $50" }],
  ["captures", { op: "body_regex", find: "\\$(\\d+)", replace: "€$1" }, { body: "costs €5. €50" }],
])("edits many notes alike: %s", (_, operation, expected) => {
  // The pattern "o+" would also hit the "oo" in id and calendarEventKey, so the "*" case shows
  // that protected fields are passed over. Tags and count are skipped for not being text. In "$5."
  // the dot is literal, so "$50" stays, whereas the captures case changes both amounts.
  const fields = { tags: ["x"], count: 3, mood: "good", id: "oo", calendarEventKey: "oo" };
  expect(edit(fields, "costs $5. $50", operation)).toEqual({ body: "costs $5. $50", ...expected });
});

it("writes numbers and ticks as such, also where a note doesn't have the property yet", () => {
  const definitions = { Rating: { type: "number" }, Paid: { type: "checkbox" }, Phone: { type: "text" } };
  // The first three follow their definitions, so "555" stays text for Phone. New, Ready and Code
  // have none and are judged by their text: "12.5" becomes a number, but "007" doesn't, since 7 is
  // written "7". The built-in due stays text although "2026" looks like a number.
  const values = { Rating: "5", Paid: "yes", Phone: "555", New: "12.5", Ready: "false", Code: "007", due: "2026" };
  const operations = Object.entries(values).map(([field, value]) => ({ op: "frontmatter_set", field, value }) as const);
  expect(edit({}, "", ...withMeantValues(operations, definitions))).toEqual({
    ...{ Rating: 5, Paid: true, Phone: "555", New: 12.5, Ready: false, Code: "007", due: "2026", body: "" },
  });
});

it.each([
  [[], "operations must be a non-empty array."],
  [[{ op: "delete_all" }], 'Invalid operation "delete_all"'],
  [[{ op: "frontmatter_set", field: "id", value: "x" }], 'Cannot modify protected field "id".'],
  [[{ op: "frontmatter_set", field: "locked", value: "1" }], 'Cannot modify protected field "locked".'],
  [[{ op: "frontmatter_rename", field: "a", newField: "created" }], 'Cannot rename to protected field "created".'],
  [[{ op: "body_regex", find: "(" }], 'Invalid regex "("'],
  [[{ op: "body_replace", replace: "x" }], "needs a text to find"],
])("refuses %j before anything is searched", (operations, message) => {
  // A string given to toThrow needs to be only a part of the message, so the list of valid
  // operations that follows "delete_all" isn't repeated above.
  expect(() => validateVaultOperations(operations)).toThrow(message);
});

function vaultOf(bodies: Record<string, string>) {
  const updated: string[] = [];
  const notes = new Map(Object.entries(bodies));
  const data = {
    // Pays no heed to the filter: every note that exists at the time of the call is found, with
    // its id as title.
    search: async () => ({ results: [...notes.keys()].map((id) => ({ id, title: id })), total: notes.size }),
    get: async (id: string): Promise<Partial<AssistantNote>> => ({
      id,
      type: "note",
      title: id,
      subdir: "",
      content: notes.get(id)!,
      frontmatter: {},
      customProperties: {},
    }),
    assertMayChange() {},
    async update(id: string, { body }: { body?: (current: string) => string }) {
      // The callback gets the text as it is now, not as it was when the plan was made. The test of
      // notes that went on meanwhile rests on this.
      notes.set(id, body?.(notes.get(id)!) ?? "");
      updated.push(id);
      return id;
    },
  } as unknown as AssistantData;
  const context: AssistantToolContext = { data, workspaceContext: { kind: "personal" }, sessionId: "tab" };
  return { data, context, notes, updated };
}

it("writes what was shown, into notes that went on meanwhile, and leaves those that changed in the same place", async () => {
  const { context, notes, updated } = vaultOf({ a: "old words", b: "old words", c: "old words" });
  const input = { filter: "", operations: [{ op: "body_replace", find: "old", replace: "new" }] };
  // Has to come before the texts change, as it fixes which notes are meant and what is replaced in
  // them. Note a then gains text after the place, b loses the place itself, and d is new, so only
  // a and c are written and b is reported.
  const preparation = await vaultAction.prepare!(input, context);
  notes.set("a", "old words. Typed.");
  notes.set("b", "odd words");
  notes.set("d", "old, and written after the question");
  const answer = joinToolAnswer(await vaultAction.execute(input, context, preparation)).content;
  expect(Object.fromEntries(notes)).toEqual({
    a: "new words. Typed.",
    b: "odd words",
    c: "new words",
    d: "old, and written after the question",
  });
  expect(updated).toEqual(["a", "c"]);
  expect(answer).toContain("3 files matched, 2 updated successfully.\n1 write errors:\n  - b: ");
});

it("leaves notes as they are whose title would be gone", async () => {
  const { context, updated } = vaultOf({ a: "words" });
  // The notes here have an empty frontmatter, so the title that is deleted comes from the note's
  // own title.
  const input = { filter: "", operations: [{ op: "frontmatter_delete", field: "title" }] };
  const answer = joinToolAnswer(await vaultAction.execute(input, context)).content;
  expect([updated, answer]).toEqual([[], expect.stringContaining("0 will change")]);
  expect(answer).toContain("- a: A note can't be without a title.");
});

it.each([
  ["due", "2026-12-31", true],
  ["due", "tomorrow", false],
  ["remindAt", "2026-12-31T17:00", true],
  ["remindAt", "Friday 5", false],
  ["repeat", '{"enabled":true,"frequency":"weekly","start":"2026-12-31"}', true],
  ["repeat", "weekly", false],
])("gives a task only what it will keep to: %s %s", async (field, value, isKept) => {
  const { data } = vaultOf({ a: "words" });
  const { get } = data;
  // The same vault, except that every note reads as a task, because values are checked in this way
  // for tasks alone.
  const tasks = { ...data, get: async (id: string) => ({ ...(await get(id))!, type: "task" }) };
  const { changes, errors } = await planVaultAction("", [{ op: "frontmatter_set", field, value }], tasks);
  // A refused value doesn't make planning throw. It moves the note from the changes to the errors,
  // so the pair is either 1 and 0 or 0 and 1.
  expect([changes.length, errors.length]).toEqual(isKept ? [1, 0] : [0, 1]);
});

it("changes nothing where the filter has another name", async () => {
  const { context } = vaultOf({ a: "" });
  // The text stands under "query". Taking the absent filter for an empty one would find every note
  // in this vault and mark them all as done.
  const input = { query: "b", operations: [{ op: "frontmatter_set", field: "status", value: "done" }] };
  await expect(vaultAction.prepare!(input, context)).rejects.toThrow("filter is missing");
});

it("refuses a filter that finds too much", async () => {
  // One more than the limit. The operations can be empty, since the count is checked before any
  // note is read.
  const { data } = vaultOf(Object.fromEntries(Array.from({ length: 501 }, (_, index) => [`n${index}`, ""])));
  await expect(planVaultAction("", [], data)).rejects.toThrow("Filter matched 501 files (limit is 500).");
});
