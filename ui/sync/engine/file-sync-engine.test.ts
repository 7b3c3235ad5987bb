/*
 * Runs the sync engine on in-memory vaults that are joined through one `BenchServer`, and judges
 * it mainly by the texts that end up in the vaults. The usual path is: change a vault directly,
 * name the changed paths with `look`, let `exchanged` run, then poll the other vault, since
 * arrival there is asynchronous. A restart is `stop` followed by a new `connect` with the same
 * device name and the same `MemorySyncStateStore`; edits made in between are offline edits.
 * Trouble is brought in by spying on the file system, the state store or `handleServerMessage`,
 * and long waits are shortened by passing in `now` and `setTimer`.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { PlainVault } from "../../../dev/sync-model/plain-vault";
import { ACCOUNT_LIMITS } from "../../../shared/account/limits";
import { alreadyExistsError } from "../../../shared/fs/errors";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { hashOf } from "../../../shared/json/digest";
import { BenchServer, exchanged } from "../../../test/bench/vault/synced-device";
import { ANSWER_TIMEOUT_MS, STATE_KEYS } from "../../records/sync/constants";
import type { AskForDeletions } from "../../records/sync/deletions";
import { withMark } from "../apply/private-note";
import { MemorySyncStateStore } from "../safety/memory-state-store";
import { VaultWire } from "../safety/vault-wire";
import { createVaultEngine } from "./file-sync-engine";
import { CONTENT_PARTS } from "./unseen-changes";

/**
 * Gives the files to `here` alone, so whatever shows up in `there` must have come through the
 * server. Both engines are connected and a first exchange has run by the time this returns, but
 * arrival in `there` isn't awaited: callers have to poll for it. They also have to call `stop`,
 * which ends both engines.
 */
async function openTwo(files: Readonly<Record<string, string>>) {
  const server = new BenchServer();
  const [here, there] = [new MemoryVaultFs(files), new MemoryVaultFs()];
  const [ours, theirs] = [await server.connect("a", here), await server.connect("b", there)];
  /** Sends whatever has changed. */
  const send = async (...changed: readonly string[]) => {
    // `look` only tells the engine which paths to check; the content is read from the vault by the
    // engine. A change made with `put`, `rename` or `delete` therefore has to come before this
    // call. The first `send()` names nothing, and the files the vault began with travel all the
    // same.
    ours.look(changed);
    await exchanged(ours);
  };
  await send();
  const paths = () => Object.keys(there.texts());
  const text = (path: string) => there.texts()[path];
  return { here, there, ours, send, paths, text, stop: () => Promise.all([ours.stop(), theirs.stop()]) };
}

it("keeps on this device what its rules name, until they no longer do", async () => {
  const { here, send, paths, text, stop } = await openTwo({
    ".quimbelignore": "# mine\nPrivate/\n",
    "a.md": "a",
    "Private/b.md": "b",
  });
  // The rule file isn't in this list either: it stays on its own device, like what it names.
  await expect.poll(paths).toEqual(["a.md"]);
  here.put(".quimbelignore", "");
  // Only the rule file is named here, yet Private/b.md has to follow. A change of the rules makes
  // the engine reconsider files that nobody has pointed at.
  await send(".quimbelignore");
  await expect.poll(paths).toEqual(["Private/b.md", "a.md"]);
  here.put(".quimbelignore", "a.md");
  here.put("a.md", "changed");
  here.put("c.md", "c");
  // The new rule and the change to a.md go out in one batch, so the rule must hold before a.md is
  // judged. c.md is in the batch as a signal: once it has arrived, the batch has been dealt with,
  // and the check of a.md's text below means something.
  await send(".quimbelignore", "a.md", "c.md");
  await expect.poll(paths).toEqual(["Private/b.md", "a.md", "c.md"]);
  // Naming a file in the rules withholds later changes but takes nothing back: the other device
  // keeps a.md with its last sent text, "a" and not "changed".
  expect(text("a.md")).toBe("a");
  await stop();
});

it("follows a note that is moved after its old place was looked at, and before its new one is", async () => {
  const note = "---\nid: n\n---\none\n";
  const { here, send, there, text, stop } = await openTwo({});
  here.put("a.md", note);
  await send("a.md");
  await expect.poll(() => text("a.md")).toBe(note);
  // The real methods are bound before the spies replace them. The mocks below call these, and
  // would call themselves without end if they went through `here`.
  const [stat, read] = [here.stat.bind(here), here.read.bind(here)];
  const wasRead = new Promise<void>((resolve) => {
    // `wasRead` resolves when the content of a.md has been read at its old place. That pins the
    // first half of the race: the engine holds the note's bytes under a.md before the move takes
    // place.
    vi.spyOn(here, "read").mockImplementation(async (path) => {
      const bytes = await read(path);
      if (path === "a.md") resolve();
      return bytes;
    });
  });
  let looks = 0;
  vi.spyOn(here, "stat").mockImplementation(async (path) => {
    // The first time, the engine only asks whether it is a folder.
    if (path === "b.md" && ++looks === 2) {
      await wasRead;
      await here.rename("a.md", "b.md");
    }
    // Runs after the rename, so the call that caused the move already finds the note at b.md.
    return stat(path);
  });
  await send("a.md", "b.md");
  // By now, the system has told of the move, too.
  await send("a.md", "b.md");
  // Of a note that was deleted and came anew, there would be a copy in the trash.
  await expect.poll(() => there.texts()).toEqual({ "b.md": note });
  await stop();
});

it("knows a note without an id that went along with its folder, also if somebody has written in it just then", async () => {
  const { here, ours, send, there, text, stop } = await openTwo({ "Old/a.md": "one" });
  await expect.poll(() => text("Old/a.md")).toBe("one");
  await here.rename("Old/a.md", "New/a.md");
  // The name differs and so does the text, and the note has no id. What still ties the new file to
  // the old one is the pair of paths handed to `followFolder`, which is why that call comes before
  // the paths are sent.
  here.put("New/a.md", "one and two");
  ours.followFolder([{ from: "Old/a.md", to: "New/a.md" }]);
  await send("Old/a.md", "New/a.md");
  // What it held is kept under its new name. Of a note that was deleted and came anew, the old one would say so.
  const kept = { ".quimbel/trash/sync/1 new a.md": "one" };
  await expect.poll(() => there.texts()).toEqual({ ...kept, "New/a.md": "one and two" });
  await stop();
});

it("finds a new note where somebody has moved it, also if the application ended as soon as it had written it", async () => {
  const [server, state, note] = [new BenchServer(), new MemorySyncStateStore(), "---\nid: n\n---\none\n"];
  const [here, there] = [new MemoryVaultFs({ "a.md": note }), new MemoryVaultFs()];
  const ours = await server.connect("a", here);
  await exchanged(ours);
  // `known` begins as the live store and is replaced by a copy each time a new file has been
  // written. It stands for what would be on disk if the application ended at that moment.
  let known = state;
  const write = there.writeNew.bind(there);
  vi.spyOn(there, "writeNew").mockImplementation(async (path, bytes) => {
    const written = await write(path, bytes);
    // The copy is taken before the engine learns that its write succeeded. Whatever it would
    // record as a result of the write is therefore not in `known`, though the file itself is in
    // the vault.
    known = state.copy();
    return written;
  });
  const before = await server.connect("b", there, state);
  await expect.poll(() => there.texts()).toEqual({ "a.md": note });
  await before.stop();
  await there.rename("a.md", "b.md");
  // Starts from `known`, not from `state`: the stopped engine went on recording in `state` after
  // the write, and that knowledge would make the test pointless. The engine now has a file at
  // b.md, none at a.md, and no record that it ever finished writing a.md.
  const theirs = await server.connect("b", there, known);
  // Exact equality on both sides: the move is passed on, and a.md is neither brought back nor kept
  // as a second copy.
  await expect.poll(() => here.texts()).toEqual({ "b.md": note });
  expect(there.texts()).toEqual({ "b.md": note });
  await Promise.all([ours.stop(), theirs.stop()]);
});

it("sends what was written here while a file that has come can't be written", async () => {
  const server = new BenchServer();
  const here = new MemoryVaultFs({ "a.md": "a" });
  const ours = await server.connect("a", here);
  await exchanged(ours);
  const there = new MemoryVaultFs({ "b.md": "b" });
  const write = there.writeNew.bind(there);
  vi.spyOn(there, "writeNew").mockImplementation(async (path, bytes) => {
    if (path === "a.md") throw new Error("Another program has it.");
    return write(path, bytes);
  });
  // The next try never comes.
  const setTimer = (work: () => void, ms: number) => (ms < 5000 ? setTimeout(work, ms) : null);
  const theirs = await server.connect("b", there, undefined, { onError: () => {}, setTimer });
  await expect.poll(() => here.texts()).toEqual({ "a.md": "a", "b.md": "b" });
  await Promise.all([ours.stop(), theirs.stop()]);
});

it.each([
  ["changed", (fs: MemoryVaultFs) => fs.put("Budget.xlsx", "two"), "write", "two"],
  ["deleted", (fs: MemoryVaultFs) => fs.delete("Budget.xlsx"), "delete", undefined],
] as const)(
  "keeps one copy of a table that others have %s while it is open in another program for hours",
  async (...row) => {
    // Each row gives the change made by the other device, the file system method that this change
    // needs in `there`, and the text expected at the end. The `as const` on the table keeps
    // "write" and "delete" as literal types, so that `vi.spyOn` accepts them as method names.
    const [, change, operation, after] = row;
    const server = new BenchServer();
    const [here, there] = [new MemoryVaultFs(), new MemoryVaultFs({ "Budget.xlsx": "one" })];
    // Its clock is faster than its timers.
    const time = {
      // The clock runs 1000 times as fast and timers only 500 times. A timer of 5000 ms fires
      // after about 10 ms, by which time this clock has moved on by about 10,000 ms. Whenever a
      // timer fires, its moment has thus clearly passed, and hours go by in seconds.
      now: () => Date.now() * 1000,
      setTimer: (work: () => void, ms: number) => setTimeout(work, ms / 500),
    };
    const ours = await server.connect("a", here);
    const theirs = await server.connect("b", there, undefined, { ...time, onError: () => {} });
    await expect.poll(() => here.texts()["Budget.xlsx"]).toBe("one");
    // Only the one operation is refused, with the code EBUSY that a system gives for a file in
    // use. The rejection lasts until `mockRestore`, so each attempt before that fails in the same
    // way.
    const held = vi.spyOn(there, operation).mockRejectedValue(Object.assign(new Error("held"), { code: "EBUSY" }));
    await change(here);
    ours.look(["Budget.xlsx"]);
    // Waits for at least five failed attempts. If an attempt saved the old text before failing,
    // there would be several copies by now.
    await expect.poll(() => held.mock.calls.length).toBeGreaterThan(4);
    held.mockRestore();
    await expect.poll(() => there.texts()["Budget.xlsx"]).toBe(after);
    const copies = Object.entries(there.texts()).filter(([path]) => path.startsWith(".quimbel/trash/"));
    // One entry, holding the text from before the change. Five or more failures followed by one
    // success must leave the same trace as a single success.
    expect(copies.map(([, text]) => text)).toEqual(["one"]);
    await Promise.all([ours.stop(), theirs.stop()]);
  },
);

it("says which files aren't here because others have their names, but for letter case", async () => {
  const server = new BenchServer();
  // This vault treats names that differ only in letter case as one place, so of Plan.md and
  // plan.md it can hold just one. The other device's vault holds both.
  const there = new MemoryVaultFs({}, { caseFolding: true });
  // Some storages say of a file, too, that it is gone as a folder.
  vi.spyOn(there, "deleteDir").mockResolvedValue();
  const [ours, theirs] = [
    await server.connect("a", new MemoryVaultFs({ "Plan.md": "one", "plan.md": "two" })),
    await server.connect("b", there),
  ];
  await exchanged(ours);
  await expect.poll(() => theirs.progress().takenNames).toHaveLength(1);
  // Which of the two files arrives first isn't fixed. The test therefore reads the absent one from
  // `takenNames` and the present one from the vault, and only demands that together they are the
  // two names.
  const [absent] = theirs.progress().takenNames;
  const [present] = Object.keys(there.texts());
  expect([absent, present].sort()).toEqual(["Plan.md", "plan.md"]);
  await there.rename(present!, "other.md");
  // Both ends of the move are named. The old place is free from now on, and the file that had no
  // room is expected there without any further request for it.
  theirs.look([present!, "other.md"]);
  await expect.poll(() => Object.keys(there.texts()).sort()).toEqual([absent, "other.md"].sort());
  expect(theirs.progress().takenNames).toEqual([]);
  await Promise.all([ours.stop(), theirs.stop()]);
});

