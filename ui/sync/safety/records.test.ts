/*
 * Tests what a device remembers between two syncs, from the key-value state up to the stores built
 * on it. The state is checked both in memory and in a simulated IndexedDB; manifest, kept versions
 * and set-aside paths then mostly run on the one in memory. Several tests write raw records past a
 * store, or open a second store on the same state, to show what survives a restart and what is
 * dropped or corrected. Dirty checks, revision order and conflict transitions are plain functions
 * and need no state.
 */
import { IDBFactory, IDBKeyRange, IDBObjectStore } from "fake-indexeddb";
import { beforeAll, expect, it, vi } from "vitest";
import { revisionId } from "../../../shared/account/revision-names";
import { STATE_KEYS } from "../../records/sync/constants";
import type { ManifestEntry } from "../../records/sync/manifest";
import type { OutgoingPut } from "../../records/sync/outbox";
import type { SyncStateStore } from "../../records/sync/state-store";
import { conflictIdOf, transitionConflictState } from "./conflict-state";
import { isDirty, isNewer, newManifestEntry } from "./manifest-entry";
import { StoredManifest } from "./manifest-store";
import { MemorySyncStateStore } from "./memory-state-store";
import { StoredRevisions } from "./revision-store";
import { SuppressedPathStore } from "./set-aside";
import { ObjectStoreSyncStateStore } from "./state-store";

beforeAll(() => {
  // Importing the classes by name sets no globals, so code that builds key ranges from the global
  // one needs this. One that exists is kept.
  globalThis.IDBKeyRange ??= IDBKeyRange;
});

const bytes = (text: string) => new TextEncoder().encode(text);
/**
 * As long as a SHA-256 in hex, but the digest of none of the contents here: tests compare these
 * only with each other.
 */
const hash = (digit: string) => digit.repeat(64);

/**
 * Keeps the order in which the state yields its entries, so that comparing with a list checks the
 * order too.
 */
async function all(state: SyncStateStore, scope: string, prefix: string): Promise<[string, unknown][]> {
  const found: [string, unknown][] = [];
  for await (const [key, value] of state.entries(scope, prefix)) found.push([key, value]);
  return found;
}

it.each([
  ["the device's database", () => new ObjectStoreSyncStateStore(new IDBFactory())],
  ["memory", () => new MemorySyncStateStore()],
])("keeps state in %s: by scope, in order, all or nothing", async (_, create) => {
  const state = create();
  // Padded to four digits because keys are ordered as text: without that, "b:10" would come before
  // "b:2" and the expected list would be wrong.
  const many = Array.from({ length: 5000 }, (__, index) => [`b:${String(index).padStart(4, "0")}`, index] as const);
  // "b:" is the prefix itself and must be found, while "a" and "c" lie just outside on either
  // side. The scope "v2" below begins like "v" and must not leak into it.
  await state.write("v", new Map<string, unknown>([...many, ["a", bytes("x")], ["b:", 7], ["c", 1]]));
  await state.write("v2", new Map([["b:1", "other"]]));
  expect(await all(state, "v", "b:")).toEqual([["b:", 7], ...many]);
  const read = (await state.get("v", "a")) as Uint8Array;
  // Changing what was read must not reach the state: the next read still gives "x".
  read[0] = 0;
  expect(await state.get("v", "a")).toEqual(bytes("x"));
  // In a write, undefined removes the key.
  await state.write(
    "v",
    new Map([
      ["a", undefined],
      ["c", 2],
    ]),
  );
  expect([await state.get("v", "a"), await state.get("v", "c")]).toEqual([undefined, 2]);
  // A function can't be cloned, so the write fails at "d". The valid change of "c" before it must
  // be undone with it: "c" stays 2.
  await expect(
    state.write(
      "v",
      new Map<string, unknown>([
        ["c", 3],
        ["d", () => 0],
      ]),
    ),
  ).rejects.toThrow();
  expect([await state.get("v", "c"), await state.get("v", "d")]).toEqual([2, undefined]);
  const change = () => state.write("v", new Map([["c", 4]]));
  // Nothing is awaited in between: the read asked for before the write must see 2, and the one
  // after it 4.
  const together = [state.get("v", "c"), state.get("v2", "b:1"), change(), state.get("v", "c")];
  expect(await Promise.all(together)).toEqual([2, "other", undefined, 4]);
});

