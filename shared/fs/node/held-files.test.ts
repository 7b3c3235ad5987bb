/*
 * Gives onceLetGo a change that fails with one listed code per call and succeeds once the list is
 * empty, then compares the final error and the number of calls.
 */
import { expect, it, vi } from "vitest";
import { onceLetGo } from "./held-files";

// Four pauses allow five tries, so nine EBUSY outlast them.
it.each([
  ["waits on Windows until a scanner has let go of a file", "win32", ["EPERM", "EBUSY"], 3, null],
  ["gives up on a file that stays open", "win32", Array(9).fill("EBUSY"), 5, "EBUSY"],
  ["tells of every other failure at once", "win32", ["ENOSPC"], 1, "ENOSPC"],
  ["waits nowhere else", "linux", ["EPERM"], 1, "EPERM"],
] as const)("%s", async (_, platform, codes, tries, failure) => {
  const left = [...codes];
  const change = vi.fn(async () => {
    const code = left.shift();
    if (code) throw Object.assign(new Error(), { code });
  });
  const code = await onceLetGo(change, platform).then(
    () => null,
    (error) => error.code,
  );
  expect([code, change.mock.calls.length]).toEqual([failure, tries]);
});
