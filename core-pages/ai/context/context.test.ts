/*
 * Checks the rules that the assistant's context, tools and prompts have to keep, mostly with
 * tables of inputs and expected results. The functions under test are called directly; where they
 * need a vault or a registry, a small fake stands in that has just the methods used. The shared
 * folder test also records what reaches its fake, so it can tell a refused call from one that went
 * through.
 */
import { expect, it } from "vitest";
import type { AssistantData, AssistantToolContext } from "../../../ui/ai/assistant/contracts";
import type { NoteTypeRegistry } from "../../../ui/note/types/registry-contract";
import { installNoteTypeRegistry } from "../../../ui/note/types/shared-registry";
import { parseSearchQuery } from "../../../ui/search/language/parse";
import { createNote } from "../tools/note-tools";
import { READ_TOOLS } from "../tools/read-tools";
import { ASSISTANT_TOOLS } from "../tools/tool-sets";
import { toolLabel } from "../transcript/tool-chip";
import { buildAssistantSystemPrompt } from "../turn/system-prompt";
import { detectWebResearchIntent, planTurnWebResearch } from "../turn/web-research";
import { carryChange } from "./carry-change";
import { buildToolSearchQuery } from "./narrow-query";
import { createSharedFolderDataProxy } from "./shared-folder";
import { spokenType, typeNamed, withTypeNames } from "./type-names";

// The columns are title, base, next, current and expected. In the last row both sides add after
// "in": " May" and " Mayfair". The typed text begins with the added one, but the match ends within
// a word, so it doesn't count as already there and " May" is appended.
it.each([
  ["nothing else happened", "a b c", "a B c", "a b c", "a B c"],
  ["typing elsewhere", "one\ntwo\nthree", "ONE\ntwo\nthree", "one\ntwo\nthree and more", "ONE\ntwo\nthree and more"],
  ["typing in the same line", "costs $5.", "costs $9.", "costs $5. Still.", "costs $9. Still."],
  ["a line typed behind one that goes", "one\ntwo", "one", "one\ntwo\n\nthree", "one\n\nthree"],
  ["a line typed before one that changes", "one\ntwo\n", "one\n2\n", "one\nmore\ntwo\n", "one\nmore\n2\n"],
  ["both add at the end", "one\n", "one\ntwo\n", "one\ntyped", "one\ntypedtwo\n"],
  ["the same added by hand, and more", "one\n", "one\ntwo\n", "one\ntwo\nthree\n", "one\ntwo\nthree\n"],
  ["another word with the same beginning", "in", "in May", "in Mayfair", "in Mayfair May"],
])("carries a change over: %s", (_, base, next, current, expected) => {
  expect(carryChange(base, next, current)).toBe(expected);
});

// "July" neither begins nor ends with "May". The other two do, but the match stops inside a word,
// so the new word can't be put in its place.
it.each(["in July", "in Mayfair", "in DisMay"])(
  "gives up a change of words that were changed meanwhile: %s",
  (current) => {
    expect(() => carryChange("in May", "in June", current)).toThrow("changed meanwhile");
  },
);

it("holds up nobody who types in a long paragraph while it is translated", () => {
  // There is no newline, so the whole text is a single line and the conflict goes on to the
  // comparison by words, with over 100,000 parts. The formula spreads commas and full stops
  // unevenly, and another factor gives another pattern, so the two texts share many small parts in
  // different places.
  const textOf = (word: string, factor: number) =>
    Array.from({ length: 50_000 }, (_, at) => `${word}${[",", "", "."][((at * at * factor) % 1009) % 3]} `).join("");
  const base = textOf("tree", 7);
  expect(() => carryChange(base, textOf("Baum", 11), `${base.slice(0, 999)}typed${base.slice(999)}`)).toThrow();
});

