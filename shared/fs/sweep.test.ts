/*
 * Checks that temporary names can be read back, and that the sweep settles leftovers of
 * interrupted writes while it leaves other files alone. The name tells the sweep where content
 * belongs and, in some names, how long it is when whole. The first two tables therefore test the
 * naming functions alone; the tests after them run the sweep on an in-memory file system and
 * compare what remains.
 */
import { expect, it } from "vitest";
import { MemoryVaultFs } from "./memory-vault-fs";
import { sweepUnfinishedWrites } from "./sweep";
import { isCrSwapFile, isTempFile, tempByteLength, tempDestPath, tempName } from "./temp-names";

/**
 * 243 bytes, a valid name by itself; the leading dot, ".tmp-" and 12 digits add 18, and 261
 * exceeds the limit of 255.
 */
const long = `${"é".repeat(120)}.md`;

// "-d" keeps the target's own leading dot from being lost. "-t" marks a shortened name, from which
// no target can be read.
it.each([
  ["a/b.md", /^a\/\.b\.md\.tmp-[a-z0-9]+$/, "a/b.md"],
  ["a/.env", /^a\/\.env\.tmp-[a-z0-9]+-d$/, "a/.env"],
  [`a/${long}`, /^a\/\.é+\.tmp-[a-z0-9]+-t$/, null],
])("names a temporary file of %s", (path, pattern, target) => {
  for (const temp of [tempName(path), tempName(path, 4096)]) {
    expect(temp).toMatch(pattern);
    expect(tempDestPath(temp)).toBe(target);
    expect(isTempFile(temp)).toBe(true);
    // The slice takes off "a/", because the limit holds for a single component.
    expect(new TextEncoder().encode(temp.slice(2)).length).toBeLessThanOrEqual(255);
  }
  expect([tempByteLength(tempName(path)), tempByteLength(tempName(path, 4096))]).toEqual([null, 4096]);
});

// Random parts of the wrong length, such as "old" and "abc", mark a file as somebody else's.
it.each([
  ["a.md.tmp-0f8fad5b-d9cb-469f-a165-70867728950e", true],
  [".env.tmp-0f8fad5b-d9cb-469f-a165-70867728950e", true],
  ["a.md", false],
  ["a.md.tmp-old", false],
  [".a.md.tmp-abc", false],
  [".tmp-notes", false],
  ["a.tmp", false],
])("tells whether %s is a temporary file", (name, temporary) => {
  expect(isTempFile(name)).toBe(temporary);
  expect(isCrSwapFile(name)).toBe(false);
});

// Five files are settled but only one is saved. "half" has 4 of its 9 bytes, "older" has a target
// in place, and the UUID and shortened names give no target, so these four are deleted.
it("clears what interrupted writes left, and saves what only they hold", async () => {
  const fs = new MemoryVaultFs({
    "notes/kept.md": "kept",
    "notes/.kept.md.tmp-0123456789ab": "older",
    "notes/.lost.md.tmp-0123456789ab": "found again",
    [tempName("notes/half.md", 9)]: "half",
    "notes/new.md.tmp-0f8fad5b-d9cb-469f-a165-70867728950e": "never created",
    [tempName(`notes/${long}`)]: "unknown",
  });
  expect(await sweepUnfinishedWrites(fs)).toBe(5);
  expect(fs.texts()).toEqual({ "notes/kept.md": "kept", "notes/lost.md": "found again" });
});

it("leaves the temporary files of other programs alone", async () => {
  const files = { "data/scan.crswap": "theirs", "notes/.draft.md.tmp-abc": "theirs", "notes/a.tmp": "theirs" };
  const fs = new MemoryVaultFs(files);
  expect(await sweepUnfinishedWrites(fs)).toBe(0);
  expect(fs.texts()).toEqual(files);
});

// At 110,000 the file is 10 seconds old and stays; at 160,000 it is exactly 60, which is enough. A
// time of 0 means an unknown age, so with a minimum age set such a file stays. When the rename
// fails, the leftover must survive and not be counted.
it("leaves young files and the only copy of a text alone", async () => {
  const files = { ".a.md.tmp-0123456789ab": "a" };
  const young = new MemoryVaultFs(files, { now: () => 100_000 });
  expect(await sweepUnfinishedWrites(young, "", { minimumAgeMs: 60_000, now: 110_000 })).toBe(0);
  expect(await sweepUnfinishedWrites(young, "", { minimumAgeMs: 60_000, now: 160_000 })).toBe(1);
  const undated = new MemoryVaultFs(files, { now: () => 0 });
  expect(await sweepUnfinishedWrites(undated, "", { minimumAgeMs: 60_000 })).toBe(0);
  const failing = new MemoryVaultFs(files);
  failing.beforeStep = ({ operation }) => {
    if (operation === "rename") throw new Error("busy");
  };
  expect(await sweepUnfinishedWrites(failing)).toBe(0);
  expect(failing.texts()).toEqual(files);
});