// Only the first error means that the bytes are gone for good. The second may pass, so it has to
// reach the caller instead of being taken for a missing version.
it.each([
  ["NotReadableError", "unavailable"],
  ["UnknownError", "the disk is busy"],
])("goes on without a version that the device has lost for good, and no other: %s", async (name, expected) => {
  const bases = new StoredRevisions(new ObjectStoreSyncStateStore(new IDBFactory()), "v");
  const ref = await bases.putBaseBytes("f", "1", bytes("long"));
  const { get } = IDBObjectStore.prototype;
  const fail = vi.spyOn(IDBObjectStore.prototype, "get").mockImplementation(function (this: IDBObjectStore, key) {
    // Only reads of kept bytes fail; all other keys go to the real method, with the store as its
    // "this".
    if (!String(key).includes(STATE_KEYS.baseBytes)) return get.call(this, key);
    const request = { error: new DOMException("the disk is busy", name), onerror: (_: unknown) => {} };
    // Fires a microtask later, since the caller can set its onerror only after it has got the
    // request.
    queueMicrotask(() => request.onerror({ preventDefault() {} }));
    return request as never;
  });
  // Turns both outcomes into a text, the kind of a result or the message of an error, so that one
  // expectation fits both rows.
  const found = await bases.getBaseBytes(ref).then(
    ({ kind }) => kind,
    ({ message }: Error) => message,
  );
  // Restored before the expectation, so that a failure there can't leave the broken method to
  // later tests.
  fail.mockRestore();
  expect(found).toBe(expected);
});

const entry = (file: string, changes: Partial<ManifestEntry> = {}): ManifestEntry => ({
  ...newManifestEntry(file),
  ...changes,
});
const rev = (clock: number) => revisionId(clock, "r".repeat(16));
/**
 * The server's path and hash equal the local ones, so nothing is to be sent. The rows below change
 * this state by a member or two to see which difference counts.
 */
const synced = { path: "a", serverPath: "a", serverRevId: rev(1), baseHash: hash("a"), contentHash: hash("a") };

// A path that differs from the server's counts only if it differs from staysAt as well: "b"
// staying at "b" is settled, "c" staying at "b" is a move. Without a serverPath, equal hashes
// leave nothing to send, and mustSend overrides that equality.
it.each<[string, Partial<ManifestEntry>, boolean]>([
  ["a new file", { path: "a", contentHash: hash("a") }, true],
  ["one as on the server", synced, false],
  ["an edit", { ...synced, contentHash: hash("b") }, true],
  ["a move", { ...synced, path: "b" }, true],
  ["a deletion", { ...synced, path: null, contentHash: null }, true],
  ["one that stays where its name can't be used", { ...synced, path: "b", staysAt: "b" }, false],
  ["and is moved away", { ...synced, path: "c", staysAt: "b" }, true],
  ["one that this device can't hold", { ...synced, path: null, contentHash: null, staysAt: null }, false],
  ["one whose place another took", { ...synced, serverPath: null }, false],
  ["one that the server lost", { ...synced, mustSend: true }, true],
])("tells whether there is something to send: %s", (_, changes, expected) => {
  expect(isDirty(entry("f", changes))).toBe(expected);
});

it("knows an older revision by its name, and believes no other", () => {
  // Nine and ten, because a name begins with its clock unpadded: compared as text, "10" would come
  // before "9". A name of another form, such as "x", isn't newer even than none.
  const [old, next] = [revisionId(9, "a".repeat(16)), revisionId(10, "b".repeat(16))];
  expect([isNewer(next, old), isNewer(old, next), isNewer(old, old), isNewer(old, null), isNewer("x", null)]).toEqual([
    true,
    false,
    false,
    true,
    false,
  ]);
});

const put = (file: string, clientSeq: number, changes: Partial<OutgoingPut> = {}): OutgoingPut => ({
  kind: "put",
  file,
  clientSeq,
  encryptedMeta: "m",
  attempts: 0,
  nextAttemptAt: 0,
  createdAt: 0,
  path: file,
  baseRevId: null,
  deleted: false,
  contentHash: hash("a"),
  size: 1,
  compression: "identity",
  baseBytesRef: null,
  ...changes,
});

