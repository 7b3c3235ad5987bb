/*
 * Checks that undoing an action of the assistant takes back its own changes and keeps what others
 * wrote. Most tests open a test vault, let the assistant write under the source "ai-x", write as
 * the user before, between or after, then call revertAiAction for action "x" and compare what is
 * left. They pass the data layer itself as the ports, with deleteNote mapped to delete_ and
 * removeProperties doing nothing. The first test uses handmade ports to see the order of calls,
 * and the last covers how an action is recorded and summarized.
 */
import { expect, it } from "vitest";
import { AiActionRecord } from "../../../ui/ai/assistant/action-record";
import { openTestVault } from "../../../ui/vault/data-layer/test-vault";
import { createVaultAssistantData } from "../context/vault-data";
import { summarizeAction } from "./action-panel";
import { changedSinceCreated, revertAiAction } from "./revert";

it("gives each note back what it held before the action's first change of it", async () => {
  const done: string[] = [];
  // Newest first, as getVersions promises. No version here marks the result of a write, so each
  // change counts as incomplete and the oldest matching version is restored as a whole.
  const versions: Record<string, readonly { source: string; filename: string }[]> = {
    twice: [
      { source: "manual", filename: "later" },
      { source: "ai-x", filename: "second" },
      { source: "ai-x", filename: "first" },
      { source: "ai-other", filename: "older" },
    ],
    board: [{ source: "canvas-ai-x", filename: "canvas" }],
    purged: [],
  };
  const note = (id: string, op: "create" | "update" = "update", added: string[] = []) => ({ id, title: "", op, added });
  const result = await revertAiAction(
    "x",
    [note("new", "create"), note("twice"), note("purged"), note("board", "update", ["mood"])],
    {
      // Every note counts as still there, so the failure of "purged" keeps its own message instead
      // of the one for notes that are gone.
      getFile: () => ({}),
      deleteNote: async (id) => void done.push(`delete ${id}`),
      getVersions: async (id) => versions[id]!,
      restoreVersion: async (id, filename) => void done.push(`${id} ${filename}`),
      removeProperties: async (id, names) => void done.push(`${id} without ${names.join()}`),
      readVersionText: async () => "",
      reviseCanvas: async () => {},
    },
  );
  // Notes are handled from the last to the first. "board" has only a canvas version, so its added
  // property is removed separately before the canvas is restored. "twice" goes back to "first",
  // the state before the action's first write, and not to "second".
  expect(done).toEqual(["board without mood", "board canvas", "twice first", "delete new"]);
  // "purged" has no version to return to and fails without stopping the others. Its empty title is
  // replaced by its id.
  expect(result).toEqual({
    succeeded: 3,
    failed: [{ id: "purged", title: "purged", error: "No snapshot found for this action" }],
  });
});

const card = (id: string, x: number) => ({
  id,
  type: "text",
  x,
  y: 0,
  width: 100,
  height: 80,
  zIndex: 1,
  props: { content: id },
});

// The assistant changes text, fields and canvas in several writes, and the user writes between and
// after them. Undo has to lift out the assistant's part of each without restoring an old state as
// a whole.
it("takes back what an action changed, and leaves what was written since", async () => {
  const note = (header: string, body: string) => `---\nid: plan\ntitle: Plan\n${header}---\n${body}`;
  const { data, fs, text } = await openTestVault({ "Plan.md": note("tags: [old]\nstatus: todo\n", "Dig\n\nSow\n") });
  // Appends to the file directly, past the data layer, as an outside editor would.
  const type = async (words: string) => {
    await fs.write("Plan.md", new TextEncoder().encode((await text("Plan.md"))! + words));
  };
  await data.putCanvas("plan", { version: 1, nodes: [card("a", 0)], edges: [] });
  const assistant = createVaultAssistantData(data, () => []);
  const change = (from: string, to: string) => ({ body: (body: string) => body.replace(from, to) });
  await assistant.update(
    "plan",
    { ...change("Dig", "Rest"), fields: () => ({ tags: ["old", "ai"], mood: "calm" }) },
    "ai-x",
  );
  // Falls between two writes of the same action, so the undo has to take back two separate changes
  // around it instead of jumping to the oldest version.
  await type("\nTyped between\n");
  await assistant.update("plan", { ...change("Sow\n", "Sow\n\nWater\n"), fields: () => ({ status: "done" }) }, "ai-x");
  await assistant.putCanvas("plan", () => ({ version: 1, nodes: [card("a", 0), card("ai", 200)], edges: [] }), "ai-x");
  await type("\nTyped since\n");
  await data.update("plan", { tags: ["old", "ai", "mine"] });
  await data.putCanvas("plan", { version: 1, nodes: [card("a", 0), card("ai", 200), card("mine", 400)], edges: [] });

  const undo = () =>
    revertAiAction("x", [{ id: "plan", title: "Plan", op: "update", added: ["mood"] }], {
      ...data,
      deleteNote: data.delete_,
      // Does nothing on purpose: with both sides of each text change known, restoreNote doesn't
      // call it. "mood" must vanish through the restored versions alone, or the check below fails.
      removeProperties: async () => {},
    });
  expect(await undo()).toEqual({ succeeded: 1, failed: [] });
  const undone = await data.get("plan");
  expect(undone?.content).toBe("Dig\n\nSow\n\nTyped between\n\nTyped since\n");
  expect(undone?.customProperties).not.toHaveProperty("mood");
  expect([undone?.tags, undone?.status]).toEqual([["old", "mine"], "todo"]);
  // The card "ai" is taken out, while "mine", added after it, remains.
  expect(await data.getCanvas("plan")).toMatchObject({ nodes: [{ id: "a" }, { id: "mine" }] });
  await data.shutdown();
});

