import { expect, it } from "vitest";
import { MemoryVaultFs } from "../../../../shared/fs/memory-vault-fs";
import { VersionHistory } from "../../history/version-history";
import type { DataLayerInternals } from "../internals";
import { noteText, openTestVault } from "../test-vault";

const PLAN = noteText("abc", "Plan", "One", "type: recipe\n");

it("gives a note the text of a version, and can go back again", async () => {
  const { data, text } = await openTestVault({ "Plan.md": PLAN });
  await data.update("abc", {}, "Two", "ai-7");
  await data.rename("abc", "Road");
  const first = (await data.getVersions("abc")).find(({ source }) => source === "ai-7");
  await data.restoreVersion("abc", first!.filename);
  expect(await text("Plan.md")).toContain("One");
  expect(await text("Road.md")).toBeNull();
  const undo = (await data.getVersions("abc")).find(({ source }) => source === "restore");
  await data.restoreVersion("abc", undo!.filename);
  expect(await text("Road.md")).toContain("Two");
});

it.each([
  ["an open note", "updated: 2026-01-01T00:00:00.000Z\n"],
  ["a note of another program", ""],
])("makes a note what a version of it shows, letter by letter, and back again: %s", async (_, times) => {
  const before = `---\nid: abc\n# mine\ntitle: 'Plan'\n${times}zip: 01234   # as written\n---\n\n\nOne\n`;
  const { data, text } = await openTestVault({ "Plan.md": before });
  const shown = async () => (await text("Plan.md"))!.replace(/updated: .*/, "updated: now");
  await data.setValues("abc", () => ({ rating: 5, zip: "9", private: true }), { source: "ai-1" });
  await data.update("abc", {}, "Two");
  const after = await shown();
  const first = (await data.getVersions("abc")).find(({ source }) => source === "ai-1");
  await data.restoreVersion("abc", first!.filename);
  const isNow = before.replace(/updated: .*/, "updated: now").replace("zip:", "private: true\nzip:");
  expect(await shown()).toBe(isNow);
  expect(data.index.getNoteMeta("abc")?.custom).toEqual({ zip: "01234" });
  const undo = (await data.getVersions("abc")).find(({ source }) => source === "restore");
  await data.restoreVersion("abc", undo!.filename);
  expect(await shown()).toBe(after);
});

it.each(["History", "the trash"])(
  "leaves a habit its check-ins when it gets an earlier text from %s",
  async (place) => {
    const { data, fs, text } = await openTestVault({ "Read.md": noteText("h", "Read", "Why\n", "type: habit\n") });
    const checkIn = (date: string) => data.editHabitOccurrence("h", { date, status: "completed" });
    await checkIn("2026-04-01");
    const copy = { path: "Read.md", source: "sync-remote", reason: "", retention: "safety-trash" } as const;
    if (place === "the trash") await data.preserveSyncPreimage({ ...copy, bytes: await fs.read("Read.md") });
    await data.reviseNote("h", "ai-1", (body) => ({ body: body.replace("Why", "Because") }));
    await checkIn("2026-04-02");
    const version = (await data.getVersions("h")).find(({ source }) => source === "ai-1");
    if (place === "History") await data.restoreVersion("h", version!.filename);
    else await data.restoreTrashEntry((await data.listTrash())[0]!);
    expect(await text("Read.md")).toContain("Why");
    expect((await data.listHabitCompletions("h")).map(({ date }) => date)).toEqual(["2026-04-02", "2026-04-01"]);
  },
);

it("puts the version of a canvas into the canvas, not into the note", async () => {
  const { data, text } = await openTestVault({ "Plan.md": PLAN });
  await data.putCanvas("abc", { nodes: [1] });
  await data.putCanvas("abc", { nodes: [2] });
  const version = (await data.getVersions("abc")).find(({ source }) => source === "canvas-manual");
  await data.restoreVersion("abc", version!.filename);
  expect(await data.getCanvas("abc")).toEqual({ nodes: [1] });
  expect(await text("Plan.md")).toBe(PLAN);
});

