/*
 * Connects devices to a bench server and checks that a note's words outlast a server that repeats
 * ids, hands out old revisions as new, tells a wrong lineage or is restored from a backup.
 * Revisions are recorded by spying on a device's handleServerMessage, and later go in again
 * through the same method under new ids. Two helpers set the scene: one writes several versions of
 * one note, the other lets names pass from old notes to new ones. The order matters: a state has
 * to be recorded and exchanged before the server begins to lie or is set back.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import type { FileRevision } from "../../../shared/account/vault-frames";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { BenchServer, exchanged } from "../../../test/bench/vault/synced-device";
import { MemorySyncStateStore } from "../safety/memory-state-store";
import type { FileSyncEngine } from "./file-sync-engine";

type ServerMessage = Parameters<FileSyncEngine["handleServerMessage"]>[0];

const PATH = "a.md";
/**
 * The id above the words stays the same, so all these texts are versions of one note.
 */
const note = (words: string) => `---\nid: plan\n---\n${words}\n`;
const LATER = "900000-abcdefghijklmnop";

/** A clock that is faster than its timers. */
const time = { now: () => Date.now() * 100, setTimer: (work: () => void, ms: number) => setTimeout(work, ms / 100) };

/** A device that has written these texts one after the other. Its server may lie from then on. */
async function writeAll(...texts: readonly string[]) {
  const server = new BenchServer();
  const [here, there] = [new MemoryVaultFs(), new MemoryVaultFs()];
  // Only this device has the fast clock: a timer of 5000 ms fires after 50 ms, while now() moves
  // on by the same 5000.
  const ours = await server.connect("a", here, undefined, time);
  const theirs = await server.connect("b", there);
  onTestFinished(async () => void (await Promise.all([ours.stop(), theirs.stop()])));
  const stored: FileRevision[] = [];
  // Nothing is passed on to the engine, so the second device only records what the server sends
  // out and never writes or answers by itself.
  vi.spyOn(theirs, "handleServerMessage").mockImplementation((frame) => {
    if (frame.type === "file-revision") stored.push(frame.revision);
  });
  // Bound before the spy is set, so it reaches the real method. What playBack sends goes through
  // it and is not changed by the lie.
  const take = ours.handleServerMessage.bind(ours);
  let lie = (frame: ServerMessage) => frame;
  vi.spyOn(ours, "handleServerMessage").mockImplementation((frame) => take(lie(frame)));
  const write = async (text: string) => {
    here.put(PATH, note(text));
    ours.look([PATH]);
    const before = stored.length;
    // One more revision has to arrive before the next text is written, so two texts can't end up
    // in one, and stored[0] belongs to the first text, stored[1] to the second.
    await expect.poll(() => stored).toHaveLength(before + 1);
  };
  for (const text of texts) {
    await write(text);
    await exchanged(ours);
  }
  // This is the live array, which goes on growing with later writes.
  return {
    ...{ stored, write, ours },
    text: () => here.texts()[PATH],
    lieBy(change: typeof lie) {
      lie = change;
    },
    /** Gives an old revision out as a new one. */
    playBack: (revision: FileRevision) =>
      take({
        type: "file-revision",
        vaultId: revision.vaultId,
        revision: { ...revision, revId: LATER, serverClock: 900_000 },
      }),
  };
}

it("has no words set back by a server that gives a revision's id twice", async () => {
  const { stored, write, ours, text, lieBy, playBack } = await writeAll("one", "two");
  const [first, second] = stored as [FileRevision, FileRevision];
  // The device now knows "three" by the id of "one". The replayed "two" names that id as its
  // parent, so by ids alone it would follow directly on "three" and replace it.
  lieBy((frame) => (frame.type === "file-revision-ack" ? { ...frame, revId: first.revId } : frame));
  await write("three");
  // It was written after the first one, which the third seems to be.
  playBack(second);
  // The replay has to be counted as incoming before the lie ends, or the test could go on without
  // it.
  await expect.poll(() => ours.progress().pendingRemote).toBe(1);
  lieBy((frame) => frame);
  await exchanged(ours);
  // Words of the other version may be joined in; only the loss of "three" fails.
  expect(text()).toContain("three");
});