it("takes back a change that was made while somebody typed, and leaves what they typed", async () => {
  const { data, fs, text } = await openTestVault({
    "Plan.md": "---\r\nid: plan\r\ntitle: Plan\r\n---\r\nDig [[Plan]]\r\n\r\nSow",
  });
  const type = async (file: string, words: string) =>
    fs.write(file, new TextEncoder().encode((await text(file))! + words));
  // Wraps two writes of the data layer so that typing lands right around them. The pieces " b",
  // "e", "an" and the later "s" add up to "Sow beans" only if no write swallows one.
  const typedMeanwhile: Partial<typeof data> = {
    async reviseNote(...args) {
      await type("Plan.md", " b");
      await data.reviseNote(...args);
      await type("Plan.md", "e");
    },
    async update(...args) {
      await data.update(...args);
      // By now the new title has renamed the file, so typing goes on in Road.md.
      await type("Road.md", "an");
    },
  };
  const assistant = createVaultAssistantData({ ...data, ...typedMeanwhile }, () => []);
  await assistant.update("plan", { title: "Road", body: (body) => body.replace("Dig", "Rest") }, "ai-x");
  await type("Road.md", "s");
  // The rename also rewrote the note's link to itself. The pattern asks for \r\n too, so the line
  // endings must survive.
  expect(await text("Road.md")).toMatch(/Rest \[\[Road\]\]\r\n\r\nSow beans$/);
  const notes = [{ id: "plan", title: "Plan", op: "update" as const }];
  const ports = { ...data, deleteNote: data.delete_, removeProperties: async () => {} };
  expect(await revertAiAction("x", notes, ports)).toEqual({ succeeded: 1, failed: [] });
  // Undo brings back the word, the title, the file name and the link, and still keeps all that was
  // typed.
  expect(await text("Plan.md")).toMatch(/Dig \[\[Plan\]\]\r\n\r\nSow beans$/);
  await data.shutdown();
});

it("takes back that a repeating task is done, and leaves what was typed into it meanwhile", async () => {
  const repeat = { version: 1, enabled: true, frequency: "daily", interval: 1, start: "2999-05-01" };
  const header = `id: a\ntitle: Water\ntype: task\nstatus: todo\ndue: 2999-05-01\nrepeat: ${JSON.stringify(repeat)}\n`;
  const { data } = await openTestVault({ "Water.md": `---\n${header}---\nThe roses\n` });
  // Adds a line after the task is completed but before the assistant's call returns, so the user's
  // text arrives in the middle of the action.
  const completeTaskOccurrence: typeof data.completeTaskOccurrence = async (...args) => {
    const done = await data.completeTaskOccurrence(...args);
    await data.update("a", {}, "The roses\n\nNot the cactus\n");
    return done;
  };
  const assistant = createVaultAssistantData({ ...data, completeTaskOccurrence }, () => []);
  // Completing a daily task due on 2999-05-01 moves it on by one day instead of closing it.
  expect(await assistant.completeTaskOccurrence("a", "ai-x")).toMatchObject({ nextDue: "2999-05-02" });
  const notes = [{ id: "a", title: "Water", op: "update" as const }];
  const ports = { ...data, deleteNote: data.delete_, removeProperties: async () => {} };
  expect(await revertAiAction("x", notes, ports)).toEqual({ succeeded: 1, failed: [] });
  // The due date goes back a day, while the line typed in between stays.
  expect(await data.get("a")).toMatchObject({ due: "2999-05-01", content: "The roses\n\nNot the cactus\n" });
  await data.shutdown();
});

// changedSinceCreated compares the created and updated times of a note, so only a write after the
// creation makes it count.
it("knows which of the notes that it created somebody has written in since", async () => {
  const { data } = await openTestVault({});
  const assistant = createVaultAssistantData(data, () => []);
  const create = async (title: string) => {
    const id = await assistant.create("note", { title }, "Dig\n", undefined, "ai-x");
    return { id, title, op: "create" as const };
  };
  const [written, untouched] = [await create("Plan"), await create("Seeds")];
  await data.update(written.id, {}, "Dig\n\nBuy a spade\n");
  expect(changedSinceCreated([written, untouched], data.getFile)).toEqual([written]);
  await data.shutdown();
});