it("brings new files into a folder whose letter case somebody has changed elsewhere", async () => {
  const server = new BenchServer();
  const here = new MemoryVaultFs({ "plans/a.md": "a" });
  const there = new MemoryVaultFs({}, { caseFolding: true });
  const [ours, theirs] = [await server.connect("a", here), await server.connect("b", there)];
  await expect.poll(() => there.texts()).toEqual({ "plans/a.md": "a" });
  // Only the letter case of the folder changes. In `there`, "plans" and "Plans" are the same
  // place, so the folder keeps its old spelling and the new file has to land in it as plans/b.md.
  await here.renameDir("plans", "Plans");
  here.put("Plans/b.md", "b");
  ours.look(["plans", "Plans"]);
  await expect.poll(() => there.texts()).toEqual({ "plans/a.md": "a", "plans/b.md": "b" });
  there.put("plans/b.md", "changed");
  theirs.look(["plans/b.md"]);
  // The way back has to translate the name again: what changed at plans/b.md in one vault is
  // Plans/b.md in the other. A path sent exactly as it is spelled on the second device wouldn't
  // reach that file.
  await expect.poll(() => here.texts()).toMatchObject({ "Plans/a.md": "a", "Plans/b.md": "changed" });
  expect(theirs.progress().takenNames).toEqual([]);
  await Promise.all([ours.stop(), theirs.stop()]);
});

it("names what the disk has no room for, and takes it in once there is some", async () => {
  const server = new BenchServer();
  const ours = await server.connect("a", new MemoryVaultFs({ "a.md": "a", "b.md": "b" }));
  await exchanged(ours);
  const there = new MemoryVaultFs();
  const write = there.writeNew.bind(there);
  const full = vi.spyOn(there, "writeNew").mockImplementation(async (path, bytes) => {
    if (path === "a.md") throw Object.assign(new Error("no room"), { code: "ENOSPC" });
    return write(path, bytes);
  });
  const later: unknown[] = [];
  const setTimer = (work: () => void, ms: number) =>
    ms > ANSWER_TIMEOUT_MS ? later.push(work) : setTimeout(work, ms === ANSWER_TIMEOUT_MS ? 20 : ms);
  const theirs = await server.connect("b", there, undefined, { onError: () => {}, setTimer });
  const isFull = () =>
    expect.poll(() => theirs.progress().quarantinedRevisions).toEqual([{ path: "a.md", problem: "disk-full" }]);
  await isFull();
  // The disk is still full, so this retry fails on writing, yet the call itself resolves: the
  // server did answer. The entry must stay in the list with the same problem.
  await theirs.retryQuarantinedRevision("a.md");
  await isFull();
  // However often it comes in vain, it is asked for once in a while.
  expect(later).toHaveLength(1);
  await expect.poll(() => there.texts()).toEqual({ "b.md": "b" });
  full.mockRestore();
  const take = theirs.handleServerMessage.bind(theirs);
  // Each frame from the server is now 100 ms late, while the answer timeout is 20 ms in this test.
  // The request must therefore time out before its answer arrives.
  vi.spyOn(theirs, "handleServerMessage").mockImplementation((frame) => void setTimeout(() => take(frame), 100));
  await expect(theirs.retryQuarantinedRevision("a.md")).rejects.toThrow("didn't answer");
  // The rejected promise only says that nobody answered in time. The answer that comes after it is
  // still taken in, and the entry leaves the list.
  await expect.poll(() => there.texts()).toEqual({ "a.md": "a", "b.md": "b" });
  expect(theirs.progress().quarantinedRevisions).toEqual([]);
  await Promise.all([ours.stop(), theirs.stop()]);
});

it("names what was changed here and waits for a change of another device that can't be taken in", async () => {
  const server = new BenchServer();
  const [here, there] = [new MemoryVaultFs({ "a.md": "one\n" }), new MemoryVaultFs()];
  const ours = await server.connect("a", here);
  const theirs = await server.connect("b", there, undefined, { onError: () => {} });
  await expect.poll(() => there.texts()).toEqual({ "a.md": "one\n" });
  // Only `write` fails, which is the method for a file that already exists. The first arrival of
  // a.md has already happened, and the `put` calls of the test aren't affected.
  const full = vi.spyOn(there, "write").mockRejectedValue(Object.assign(new Error("no room"), { code: "ENOSPC" }));
  here.put("a.md", "one\ntwo\n");
  ours.look(["a.md"]);
  await expect.poll(() => theirs.progress().quarantinedRevisions).toHaveLength(1);
  there.put("a.md", "zero\none\n");
  theirs.look(["a.md"]);
  // The local edit counts as pending but is at rest: it can't be sent past a change that this
  // device hasn't been able to take in. `heldBack` gives the name of the file.
  await expect.poll(() => theirs.progress()).toMatchObject({ heldBack: ["a.md"], pendingLocal: 1, atRest: 1 });
  // Dismissing the notice takes away none of the cause. The incoming change is still not in the
  // file, so a.md has to stay in `heldBack`.
  await theirs.dismissQuarantinedRevision("a.md");
  expect(theirs.progress().heldBack).toEqual(["a.md"]);
  full.mockRestore();
  await theirs.retryQuarantinedRevision("a.md");
  // From the common text "one", this device added "zero" before it and the other one "two" after
  // it. After the retry both additions are in the file, and the joined text has reached the first
  // device too.
  await expect.poll(() => here.texts()).toMatchObject({ "a.md": "zero\none\ntwo\n" });
  // With nothing held back the field is absent, not an empty list; whoever reads it has to allow
  // for that.
  expect(theirs.progress().heldBack).toBeUndefined();
  await Promise.all([ours.stop(), theirs.stop()]);
});

it("deletes nothing elsewhere that has given way to a link, or whose content a cloud service keeps", async () => {
  const server = new BenchServer();
  const here = new MemoryVaultFs({ "a.md": "a", "b/c/d.md": "d", "e.md": "e", "f.md": "f" });
  const ours = await server.connect("a", here);
  await exchanged(ours);
  const there = new MemoryVaultFs();
  // Its clock is faster than its timers.
  const time = { now: () => Date.now() * 1000, setTimer: (work: () => void, ms: number) => setTimeout(work, ms / 500) };
  const theirs = await server.connect("b", there, undefined, time);
  await expect.poll(() => Object.keys(there.texts())).toHaveLength(4);
  // The listing below reads this array whenever it is called. Changing the array later in the test
  // makes links appear and disappear without new mocks.
  const links = ["a.md", "b"];
  const list = there.list.bind(there);
  vi.spyOn(there, "list").mockImplementation(async function* (folder, options) {
    // The real entries come first. The links are added just for the top folder, and just when the
    // caller asked for symbolic links, so a listing made without that option shows the paths as
    // gone.
    yield* list(folder, options);
    const link = { kind: "file", size: 1, modifiedAt: 1, symbolicLink: true } as const;
    if (folder === "" && options?.includeSymbolicLinks) yield* links.map((path) => ({ ...link, path }));
  });
  for (const path of ["a.md", "e.md", "f.md"]) await there.delete(path);
  // The four files go in three ways. a.md and the folder b are shown as links, f.md gets a
  // placeholder with the name pattern that iCloud uses, and e.md is really deleted. Only the last
  // may be passed on as a deletion.
  there.put(".f.md.icloud", "");
  await there.deleteDir("b", { recursive: true });
  theirs.look(["a.md", "b", "e.md", "f.md"]);
  // The path is given as an array because `toHaveProperty` reads a string with a dot as a nested
  // path, "e" and then "md". The deletion of e.md also proves that the engine has acted on the
  // batch, so the files checked next aren't merely late.
  await expect.poll(() => here.texts()).not.toHaveProperty(["e.md"]);
  await exchanged(theirs);
  expect(here.texts()).toMatchObject({ "a.md": "a", "b/c/d.md": "d", "f.md": "f" });
  // Nor does it try for ever to send what can't be read any more.
  links.splice(0, 1);
  // Without a connection the change can't leave, so `pendingLocal` stays at 1 until the file has
  // gone behind a link again. It then has to fall to 0 while still offline: what was to be sent
  // can't be read, and counting it would show unfinished work without end.
  theirs.setConnected(false);
  there.put("a.md", "changed");
  theirs.look(["a.md"]);
  await expect.poll(() => theirs.progress().pendingLocal).toBe(1);
  await there.delete("a.md");
  links.push("a.md");
  theirs.look(["a.md"]);
  await expect.poll(() => theirs.progress().pendingLocal).toBe(0);
  await Promise.all([ours.stop(), theirs.stop()]);
});

it("names a file whose place something has here that no look finds, as a dead link, and goes on with the rest", async () => {
  const server = new BenchServer();
  const ours = await server.connect("a", new MemoryVaultFs({ Trip: "a", "b.md": "b" }));
  await exchanged(ours);
  const there = new MemoryVaultFs();
  const write = there.writeNew.bind(there);
  const taken = vi.spyOn(there, "writeNew").mockImplementation(async (path, bytes) => {
    // The write says that the name is taken, though the vault lists nothing there. Looking again
    // can't resolve that, so the engine has to give up on this file and name it.
    if (path === "Trip") throw alreadyExistsError();
    return write(path, bytes);
  });
  // Its clock is faster than its timers.
  const time = { now: () => Date.now() * 1000, setTimer: (work: () => void, ms: number) => setTimeout(work, ms / 500) };
  const theirs = await server.connect("b", there, undefined, time);
  await expect
    .poll(() => theirs.progress().quarantinedRevisions)
    .toEqual([{ path: "Trip", problem: "cannot-be-written" }]);
  await exchanged(theirs);
  taken.mockRestore();
  // Once the place is free the file isn't tried by this test's doing alone: it is asked for
  // explicitly. The exact comparison after it also shows that b.md got through while Trip was
  // refused.
  await theirs.retryQuarantinedRevision("Trip");
  await expect.poll(() => there.texts()).toEqual({ Trip: "a", "b.md": "b" });
  await Promise.all([ours.stop(), theirs.stop()]);
});

it("brings private notes of a shared folder to the owner's other devices, and nothing else that the share has", async () => {
  const server = new BenchServer();
  const secret = "---\nid: b\nprivate: true\n---\n";
  const here = new MemoryVaultFs({ "Plans/a.md": "a", "Plans/b.md": secret, "Plans/c.md": secret, "d.md": "d" });
  const there = new MemoryVaultFs({ "Plans/c.md": "of the share" });
  // Paths below Plans/ belong to a share on the second device. The first device is connected
  // without `routes`, so it sends its four files through the vault, and the sorting out is up to
  // the receiver.
  const routes = { isShareRouted: (path: string) => path.startsWith("Plans/"), holds: () => false };
  const ours = await server.connect("a", here);
  await exchanged(ours);
  const theirs = await server.connect("b", there, new MemorySyncStateStore(), { routes });
  await exchanged(theirs);
  // Each file shows one rule. Plans/a.md isn't private, so it is left to the share. Plans/b.md is
  // private and comes through the vault. Plans/c.md is private too, but the share already has a
  // file there, which must not be replaced. d.md lies outside the share.
  expect(there.texts()).toEqual({ "Plans/b.md": secret, "Plans/c.md": "of the share", "d.md": "d" });
  await Promise.all([ours.stop(), theirs.stop()]);
});