it("has what sync replaced of a canvas or a drawing among their versions, which bring it back", async () => {
  const { data, fs } = await openTestVault({ "Plan.md": PLAN });
  await data.putCanvas("abc", { nodes: [1] });
  const id = await data.createDrawing({ title: "Sketch", subdir: "" });
  await data.saveDrawingScene(id, { elements: [1] });
  const boards = [
    { noteId: "abc", kind: "canvas", path: "Plan.canvas.json", next: { nodes: [2] } },
    { noteId: id, kind: "drawing", path: "Sketch.excalidraw", next: { elements: [2] } },
  ];
  for (const { noteId, kind, path, next } of boards) {
    const before = await fs.read(path);
    const replaced = { path, bytes: before, source: "sync-remote", reason: "", retention: "safety-trash" } as const;
    // While somebody works there elsewhere, what each of their changes replaces is no version of its own.
    for (const run of ["first", "first"]) await data.preserveSyncPreimage({ ...replaced, run });
    await fs.write(path, new TextEncoder().encode(JSON.stringify(next)));
    const kept = (await data.getVersions(noteId)).filter(({ source }) => source.startsWith(`${kind}-sync-remote`));
    expect(kept).toHaveLength(1);
    await data.restoreVersion(noteId, kept[0]!.filename);
    expect(JSON.parse(new TextDecoder().decode(await fs.read(path)))).toEqual(
      JSON.parse(new TextDecoder().decode(before)),
    );
  }
});

it("keeps what an editor replaces once, and always what others wrote", async () => {
  const { data, fs, versions } = await openTestVault();
  const id = await data.createDrawing({ title: "Sketch", subdir: "" });
  const save = (n: number, source?: string) =>
    data.saveDrawingScene(id, { elements: [n] }, { ...(source && { source }) });
  for (const n of [1, 2, 3]) await save(n);
  await save(4, "ai-1");
  await save(5);
  await fs.write("Sketch.excalidraw", new TextEncoder().encode('{"elements":["outside"]}'));
  await save(6);
  const kept = (await versions(id)).map((text) => JSON.parse(text).elements);
  expect(kept).toEqual([[], [3], [4], ["outside"]]);
  const isStill = () => false;
  await expect(data.saveDrawingScene(id, { elements: [7] }, { isStill })).rejects.toThrow("changed meanwhile");
  expect((await data.getDrawing(id)).elements).toEqual([6]);
  const outside = (await data.getVersions(id))[0]!;
  await data.restoreVersion(id, outside.filename);
  expect((await data.getDrawing(id)).elements).toEqual(["outside"]);
});

it("goes on keeping what an editor replaces after the clock was set back", async () => {
  let time = Date.parse("2030-01-01T10:00:00Z");
  const { data, versions } = await openTestVault({}, { now: () => (time += 1000) });
  const id = await data.createDrawing({ title: "Sketch", subdir: "" });
  for (const n of [1, 2]) await data.saveDrawingScene(id, { elements: [n] });
  time = Date.parse("2026-01-01T10:00:00Z");
  await data.saveDrawingScene(id, { elements: [3] });
  expect((await versions(id)).map((text) => JSON.parse(text).elements)).toContainEqual([2]);
});

it.each(["../../../Plan.md", "Plan.md", "2026-05-01T10-00-00.000Z__ink-1.md"])(
  "takes %s for no version",
  async (filename) => {
    const { data } = await openTestVault({ "Plan.md": PLAN });
    await expect(data.restoreVersion("abc", filename)).rejects.toThrow("History version identity");
  },
);

it.each([
  ["note", "note", async (data: DataLayerInternals, text: string) => data.update("a", {}, text)],
  ["canvas", "canvas", async (data: DataLayerInternals, text: string) => data.putCanvas("a", { nodes: [text] })],
  ["drawing", "drawing", async (data: DataLayerInternals, text: string) => data.saveDrawingScene("a", sceneOf(text))],
])("makes a %s private again with what it said while it was, unless others may have that", async (_, type, write) => {
  let time = Date.parse("2026-05-01T10:00:00Z");
  const now = () => (time += 700_000);
  const fs = new MemoryVaultFs({ "Plan.md": noteText("a", "Plan", "", `type: ${type}\n`) }, { now });
  const { data } = await openTestVault(fs, { now, history: new VersionHistory(fs, { now }) });
  const isPrivate = () => data.getFile("a")?.private === true;
  for (const text of ["Idea", "Plan"]) await write(data, text);
  await data.update("a", { private: true });
  for (const text of ["Surprise", "Nothing"]) await write(data, text);
  await data.update("a", { private: undefined });
  await write(data, "For all");
  const versions = await data.getVersions("a");
  const texts = await Promise.all(versions.map(({ filename }) => data.readVersionText("a", filename)));
  const versionWith = (word: string) => versions[texts.findIndex((text) => text.includes(word))]!.filename;
  expect(await data.wasPrivate("a", versionWith("Idea"))).toBe(false);
  const filename = versionWith("Surprise");
  expect([isPrivate(), await data.wasPrivate("a", filename)]).toEqual([false, true]);
  await data.restoreVersion("a", filename, "for-others");
  expect(isPrivate()).toBe(false);
  await data.restoreVersion("a", filename);
  expect([isPrivate(), await data.wasPrivate("a", filename)]).toEqual([true, false]);
});

function sceneOf(text: string) {
  return { elements: [{ id: text, type: "rectangle" }] };
}