it("holds manifest and outbox, finds files by their place, and comes back after a start without what is broken", async () => {
  const state = new MemorySyncStateStore();
  // Each call makes a new store over the same state, as a restart of the application does.
  const open = async () => {
    const store = new StoredManifest(state, "v");
    return { store, ...(await store.hydrate()) };
  };
  const { store } = await open();
  const seqs = [store.nextClientSeq(), store.nextClientSeq()];
  const conflict = {
    conflictId: conflictIdOf(hash("a"), null),
    kind: "delete-conflict",
    reason: "x",
    remoteRevId: "2",
    remote: null,
    localHash: hash("a"),
    createdPath: "c.sync-conflict.md",
    createdAt: 1,
  } as const;
  // The outbox gets file 2 first, though its number is the higher one: after the restart the order
  // must come from clientSeq, not from the insertion.
  await store.write({
    files: new Map([
      ["1", entry("1", synced)],
      ["2", entry("2", { path: "b", contentHash: hash("b") })],
      ["3", entry("3", { ...synced, path: "c", serverPath: "c", contentHash: hash("c"), conflict })],
    ]),
    heads: new Map([
      ["a", { path: "a", revId: rev(1), file: "1" }],
      ["c", { path: "c", revId: rev(5), file: "3" }],
      ["gone", { path: "gone", revId: rev(4), file: null }],
    ]),
    outbox: new Map([
      ["2", put("2", seqs[1]!)],
      ["1", put("1", seqs[0]!)],
    ]),
    sealed: new Map([["2", new Uint8Array([1])]]),
    others: new Map([["cursor", 5]]),
  });
  // Two files that change places in one step.
  await store.write({
    files: new Map([
      ["1", entry("1", { ...synced, path: "b" })],
      ["2", entry("2", { path: "a", contentHash: hash("b") })],
    ]),
  });
  // Each file takes the path that the other one leaves. Clearing an old path after the new ones
  // are set would lose one of them.
  expect([store.at("a")?.file, store.at("b")?.file]).toEqual(["2", "1"]);
  // Two broken records: a file with nothing but its name, and a head whose key says "x" while its
  // path says "y".
  await state.write(
    "v",
    new Map([
      [`${STATE_KEYS.file}4`, { file: "4" }],
      [`${STATE_KEYS.head}x`, { path: "y", revId: "1", file: null }],
    ]),
  );

  const { store: next, dropped } = await open();
  expect(dropped).toBe(2);
  // The first start has also removed the broken records from the state, so the second finds none.
  expect((await open()).dropped).toBe(0);
  expect([next.at("a")?.file, next.at("b")?.file]).toEqual(["2", "1"]);
  const heads = () => [...next.heads()].map(({ path, revId }) => `${path} ${revId.split("-")[0]}`).sort();
  expect(heads()).toEqual(["a 1", "c 5", "gone 4"]);
  expect([...next.outbox()].map(({ file }) => file)).toEqual(["1", "2"]);
  expect(await next.sealedContent("2")).toEqual(new Uint8Array([1]));
  // File 1 lies at "b" while the server has it at "a", and file 2 is new, which makes two. File 3
  // differs from its base too, but is listed as a conflict and not counted.
  expect(next.summary()).toMatchObject({ dirtyCount: 2, conflicts: [{ file: "3" }] });
  // The numbers go on after those given out before the restart; starting again would give a number
  // twice.
  expect(next.nextClientSeq()).toBe(3);
  // A file that moved there leaves a deletion, and one that was accepted is the head by itself.
  const moved = { ...synced, path: "d", serverPath: "d", serverRevId: rev(7) };
  await next.write({
    files: new Map([
      ["1", entry("1", moved)],
      ["3", entry("3", { ...synced, path: "c", serverPath: "c", serverRevId: rev(5) })],
    ]),
    heads: new Map([["a", { path: "a", revId: rev(6), file: null }]]),
  });
  // Nobody wrote a head for "d": it follows from the entry of file 1, whose serverPath and
  // serverRevId name it.
  expect(heads()).toEqual(["a 6", "c 5", "d 7", "gone 4"]);
  // Heads that an entry already tells aren't kept a second time. What remains are the two
  // deletions, which no entry describes.
  expect((await all(state, "v", STATE_KEYS.head)).map(([key]) => key)).toEqual(["head:a", "head:gone"]);
  // Null removes a record, and the sealed content goes with its outbox item. File 2 itself stays
  // in the manifest, so one file is still dirty.
  await next.write({ outbox: new Map([["2", null]]), files: new Map([["3", null]]) });
  expect(await next.sealedContent("2")).toBeNull();
  expect(next.summary()).toEqual({ dirtyCount: 1, conflicts: [] });
});

