/*
 * Runs the assistant's tools and the vault adapter against small vaults made from a map of paths
 * to file texts, so that reads, refusals and writes go through the real data layer. Each test
 * opens its own vault, wraps it with `createVaultAssistantData`, and checks either what the
 * wrapper or a tool answers or what the vault holds afterwards. Writing tools take two steps:
 * `prepare` gives a plan or refuses, and `execute` takes that preparation. Tests that pass
 * `lastRead` share one object between reading and writing, since what the model has read decides
 * how its new text is taken.
 */
import { expect, it } from "vitest";
import type { AssistantTool, AssistantToolContext, ToolInput } from "../../../ui/ai/assistant/contracts";
import { joinToolAnswer } from "../../../ui/ai/assistant/withhold-notes";
import { openTestVault } from "../../../ui/vault/data-layer/test-vault";
import { moveNotes } from "../tools/move-tool";
import { createNote, updateNote } from "../tools/note-tools";
import { READ_TOOLS } from "../tools/read-tools";
import { createSharedFolderDataProxy } from "./shared-folder";
import { createHiddenNoteLookup, createVaultAssistantData } from "./vault-data";

it("offers recipes of notes and files, but none that are private or locked", async () => {
  const { data } = await openTestVault({
    "Soup.md": "---\nid: soup\ntitle: Soup\ntype: recipe\n---\nLeek",
    "in/Cake.md": "---\ntype: recipe\n---\nFlour",
    "Text.md": "---\nid: text\ntitle: Text\n---\nWords",
    "Words.md": "Words",
    "Secret.md": "---\nid: secret\ntitle: Secret\ntype: recipe\nprivate: true\n---\nX",
    "Hidden.md": "---\ntype: recipe\nprivate: true\n---\nX",
    "Locked.md": "---\nid: locked\ntitle: Locked\ntype: recipe\nlocked: 1\nlockedKey: k\n---\nX",
  });
  // The vault itself lists the locked note, so its absence from the recipes below comes from the
  // assistant's filter and not from a file that was never indexed.
  expect(data.listFiles().map(({ id }) => id)).toContain("locked");
  const recipes = createVaultAssistantData(data, () => []).meals.getRecipes();
  // Recipes are keyed by note id. A file without an id in its header goes by "bare:" and its path,
  // and takes its title from the file name: "in/Cake.md" gives "bare:in/Cake.md" and "Cake".
  expect([...recipes].map(([id, { title }]) => [id, title])).toEqual([
    ["soup", "Soup"],
    ["bare:in/Cake.md", "Cake"],
  ]);
  await data.shutdown();
});

it("names files of other programs by their titles, but none that are private or locked", async () => {
  const { data } = await openTestVault({
    "Plan.md": "Words",
    "Home/Notes.md": "Words",
    "Work/Notes.md": "---\nid: notes\ntitle: Notes\n---\nWords",
    "Hidden.md": "---\nprivate: true\n---\nX",
    "Locked.md": "---\nid: locked\ntitle: Locked\nlocked: 1\nlockedKey: k\n---\nX",
  });
  const resolve = READ_TOOLS.find(({ name }) => name === "resolve_title")!;
  const context = { data: createVaultAssistantData(data, () => []) } as AssistantToolContext;
  const answer = async (title: string) => joinToolAnswer(await resolve.execute({ title }, context)).content;
  expect(await answer("Plan")).toBe("bare:Plan.md");
  // Two files share this title, so the answer must give both with their folders; one id alone
  // would hide that the title is ambiguous.
  expect(await answer("Notes")).toMatch(/notes \(in Work\)[\s\S]*bare:Home\/Notes.md \(in Home\)/);
  // A private or locked title gets the answer of one that doesn't exist, so the model can't tell
  // that such a note is there.
  for (const title of ["Hidden", "Locked"]) expect(await answer(title)).toMatch(/^No note/);
  await data.shutdown();
});

it("knows a file that became a private note as the one it was read from", async () => {
  const { data } = await openTestVault({ "Plan.md": "Words", "Road.md": "Words" });
  // Both files get an id, but just the first is made private. "Road.md" thus shows that having
  // gained an id doesn't make a file count as hidden.
  const [id] = await Promise.all(["bare:Plan.md", "bare:Road.md"].map((key) => data.ensureId(key)));
  await data.update(id!, { private: true });
  const findHidden = createHiddenNoteLookup(data);
  // The conversation may still hold the key from before the id was given. The old key and the new
  // id must both lead to the private note, or an attachment made earlier would no longer be known
  // as hidden.
  expect([findHidden("bare:Plan.md"), findHidden(id!)]).toEqual([{ title: "Plan" }, { title: "Plan" }]);
  expect(findHidden("bare:Road.md")).toBeNull();
  await data.shutdown();
});