// The first try throws inside the body callback, before there is a new text. If a version from
// before that try was kept, it stays open without a result, and changesOf must not start a second
// change for the retry.
it("doubles nothing when an action whose first try was refused is taken back", async () => {
  const { data } = await openTestVault({ "Plan.md": "---\nid: plan\ntitle: Plan\n---\nDig in May\n" });
  const assistant = createVaultAssistantData(data, () => []);
  const refuse = () => {
    throw new Error("changed meanwhile");
  };
  await expect(assistant.update("plan", { body: refuse }, "ai-x")).rejects.toThrow("changed meanwhile");
  await assistant.update("plan", { body: () => "Dig in June\n" }, "ai-x");
  await data.update("plan", {}, "Dig in June\n\nSow\n");
  const notes = [{ id: "plan", title: "Plan", op: "update" as const }];
  const ports = { ...data, deleteNote: data.delete_, removeProperties: async () => {} };
  expect(await revertAiAction("x", notes, ports)).toEqual({ succeeded: 1, failed: [] });
  // Only June turns back into May. The line added afterwards appears once.
  expect((await data.get("plan"))?.content).toBe("Dig in May\n\nSow\n");
  await data.shutdown();
});

// The user rewrote the very words that the assistant had put there, so its change can't be lifted
// out any more. The undo must report this and leave the text alone.
it("leaves what the assistant wrote where somebody has changed it since, and says so", async () => {
  const { data } = await openTestVault({ "Plan.md": "---\nid: plan\ntitle: Plan\n---\nDig in May" });
  await createVaultAssistantData(data, () => []).update("plan", { body: () => "Dig in June" }, "ai-x");
  await data.update("plan", {}, "Dig in July");
  const notes = [{ id: "plan", title: "Plan", op: "update" as const }];
  const ports = { ...data, deleteNote: data.delete_, removeProperties: async () => {} };
  const { failed } = await revertAiAction("x", notes, ports);
  expect(failed).toMatchObject([{ error: expect.stringContaining("changed since") }]);
  expect((await data.get("plan"))?.content).toBe("Dig in July");
  await data.shutdown();
});

// The two missing notes end differently. For an updated note there is nothing left to restore
// into, which is a failure that points to the Trash. For a created one, being gone is what undo
// wants, so it counts as a success.
it("says of a changed note that it was deleted since, and is content with a new one that is gone", async () => {
  const { data } = await openTestVault({ "Plan.md": "---\nid: plan\ntitle: Plan\n---\nDig" });
  await createVaultAssistantData(data, () => []).update("plan", { body: () => "Rest" }, "ai-x");
  await data.delete_("plan");
  const notes = [{ id: "plan", title: "Plan", op: "update" } as const, { id: "new", title: "", op: "create" } as const];
  const ports = { ...data, deleteNote: data.delete_, removeProperties: async () => {} };
  expect(await revertAiAction("x", notes, ports)).toMatchObject({
    succeeded: 1,
    failed: [{ id: "plan", error: expect.stringContaining("Trash") }],
  });
  await data.shutdown();
});

it("leaves no link to a title that only the action gave", async () => {
  const { data, fs } = await openTestVault({
    "Plan.md": "---\nid: plan\ntitle: Plan\n---\nDig",
    "Diary.md": "---\nid: diary\ntitle: Diary\n---\nSee [[Plan]]",
  });
  const assistant = createVaultAssistantData(data, () => []);
  await assistant.update("plan", { title: "Road" }, "ai-x");
  await assistant.update("diary", { body: () => "Rain" }, "ai-x");
  // The order of the notes matters. The diary was changed after the rename, so it is restored
  // first, with its link to Road; when the plan then gets its old title back, the link follows.
  // The other way round, the link to Road would return too late to be renamed.
  const notes = ["plan", "diary"].map((id) => ({ id, title: "", op: "update" as const }));
  await revertAiAction("x", notes, { ...data, deleteNote: data.delete_, removeProperties: async () => {} });
  expect(new TextDecoder().decode(await fs.read("Diary.md"))).toContain("See [[Plan]]");
  await data.shutdown();
});

// A note keeps the title and op of its first record. "a" stays "create" despite the later update,
// so that undo deletes it rather than looking for an older version. Added property names still
// join an entry that exists, as "c" shows.
it("remembers what an action did to a note first", () => {
  const record = new AiActionRecord("x", new Date(0));
  expect(record.hasWrites).toBe(false);
  record.recordNote("a", "A", "create");
  record.recordNote("a", "B", "update");
  record.recordNote("c", "C", "update");
  record.recordNote("c", "C", "update", ["mood"]);
  const action = record.toJSON();
  expect(action.notes).toEqual([
    { id: "a", title: "A", op: "create" },
    { id: "c", title: "C", op: "update", added: ["mood"] },
  ]);
  expect(summarizeAction(action)).toBe("1 created, 1 updated");
  expect(summarizeAction({ notes: [], plugins: [{ pluginId: "p", revision: "", op: "create" }] })).toBe(
    "1 customization",
  );
});
