/*
 * Cuts a journaled write short at one storage step after another and checks that a later opening
 * still finds the old or the new text whole. Each run gets a file system over the disk that the
 * run before left, while the store with the records lives on between them. What a killed process
 * would forget is cleared by hand after each run.
 */
import { afterEach, expect, it, vi } from "vitest";
import { activeAtomicWriteTemps } from "../../../shared/fs/atomic-write";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { sweepUnfinishedWrites } from "../../../shared/fs/sweep";
import { AndroidSafVaultFs } from "./saf-vault-fs";
import { createMemoryAndroidStore } from "./test-android-store";
import { createTestSaf, TREE_URI } from "./test-saf";
import { keepWriteJournal } from "./write-journal";

const OLD = { "a.md": "the old text" };
const NEW = { "a.md": "the new and longer text" };
const HOUR_MS = 3_600_000;

let removeJournal = () => {};
afterEach(() => {
  removeJournal();
  activeAtomicWriteTemps.clear();
  vi.useRealTimers();
});

/** Runs `work` on the files until it comes through, or for so many steps. Answers whether it did, and what is there then. */
async function runFor(steps: number, disk: MemoryVaultFs, work: (fs: AndroidSafVaultFs) => Promise<unknown>) {
  // Whichever comes first decides: the disk stopping gives false, the work coming through gives
  // true.
  const killed = disk.stopAt(steps).then(() => false);
  const finished = work(new AndroidSafVaultFs(createTestSaf(disk), TREE_URI)).then(() => true);
  const isFinished = await Promise.race([killed, finished]);
  removeJournal();
  activeAtomicWriteTemps.clear();
  // The next start may be much later.
  vi.setSystemTime(Date.now() + HOUR_MS);
  return { isFinished, next: disk.restart() };
}

/** Begins to write the new text, with a journal that `open` opens again, and ends at a step. */
async function writeUntil(step: number) {
  const store = createMemoryAndroidStore();
  const open = async (fs: AndroidSafVaultFs) => {
    removeJournal = await keepWriteJournal(store, "vault", fs);
  };
  const first = await runFor(step, new MemoryVaultFs(OLD), async (fs) => {
    await open(fs);
    await fs.write("a.md", new TextEncoder().encode(NEW["a.md"]));
  });
  return { store, open, first };
}

it("loses no text when it is killed while it writes, and again while it settles that", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  // The step moves on until the write comes through before the stop, so the number of storage
  // steps needn't be known here.
  for (let step = 1, isWritten = false; !isWritten; step++) {
    for (let again = 1, isSettled = false; !isSettled; again++) {
      const { store, open, first } = await writeUntil(step);
      isWritten = first.isFinished;
      const second = await runFor(again, first.next, open);
      isSettled = second.isFinished;
      const last = await runFor(Number.POSITIVE_INFINITY, second.next, open);
      const visible = Object.entries(last.next.texts()).filter(([path]) => !path.includes(".tmp-"));
      // A write that came through must show the new text. One that was cut short may show either,
      // but never a mixture.
      expect(isWritten ? [NEW] : [OLD, NEW]).toContainEqual(Object.fromEntries(visible));
      expect(await store.getAll("write:")).toEqual([]);
    }
  }
});

it.each(["start", "try"])(
  "keeps the only whole copy of a text for the next %s when the storage fails",
  async (next) => {
    vi.useFakeTimers({ toFake: ["Date"] });
    for (let step = 1, isWritten = false; !isWritten; step++) {
      const { open, first } = await writeUntil(step);
      isWritten = first.isFinished;
      const second = await runFor(Number.POSITIVE_INFINITY, first.next, async (fs) => {
        // Set before the journal opens, so that the failure hits the settling and not the first
        // write.
        first.next.failAt(1);
        await open(fs);
        await sweepUnfinishedWrites(fs).catch(() => {});
        // A second opening in the same process must take up again what the first one had marked as
        // active.
        if (next === "try") await open(fs);
      });
      const last = next === "try" ? second : await runFor(Number.POSITIVE_INFINITY, second.next, open);
      // Temporary files aren't filtered out here, so one left behind fails the test, too.
      expect([OLD, NEW]).toContainEqual(last.next.texts());
    }
  },
);