it("publishes a private note whose owner did so on another device, with what was written here meanwhile", async () => {
  const server = new BenchServer();
  const secret = "---\nid: b\nprivate: true\n---\none\n";
  const [here, there] = [new MemoryVaultFs({ "Plans/b.md": secret }), new MemoryVaultFs()];
  let isShareRouted = () => false;
  // `routes` calls the variable through a function of its own. Replacing `isShareRouted` later
  // therefore changes the answer for the engine that is already running.
  const routes = { isShareRouted: () => isShareRouted(), holds: () => true };
  const state = new MemorySyncStateStore();
  const ours = await server.connect("a", here, state, { routes });
  const theirs = await server.connect("b", there);
  await expect.poll(() => there.texts()).toEqual({ "Plans/b.md": secret });
  // No `look` follows this edit, so the other device has not been told of it. It has to be found
  // when the published version arrives, or it would be overwritten.
  there.put("Plans/b.md", `${secret}two\n`);
  // The share has it now.
  isShareRouted = () => true;
  here.put("Plans/b.md", "---\nid: b\n---\none\n");
  // Makes the engine judge its files anew under the changed routes; no `look` names the note here.
  ours.reconsider();
  // The header comes from the publishing device, without the private mark, and the last line from
  // the edit made here meanwhile. Losing either would mean a note that stays private or a line
  // that is gone.
  await expect.poll(() => there.texts()["Plans/b.md"]).toBe("---\nid: b\n---\none\ntwo\n");
  await Promise.all([ours.stop(), theirs.stop()]);
});

it("takes two files of one name for two that were new in two shared folders, which are shared no longer", async () => {
  const server = new BenchServer();
  const files = { "Home/Index.md": "one\n", "Work/Index.md": "two\n" };
  /** Both shares have made the same number of the name. */
  const givenBack = (folders: readonly string[]) => ({
    // A path belongs to a share unless it lies in one of `folders`. The array is kept by
    // reference, so pushing a folder onto it gives that folder back while an engine is running.
    isShareRouted: (path: string) => !folders.some((folder) => path.startsWith(folder)),
    holds: () => true,
    // The number is the same for both Index.md files, whatever the path. An engine that trusted
    // the number alone would take Home/Index.md and Work/Index.md for one file that has moved.
    numberOf: async () => "0123456789abcdef0123456789abcdef",
    placeOf: (path: string) => path,
  });
  const folders = ["Work/"];
  const [here, there] = [new MemoryVaultFs(files), new MemoryVaultFs(files)];
  const ours = await server.connect("a", here, new MemorySyncStateStore(), { routes: givenBack(folders) });
  await exchanged(ours);
  // The first device gets its folders back one after the other, with an exchange in between, while
  // the second device starts with both. The two orders must lead to the same result.
  folders.push("Home/");
  ours.reconsider(["Home"]);
  await exchanged(ours);
  const routes = givenBack(["Home/", "Work/"]);
  const theirs = await server.connect("b", there, new MemorySyncStateStore(), { routes });
  await exchanged(theirs);
  await exchanged(ours);
  // Each vault still has exactly the two files it began with: no move from one folder to the
  // other, no joined text, no extra copy.
  expect([here.texts(), there.texts()]).toEqual([files, files]);
  await Promise.all([ours.stop(), theirs.stop()]);
});

it.each([
  ["has only what the other one has gone on with", "one tHello", "one two thrHello"],
  ["has gone on with what the other one has", "one two thrHello", "one tHello"],
])("asks nobody about a note of a folder that is shared no longer if a device %s", async (_, first, other) => {
  const server = new BenchServer();
  const note = (top: string, bottom: string) => `---\nid: n\n---\n${top}\n\n${bottom}\n`;
  // The last state of the share, which both devices can start from: "one tHello" at the top and
  // "last" at the bottom. It is the base against which the two versions are joined.
  const bytes = new TextEncoder().encode(note("one tHello", "last"));
  const [here, there] = [new MemoryVaultFs({ "Plans/n.md": note(first, "last") }), new MemoryVaultFs()];
  // Its share is still open there.
  const routes = {
    ...{ isShareRouted: () => false, holds: () => false, hasRoutes: true, placeOf: () => "Plans/n.md" },
    sharedContent: async () => bytes,
  };
  const ours = await server.connect("a", here, undefined, { routes });
  await exchanged(ours);
  there.put("Plans/n.md", note(other, "last words"));
  const theirs = await server.connect("b", there);
  // Tells this device under which number the note was shared and what it held then. The note has
  // the same path and id on both sides, but without this base two different texts would have no
  // known common ancestor on this device.
  theirs.keepShared("Plans/n.md", "its number", { contentHash: await hashOf(bytes), bytes });
  // The result is the same in both rows. In the first, this device changed nothing and the other
  // one changed top and bottom. In the second, the longer top comes from one device and "last
  // words" from the other. Measured against the base, the changes never touch the same place.
  const text = note("one two thrHello", "last words");
  for (const fs of [here, there]) await expect.poll(() => fs.texts()["Plans/n.md"]).toBe(text);
  await Promise.all([ours.stop(), theirs.stop()]);
});

it("knows what the vault has brought of a folder that is shared no longer, also if that names it alone", async () => {
  const server = new BenchServer();
  const [here, there] = [new MemoryVaultFs({ "n.md": "one\n" }), new MemoryVaultFs()];
  const [ours, theirs] = [await server.connect("a", here), await server.connect("b", there)];
  await expect.poll(() => there.texts()["n.md"]).toBe("one\n");
  await exchanged(theirs);
  // The vault's number for the file is needed on both devices: it ties what one of them says about
  // the share to the question that the other one is asked.
  const number = (await theirs.numberOf("n.md", null))!;
  const hashes = await Promise.all(
    ["one\n", "in the share\n", "later\n"].map((text) => hashOf(new TextEncoder().encode(text))),
  );
  const known = () => Promise.all(hashes.map((hash) => theirs.hasFromShare(number, "n.md", hash)));
  // Of the three texts, only "one\n" has come through the vault so far. "later\n" never comes in
  // this test; it makes sure that the answer isn't simply yes.
  expect(await known()).toEqual([true, false, false]);
  // Only the hash is given and no bytes, and it is given to the first device. The second one is
  // asked below, so the knowledge has to travel with the next change of the file.
  ours.keepShared("n.md", number, { contentHash: hashes[1]!, bytes: null });
  here.put("n.md", "two\n");
  ours.look(["n.md"]);
  await expect.poll(() => there.texts()["n.md"]).toBe("two\n");
  await exchanged(theirs);
  expect(await known()).toEqual([true, true, false]);
  await Promise.all([ours.stop(), theirs.stop()]);
});

it("goes on with what somebody types in a new note just as another device brings the same one", async () => {
  const server = new BenchServer();
  const [first, typed] = ["one tHello", "one two thrHello"].map((line) => `---\nid: n\n---\n${line}\n`) as [
    string,
    string,
  ];
  const [here, there] = [new MemoryVaultFs({ "n.md": first }), new MemoryVaultFs({ "n.md": first })];
  const ours = await server.connect("a", here);
  await exchanged(ours);
  const read = there.read.bind(there);
  let isSeen = false;
  vi.spyOn(there, "read").mockImplementation(async (path) => {
    const bytes = await read(path);
    // The engine gets the old bytes while the vault already has the typed text, as if somebody
    // pressed a key right after the read. `isSeen` limits this to the first read of n.md, so later
    // reads find the file at rest.
    if (path === "n.md" && !isSeen) there.put(path, typed);
    isSeen ||= path === "n.md";
    return bytes;
  });
  const theirs = await server.connect("b", there);
  theirs.look(["n.md"]);
  // What the engine has read equals what the other device brings, which makes the two look alike.
  // The typed text must survive that and reach the other device.
  for (const fs of [here, there]) await expect.poll(() => fs.texts()["n.md"]).toBe(typed);
  await Promise.all([ours.stop(), theirs.stop()]);
});

it("sends everything else while a new file waits for the share of its folder", async () => {
  const server = new BenchServer();
  const [here, there] = [new MemoryVaultFs({ "Plans/a.md": "a", "b.md": "b" }), new MemoryVaultFs()];
  // The comparison with `true` turns the undefined that comes from a null path into false, so a
  // null path counts as not waiting.
  const isInPlans = (path: string | null) => path?.startsWith("Plans/") === true;
  const routes = { isShareRouted: () => false, holds: () => false, isChanging: isInPlans };
  const errors: unknown[] = [];
  const onError = (error: unknown) => void errors.push(error);
  const ours = await server.connect("a", here, undefined, { routes, onError });
  const theirs = await server.connect("b", there);
  await expect.poll(() => there.texts()).toEqual({ "b.md": "b" });
  // Waiting for a share is an ordinary state and isn't reported as an error. Plans/a.md stays out
  // of the other vault during this test, as the exact comparison above shows.
  expect(errors).toEqual([]);
  await Promise.all([ours.stop(), theirs.stop()]);
});

it("finds what changed when nobody could say what", async () => {
  const { here, send, paths, stop } = await openTwo({ "a.md": "a" });
  here.put("b.md", "b");
  await send("");
  await expect.poll(paths).toEqual(["a.md", "b.md"]);
  await stop();
});

it("finds what changed without a sign, as on a disk that tells no other times", async () => {
  const { here, ours, text, stop } = await openTwo({ "a.md": "one", "b.md": "two" });
  await expect.poll(() => text("a.md")).toBe("one");
  const { modifiedAt } = (await here.stat("a.md"))!;
  // "new" is as long as "one" and is stored with the old modification time. Neither size nor time
  // gives the change away, so only reading the content can.
  here.put("a.md", "new", modifiedAt);
  // The content check is split into `CONTENT_PARTS` parts. The test goes through all of them
  // because it doesn't know which part a.md falls into. Nothing is named with `look`, so the find
  // is due to these reads.
  for (let part = 0; part < CONTENT_PARTS; part++) await ours.readPart(part);
  await exchanged(ours);
  await expect.poll(() => text("a.md")).toBe("new");
  await stop();
});

it("follows a note without an id to its new name, also when a new one has the old name", async () => {
  const [server, state] = [new BenchServer(), new MemorySyncStateStore()];
  const files = { "Today.md": "Monday\n", "Copied.md": "Draft\n", "Kept.md": "Plan\n" };
  const [here, there] = [new MemoryVaultFs(files), new MemoryVaultFs()];
  const ours = await server.connect("a", here);
  await exchanged(ours);
  const before = await server.connect("b", there, state);
  await expect.poll(() => there.texts()).toEqual(here.texts());
  await exchanged(before);
  await before.stop();
  // The second device is stopped, so these three lines are offline edits. Each must later join the
  // file that it was made in, wherever the first device has put that file by then.
  there.put("Today.md", "Monday\nand more\n");
  there.put("Copied.md", "Draft\nand more\n");
  there.put("Kept.md", "Plan\nand more\n");
  await here.rename("Today.md", "Monday.md");
  // Three ways for an old name to hold other text. Today.md has moved away and an unrelated note
  // took its name. Copied.md was changed in place, and its old text also lies in Copy.md. Kept.md
  // was renamed to a backup and written anew.
  here.put("Today.md", "Tuesday\n");
  here.put("Copy.md", "Draft\n");
  here.put("Copied.md", "My\nDraft\n");
  // As editors do that keep a copy.
  await here.rename("Kept.md", "Kept.md~");
  here.put("Kept.md", "My\nPlan\n");
  // Somebody may speak of the old name long before the new one.
  ours.look(["Today.md"]);
  await exchanged(ours);
  ours.look(["Monday.md", "Copied.md", "Copy.md", "Kept.md", "Kept.md~"]);
  await exchanged(ours);
  const theirs = await server.connect("b", there, state);
  // "and more" shows where the identity went. It follows Today.md to Monday.md, but stays with
  // Copied.md and Kept.md, whose new texts still contain the old line. Copy.md gets nothing,
  // although it has the exact text that was edited elsewhere.
  const expected = {
    "Today.md": "Tuesday\n",
    "Monday.md": "Monday\nand more\n",
    "Copied.md": "My\nDraft\nand more\n",
    "Copy.md": "Draft\n",
    "Kept.md": "My\nPlan\nand more\n",
  };
  // Only the five named files are compared, so the backup Kept.md~ may lie beside them.
  for (const fs of [here, there]) await expect.poll(() => fs.texts()).toMatchObject(expected);
  await Promise.all([ours.stop(), theirs.stop()]);
});