it("changes one line of a file with other line ends, and shows no other", async () => {
  const { data, fs } = await openTestVault({ "Plan.md": "---\r\nid: plan\r\ntitle: Plan\r\n---\r\none\r\ntwo\r\n" });
  const context = { data: createVaultAssistantData(data, () => []) } as AssistantToolContext;
  const input = { id: "plan", body: "one\nTWO\n" };
  const preparation = await updateNote.prepare!(input, context);
  // Both texts of the plan have line feeds alone, so they differ in "two" against "TWO" and
  // nowhere else. With the carriage returns left in the earlier text, every line would count as
  // changed.
  expect(preparation.plan).toMatchObject({ body: "one\ntwo\n", newBody: "one\nTWO\n" });
  await updateNote.execute(input, context, preparation);
  // Reads the bytes of the file, because `data.get` would show line feeds whatever is stored.
  expect(new TextDecoder().decode(await fs.read("Plan.md"))).toMatch(/---\r\none\r\nTWO\r\n$/);
  await data.shutdown();
});

it("finds a folder in any letter case, and makes tasks as all others are", async () => {
  const { data, fs } = await openTestVault({
    "Work/Archive/Old.md": "Text",
    "Plan.md": "---\nid: plan\ntitle: Plan\n---\nText\n",
  });
  const context = { data: createVaultAssistantData(data, () => []) } as AssistantToolContext;
  const run = async (tool: AssistantTool, input: ToolInput) => {
    return tool.execute(input, context, await tool.prepare!(input, context));
  };
  await run(createNote, { type: "Task", title: "Call", subdir: "work/archive" });
  await run(moveNotes, { ids: ["plan"], target_folder: "/work/ARCHIVE/" });
  const paths = data.listFiles().map(({ subdir, filename }) => `${subdir}/${filename}`);
  expect(paths.sort()).toEqual(["Work/Archive/Call.md", "Work/Archive/Old.md", "Work/Archive/Plan.md"]);
  // The folder was asked for as "work/archive" and "/work/ARCHIVE/". Both must land in the
  // existing "Work/Archive", with no second folder made in the letters of the request.
  expect(await fs.stat("work")).toBeNull();
  // The input named neither status nor priority, and gave the type as "Task". The vault must still
  // hold one note of type "task", with the values a new task starts with.
  expect(data.listFilesOfType("task")).toMatchObject([{ status: "todo", priority: "medium" }]);
  await data.shutdown();
});

it("refuses what can't be done before anybody is asked about it", async () => {
  const { data } = await openTestVault({ "Team/Plan.md": "---\nid: plan\ntitle: Plan\n---\nText\n" });
  const own = createVaultAssistantData(data, () => ["Team"]);
  // The proxy takes "Team" as its root because the attached note lies there. For a note outside
  // the shared folders it would hand back `own` unchanged, and the refusals below would not be
  // tested.
  const shared = createSharedFolderDataProxy(own, { type: "file", fileId: "plan" });
  const prepare = (tool: AssistantTool, input: object, vault = own) =>
    tool.prepare!(input as never, { data: vault } as AssistantToolContext);
  await expect(prepare(createNote, { title: "A", subdir: ".hidden" })).rejects.toThrow('".hidden" can\'t be used.');
  await expect(prepare(moveNotes, { ids: ["plan"], target_folder: ".hidden" })).rejects.toThrow("can't be used.");
  await expect(prepare(moveNotes, { ids: ["gone"], target_folder: "" })).rejects.toThrow("Note not found: gone");
  await expect(prepare(createNote, { title: "A", subdir: "Home" }, shared)).rejects.toThrow(
    "outside the shared folder",
  );
  // The target is inside the shared folder and is refused all the same: the proxy's
  // `assertMayChange` refuses every "move", whichever notes are named.
  await expect(prepare(moveNotes, { ids: ["plan"], target_folder: "Team/A" }, shared)).rejects.toThrow("outside");
  // Needs no `expect`, since a rejection would fail the test. "Team/A" begins with "Team/", so a
  // new note may go there, though the folder doesn't exist yet.
  await prepare(createNote, { title: "A", subdir: "Team/A" }, shared);
  await data.shutdown();
});

it("puts no note into a conversation that would be its end", async () => {
  // 110,000 lines of five characters make 550,000 characters. The tool must reject the reading
  // rather than return such a text.
  const { data } = await openTestVault({ "Log.md": `---\nid: log\ntitle: Log\n---\n${"line\n".repeat(110_000)}` });
  const context = { data: createVaultAssistantData(data, () => []) } as AssistantToolContext;
  const readNote = READ_TOOLS.find(({ name }) => name === "read_note")!;
  await expect(readNote.execute({ id: "log" }, context)).rejects.toThrow("too long to be read here");
  await data.shutdown();
});

it("takes no new text from a model that may remember an old one", async () => {
  const { data } = await openTestVault({ "Plan.md": "---\nid: plan\ntitle: Plan\n---\none\nwritten since\n" });
  // No body is recorded and the record is marked incomplete, so nothing tells which state of the
  // note the model's text is based on.
  const lastRead = { bodies: new Map(), canvases: new Map(), isIncomplete: true };
  const context = { data: createVaultAssistantData(data, () => []), lastRead } as unknown as AssistantToolContext;
  const input = { id: "plan", body: "ONE\n" };
  await expect(updateNote.prepare!(input, context)).rejects.toThrow('Call "read_note" first.');
  await READ_TOOLS.find(({ name }) => name === "read_note")!.execute({ id: "plan" }, context);
  // "written since" is missing from the new body, which is right after a reading: the model has
  // now had that line before it and left it out.
  expect(await updateNote.prepare!(input, context)).toMatchObject({ plan: { newBody: "ONE\n" } });
  await data.shutdown();
});