it("writes changes of different files together, and those of one file in their order", async () => {
  const state = new MemorySyncStateStore();
  const write = vi.spyOn(state, "write");
  const store = new StoredManifest(state, "v");
  const change = (file: string, size: number) =>
    store.write({ files: new Map([[file, entry(file, { ...synced, path: file, serverPath: file, size })]]) });
  await Promise.all([change("1", 1), change("2", 1), change("3", 1)]);
  expect(write).toHaveBeenCalledTimes(1);
  await Promise.all([change("1", 2), change("1", 3), change("2", 2)]);
  // One write from before and two more: the second change of file 1 can't share a write with the
  // first, or their order would be lost.
  expect(write).toHaveBeenCalledTimes(3);
  expect(["1", "2", "3"].map((file) => store.get(file)?.size)).toEqual([3, 2, 1]);
});

it("keeps versions by what they are, and lets go of all that nobody names", async () => {
  const state = new MemorySyncStateStore();
  const bases = new StoredRevisions(state, "v");
  const one = await bases.putBaseBytes("f", "1", bytes("a"));
  // An empty file and a deletion are different versions, even under the same revision, and must
  // get different references.
  const [empty, gone] = [await bases.putBaseBytes("f", "2", bytes("")), await bases.putBaseBytes("f", "2", null)];
  expect(await bases.putBaseBytes("f", "1", bytes("a"))).toBe(one);
  expect(new Set([one, empty, gone]).size).toBe(3);
  expect(await bases.getBaseBytes(gone)).toEqual({ kind: "known", bytes: null });
  expect(await bases.getBaseBytes(empty)).toEqual({ kind: "known", bytes: bytes("") });
  expect(await bases.getMergeBaseBytes("f", "1", one)).toEqual({ kind: "known", bytes: bytes("a") });
  // The reference is valid but belongs to revision 1. Asked for as revision 2, it must not serve
  // as a merge base.
  expect(await bases.getMergeBaseBytes("f", "2", one)).toEqual({ kind: "unavailable" });
  await bases.retainBaseBytes("f", [gone]);
  // Undefined means that nothing is kept under the reference, null that a deletion is.
  expect([await bases.describeBaseBytes(one), await bases.describeBaseBytes(gone)]).toEqual([undefined, null]);
  await bases.retainBaseBytes("f", []);
  expect(await all(state, "v", "")).toEqual([]);
});

it("keeps no version readable on the disk, also none from before they were sealed", async () => {
  const state = new MemorySyncStateStore();
  const key = new Uint8Array(32).fill(7);
  // 18 characters 300,000 times make 5.4 million bytes, enough that the version is kept in more
  // than one part.
  const long = "In several parts. ".repeat(300_000);
  // Without a key this store writes its versions as they are; the one below has a key and must
  // read both sorts.
  const old = new StoredRevisions(state, "v");
  const bases = new StoredRevisions(state, "v", key);
  const refs = [
    await old.putBaseBytes("f", "1", bytes("secret")),
    await old.putBaseBytes("g", "1", null),
    await bases.putBaseBytes("f", "2", bytes("secret")),
    await bases.putBaseBytes("f", "3", bytes(long)),
  ];
  const read = async (from: StoredRevisions) => {
    const found = await Promise.all(refs.map((ref) => from.getBaseBytes(ref)));
    return found.map((base) =>
      base.kind === "known" ? base.bytes && new TextDecoder().decode(base.bytes) : base.kind,
    );
  };
  const countReadable = async () => {
    // A kept value is a list of parts, which flatMap joins over all records. Blob.text() replaces
    // invalid UTF-8 instead of failing, so sealed parts can be searched as well.
    const kept = (await all(state, "v", STATE_KEYS.baseBytes)).flatMap(([, value]) => value as BlobPart[]);
    const texts = await Promise.all(kept.map((part) => new Blob([part]).text()));
    return texts.filter((text) => text.includes("secret")).length;
  };
  const known = ["secret", null, "secret", long];
  expect([await countReadable(), await read(bases)]).toEqual([1, known]);
  // Seals in place: the references taken before must still lead to the same versions.
  await bases.sealKept();
  expect([await countReadable(), await read(bases)]).toEqual([0, known]);
  const stranger = new StoredRevisions(state, "v", new Uint8Array(32));
  // With another key the sealed versions count as unavailable rather than throwing. The deletion
  // is still known, for it has no bytes to open.
  expect(await read(stranger)).toEqual(["unavailable", null, "unavailable", "unavailable"]);
});