it("takes no new file for one that is gone here and was changed elsewhere, although both held the same", async () => {
  const [server, state] = [new BenchServer(), new MemorySyncStateStore()];
  const files = { "empty.csv": "", "copied.csv": "1\n", "deleted.csv": "2\n", "moved.csv": "3\n" };
  const here = new MemoryVaultFs({ ".quimbelignore": "Away/\n", ...files });
  const there = new MemoryVaultFs();
  const before = await server.connect("a", here, state);
  await exchanged(before);
  const theirs = await server.connect("b", there);
  await expect.poll(() => there.texts()).toMatchObject(files);
  await before.stop();
  await here.delete("copied.csv");
  // Away/ is named in the rule file, so for the engine these two files are gone, although they
  // still exist in the vault. That lets the test bring the very same file back later.
  for (const name of ["deleted.csv", "moved.csv"]) await here.rename(name, `Away/${name}`);
  await here.delete("empty.csv");
  here.put("new.csv", "");
  const paths = Object.keys(files);
  for (const [path, text] of Object.entries(files)) there.put(path, `${text}more\n`);
  theirs.look(paths);
  await exchanged(theirs);
  const ours = await server.connect("a", here, state);
  ours.look([...paths, "new.csv"]);
  const asked = () => ours.conflicts().map(({ path }) => path);
  // All four are asked about, since each is gone here and changed there. new.csv has the same
  // content as empty.csv, but that isn't enough to take it for that file. Note that `sort` puts
  // `paths` itself in order, and the conflicts must come in that order.
  await expect.poll(asked).toEqual(paths.sort());

  here.put("copy.csv", "1\n");
  // Some storages give the number of a deleted file to the next one.
  here.put("Away/deleted.csv", "2\n");
  // next.csv has the text of deleted.csv, but the file was written anew just before, so it may
  // share no more than a number with the old one. back.csv was only renamed, out and back in
  // again.
  await here.rename("Away/deleted.csv", "next.csv");
  await here.rename("Away/moved.csv", "back.csv");
  ours.look(["copy.csv", "next.csv", "back.csv"]);
  // The one that is back is the same file, and nobody has to say any more whether it stays.
  const present = { "new.csv": "", "copy.csv": "1\n", "next.csv": "2\n", "back.csv": "3\nmore\n" };
  await expect.poll(() => there.texts()).toMatchObject(present);
  expect(asked()).toEqual(["copied.csv", "deleted.csv", "empty.csv"]);
  await Promise.all([ours.stop(), theirs.stop()]);
});

it.each([
  ["deleted", "changed"],
  ["changed", "deleted"],
])("asks nobody any more about a file that was %s here and %s elsewhere once it is back", async (done) => {
  const [server, state] = [new BenchServer(), new MemorySyncStateStore()];
  const files = { "Plan.md": "---\nid: p\n---\none\n\ntwo\n", "list.csv": "a,b\n1,1\n", "sky.png": "drawn" };
  const paths = Object.keys(files);
  const [here, there, third] = [new MemoryVaultFs(files), new MemoryVaultFs(), new MemoryVaultFs()];
  const before = await server.connect("a", here, state);
  await exchanged(before);
  const [theirs, other] = [await server.connect("b", there), await server.connect("c", third)];
  for (const fs of [there, third]) await expect.poll(() => fs.texts()).toEqual(files);
  await before.stop();
  // `done` says what the first device does; the other one does the opposite. The second value of
  // each row is only there for the title.
  const [deletes, changes] = done === "deleted" ? [here, there] : [there, here];
  const changed = Object.fromEntries(Object.entries(files).map(([path, text]) => [path, `${text}more`]));
  for (const path of paths) {
    await deletes.delete(path);
    changes.put(path, changed[path]!);
  }
  theirs.look(paths);
  const textsIn = (fs: MemoryVaultFs) => paths.map((path) => fs.texts()[path]);
  // The third vault shows that the second device's work has reached the server. Starting the first
  // device earlier could let its own change win, and no question would come up.
  await expect.poll(() => textsIn(third)).toEqual(textsIn(there));
  const ours = await server.connect("a", here, state);
  ours.look(paths);
  await expect.poll(() => ours.conflicts().length).toBe(3);
  // The file comes back with its original text, so that side has no change left. The other side's
  // version, with "more" at the end, can be taken everywhere without asking.
  for (const [path, text] of Object.entries(files)) deletes.put(path, text);
  for (const engine of [ours, theirs]) engine.look(paths);
  for (const fs of [here, there, third]) await expect.poll(() => fs.texts()).toMatchObject(changed);
  expect(ours.conflicts()).toEqual([]);
  await Promise.all([ours.stop(), theirs.stop(), other.stop()]);
});

it("follows a note that was saved just before its move, also when a new file has its old name", async () => {
  const note = (text: string) => `---\nid: a\n---\n${text}\n`;
  const { here, send, there, stop } = await openTwo({ "Plan.md": note("One") });
  await expect.poll(() => there.texts()).toEqual(here.texts());
  // An editor writes the file anew, which nobody has looked at yet.
  await here.delete("Plan.md");
  // Delete and write make a new file with a new text, in another folder and under another name.
  // What it still has in common with the old note is the id in its header.
  here.put("Old/Plan of May.md", note("One two"));
  here.put("Plan.md", "Something else\n");
  await send("Plan.md");
  // The old path is sent first and by itself. The engine meets unrelated text at Plan.md one
  // exchange before it can find the note in its new place, and must not turn that text into a new
  // version of the note.
  await send("Old/Plan of May.md");
  const expected = { "Old/Plan of May.md": note("One two"), "Plan.md": "Something else\n" };
  for (const fs of [here, there]) await expect.poll(() => fs.texts()).toMatchObject(expected);
  await stop();
});

it("keeps a file that somebody has brought back beside a new one that got its name meanwhile", async () => {
  const [server, state] = [new BenchServer(), new MemorySyncStateStore()];
  const [here, there] = [new MemoryVaultFs({ "List.md": "Bread\n" }), new MemoryVaultFs()];
  const ours = await server.connect("a", here);
  await exchanged(ours);
  const before = await server.connect("b", there, state);
  await expect.poll(() => there.texts()["List.md"]).toBe("Bread\n");
  await here.delete("List.md");
  ours.look(["List.md"]);
  await expect.poll(() => there.texts()["List.md"]).toBeUndefined();
  await exchanged(before);
  await before.stop();
  // Written while this device's engine is stopped, with the very text that was deleted. Meanwhile
  // the first device gives the same name to another file, so at the next start two files claim
  // List.md.
  there.put("List.md", "Bread\n");
  here.put("List.md", "Tasks of today\n");
  ours.look(["List.md"]);
  await exchanged(ours);
  const theirs = await server.connect("b", there, state);
  // The file the server already has keeps the name, and the one brought back moves aside to
  // List-2.md. Both devices have to agree on this, or each would rename in its own way.
  const both = { "List.md": "Tasks of today\n", "List-2.md": "Bread\n" };
  for (const fs of [here, there]) await expect.poll(() => fs.texts()).toMatchObject(both);
  await Promise.all([ours.stop(), theirs.stop()]);
});

it("asks about a property that two devices changed at once, and goes on with the note's text", async () => {
  const note = (status: string, text: string) => `---\nid: a\nstatus: ${status}\n---\n${text}\n`;
  const server = new BenchServer();
  const [here, there] = [new MemoryVaultFs({ "a.md": note("todo", "One") }), new MemoryVaultFs()];
  const ours = await server.connect("a", here);
  await exchanged(ours);
  const state = new MemorySyncStateStore();
  const before = await server.connect("b", there, state);
  await exchanged(before);
  await before.stop();
  here.put("a.md", note("done", "One"));
  ours.look(["a.md"]);
  await exchanged(ours);
  // Two changes in one edit: the status, which the other device has changed as well, and a
  // paragraph, which it hasn't. They are to be handled apart.
  there.put("a.md", note("cancelled", "One\n\nTwo"));
  const theirs = await server.connect("b", there, state);
  // The paragraph goes out at once while the status stays "done" here. The open question belongs
  // to the second device alone, so the first one has no conflict to show.
  await expect.poll(() => here.texts()["a.md"]).toBe(note("done", "One\n\nTwo"));
  expect(ours.conflicts()).toEqual([]);
  const [conflict] = theirs.conflicts();
  expect(conflict).toMatchObject({ path: "a.md", values: [["status"]] });
  // Whoever goes on with it elsewhere knows nothing of the question.
  here.put("a.md", note("paused", "One\n\nTwo\n\nThree"));
  ours.look(["a.md"]);
  // The second device's file follows the other one completely, status included. Its own choice,
  // "cancelled", is now kept in the question and no longer in the file.
  await expect.poll(() => there.texts()["a.md"]).toBe(here.texts()["a.md"]);
  await exchanged(theirs);
  // The id is read only now, after the exchange, so that it belongs to the question as it stands
  // with the new incoming value.
  const conflictId = theirs.conflicts()[0]!.conflictId!;
  // The question has moved on with the note: the incoming value is "paused", the latest one, and
  // no longer "done", while the local value is still "cancelled".
  const question = { member: ["status"], within: [], local: "cancelled", incoming: "paused" };
  expect(await theirs.inspectConflict("a.md", conflictId)).toEqual({ state: "values", values: [question] });
  const chosen = await theirs.resolveConflict({ path: "a.md", conflictId, resolution: "keep-local" });
  expect(chosen.kind).toBe("resolved");
  expect(theirs.conflicts()).toEqual([]);
  await expect.poll(() => here.texts()["a.md"]).toBe(note("cancelled", "One\n\nTwo\n\nThree"));
  await Promise.all([ours.stop(), theirs.stop()]);
});

it("keeps one copy of a note in which two people write for a while, and one of what somebody takes out", async () => {
  const server = new BenchServer();
  const [here, there] = [new MemoryVaultFs({ "a.md": "One\n\nTwo\n" }), new MemoryVaultFs()];
  const ours = await server.connect("a", here);
  await exchanged(ours);
  const vault = new PlainVault(there);
  const runs: (string | undefined)[] = [];
  // Records just the `run` of each copy that the engine wants to keep, and stores nothing. Copies
  // with the same `run` belong together as one.
  vi.spyOn(vault, "keep").mockImplementation(async ({ run }) => void runs.push(run));
  const start = Date.now();
  // The clock starts at a fixed 6e8 ms and goes on at normal speed, so this engine sees the same
  // time of day whenever the test is run.
  const theirs = await server.connect("b", there, undefined, { vault, now: () => 6e8 + Date.now() - start });
  await expect.poll(() => there.texts()).toEqual(here.texts());
  for (let word = 0; word < 4; word++) {
    // One device writes in the first paragraph and the other in the second, before either has the
    // other's word. `start` is the word to write after and hides the outer `start`. The text grows
    // from "One" to "One 0" and then to "One 1 0".
    for (const [fs, engine, start] of [
      [here, ours, "One"],
      [there, theirs, "Two"],
    ] as const) {
      fs.put("a.md", fs.texts()["a.md"]!.replace(start, `${start} ${word}`));
      engine.look(["a.md"]);
      engine.hurry();
    }
    // Both vaults have to agree before the next word. Otherwise an edit would be based on a text
    // that lacks the other side's last word.
    await expect.poll(() => there.texts()["a.md"] === here.texts()["a.md"]).toBe(true);
  }
  expect(runs.length).toBeGreaterThan(2);
  // There were several requests to keep a copy, and they all carry one and the same defined `run`.
  // Without the check for undefined, requests that carry no `run` at all would pass as one value,
  // too.
  expect([new Set(runs).size, runs.includes(undefined)]).toEqual([1, false]);
  const paragraph = "Words that somebody may want to have again. ".repeat(3);
  // What takes its place may be as long.
  for (const text of [`One\n\n${paragraph}\n`, `One\n\n${paragraph.toUpperCase()}\n`]) {
    here.put("a.md", text);
    ours.look(["a.md"]);
    ours.hurry();
    await expect.poll(() => there.texts()["a.md"]).toBe(text);
  }
  // The last copy carries no `run`, so it isn't counted with those of the shared writing: words
  // that were taken out get a copy of their own.
  expect(runs.at(-1)).toBeUndefined();
  await Promise.all([ours.stop(), theirs.stop()]);
});

