/*
 * One test for how records batch writes and guard against a replaced folder, on a file system and
 * state store in memory.
 */
import { expect, it, vi } from "vitest";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { MemorySyncStateStore } from "../safety/memory-state-store";
import { FOLDER_MARK_PATH, FolderRecords } from "./folder-records";

it("writes together what comes while the disk is busy, or none of it in a folder that was replaced", async () => {
  const fs = new MemoryVaultFs();
  const state = new MemorySyncStateStore();
  const onStrangeFolder = vi.fn();
  const records = new FolderRecords({ fs, state, localStateId: "here", onStrangeFolder });
  const write = vi.spyOn(state, "write");
  const writeAll = () =>
    Promise.allSettled(["a", "b", "a"].map((key, value) => records.write("", new Map([[key, value]]))));
  // All three calls share one promise, since the later two come before the queued write begins.
  // The second "a" overwrites the first in the common map, hence 2.
  expect((await writeAll()).map(({ status }) => status)).toEqual(["fulfilled", "fulfilled", "fulfilled"]);
  expect(write).toHaveBeenCalledTimes(1);
  expect([await records.get("", "a"), await records.get("", "b")]).toEqual([2, 1]);
  fs.put(FOLDER_MARK_PATH, "of another time");
  expect((await writeAll()).map(({ status }) => status)).toEqual(["rejected", "rejected", "rejected"]);
  // The foreign mark isn't among the known ones, so nothing reaches the store and the count stays
  // at 1.
  expect([write.mock.calls.length, onStrangeFolder.mock.calls.length]).toEqual([1, 1]);
});