it("has no words set back by a server that tells of the versions before those on which both agree", async () => {
  const { stored, ours, text, lieBy, playBack } = await writeAll("one", "two", "one");
  const [{ revId, parentRevId, encryptedMeta, deleted }, second] = stored as [FileRevision, FileRevision];
  // This ancestor is genuine and holds "one", just as the third version does. An engine that
  // compared contents alone would take the replayed "two" for a successor of what it has now.
  const ancestors = [{ revId, parentRevId, encryptedMeta, deleted }];
  // The frame keeps its requestId, without which the question would not accept it as its answer.
  lieBy((frame) => (frame.type === "file-revision-lineage" ? { ...frame, ancestors } : frame));
  playBack(second);
  await exchanged(ours);
  expect(text()).toContain("one");
});

/** Two devices with a note whose name another one had before, and one in the place of a note that was renamed. */
async function reuseNames() {
  const server = new BenchServer();
  const named = (id: string) => `---\nid: ${id}\n---\n${id}\n`;
  const here = new MemoryVaultFs({ "a.md": named("deleted"), "b.md": named("renamed") });
  const there = new MemoryVaultFs();
  // Kept outside of connect, so that connecting again resumes with the same records and folders.
  const states = [new MemorySyncStateStore(), new MemorySyncStateStore()] as const;
  const connect = async () => {
    const engines = await Promise.all([server.connect("a", here, states[0]), server.connect("b", there, states[1])]);
    onTestFinished(async () => void (await Promise.all(engines.map((engine) => engine.stop()))));
    return engines;
  };
  const engines = await connect();
  const [ours, theirs] = engines as [FileSyncEngine, FileSyncEngine];
  const stored: FileRevision[] = [];
  const take = theirs.handleServerMessage.bind(theirs);
  vi.spyOn(theirs, "handleServerMessage").mockImplementation((frame) => {
    if (frame.type === "file-revision") stored.push(frame.revision);
    // A rename brings two revisions in one frame, one for each place, and both are recorded.
    // Unlike in writeAll, the frame is then passed on.
    if (frame.type === "file-revision-renamed") stored.push(frame.toRevision, frame.fromRevision);
    take(frame);
  });
  const bothHave = async (files: Readonly<Record<string, string>>) => {
    for (const folder of [here, there]) await expect.poll(() => visible(folder)).toEqual(files);
    for (const engine of engines) await exchanged(engine);
  };
  await bothHave({ "a.md": named("deleted"), "b.md": named("renamed") });
  await here.delete("a.md");
  await here.rename("b.md", "c.md");
  ours.look(["a.md", "b.md", "c.md"]);
  await bothHave({ "c.md": named("renamed") });
  // At this point a.md is deleted and b.md has become c.md, but the new notes under the two old
  // names don't exist yet. A server set back to here knows these names only from their former
  // notes.
  const setBack = server.backUp();
  for (const path of ["a.md", "b.md"]) here.put(path, named(`new-${path[0]}`));
  ours.look(["a.md", "b.md"]);
  const all = { "a.md": named("new-a"), "b.md": named("new-b"), "c.md": named("renamed") };
  await bothHave(all);
  return { engines, stored, connect, setBack, all, folders: [here, there] };
}

/**
 * Paths that begin with a dot are left out, so that exact comparisons concern the notes alone.
 */
const visible = (folder: MemoryVaultFs) =>
  Object.fromEntries(Object.entries(folder.texts()).filter(([path]) => !path.startsWith(".")));

it("keeps notes whose names were others' when the server was backed up from which it is restored", async () => {
  const { engines, connect, setBack, all, folders } = await reuseNames();
  // Both stop first, so neither talks to the server while it is set back.
  await Promise.all(engines.map((engine) => engine.stop()));
  setBack();
  for (const engine of await connect()) await exchanged(engine);
  for (const folder of folders) expect(visible(folder)).toEqual(all);
});