it("goes through the vault once for many changes of what is to travel", async () => {
  const { here, ours, stop } = await openTwo({ "a.md": "a" });
  const walk = vi.spyOn(here, "walk");
  // None of these calls is awaited, so the 100 requests are made before any look at the vault can
  // finish. They have to be merged into one further look.
  for (let change = 0; change < 100; change++) ours.reconsider();
  await ours.settled();
  // The first look has begun before the last change.
  expect(walk.mock.calls.length).toBeLessThanOrEqual(2);
  // Guards the upper limit above: with no walk at all, that check would pass as well.
  expect(walk).toHaveBeenCalled();
  await stop();
});

it("sends only what changed of a long note, and the others put it together", async () => {
  const server = new BenchServer();
  const lines = Array.from({ length: 400 }, (_, index) => `Line ${index} of a note that nobody wants to send again.\n`);
  const [here, there] = [new MemoryVaultFs({ "a.md": lines.join("") }), new MemoryVaultFs()];
  const sent = vi.fn();
  const options = { sendsUpdates: () => true };
  const ours = await server.connect("a", here, undefined, options);
  // Spying on the prototype catches what both engines encode from here on. `connect` comes before
  // it and the first `exchanged` after it, so the whole note is expected as the first result.
  const encode = vi.spyOn(VaultWire.prototype, "encode");
  await exchanged(ours);
  const theirs = await server.connect("b", there, undefined, options);
  await exchanged(theirs);
  for (const word of ["first", "second"]) {
    here.put("a.md", `${word}\n${lines.join("")}${word}\n`);
    ours.look(["a.md"]);
    await exchanged(ours);
    await expect.poll(() => there.texts()["a.md"]).toBe(here.texts()["a.md"]);
  }
  // `encode` returns promises, so each result has to be awaited before its length can be taken.
  // The loop runs before the third device is connected, which keeps that one's traffic out of the
  // count.
  for (const { value } of encode.mock.results) sent((await value).length);
  const late = new MemoryVaultFs();
  const third = await server.connect("c", late);
  await exchanged(third);
  // This device never saw the earlier versions. It has to build the note from the whole text that
  // was sent first and the two updates after it.
  expect(late.texts()["a.md"]).toBe(here.texts()["a.md"]);
  const sizes = sent.mock.calls.flat();
  expect(sizes).toHaveLength(3);
  // The note has about 20,000 characters. The first frame may carry them all, but the two for the
  // changes must stay below 1000 each, or the note has been sent again.
  for (const size of sizes.slice(1)) expect(size).toBeLessThan(1000);
  await Promise.all([ours.stop(), theirs.stop(), third.stop()]);
});

it("asks again for a change when the server's answer takes too long", async () => {
  const server = new BenchServer();
  const long = "A line of a note that nobody wants to send again.\n".repeat(200);
  const [here, there] = [new MemoryVaultFs({ "a.md": long }), new MemoryVaultFs()];
  const options = { sendsUpdates: () => true };
  const ours = await server.connect("a", here, undefined, options);
  await exchanged(ours);
  const state = new MemorySyncStateStore();
  const setTimer = (work: () => void, ms: number) => setTimeout(work, ms / 100);
  const theirs = await server.connect("b", there, state, { ...options, setTimer });
  await exchanged(theirs);
  // What was before is neither kept nor in the file any more: the whole note has to be asked for.
  state.forget("vault-1", STATE_KEYS.baseBytes);
  // The file is edited at the beginning as well, so it can't stand in for the base that was just
  // removed from the store. To join the two edits, this device needs more than the server's latest
  // change.
  there.put("a.md", `The beginning.\n${long}`);
  const take = theirs.handleServerMessage.bind(theirs);
  const heads: string[] = [];
  vi.spyOn(theirs, "handleServerMessage").mockImplementation((frame) => {
    // For a "file-head" frame, `push` returns how many have come so far. The first gives 1 and is
    // swallowed; the second gives 2 and is passed on. Other frames are taken without being
    // counted.
    if (frame.type !== "file-head" || heads.push(frame.path) > 1) take(frame);
  });
  here.put("a.md", `${long}The end.\n`);
  ours.look(["a.md"]);
  await expect.poll(() => there.texts()["a.md"]).toBe(`The beginning.\n${long}The end.\n`);
  // Exactly two: the lost answer and the one to the repeated request. A third would mean that the
  // engine goes on asking after it has its answer.
  expect(heads).toEqual(["a.md", "a.md"]);
  await Promise.all([ours.stop(), theirs.stop()]);
});

it("joins a note that was changed more often elsewhere than the server remembers", async () => {
  // The same object as `ACCOUNT_LIMITS`, only typed so that it can be changed. The lower limit
  // holds for everything in this process that reads that object.
  const limits: { maxLineageAncestors: number } = ACCOUNT_LIMITS;
  const { maxLineageAncestors } = limits;
  // Registered before the limit is changed, so the old value comes back even if the test fails.
  // The other tests would otherwise run with 5.
  onTestFinished(() => void Object.assign(limits, { maxLineageAncestors }));
  limits.maxLineageAncestors = 5;
  const server = new BenchServer();
  const files = { "a.md": "Old plan\n\nEnd\n", "b.md": "Old plan\n\nEnd\n" };
  const [here, there] = [new MemoryVaultFs(files), new MemoryVaultFs()];
  const ours = await server.connect("a", here);
  await exchanged(ours);
  const state = new MemorySyncStateStore();
  const before = await server.connect("b", there, state);
  await exchanged(before);
  await before.stop();
  // Eight changes against a limit of five: the version that the second device stopped at is no
  // longer among the ancestors that are remembered. It has to find out by other means that its own
  // version is an older one.
  for (let change = 1; change <= 8; change++) {
    for (const path of Object.keys(files)) here.put(path, `Plan ${change}\n\nEnd\n`);
    ours.look(Object.keys(files));
    await exchanged(ours);
  }
  there.put("b.md", "Old plan\n\nThe end\n");
  const after = await server.connect("b", there, state);
  // a.md was left alone there and simply moves on to the eighth version. In b.md the first line
  // comes from the first device and "The end" from the offline edit, so its old version still
  // serves as the base.
  const joined = { "a.md": "Plan 8\n\nEnd\n", "b.md": "Plan 8\n\nThe end\n" };
  await expect.poll(() => there.texts()).toMatchObject(joined);
  await expect.poll(() => here.texts()).toMatchObject(joined);
  await Promise.all([ours.stop(), after.stop()]);
});

it("lets a note be saved while the server takes its time to tell how a change came about", async () => {
  const server = new BenchServer();
  const [here, there] = [new MemoryVaultFs({ "a.md": "one" }), new MemoryVaultFs()];
  const ours = await server.connect("a", here);
  await exchanged(ours);
  const state = new MemorySyncStateStore();
  const before = await server.connect("b", there, state);
  await exchanged(before);
  await before.stop();
  // Two changes while the second device is away. On its return the newest version isn't a direct
  // successor of the one it knows, so it asks how the one came from the other.
  for (const text of ["one two", "one two three"]) {
    here.put("a.md", text);
    ours.look(["a.md"]);
    await exchanged(ours);
  }
  const vault = new PlainVault(there);
  const late: (() => void)[] = [];
  const setTimer = (work: () => void, ms: number) =>
    ms === ANSWER_TIMEOUT_MS ? late.push(work) : setTimeout(work, ms);
  const theirs = await server.connect("b", there, state, { vault, setTimer });
  const take = theirs.handleServerMessage.bind(theirs);
  const held: (() => void)[] = [];
  vi.spyOn(theirs, "handleServerMessage").mockImplementation((frame) => {
    if (frame.type === "file-revision-lineage") held.push(() => take(frame));
    else take(frame);
  });
  await expect.poll(() => held.length).toBe(1);
  const saved = vi.fn();
  // The engine is waiting for the held answer now. If it kept its turn on a.md while waiting, this
  // save would have to wait for the server, too, and `saved` would not be called.
  void vault.inTurn(["a.md"], async () => saved());
  await expect.poll(() => saved.mock.calls.length).toBe(1);
  // Asked again, it takes the first answer, however late that is.
  late.at(-1)!();
  await expect.poll(() => held.length).toBe(2);
  // The first answer is delivered although a second request is under way. It must be used, and the
  // second answer, which this test never passes on, must not be needed.
  held[0]!();
  await expect.poll(() => there.texts()["a.md"]).toBe("one two three");
  expect(held).toHaveLength(2);
  await Promise.all([ours.stop(), theirs.stop()]);
});

it("names files that other devices can't store, and sends them once they have another name", async () => {
  const { here, ours, send, paths, stop } = await openTwo({ "a:b.md": "x" });
  // The colon isn't allowed in file names on Windows. The file is named in `nonPortablePaths` and
  // doesn't count as pending, since waiting won't make it go.
  expect(ours.progress()).toMatchObject({ nonPortablePaths: ["a:b.md"], pendingLocal: 0 });
  await expect.poll(paths).toEqual([]);
  await here.rename("a:b.md", "a-b.md");
  // Both names are given: the old one so that it leaves the list, the new one so that the file is
  // sent.
  await send("a:b.md", "a-b.md");
  await expect.poll(paths).toEqual(["a-b.md"]);
  expect(ours.progress().nonPortablePaths).toEqual([]);
  await stop();
});

it("names a file that can't be read for long, and sends it once it can", async () => {
  const server = new BenchServer();
  const [here, there] = [new MemoryVaultFs({ "a.md": "a", "b.pdf": "b" }), new MemoryVaultFs()];
  let [isOpenElsewhere, late] = [true, 0];
  const read = here.read.bind(here);
  here.read = async (path) => {
    if (path === "b.pdf" && isOpenElsewhere) throw Object.assign(new Error("busy"), { code: "EBUSY" });
    return read(path);
  };
  // The engine's clock reads `late` at each call, so the test can let a minute pass in one step.
  const ours = await server.connect("a", here, undefined, { now: () => Date.now() + late, onError: () => {} });
  const theirs = await server.connect("b", there);
  await expect.poll(() => Object.keys(there.texts())).toEqual(["a.md"]);
  expect(ours.progress().unreadablePaths).toEqual([]);
  late = 60_000;
  // Nothing has happened since the check above except that the clock has moved on. The list thus
  // depends on how long the file has been unreadable at the time of asking: at first not named,
  // after 60 seconds named.
  expect(ours.progress().unreadablePaths).toEqual(["b.pdf"]);
  isOpenElsewhere = false;
  ours.look(["b.pdf"]);
  await expect.poll(() => Object.keys(there.texts())).toEqual(["a.md", "b.pdf"]);
  expect(ours.progress().unreadablePaths).toEqual([]);
  await Promise.all([ours.stop(), theirs.stop()]);
});