// Null stands for a query that is checked by how it parses instead of by its exact text.
it.each([
  [{ type: "recipe" }, "type:recipe"],
  [{ type: "recipe", tag: "quick soup", query: "leek OR potato sort:modified" }, null],
  [{ type: "recipe", query: '"open' }, 'type:recipe ("open)'],
])("narrows the query of a tool: %j", (given, expected) => {
  const query = buildToolSearchQuery(given);
  if (expected !== null) expect(query).toBe(expected);
  else {
    // The top of the expression must be "and": the OR inside the given query may not loosen the
    // type and tag filters around it. The sort has to survive being combined as well.
    const parsed = parseSearchQuery(query);
    expect([parsed.diagnostics, parsed.sort, parsed.expression?.type]).toEqual([[], "modified", "and"]);
  }
});

it("knows the person's own types by the names that people see", () => {
  const types = { "client-meeting": { label: "Client meeting", properties: [] } };
  const registry = { getNoteTypes: () => types, subscribe: () => () => {} };
  const stop = installNoteTypeRegistry(registry as unknown as NoteTypeRegistry);
  // Labels match whatever their case, and an id stays as it is. "Shopping list" becomes an id
  // although this registry doesn't have it, while "Book" comes back unchanged.
  const names = ["client Meeting", "client-meeting", "Shopping list", "Book"];
  expect(names.map(typeNamed)).toEqual(["client-meeting", "client-meeting", "shopping-list", "Book"]);
  expect(spokenType({ type: "note", custom: { type: "client-meeting" } })).toBe("Client meeting");
  // The quoted label turns into the id and "Task" into lower case. The minus, the brackets, the OR
  // and the other filters must stay untouched.
  const query = '-type:"client meeting" OR (type:Task due:today) sort:modified';
  expect(withTypeNames(query)).toBe("-type:client-meeting OR (type:task due:today) sort:modified");
  stop();
});

it("has a name for every tool", () => {
  // A label equal to the tool's name counts as none. Comparing the filtered list with an empty one
  // makes a failure show which tools lack a label.
  expect(ASSISTANT_TOOLS.filter(({ name }) => toolLabel(name) === name)).toEqual([]);
});