it("keeps what the person wrote between two texts that the model made from the same reading", async () => {
  const { data } = await openTestVault({ "Plan.md": "---\nid: plan\ntitle: Plan\n---\none\n\ntwo\n" });
  const lastRead = { bodies: new Map(), canvases: new Map() };
  const context = { data: createVaultAssistantData(data, () => []), lastRead } as unknown as AssistantToolContext;
  const write = async (body: string) => {
    const input = { id: "plan", body };
    await updateNote.execute(input, context, await updateNote.prepare!(input, context));
  };
  await READ_TOOLS.find(({ name }) => name === "read_note")!.execute({ id: "plan" }, context);
  // Written after the reading, so neither of the model's texts contains "mine". The first write
  // must carry over "one" to "ONE" alone, and the second "two" to "TWO". Were the second text
  // compared with the stored one, the missing "mine" would look like a deletion.
  await data.update("plan", {}, "one\n\nmine\n\ntwo\n");
  await write("ONE\n\ntwo\n");
  await write("ONE\n\nTWO\n");
  expect((await data.get("plan"))?.content).toBe("ONE\n\nmine\n\nTWO\n");
  await data.shutdown();
});

it("reads a note again before it writes what somebody has taken back", async () => {
  const { data } = await openTestVault({ "Plan.md": "---\nid: plan\ntitle: Plan\n---\none\n" });
  const lastRead = { bodies: new Map(), canvases: new Map() };
  const context = { data: createVaultAssistantData(data, () => []), lastRead } as unknown as AssistantToolContext;
  const read = () => READ_TOOLS.find(({ name }) => name === "read_note")!.execute({ id: "plan" }, context);
  const input = { id: "plan", body: "ONE\n" };
  await read();
  await updateNote.execute(input, context, await updateNote.prepare!(input, context));
  // The note is back at the text of the first reading, while the model's last known text is "ONE".
  // Writing "ONE" again would silently undo what the person did, so a new reading is required.
  await data.update("plan", {}, "one\n");
  await expect(updateNote.prepare!(input, context)).rejects.toThrow('Call "read_note" first.');
  await read();
  expect(await updateNote.prepare!(input, context)).toMatchObject({ plan: { newBody: "ONE\n" } });
  await data.shutdown();
});

it("takes its own words back from a file that got its id with them", async () => {
  const { data } = await openTestVault({ "Plan.md": "one\n" });
  const lastRead = { bodies: new Map(), canvases: new Map() };
  const context = { data: createVaultAssistantData(data, () => []), lastRead } as unknown as AssistantToolContext;
  await READ_TOOLS.find(({ name }) => name === "read_note")!.execute({ id: "bare:Plan.md" }, context);
  // The first write gives the file an id, yet the second still uses the old key. Its body equals
  // the text first read, so it must be measured against the model's own last write: otherwise
  // "one" would count as no change and "two" would stay.
  for (const body of ["one\n\ntwo\n", "one\n"]) {
    const input = { id: "bare:Plan.md", body };
    await updateNote.execute(input, context, await updateNote.prepare!(input, context));
    expect((await data.get("bare:Plan.md"))?.content).toBe(body);
  }
  await data.shutdown();
});

it("knows in which shared folder a note lies", async () => {
  const { data } = await openTestVault({ "Team/Plans/A.md": "A", "Team/Plans old/B.md": "B", "C.md": "C" });
  const { ownerShareRootForNote } = createVaultAssistantData(data, () => ["Other", "Team/Plans"]);
  const roots = data.listFiles().map(({ id, subdir }) => [subdir, ownerShareRootForNote(id)]);
  // "Team/Plans old" begins with the same letters as the shared "Team/Plans" but is another
  // folder, so a plain comparison of beginnings would wrongly give it a root.
  expect(Object.fromEntries(roots)).toEqual({ "Team/Plans": "Team/Plans", "Team/Plans old": null, "": null });
  await data.shutdown();
});

it("tells as much of a task in another program's file as of any other", async () => {
  const { data } = await openTestVault({
    "Chore.md": "---\ntype: task\nstatus: todo\ndue: 2026-05-01\ntags: [home]\n---\nDo it\n",
  });
  const assistant = createVaultAssistantData(data, () => []);
  const task = { type: "task", status: "todo", due: "2026-05-01", tags: ["home"], content: "Do it\n" };
  expect(await assistant.get("bare:Chore.md")).toMatchObject(task);
  await assistant.update("bare:Chore.md", { fields: () => ({ status: "done" }) }, "ai");
  // Changing a field gave the file an id, and the vault still finds it by its earlier key.
  expect(data.getFile("bare:Chore.md")).toMatchObject({ id: "id-1", status: "done" });
  await data.shutdown();
});