it("says why it can't start yet, and starts once this device gives what it knows", async () => {
  const state = new MemorySyncStateStore();
  const damaged = vi.spyOn(state, "entries").mockImplementation(() => {
    throw new Error("The database is damaged.");
  });
  // Keeps the engine's retry without running it, so the engine stays in its failed state until the
  // test starts the work by hand.
  const tryAgain = vi.fn<(work: () => void) => void>();
  const failures: (string | undefined)[] = [];
  const engine = createVaultEngine({
    ...{ vaultId: "v1", deviceId: "a", vaultKey: new Uint8Array(32), state, handwriting: {} as never },
    vault: new PlainVault(new MemoryVaultFs()),
    transfer: { upload: async () => {}, download: async () => new Uint8Array() },
    ...{ send: async () => {}, onError: () => {}, now: Date.now, setTimer: tryAgain },
    // Refers to `engine` before the declaration is complete. That works because the callback isn't
    // run while `createVaultEngine` is still executing; a call at that time would throw, as the
    // constant has no value yet.
    onProgress: () => void failures.push(engine.progress().startFailure),
  });
  await expect.poll(() => tryAgain.mock.calls.length).toBe(1);
  damaged.mockRestore();
  tryAgain.mock.calls[0]![0]();
  // `started` stays open through the failed attempt and resolves after the second one. It doesn't
  // reject because of the first.
  await engine.started;
  // A set keeps the order in which values first came. The failure was therefore reported first,
  // and afterwards its absence; no progress report without the failure came before it.
  expect([...new Set(failures)]).toEqual(["The database is damaged.", undefined]);
  await engine.stop();
});

it("says why it can't go on while this device doesn't take what it has to remember", async () => {
  const state = new MemorySyncStateStore();
  const here = new MemoryVaultFs({ "a.md": "a" });
  // Timers run 2000 times as fast, so a retry after 10 seconds comes within 5 ms.
  const setTimer = (work: () => void, ms: number) => setTimeout(work, ms / 2000);
  const ours = await new BenchServer().connect("a", here, state, { setTimer, onError: () => {} });
  await exchanged(ours);
  const damaged = vi.spyOn(state, "write").mockRejectedValue(new Error("The database is damaged."));
  here.put("a.md", "more");
  ours.look(["a.md"]);
  // The same field as for a failed start, here for an engine that has been running. The change to
  // a.md stays unsent while it can't be recorded.
  await expect.poll(() => ours.progress().startFailure).toBe("The database is damaged.");
  damaged.mockRestore();
  // The store works again and nobody calls `look`: the engine has to come back to the change by
  // itself.
  await expect.poll(() => ours.progress()).toMatchObject({ pendingLocal: 0 });
  expect(ours.progress().startFailure).toBeUndefined();
  await ours.stop();
});

/** Two devices that had the same picture until both changed it. */
async function withPicturesInConflict() {
  const server = new BenchServer();
  const [here, there] = [new MemoryVaultFs({ "a.png": "before" }), new MemoryVaultFs()];
  const state = new MemorySyncStateStore();
  const first = await server.connect("a", here, state);
  await exchanged(first);
  const theirs = await server.connect("b", there);
  await expect.poll(() => there.texts()["a.png"]).toBe("before");
  // The first device is away while both pictures change, and the second one sends its version
  // first. After the restart the first device finds a foreign version on the server beside its
  // own, so the question comes up there: "ours" is local and "theirs" incoming.
  await first.stop();
  here.put("a.png", "ours");
  there.put("a.png", "theirs");
  theirs.look(["a.png"]);
  await exchanged(theirs);
  const ours = await server.connect("a", here, state);
  ours.look(["a.png"]);
  await expect.poll(() => ours.conflicts()).toMatchObject([{ path: "a.png" }]);
  return { here, there, ours, theirs, state };
}

it("shows both versions of a file in conflict, and only that conflict", async () => {
  const { here, ours, theirs } = await withPicturesInConflict();
  const conflictId = ours.conflicts()[0]!.conflictId!;
  const version = (text: string) => ({
    content: { availability: "available", bytes: new TextEncoder().encode(text) },
    time: expect.any(Number),
  });
  const both = {
    ...{ state: "active", local: version("ours"), incoming: version("theirs") },
    accepted: null,
    reviewToken: expect.any(String),
  };
  expect(await ours.inspectConflict("a.png", conflictId)).toEqual(both);
  // Two ways to miss: an id that doesn't fit the file's conflict is "stale", and a path without
  // any conflict is "cleared", even with an id that exists for another path.
  expect(await ours.inspectConflict("a.png", "0".repeat(32))).toEqual({ state: "stale" });
  expect(await ours.inspectConflict("b.png", conflictId)).toEqual({ state: "cleared" });
  // Whoever chose has seen another version.
  const { reviewToken = "" } = (await ours.inspectConflict("a.png", conflictId)) as { reviewToken?: string };
  here.put("a.png", "newer");
  const request = { path: "a.png", conflictId, resolution: "keep-incoming", reviewToken } as const;
  // Without this answer, "keep-incoming" would replace "newer", a version that whoever chose has
  // never seen. The file must be left as it is, which the next check confirms.
  expect(await ours.resolveConflict(request)).toMatchObject({ kind: "review-required" });
  expect(here.texts()["a.png"]).toBe("newer");
  await here.delete("a.png");
  // A deleted file is a valid local side of a conflict and is shown as absent; the conflict itself
  // doesn't end because of it.
  expect(await ours.inspectConflict("a.png", conflictId)).toMatchObject({
    local: { content: { availability: "absent" } },
  });
  await Promise.all([ours.stop(), theirs.stop()]);
});

it.each([
  ["keep-incoming", "theirs"],
  ["keep-local", "ours"],
] as const)("ends a conflict by %s although this device has kept no version of it", async (resolution, chosen) => {
  const { here, there, ours, theirs, state } = await withPicturesInConflict();
  // Overwrites each record that holds a kept version with undefined. For "keep-incoming" the other
  // device's bytes then have to come from elsewhere, as the vault here holds only "ours".
  for await (const [key] of state.entries("vault-1", STATE_KEYS.baseBytes)) {
    await state.write("vault-1", new Map([[key, undefined]]));
  }
  const conflictId = ours.conflicts()[0]!.conflictId!;
  expect(await ours.resolveConflict({ path: "a.png", conflictId, resolution })).toMatchObject({ kind: "resolved" });
  await exchanged(ours);
  expect(here.texts()["a.png"]).toBe(chosen);
  await expect.poll(() => there.texts()["a.png"]).toBe(chosen);
  await Promise.all([ours.stop(), theirs.stop()]);
});

it.each([
  ["delete", 1, 1],
  ["bring-back", 61, 61],
  ["later", 1, 61],
] as const)("asks before much of a vault is deleted elsewhere: %s", async (answer, left, leftThere) => {
  const server = new BenchServer();
  // Sixty files in the folder and a.md outside it make 61. After "delete" one is left on both
  // devices, after "bring-back" 61 on both, and after "later" one here and still 61 there.
  const names = Array.from({ length: 60 }, (_, index) => `Folder/${index}.md`);
  const here = new MemoryVaultFs(Object.fromEntries([...names, "a.md"].map((name) => [name, name])));
  const there = new MemoryVaultFs();
  const asked: number[] = [];
  const askForDeletions = async ({ length }: readonly string[]) => {
    asked.push(length);
    return answer;
  };
  const ours = await server.connect("a", here, new MemorySyncStateStore(), { askForDeletions });
  const theirs = await server.connect("b", there);
  await exchanged(ours);
  await expect.poll(() => Object.keys(there.texts()).length).toBe(61);
  await here.deleteDir("Folder", { recursive: true });
  ours.look(["Folder"]);
  // One question for the whole batch, with 60 paths, and not one for each file.
  await expect.poll(() => asked).toEqual([60]);
  await expect.poll(() => Object.keys(here.texts()).length).toBe(left);
  // Paths that begin with a dot are left out, since deleted files may be kept there in the trash
  // folder.
  await expect.poll(() => Object.keys(there.texts()).filter((path) => !path.startsWith(".")).length).toBe(leftThere);
  // Whoever has put it off can decide without a new start.
  expect(ours.progress().undecidedDeletions).toBe(answer === "later" ? 60 : undefined);
  // With "later" the deletions are still undecided, and this call raises the question a second
  // time. After the other two answers nothing is open, so it must not ask again.
  await ours.retryUploads();
  await ours.settled();
  expect(asked).toHaveLength(answer === "later" ? 2 : 1);
  await Promise.all([ours.stop(), theirs.stop()]);
});

it("takes its question back once the files are here again, and asks anew when they go once more", async () => {
  const server = new BenchServer();
  const names = Array.from({ length: 60 }, (_, index) => `Folder/${index}.md`);
  const files = Object.fromEntries(names.map((name) => [name, `${name}\n`]));
  const [here, there] = [new MemoryVaultFs(files), new MemoryVaultFs()];
  const asked: AbortSignal[] = [];
  const askForDeletions: AskForDeletions = (_paths, _folder, signal) => {
    asked.push(signal!);
    // Whoever has just read the question may still agree.
    return new Promise((resolve) => signal!.addEventListener("abort", () => resolve("delete")));
  };
  const ours = await server.connect("a", here, new MemorySyncStateStore(), { askForDeletions });
  const theirs = await server.connect("b", there);
  await expect.poll(() => there.texts()).toEqual(files);
  for (const times of [1, 2]) {
    await here.deleteDir("Folder", { recursive: true });
    ours.look(["Folder"]);
    // `slice(-times)` gives `[false]` in the first round and `[true, false]` in the second: the
    // old question has been withdrawn and a new one is open.
    await expect.poll(() => asked.map(({ aborted }) => aborted)).toEqual([true, false].slice(-times));
    // A copy takes its time. So few would go without a question otherwise.
    for (const part of [names.slice(0, 20), names.slice(20)]) {
      for (const name of part) here.put(name, files[name]!);
      ours.look(["Folder"]);
      await ours.settled();
      expect(there.texts()).toEqual(files);
    }
    await expect.poll(() => asked.at(-1)!.aborted).toBe(true);
  }
  await exchanged(ours);
  expect(there.texts()).toEqual(files);
  await Promise.all([ours.stop(), theirs.stop()]);
});

it.each([
  ["is open", () => new Promise<never>(() => {})],
  ["was put off", async () => "later" as const],
])("asks again after a restart when its question %s, however few of the files are still gone", async (_, leave) => {
  const server = new BenchServer();
  const names = Array.from({ length: 60 }, (_, index) => `Folder/${index}.md`);
  const files = Object.fromEntries(names.map((name) => [name, `${name}\n`]));
  const [here, there] = [new MemoryVaultFs(files), new MemoryVaultFs()];
  // `answers` is a queue: each question takes its answer from the front, and once it is empty, the
  // answer is "delete". It starts with one `leave`, and a second is added for the first restart.
  const [state, asked, answers] = [new MemorySyncStateStore(), [] as (readonly string[])[], [leave]];
  const askForDeletions: AskForDeletions = async (paths) => {
    asked.push(paths.toSorted());
    return (answers.shift() ?? (async () => "delete" as const))();
  };
  const before = await server.connect("a", here, state, { askForDeletions });
  const theirs = await server.connect("b", there);
  await expect.poll(() => there.texts()).toEqual(files);
  await here.deleteDir("Folder", { recursive: true });
  before.look(["Folder"]);
  await expect.poll(() => asked).toHaveLength(1);
  await before.stop();
  // All but the first two files are back before the restart. Two would be too few for a question
  // of their own, as the end of this test shows for a single one, so it is the unanswered question
  // that keeps them.
  for (const name of names.slice(2)) here.put(name, files[name]!);
  answers.push(leave);
  const ours = await server.connect("a", here, state, { askForDeletions });
  // The new question names just the two that are still gone, not the 60 of the first one.
  await expect.poll(() => asked.slice(1)).toEqual([names.slice(0, 2)]);
  await ours.settled();
  expect(there.texts()).toEqual(files);
  await ours.stop();
  // Once it is answered, so few are no question any more.
  const last = await server.connect("a", here, state, { askForDeletions });
  await expect.poll(() => Object.keys(there.texts()).filter((path) => !path.startsWith("."))).toHaveLength(58);
  await here.delete(names[2]!);
  last.look([names[2]!]);
  await expect.poll(() => Object.keys(there.texts()).filter((path) => !path.startsWith("."))).toHaveLength(57);
  // The deletion after that answer goes through by itself and leaves 57. Nothing is undecided any
  // more, so there are three questions in all and no fourth.
  expect(asked).toHaveLength(3);
  await Promise.all([last.stop(), theirs.stop()]);
});