it("moves a conflict on only when something new happened, and ends it only by a choice about this one", () => {
  const observation = (remoteRevId: string, conflictId: string) =>
    ({
      conflictId,
      kind: "merge-failed",
      reason: "x",
      remoteRevId,
      remote: null,
      localHash: null,
      createdPath: "r",
      createdAt: 1,
    }) as const;
  const first = transitionConflictState(null, { type: "record-terminal-conflict", observation: observation("1", "a") });
  expect(first).toMatchObject({ outcome: "created" });
  const open = observation("1", "a");
  const record = (next: typeof open) =>
    transitionConflictState(open, { type: "record-terminal-conflict", observation: next });
  // The same remote revision and the same local hash are nothing new, whatever the conflictId: the
  // open conflict stays with its first id.
  expect(record(observation("1", "b"))).toEqual({ state: "active", outcome: "replayed", conflict: open });
  expect(record(observation("2", "b"))).toMatchObject({ outcome: "advanced", conflict: { conflictId: "b" } });
  // A choice about "b" must not end the open conflict "a": somebody may have chosen before it
  // moved on.
  expect(transitionConflictState(open, { type: "resolve-keep-local", conflictId: "b" }).state).toBe("stale");
  expect(transitionConflictState(open, { type: "resolve-keep-local", conflictId: "a" })).toMatchObject({
    next: "dirty",
  });
  expect(transitionConflictState(open, { type: "adopt-exact-convergence" })).toMatchObject({ next: "clean" });
  expect(transitionConflictState(null, { type: "adopt-exact-convergence" })).toEqual({ state: "none" });
  const evidenceStatus = {
    ancestor: { availability: "absent" },
    local: { availability: "available" },
    incoming: { availability: "absent" },
  } as const;
  // A failed merge with neither an ancestor nor an incoming version is refused outright, not
  // recorded.
  expect(() =>
    transitionConflictState(null, { type: "record-terminal-conflict", observation: { ...open, evidenceStatus } }),
  ).toThrow(TypeError);
});

it("remembers what was set aside, and what the index has to hear", async () => {
  const state = new MemorySyncStateStore();
  const suppressed = new SuppressedPathStore(state, "v");
  await suppressed.put("b", "1", "invalid-revision", "ink-invalid");
  // "No code!" doesn't have the form of a problem code, so the entry for "A" comes back without
  // one.
  await suppressed.put("A", "1", "invalid-revision", "No code!");
  await suppressed.put("c", "1", "moved-to-share", "ink");
  await suppressed.dismiss("b");
  await suppressed.dismiss("c");
  await state.write(
    "v",
    new Map([
      [`${STATE_KEYS.suppressed}d`, { path: "d", revId: "1", reason: "later" }],
      [`${STATE_KEYS.suppressed}e`, { path: "e" }],
      // Of an earlier version of the application, which may have left a private picture to a share.
      [`${STATE_KEYS.suppressed}f.png`, { path: "f.png", revId: "1", reason: "moved-to-share" }],
    ]),
  );
  // Sorted as keys are, with "A" before "b". "c" keeps neither problem nor dismissal, an unknown
  // reason becomes "custom-ignore", and "e", which lacks a revision and a reason, is left out.
  expect(await suppressed.entries()).toEqual([
    { path: "A", revId: "1", reason: "invalid-revision" },
    { path: "b", revId: "1", reason: "invalid-revision", problem: "ink-invalid", dismissed: true },
    { path: "c", revId: "1", reason: "moved-to-share" },
    { path: "d", revId: "1", reason: "custom-ignore" },
    { path: "f.png", revId: "1", reason: "custom-ignore" },
  ]);
  // A new revision starts afresh: neither the problem nor the dismissal of the old one may hide
  // it.
  await suppressed.put("b", "2", "invalid-revision");
  expect((await suppressed.entries())[1]).toEqual({ path: "b", revId: "2", reason: "invalid-revision" });
});
