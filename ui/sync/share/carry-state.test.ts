/*
 * Checks what becomes of a share's file records when its key changes. Most tests write records to
 * a memory store under one scope, named after a key generation such as "1", move them to another,
 * and read them there. They cover revisions, files the server may have lost, leftovers under a
 * former key, and values about which somebody is still asked.
 */
import { expect, it } from "vitest";
import { STATE_KEYS } from "../../records/sync/constants";
import type { ManifestEntry } from "../../records/sync/manifest";
import { CARRIED_REVISION } from "../apply/apply-by-file";
import { newManifestEntry } from "../safety/manifest-entry";
import { MemorySyncStateStore } from "../safety/memory-state-store";
import { StoredRevisions } from "../safety/revision-store";
import { carryRoot } from "./carry-state";
import { OwnedShareRecords } from "./owned-state";
import { stageShareState } from "./stage-state";

// A revision may stand in two places: in the entry itself, or in `applying` when a crash came
// while the file was being written. One entry of each kind is carried, and both must come out with
// the placeholder revision instead of "57-former".
it("takes no revision of the former key for newer than those of the next one, also after a crash", async () => {
  const state = new MemorySyncStateStore();
  const accepted = { ...newManifestEntry("a"), path: "a.md", serverPath: "a.md", serverRevId: "57-former" };
  const { serverPath, serverRevId, baseBytesRef, baseHash, baseSize, baseCompression, contentHash } = accepted;
  const applying = { serverPath, serverRevId, baseBytesRef, baseHash, baseSize, baseCompression, contentHash };
  const written: ManifestEntry = { ...newManifestEntry("b"), path: "b.md", applying };
  for (const entry of [accepted, written]) await state.write("1", new Map([[STATE_KEYS.file + entry.file, entry]]));
  await carryRoot(state, "1", "2");
  const revisionOf = async (file: string) => {
    const entry = (await state.get("2", STATE_KEYS.file + file)) as ManifestEntry;
    // Prefers `applying`, so that for "b" the cut-short write is looked at and not the entry
    // around it.
    return (entry.applying ?? entry).serverRevId;
  };
  expect([await revisionOf("a"), await revisionOf("b")]).toEqual([CARRIED_REVISION, CARRIED_REVISION]);
});

// Only a file that once had a server revision can be lost there. "a" has one and gets the mark;
// "b" was never sent, so it stays unmarked even after the restore.
it("tells of each file that the server may have lost, once that was restored from a backup", async () => {
  const state = new MemorySyncStateStore();
  const sent = { ...newManifestEntry("a"), path: "a.md", serverPath: "a.md", serverRevId: "57-former" };
  const unsent = { ...newManifestEntry("b"), path: "b.md" };
  for (const entry of [sent, unsent]) await state.write("1", new Map([[STATE_KEYS.file + entry.file, entry]]));
  const mayBeLost = async (isSetBack: boolean) => {
    // Carrying empties the target scope first and only reads the source, so the second run starts
    // from the same records as the first.
    await carryRoot(state, "1", "2", isSetBack);
    const entries = await Promise.all(["a", "b"].map((file) => state.get("2", STATE_KEYS.file + file)));
    return entries.map((entry) => (entry as ManifestEntry).mayBeLost);
  };
  expect(await mayBeLost(false)).toEqual([undefined, undefined]);
  expect(await mayBeLost(true)).toEqual([true, undefined]);
});

// The server goes back from key 2 to key 1, where an outbox record is left from earlier. The
// target is cleared before anything is written, so only the file known under key 2 remains.
it("leaves nothing under a key that is back of what was to be sent there then", async () => {
  const state = new MemorySyncStateStore();
  await state.write("1", new Map([[`${STATE_KEYS.outbox}moved`, { file: "moved" }]]));
  const known = { ...newManifestEntry("a"), path: "a.md" };
  await state.write("2", new Map([[STATE_KEYS.file + known.file, known]]));
  await carryRoot(state, "2", "1", true);
  const keys: string[] = [];
  for await (const [key] of state.entries("1", "")) keys.push(key);
  expect(keys).toEqual([STATE_KEYS.file + known.file]);
});

// The keys go 2, 4, 2. Under key 2 the note was "old.md", under key 4 it became "new.md". On the
// return the later path has to win over the record left from the first time, with the revision
// reset and the file marked as possibly lost.
it("goes on from what it knew last when a server was set back to a key for which this device once sent all", async () => {
  const state = new MemorySyncStateStore();
  const records = new OwnedShareRecords(state, "laptop", "s");
  const note = { ...newManifestEntry("a"), path: "a.md", serverPath: "a.md", serverRevId: "57-former" };
  const write = (key: number, path: string) =>
    state.write(`${records.scopeOf(key)}:r`, new Map([[STATE_KEYS.file + note.file, { ...note, path }]]));
  await records.markStaged(2);
  await write(2, "old.md");
  await records.takeUp(2, ["r"]);
  await records.takeUp(4, ["r"]);
  await write(4, "new.md");
  await records.takeUp(2, ["r"]);
  const known: ManifestEntry[] = [];
  for await (const file of records.listFiles("r")) known.push(file);
  expect(known).toMatchObject([{ path: "new.md", serverRevId: CARRIED_REVISION, mayBeLost: true }]);
});

// A clash holds references to two kept versions, not their bytes. The entry alone would therefore
// be of no use under the new key: both references must also resolve in scope "2", which is why the
// bytes are read back there.
it("still has the two values about which somebody is asked once all goes out under a new key", async () => {
  const state = new MemorySyncStateStore();
  const sealed = (scope: string) => new StoredRevisions(state, scope, new Uint8Array(32).fill(7));
  const keep = (version: string) => sealed("1").putBaseBytes("a", version, new TextEncoder().encode(version));
  const clash = { member: ["status"], localBytesRef: await keep("mine"), presentBytesRef: await keep("theirs") };
  const clashes = { id: "c", values: [clash], seenHash: null };
  const asked: ManifestEntry = { ...newManifestEntry("a"), path: "a.md", clashes };
  await state.write("1", new Map([[`${STATE_KEYS.file}a`, asked]]));
  await stageShareState(state, "1", "2", () => false);
  const entry = (await state.get("2", `${STATE_KEYS.file}a`)) as ManifestEntry;
  const { localBytesRef, presentBytesRef } = entry.clashes!.values[0]!;
  const kept = await Promise.all([localBytesRef, presentBytesRef].map((ref) => sealed("2").getBaseBytes(ref)));
  expect(kept.map((version) => version.kind === "known" && new TextDecoder().decode(version.bytes!))).toEqual([
    "mine",
    "theirs",
  ]);
});