it("asks about the rest as a part of a folder comes back that was gone as a whole, and not about what is back", async () => {
  const server = new BenchServer();
  const names = Array.from({ length: 5 }, (_, index) => `${index}.md`);
  const files = Object.fromEntries(names.map((name) => [name, `${name}\n`]));
  const [here, there] = [new MemoryVaultFs(files), new MemoryVaultFs()];
  const [state, asked] = [new MemorySyncStateStore(), [] as (readonly string[])[]];
  const askForDeletions: AskForDeletions = async (paths) => {
    asked.push(paths.toSorted());
    return "later";
  };
  const theirs = await server.connect("b", there);
  const start = () => server.connect("a", here, state, { askForDeletions });
  /** As whoever asks about a whole folder does, while no engine is at work there. */
  const stopAndAsk = async (engine: Awaited<ReturnType<typeof start>>) => {
    await engine.stop();
    const numbers: string[] = [];
    // The record keys consist of a fixed prefix and the file's number, so cutting off the prefix
    // leaves the number. The store is changed only after the engine has stopped, because a running
    // one would neither read this record again nor leave it alone for certain.
    for await (const [key] of state.entries("vault-1", STATE_KEYS.file))
      numbers.push(key.slice(STATE_KEYS.file.length));
    await state.write("vault-1", new Map([[STATE_KEYS.undecidedDeletions, numbers]]));
  };
  const first = await start();
  await expect.poll(() => there.texts()).toEqual(files);
  await stopAndAsk(first);
  for (const name of names.slice(0, 2)) await here.delete(name);
  const second = await start();
  // Two of five files would hardly be many, but all five are recorded as undecided. The question
  // covers those that are really gone.
  await expect.poll(() => asked).toEqual([names.slice(0, 2)]);
  for (const name of names.slice(0, 2)) here.put(name, files[name]!);
  second.look(names);
  await exchanged(second);
  expect(there.texts()).toEqual(files);
  await stopAndAsk(second);
  const third = await start();
  // All five files are here at this start, although they were recorded as undecided again. Finding
  // them present has to settle the matter.
  await exchanged(third);
  await here.delete(names[4]!);
  third.look([names[4]!]);
  // The deletion of one file now goes out without a question: four are left there and `asked`
  // still has its single entry. If the record had outlived the files' return, there would be a
  // second one.
  await expect.poll(() => Object.keys(there.texts()).filter((path) => !path.startsWith("."))).toHaveLength(4);
  expect(asked).toHaveLength(1);
  await Promise.all([third.stop(), theirs.stop()]);
});

it("brings back all files that somebody wants back, also one that another device has changed meanwhile", async () => {
  const server = new BenchServer();
  const names = Array.from({ length: 60 }, (_, index) => `Folder/${index}.md`);
  const files = Object.fromEntries(names.map((name) => [name, `${name}\n`]));
  const [here, there] = [new MemoryVaultFs(files), new MemoryVaultFs()];
  const theirs = await server.connect("b", there);
  // The other device changes one of the files while the question is open. The 200 ms give that
  // change time to arrive here before the answer, so the file to be brought back is no longer the
  // one that was deleted.
  const askForDeletions = async () => {
    there.put("Folder/0.md", "Folder/0.md\nand more\n");
    theirs.look(["Folder/0.md"]);
    await exchanged(theirs);
    await new Promise((resolve) => setTimeout(resolve, 200));
    return "bring-back" as const;
  };
  const ours = await server.connect("a", here, new MemorySyncStateStore(), { askForDeletions });
  await exchanged(ours);
  await expect.poll(() => there.texts()).toEqual(files);
  await here.deleteDir("Folder", { recursive: true });
  ours.look(["Folder"]);
  // 59 files come back as they were, and Folder/0.md with the line added meanwhile. The older text
  // must not win, nor may the file end up as a conflict.
  const changed = { ...files, "Folder/0.md": "Folder/0.md\nand more\n" };
  for (const fs of [here, there]) await expect.poll(() => fs.texts()).toMatchObject(changed);
  expect(ours.conflicts()).toEqual([]);
  await Promise.all([ours.stop(), theirs.stop()]);
});

it("doesn't ask again about files that somebody has deleted in a window, but about those of other programs", async () => {
  const server = new BenchServer();
  const names = ["Events", "Notes"].flatMap((folder) => Array.from({ length: 60 }, (_, at) => `${folder}/${at}.md`));
  const here = new MemoryVaultFs(Object.fromEntries(names.map((name) => [name, name])));
  const there = new MemoryVaultFs();
  const asked: number[] = [];
  const askForDeletions = async ({ length }: readonly string[]) => {
    asked.push(length);
    return "later" as const;
  };
  const left = () => Object.keys(there.texts()).filter((path) => !path.startsWith("."));
  const written = new Map<string, number>();
  // Adds a `writtenAt` to the plain vault that gives the time at which the application itself last
  // touched a path, and 0 for paths it didn't touch.
  const vault = Object.assign(new PlainVault(here), { writtenAt: (path: string) => written.get(path) ?? 0 });
  const ours = await server.connect("a", here, undefined, { askForDeletions, vault });
  const theirs = await server.connect("b", there);
  await exchanged(ours);
  await expect.poll(left).toHaveLength(120);
  await here.deleteDir("Events", { recursive: true });
  // Marks the sixty paths in Events as touched just now, before the engine looks. The files in
  // Notes are deleted in the same way below but get no mark, and that difference alone decides
  // whether there is a question.
  for (const name of names) if (name.startsWith("Events")) written.set(name, Date.now());
  ours.look(["Events"]);
  await expect.poll(left).toHaveLength(60);
  expect(asked).toEqual([]);
  await here.deleteDir("Notes", { recursive: true });
  ours.look(["Notes"]);
  await expect.poll(() => asked).toEqual([60]);
  // The answer was "later", so the sixty notes are still in the other vault.
  expect(left()).toHaveLength(60);
  await Promise.all([ours.stop(), theirs.stop()]);
});

it.each([
  ["pictures", 140, "picture".repeat(10_000)],
  ["notes", 300, "new"],
])("still deletes on the server when that has no room for very many %s", async (kind, count, text) => {
  const server = new BenchServer();
  const [here, there] = [new MemoryVaultFs({ "old.md": "old" }), new MemoryVaultFs()];
  // Clock and timers are both 50 times as fast and so agree with each other: a timer of 5000 ms
  // fires after 100 ms, when this clock has moved on by 5000 ms.
  const soon = { now: () => 50 * Date.now(), setTimer: (work: () => void, ms: number) => setTimeout(work, ms / 50) };
  const ours = await server.connect("a", here, undefined, soon);
  const theirs = await server.connect("b", there);
  await expect.poll(() => there.texts()).toEqual({ "old.md": "old" });
  const take = ours.handleServerMessage.bind(ours);
  vi.spyOn(ours, "handleServerMessage").mockImplementation((frame) => {
    // Acknowledgements for files below New/ are turned into the refusal that a full server gives.
    // Names are compared with their letter case, so new.md and old.md aren't affected.
    const isRefused = frame.type === "file-revision-ack" && frame.path.startsWith("New/");
    take(isRefused ? { ...frame, type: "error", code: "storageFull", message: "" } : frame);
  });
  for (let file = 0; file < count; file++) here.put(`New/${file}`, text);
  ours.look(["New"]);
  const waiting = () => {
    // A file may be refused itself or be held back because others were. Both are counted in the
    // first number; the second is what is still pending without such a reason. With 140 pictures
    // the result has to become `[140, 0]`.
    const { blockedUploads, waitingForRoom = 0 } = ours.progress();
    return [blockedUploads.length + waitingForRoom, ours.progress().pendingLocal - waitingForRoom];
  };
  await expect.poll(waiting).toEqual([count, 0]);
  await ours.settled();
  if (kind === "pictures") {
    // There is room enough for words.
    here.put("new.md", "new");
    ours.look(["new.md"]);
    await expect.poll(() => there.texts()).toHaveProperty(["new.md"]);
  }
  // A deletion needs no room. It has to get through although hundreds of files wait, or nobody
  // could ever make room by deleting.
  await here.delete("old.md");
  ours.look(["old.md"]);
  await expect.poll(() => there.texts()).not.toHaveProperty(["old.md"]);
  await Promise.all([ours.stop(), theirs.stop()]);
});

it("begins with a short frame, however many files there are", async () => {
  const server = new BenchServer();
  // Each name has about 100 characters, so a thousand of them take about 100,000, more than the 64
  // * 1024 = 65,536 allowed below. The list can't fit into the first frame.
  const names = Array.from({ length: 1000 }, (_, index) => `${"A long name ".repeat(8)}${index}.md`);
  const here = new MemoryVaultFs(Object.fromEntries(names.map((name) => [name, name])));
  const state = new MemorySyncStateStore();
  const before = await server.connect("a", here, state);
  await exchanged(before);
  const frames = await before.buildSubscribe("key");
  expect(JSON.stringify(frames[0]).length).toBeLessThan(64 * 1024);
  // Sorting both lists and comparing them shows that the frames together name each file once: none
  // is left out at a border between frames, and none is named twice.
  expect(frames.flatMap(({ known }) => Object.keys(known)).sort()).toEqual(names.sort());
  await before.stop();
  const after = await server.connect("a", here, state);
  await exchanged(after);
  await after.stop();
});

it("goes on sending when the clock is set back", async () => {
  const server = new BenchServer();
  const names = Array.from({ length: 100 }, (_, index) => `${index}.md`);
  // One hour in milliseconds. The engine's clock runs that far ahead until the first
  // acknowledgement arrives.
  let ahead = 3_600_000;
  const here = new MemoryVaultFs(Object.fromEntries(names.map((name) => [name, name])));
  const ours = await server.connect("a", here, undefined, { now: () => Date.now() + ahead });
  const take = ours.handleServerMessage.bind(ours);
  const arrived = new Set<string>();
  vi.spyOn(ours, "handleServerMessage").mockImplementation((frame) => {
    if (frame.type !== "file-revision-ack") return take(frame);
    setTimeout(() => {
      // From here on the clock shows an hour less than when the files were sent. A wait that was
      // worked out from the earlier time would last that hour, and the remaining files wouldn't be
      // sent.
      ahead = 0;
      arrived.add(frame.path);
      take(frame);
    }, 500);
  });
  await expect.poll(() => arrived.size).toBe(names.length);
  await ours.stop();
});

it("sends what somebody writes before the pictures that wait", async () => {
  const server = new BenchServer();
  const pictures = Array.from({ length: 120 }, (_, index) => [`${index}.png`, "picture".repeat(10_000)] as const);
  const here = new MemoryVaultFs(Object.fromEntries(pictures));
  const ours = await server.connect("a", here);
  const take = ours.handleServerMessage.bind(ours);
  const arrived: string[] = [];
  vi.spyOn(ours, "handleServerMessage").mockImplementation((frame) => {
    // `push` returns 1 for the first acknowledgement only, so the note is written exactly once,
    // when sending is well under way and most pictures are still waiting.
    if (frame.type === "file-revision-ack" && arrived.push(frame.path) === 1) {
      here.put("note.md", "a");
      ours.look(["note.md"]);
      ours.hurry();
    }
    take(frame);
  });
  await expect.poll(() => arrived).toHaveLength(121);
  // 121 files are acknowledged in all. A place below 80 means that at least 41 pictures come after
  // the note. The pictures already on their way may still be ahead of it.
  expect(arrived.indexOf("note.md")).toBeLessThan(80);
  await ours.stop();
});