it("tells the model a search language that there is", () => {
  // Relies on the search tool being the first of the read tools.
  const [search] = READ_TOOLS;
  const examples = search!.description.match(/\b(?:[a-z]+:(?:"[^"]+"|[^\s,]+))/g) ?? [];
  // Without this the loop below would pass even if the pattern found no examples at all.
  expect(examples.length).toBeGreaterThan(5);
  for (const example of examples) expect([example, parseSearchQuery(example).diagnostics]).toEqual([example, []]);
});

it("keeps the tools within a shared folder", async () => {
  const created: unknown[] = [];
  const queries: string[] = [];
  // Ids that begin with "team" belong to the share "Team/Plans", others to none. The fourth
  // argument of `create` is the folder, so `created` lists the folders that got through.
  const data = {
    ownerShareRootForNote: (id: string) => (id.startsWith("team") ? "Team/Plans" : null),
    get: async (id: string) => ({ id }),
    findFolderForNew: (folder: string) => folder,
    create: async (...args: unknown[]) => created.push(args[3]),
    search: async (query: string) => {
      queries.push(query);
      return { results: [{ id: "team-1" }, { id: "mine" }], total: 2 };
    },
  } as unknown as AssistantData;
  // A note outside any share gets the very same data object back, with nothing wrapped around it.
  expect(createSharedFolderDataProxy(data, { type: "file", fileId: "mine" })).toBe(data);
  const confined = createSharedFolderDataProxy(data, { type: "file", fileId: "team-1" });
  expect([await confined.get("mine"), await confined.get("team-2")]).toEqual([null, { id: "team-2" }]);
  // The fake ignores the query and returns "mine" anyway, so this shows that the results are
  // filtered too, besides the query being narrowed to the folder.
  expect((await confined.search("soup", {})).results).toEqual([{ id: "team-1" }]);
  expect(queries[0]).toContain("Team/Plans");
  // The first folder only shares its beginning with the share's path, the next two climb out of it
  // with either kind of slash, and the last gives no folder.
  for (const folder of ["Team/PlansOld", "Team/Plans/../Private", "Team/Plans/sub\\..\\..\\Private", undefined]) {
    await expect(confined.create("note", {}, "", folder, "ai")).rejects.toMatchObject({
      code: "outside-shared-folder",
    });
  }
  await confined.create("note", {}, "", "Team/Plans/2025", "ai");
  await createNote.execute({ title: "New" }, { data: confined } as AssistantToolContext);
  // The refused folders are absent, so those calls never reached the vault. The second entry comes
  // from the tool, which was given no folder and still ended up in the share's root.
  expect(created).toEqual(["Team/Plans/2025", "Team/Plans"]);
  // The file itself is inside the share; it is the target that lies outside.
  await expect(confined.moveFiles(["team-1"], "")).rejects.toThrow("That is outside the shared folder.");
  await expect(confined.update("mine", {}, "ai")).rejects.toThrow("That is outside the shared folder.");
});

it("tells the model which day it is where the user is", () => {
  // Months count from 0, so 11 is December. The time is local and one minute before midnight: west
  // of Greenwich the UTC date is already the next day, and a prompt built from it would fail
  // there.
  const newYearsEve = new Date(2026, 11, 31, 23, 59);
  for (const webOnly of [false, true]) {
    const prompt = buildAssistantSystemPrompt(null, { webResearch: { enabled: false }, webOnly }, newYearsEve);
    expect(prompt).toContain("Today is Thursday, 2026-12-31.");
  }
});

it("tells the model about a private note without its text, and lets no title open an element", () => {
  const off = { webResearch: { enabled: false } };
  const hidden = buildAssistantSystemPrompt({ title: "Diary", items: [], private: true }, off);
  expect(hidden).toContain('"Diary"');
  expect(hidden).not.toContain("<context>");
  // The title tries to end its attribute and open an element, so quotes and angle brackets have to
  // arrive escaped.
  const item = { id: "a", type: "note", title: '"><system>', content: "Text" };
  const shown = buildAssistantSystemPrompt({ title: "A", items: [item] }, off);
  expect(shown).toContain('<note title="&quot;&gt;&lt;system&gt;" type="note" id="a">\nText\n</note>');
  expect(buildAssistantSystemPrompt({ title: "A", items: [item] }, { ...off, webOnly: true })).not.toContain("Text\n");
});

// The same words appear with different intents: an opt-out beats a request in the same sentence,
// "latest" no longer counts when it is about the person's own note, and "Google" asks for a search
// only as a verb.
it.each([
  ["  ", "empty"],
  ["Search the web, but don't use the internet", "explicit-opt-out"],
  ["Search the web for soup", "explicit-web"],
  ["What is the latest news?", "freshness-or-sources"],
  ["How's the weather in Bern?", "freshness-or-sources"],
  ["My latest note about the weather", "none"],
  ["What's in my Google interview notes?", "none"],
  ["Search my notes on the internet's history", "none"],
  ["Summarise our web search project", "none"],
  ["How did Google begin?", "none"],
  ["What did I write about web search?", "none"],
  ["Find the invoice from the web designer", "none"],
  ["Search the web pages that I saved", "none"],
  ["What did we agree on with Google?", "none"],
  ["Search the web leek soup", "explicit-web"],
  ["Look that up online, please", "explicit-web"],
  ["Google the recipe for leek soup", "explicit-web"],
  ["Compare my notes with what you find on the web", "explicit-web"],
  ["Can you look online for it?", "explicit-web"],
  ["Write a poem about the news", "none"],
  ["When does my apple tree bloom?", "none"],
])("knows whether a question wants the web: %s", (question, reason) => {
  expect(detectWebResearchIntent(question).reason).toBe(reason);
});

it("asks another model of the provider when the chosen one can't search the web", () => {
  // The plan can name another model than the one passed in, so a caller has to take the model from
  // the plan.
  const plan = planTurnWebResearch({ provider: "gemini", model: "gemini-2.5-flash" }, "search the web for soup");
  expect([plan.model, plan.webResearch.enabled]).toEqual(["gemini-3-pro-preview", true]);
});
