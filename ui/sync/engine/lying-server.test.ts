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