it.each([
  ["while many changes of others come", false, false],
  ["as they come back to many changes of others", true, false],
  ["in a note that others changed last, while many changes come", false, true],
  ["in a note that others changed last, as they come back to many changes", true, true],
])("sends what somebody writes %s", async (_, isBack, isChanged) => {
  const server = new BenchServer();
  const names = Array.from({ length: 90 }, (_, index) => `${index}.md`);
  const [here, there, state] = [
    new MemoryVaultFs({ "note.md": "a\n\nz\n" }),
    new MemoryVaultFs(),
    new MemorySyncStateStore(),
  ];
  for (const name of names) here.put(name, "old");
  const ours = await server.connect("a", here);
  let now = Date.now();
  let theirs = await server.connect("b", there, state, { now: () => now });
  await expect.poll(() => Object.keys(there.texts())).toHaveLength(91);
  const write = there.write.bind(there);
  const taken: string[] = [];
  vi.spyOn(there, "write").mockImplementation(async (path, ...content) => {
    // Records what this device writes until the other one has both the edited note and the new
    // one. The letter "b" occurs in the note only through the edit made here.
    if (!here.texts()["note.md"]!.includes("b") || !here.texts()["new.md"]) taken.push(path);
    // Each write takes 100 ms on the engine's clock but only 10 ms in fact. Ninety incoming files
    // thus amount to about nine seconds for the engine.
    now += 100;
    await new Promise((resolve) => setTimeout(resolve, 10));
    return write(path, ...content);
  });
  if (isBack) await theirs.stop();
  for (const name of names) here.put(name, "new");
  ours.look(names);
  await exchanged(ours);
  // The others change the last paragraph and this device the first one, so the two can be joined.
  // But this device has to take in the other version before its own can be sent, and that version
  // is the last of the many to arrive.
  if (isChanged) here.put("note.md", "a\n\nzy\n");
  ours.look(["note.md"]);
  await exchanged(ours);
  there.put("note.md", "ab\n\nz\n");
  there.put("new.md", "---\nid: n\n---\n");
  if (isBack) theirs = await server.connect("b", there, state, { now: () => now });
  theirs.look(["note.md", "new.md"]);
  theirs.hurry();
  await expect.poll(() => Object.values(there.texts()).filter((text) => text === "new")).toHaveLength(90);
  // If what was written here had to wait for the 90 incoming files, at least 90 writes would be
  // recorded. Fewer than 80 shows that it was sent in between.
  expect(taken.length).toBeLessThan(80);
  await Promise.all([ours.stop(), theirs.stop()]);
});

it("names films that no server takes without ever reading them, and sends everything else", async () => {
  const server = new BenchServer();
  const films = Array.from({ length: 130 }, (_, index) => `Films/${index}.mp4`);
  const here = new MemoryVaultFs(Object.fromEntries(films.map((name) => [name, "film"])));
  const stat = here.stat.bind(here);
  vi.spyOn(here, "stat").mockImplementation(async (path) => {
    const found = await stat(path);
    // Each film reports 3 GiB, though its content is the word "film". The engine can know that it
    // is too large from `stat` alone, without the test having to hold such a file. An absent file
    // is passed through as it is.
    return found && path.endsWith(".mp4") ? { ...found, size: 3 * 2 ** 30 } : found;
  });
  const read = vi.spyOn(here, "read");
  const there = new MemoryVaultFs();
  const [ours, theirs] = [await server.connect("a", here), await server.connect("b", there)];
  const refused = () => ours.progress().blockedUploads.filter(({ reason }) => reason === "file-too-large");
  await expect.poll(refused).toHaveLength(films.length);
  here.put("a.md", "a");
  ours.look(["a.md"]);
  await expect.poll(() => there.texts()).toEqual({ "a.md": "a" });
  await ours.retryUploads();
  await expect.poll(refused).toHaveLength(films.length);
  // Neither the first look nor `retryUploads` may read a film. With real files of this size, each
  // useless read would cost time and memory.
  expect(read.mock.calls.flat().filter((path) => path.endsWith(".mp4"))).toEqual([]);
  await Promise.all([ours.stop(), theirs.stop()]);
});

it("brings a server whose records were set back up to date, without its old words", async () => {
  const server = new BenchServer();
  const note = (words: string) => `---\nid: plan\n---\n${words}\n\nThe end.\n`;
  const here = new MemoryVaultFs({ "a.md": note("Monday"), "b.png": "old", "c.txt": "old" });
  const [there, away] = [new MemoryVaultFs(), new MemoryVaultFs()];
  const states = [new MemorySyncStateStore(), new MemorySyncStateStore(), new MemorySyncStateStore()] as const;
  const connect = () =>
    Promise.all([server.connect("a", here, states[0]), server.connect("b", there, states[1])] as const);
  const before = await connect();
  const third = await server.connect("c", away, states[2]);
  await exchanged(before[0]);
  for (const folder of [there, away]) await expect.poll(() => folder.texts()).toEqual(here.texts());
  await exchanged(third);
  await third.stop();
  // Saves the server's records as they are now, with "Monday" and "old", and returns the function
  // that restores them. The third device is stopped just before, so it knows no more than this
  // backup.
  const setBack = server.backUp();
  here.put("a.md", note("Friday, and quite different"));
  for (const path of ["b.png", "c.txt"]) here.put(path, "new");
  before[0].look(["a.md", "b.png", "c.txt"]);
  await expect.poll(() => there.texts()["a.md"]).toBe(note("Friday, and quite different"));
  await expect.poll(() => there.texts()).toMatchObject({ "b.png": "new", "c.txt": "new" });
  await exchanged(before[1]);
  await Promise.all(before.map((engine) => engine.stop()));

  setBack();
  // Deleted while no engine runs. After the reset the server has c.txt as "old", the second device
  // has it as "new" and the third as "old". None of them may bring it back.
  await here.delete("c.txt");
  const after = [...(await connect()), await server.connect("c", away, states[2])];
  // The first two devices know more than the server, the third no more than it. All three have to
  // end with the newer words, the new picture and no c.txt, and no device may be left with a
  // conflict.
  for (const folder of [here, there, away]) {
    await expect.poll(() => folder.texts()["a.md"]).toBe(note("Friday, and quite different"));
    await expect.poll(() => folder.texts()["b.png"]).toBe("new");
    await expect.poll(() => folder.texts()["c.txt"]).toBeUndefined();
  }
  for (const engine of after) {
    await exchanged(engine);
    expect(engine.progress().conflicts).toEqual([]);
  }
  await Promise.all(after.map((engine) => engine.stop()));
});

it("names a film that never gets to the server, while notes do", async () => {
  const server = new BenchServer();
  const [here, there] = [new MemoryVaultFs({ "Talk.mp4": "long video ".repeat(10), "a.md": "a" }), new MemoryVaultFs()];
  const transfer = { upload: () => Promise.reject(new Error("cut off")), download: async () => new Uint8Array() };
  const soon = { now: () => 500 * Date.now(), setTimer: (work: () => void, ms: number) => setTimeout(work, ms / 500) };
  // The film has 110 characters, above the inline limit of 60, so it goes through
  // `transfer.upload`, which always fails here. The note "a" is below the limit and travels in the
  // frame itself.
  const options = { maxInlineContentLength: 60, transfer, ...soon };
  const ours = await server.connect("a", here, new MemorySyncStateStore(), options);
  const theirs = await server.connect("b", there);
  await expect.poll(() => ours.progress().stuckUploads).toEqual(["Talk.mp4"]);
  // The film is still pending besides being named as stuck: it isn't given up.
  expect([there.texts(), ours.progress().pendingLocal]).toEqual([{ "a.md": "a" }, 1]);
  await Promise.all([ours.stop(), theirs.stop()]);
});

it("sends notes while a long video is read", async () => {
  const server = new BenchServer();
  const here = new MemoryVaultFs({ "Talk.mp4": "long video ".repeat(10) });
  const there = new MemoryVaultFs();
  let goOn = () => {};
  const isRead = new Promise<void>((resolve) => {
    goOn = resolve;
  });
  here.beforeStep = ({ operation, path }) => {
    // The read of the film waits for this promise, as a slow disk would make it wait. Other steps
    // get undefined and go on at once.
    if (operation === "read" && path === "Talk.mp4") return isRead;
  };
  const uploaded: number[] = [];
  const transfer = {
    upload: async (_: string, bytes: Uint8Array | Blob) => void uploaded.push((bytes as Uint8Array).length),
    download: async () => new Uint8Array(),
  };
  const options = { maxInlineContentLength: 60, transfer };
  const ours = await server.connect("a", here, new MemorySyncStateStore(), options);
  const theirs = await server.connect("b", there);
  here.put("a.md", "a");
  ours.look(["a.md"]);
  await expect.poll(() => there.texts()).toEqual({ "a.md": "a" });
  // The note has arrived while the film is still being read: one file is pending and nothing has
  // been uploaded. Only then is the read released.
  expect([ours.progress().pendingLocal, uploaded]).toEqual([1, []]);
  goOn();
  await expect.poll(() => uploaded.length).toBeGreaterThan(0);
  await Promise.all([ours.stop(), theirs.stop()]);
});

it("makes only notes private by their header, where something secret was or is to be", async () => {
  const fs = new MemoryVaultFs();
  const engine = await new BenchServer().connect("a", fs);
  for (const path of ["raise.csv", "Raise.md"]) {
    // First the path is marked while nothing is there yet, then the file is written, and then
    // `hideSuccessor` deals with what has come. The same steps are taken for a table and a note.
    await engine.keepSecret(path);
    fs.put(path, "1,2\n");
    await engine.hideSuccessor(path);
  }
  // A header would become part of the table's data, so raise.csv keeps its bytes and only the note
  // gets the mark in its text.
  expect(fs.texts()).toMatchObject({ "raise.csv": "1,2\n", "Raise.md": "---\nprivate: true\n---\n1,2\n" });
  await engine.stop();
});

it("makes a note of an older program private and finds it by its id, whatever its encoding", async () => {
  // Turns each character into one byte, as older single-byte encodings do. The accented letters in
  // the note below become bytes that aren't valid UTF-8.
  const bytesOf = (text: string) => Uint8Array.from(text, (letter) => letter.charCodeAt(0));
  const note = "---\nid: cafe\ntitle: Caf\xe9\n---\nna\xefve \x80\n";
  const fs = new MemoryVaultFs({ "a.md": bytesOf(note) });
  const engine = await new BenchServer().connect("a", fs);
  expect(await engine.isNotePrivateOutside("cafe")).toBe(false);
  // The mark is added as a line at the end of the header, and no other byte changes. Decoding the
  // note as UTF-8 and encoding it again would have replaced the accented letters.
  expect(withMark(bytesOf(note))).toEqual(bytesOf(note.replace("\n---\nna", "\nprivate: true\n---\nna")));
  fs.put("a.md", withMark(bytesOf(note)));
  await exchanged(engine);
  expect(await engine.isNotePrivateOutside("cafe")).toBe(true);
  await engine.stop();
});

it("goes on knowing that a file is secret if it looks there while that is noted", async () => {
  const [fs, state] = [new MemoryVaultFs({ "raise.csv": "1" }), new MemorySyncStateStore()];
  const engine = await new BenchServer().connect("a", fs, state);
  await exchanged(engine);
  let goOn = () => {};
  const write = state.write.bind(state);
  // Only the next write is held, the one by which `keepSecret` notes the mark. Later ones go
  // straight to the store.
  vi.spyOn(state, "write").mockImplementationOnce(async (...records) => {
    await new Promise<void>((resolve) => {
      goOn = resolve;
    });
    return write(...records);
  });
  // Deliberately not awaited: the promise can't settle before `goOn` is called, and the file has
  // to be looked at in the meantime.
  const marked = engine.keepSecret("raise.csv");
  const read = vi.spyOn(fs, "read");
  fs.put("raise.csv", "1, 2");
  engine.look(["raise.csv"]);
  engine.hurry();
  // The engine has now read the changed file while the mark isn't stored yet. Releasing the write
  // earlier would miss this overlap, and calling `goOn` before the write has begun would release
  // nothing.
  await expect.poll(() => read.mock.calls.length).toBe(1);
  goOn();
  await marked;
  await exchanged(engine);
  // The look began before the mark was stored and finishes around it. What it records about the
  // file must not replace the mark with the older state.
  expect(engine.markAt("raise.csv")).toBe("secret");
  await engine.stop();
});
