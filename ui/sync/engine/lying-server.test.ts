import { expect, it, onTestFinished, vi } from "vitest";
import type { FileRevision } from "../../../shared/account/vault-frames";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { BenchServer, exchanged } from "../../../test/bench/vault/synced-device";
import type { FileSyncEngine } from "./file-sync-engine";

type ServerMessage = Parameters<FileSyncEngine["handleServerMessage"]>[0];

const PATH = "a.md";
const note = (words: string) => `---\nid: plan\n---\n${words}\n`;
const LATER = "900000-abcdefghijklmnop";

/** A device that has written these texts one after the other. Its server may lie from then on. */
async function writeAll(...texts: readonly string[]) {
  const server = new BenchServer();
  const [here, there] = [new MemoryVaultFs(), new MemoryVaultFs()];
  // Its clock is faster than its timers.
  const time = { now: () => Date.now() * 100, setTimer: (work: () => void, ms: number) => setTimeout(work, ms / 100) };
  const ours = await server.connect("a", here, undefined, time);
  const theirs = await server.connect("b", there);
  onTestFinished(async () => void (await Promise.all([ours.stop(), theirs.stop()])));
  const stored: FileRevision[] = [];
  vi.spyOn(theirs, "handleServerMessage").mockImplementation((frame) => {
    if (frame.type === "file-revision") stored.push(frame.revision);
  });
  const take = ours.handleServerMessage.bind(ours);
  let lie = (frame: ServerMessage) => frame;
  vi.spyOn(ours, "handleServerMessage").mockImplementation((frame) => take(lie(frame)));
  const write = async (text: string) => {
    here.put(PATH, note(text));
    ours.look([PATH]);
    const before = stored.length;
    await expect.poll(() => stored).toHaveLength(before + 1);
  };
  for (const text of texts) {
    await write(text);
    await exchanged(ours);
  }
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
  lieBy((frame) => (frame.type === "file-revision-ack" ? { ...frame, revId: first.revId } : frame));
  await write("three");
  // It was written after the first one, which the third seems to be.
  playBack(second);
  await expect.poll(() => ours.progress().pendingRemote).toBe(1);
  lieBy((frame) => frame);
  await exchanged(ours);
  expect(text()).toContain("three");
});

it("has no words set back by a server that tells of the versions before those on which both agree", async () => {
  const { stored, ours, text, lieBy, playBack } = await writeAll("one", "two", "one");
  const [{ revId, parentRevId, encryptedMeta, deleted }, second] = stored as [FileRevision, FileRevision];
  const ancestors = [{ revId, parentRevId, encryptedMeta, deleted }];
  lieBy((frame) => (frame.type === "file-revision-lineage" ? { ...frame, ancestors } : frame));
  playBack(second);
  await exchanged(ours);
  expect(text()).toContain("one");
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
  for (const [index, text] of ["theirs", "theirs, and more"].entries()) {
    there.put(PATH, note(text));
    theirs.look([PATH]);
    await expect.poll(() => hidden).toHaveLength(index + 1);
  }
  here.put(PATH, note("ours"));
  ours.look([PATH]);
  await expect.poll(() => ours.progress().pendingLocal).toBe(1);
  await expect.poll(() => ours.progress().pendingLocal).toBe(0);
  take({ type: "file-revision", vaultId: hidden[1]!.vaultId, revision: hidden[1]! });
  await exchanged(ours);
  expect(here.texts()[PATH]).toContain("ours");
});