it.each([
  ["deleted it", null],
  ["removed words from it", note("first")],
])(
  "keeps what somebody did to a note that is newer than the backup while a server was down for its restore: %s",
  async (_, left) => {
    const server = new BenchServer();
    const others = Object.fromEntries(Array.from({ length: 20 }, (_, index) => [`${index}.md`, `${index}\n`]));
    const folders = [new MemoryVaultFs({ ...others, [PATH]: note("first") }), new MemoryVaultFs()] as const;
    const states = [new MemorySyncStateStore(), new MemorySyncStateStore()] as const;
    const connect = async (index: 0 | 1) => {
      const engine = await server.connect(String(index), folders[index], states[index], time);
      onTestFinished(() => engine.stop());
      return engine;
    };
    const bothHave = async (text: string | undefined) => {
      for (const folder of folders) await expect.poll(() => folder.texts()[PATH]).toBe(text);
    };
    const engines = [await connect(0), await connect(1)];
    await bothHave(note("first"));
    // The backup knows only "first". In the case where words are removed, the note ends up just as
    // the backup has it, while the other device still has "second" and must not bring it back.
    const setBack = server.backUp();
    folders[0].put(PATH, note("first\n\nsecond"));
    engines[0]!.look([PATH]);
    await bothHave(note("first\n\nsecond"));
    for (const engine of engines) {
      await exchanged(engine);
      await engine.stop();
    }
    setBack();
    // No engine runs now, so the change has to be found by comparing the folder with the stored
    // records on the next connection.
    if (left === null) await folders[0].delete(PATH);
    else folders[0].put(PATH, left);
    // The other device hears of it from a server that never had what both agreed on.
    await exchanged(await connect(0));
    await exchanged(await connect(1));
    // A missing file reads as undefined, not null.
    await bothHave(left ?? undefined);
  },
);

it("keeps notes whose names were others' when a server gives out again what these once were", async () => {
  const { engines, stored, all, folders } = await reuseNames();
  // A copy, so the loop below isn't prolonged by the spy, which records the replayed revisions
  // too.
  const old = stored.filter(({ path }) => path !== "c.md");
  expect(old.length).toBeGreaterThan(3);
  for (const [index, revision] of old.entries()) {
    // Id and clock rise together, 900000 and then 900001, so the old revisions come in their
    // recorded order.
    const revId = `${900_000 + index}-abcdefghijklmnop`;
    const again = { ...revision, revId, serverClock: 900_000 + index };
    for (const engine of engines) {
      engine.handleServerMessage({ type: "file-revision", vaultId: revision.vaultId, revision: again });
    }
  }
  for (const engine of engines) await exchanged(engine);
  // Only the texts are compared: a note may have got another name, and further files may lie
  // beside it, but none of the three may be lost.
  for (const folder of folders)
    expect(Object.values(visible(folder))).toEqual(expect.arrayContaining(Object.values(all)));
});

it("joins what others wrote after another version than this device has under the same id", async () => {
  const server = new BenchServer();
  const [here, there] = [new MemoryVaultFs({ [PATH]: note("one") }), new MemoryVaultFs()];
  const [ours, theirs] = [await server.connect("a", here), await server.connect("b", there)];
  onTestFinished(async () => void (await Promise.all([ours.stop(), theirs.stop()])));
  await expect.poll(() => there.texts()[PATH]).toBe(note("one"));
  const take = ours.handleServerMessage.bind(ours);
  const hidden: FileRevision[] = [];
  vi.spyOn(ours, "handleServerMessage").mockImplementation((frame) => {
    if (frame.type === "file-revision") hidden.push(frame.revision);
    else if (frame.type !== "file-revision-conflict") take(frame);
    else take({ ...frame, type: "file-revision-ack", revId: hidden[0]!.revId });
  });
  // Waiting after each write keeps the two versions apart, so the second is a successor of the
  // first.
  for (const [index, text] of ["theirs", "theirs, and more"].entries()) {
    there.put(PATH, note(text));
    theirs.look([PATH]);
    await expect.poll(() => hidden).toHaveLength(index + 1);
  }
  here.put(PATH, note("ours"));
  ours.look([PATH]);
  // Without waiting for 1 first, the next line could pass before the change was even noticed.
  await expect.poll(() => ours.progress().pendingLocal).toBe(1);
  await expect.poll(() => ours.progress().pendingLocal).toBe(0);
  // Its parent id is the one that the device now has for "ours", so it looks like a plain
  // successor although its author never saw these words.
  take({ type: "file-revision", vaultId: hidden[1]!.vaultId, revision: hidden[1]! });
  await exchanged(ours);
  expect(here.texts()[PATH]).toContain("ours");
});
