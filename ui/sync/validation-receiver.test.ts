/*
 * Drives the validation hook and its receiver through whole runs on a vault in memory, and reads
 * the outcome back from files, history and trash. The set-up wires the hook to the vault, the sync
 * state and a small key store; the test that plays a restart hands the disk, state and keys of a
 * first set-up to a second. Changes go in through injectLiveBurst, which is refused without a
 * claimed folder, so a test claims before it injects.
 */
import { afterEach, expect, it, vi } from "vitest";
import { toBase64 } from "../../shared/base64";
import { MemoryVaultFs } from "../../shared/fs/memory-vault-fs";
import { sha256Hex } from "../../shared/json/digest";
import { createValidationHook } from "../vault/android/validation/hook";
import { noteText, openTestVault } from "../vault/data-layer/test-vault";
import { createSyncedVault } from "./runner/open-vault";
import { MemorySyncStateStore } from "./safety/memory-state-store";
import { createValidationReceiver } from "./validation-receiver";

const PATH = "__quimbel_android_validation__/run-1/Plan.md";
const OLD = noteText("plan", "Plan", "old");
const NEW = noteText("plan", "Plan", "new and longer");
const bytes = (text: string) => new TextEncoder().encode(text);
const base64 = (text: string) => toBase64(bytes(text));

/**
 * Each setUp puts its own here, so the latest one is ended. After a played restart the first hook
 * stays where it was halted.
 */
let stop = async () => {};
afterEach(async () => {
  await stop();
  vi.restoreAllMocks();
});

/** A driver's hook over a vault in memory that was given to it. */
async function setUp(
  disk = new MemoryVaultFs(),
  state = new MemorySyncStateStore(),
  stored = new Map<string, string>(),
  counters: Readonly<Record<string, number>> = {},
) {
  const { data, fs, text } = await openTestVault(disk);
  // The values live in the Map that was passed in, so they outlast this hook and a later one can
  // read them.
  const store = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
    removeItem: (key: string) => void stored.delete(key),
  };
  const hook = createValidationHook({
    store,
    bindings: { getAndroidStorageAccessState: () => Promise.reject(new Error("not asked")) },
    storage: () => ({ fs, storageAdapter: "saf" }) as never,
    data: () => data,
    switchBackend: () => Promise.reject(new Error("not asked")),
    // The hook hands in its checkpoint, which the receiver awaits: by holding back that promise
    // the hook can halt it around a write.
    createReceiver: (checkpoint) =>
      createValidationReceiver({
        vault: createSyncedVault(fs, data),
        state,
        handwriting: { check: () => null, merge: ({ theirs }) => ({ kind: "clean", bytes: theirs }) },
        storageAdapter: "saf",
        checkpoint,
      }),
    // Given as a function over the same object, so a test can change the numbers after the hook
    // was made.
    counters: () => counters,
  });
  stop = async () => {
    await hook.stop();
    await data.shutdown();
  };
  const claim = (confirmation = "fill this empty folder with test files") =>
    hook.claimDisposableStorage({ version: 1, confirmation });
  return { hook, data, fs, text, state, stored, claim };
}

const run = { version: 1, runId: "run-1" };
/**
 * A deletion has no bytes: null stays null instead of becoming an empty text.
 */
const revision = (action: "upsert" | "delete", text: string | null) => ({
  revisions: [
    { revisionAlias: "r1", pathAlias: "plan", path: PATH, action, targetBase64: text === null ? null : base64(text) },
  ],
});

it("fills no vault that holds anything of a person", async () => {
  const { claim, hook } = await setUp(new MemoryVaultFs({ "Diary.md": "dear" }));
  // The folder is unfit as well, but the wrong phrase is what gets reported, so the phrase is
  // checked first.
  await expect(claim("yes")).rejects.toThrow("Explicit disposable-storage confirmation is required.");
  await expect(claim()).rejects.toThrow("The selected folder is not an empty disposable validation vault.");
  // Neither claim took hold, so changes are refused, too.
  await expect(hook.injectLiveBurst({ ...run, ...revision("upsert", NEW) })).rejects.toThrow();
});

it("takes in what another device has changed, and gives back what was there", async () => {
  const { hook, claim, text } = await setUp();
  expect([await claim(), await claim()]).toMatchObject([{ alreadyOwned: false }, { alreadyOwned: true }]);
  // OLD has to be there first: a file must be replaced to leave a preimage that the history can
  // give back.
  await hook.injectLiveBurst({ ...run, ...revision("upsert", OLD) });
  const changed = await hook.injectLiveBurst({ ...run, ...revision("upsert", NEW) });
  expect(changed).toMatchObject({ revisionCount: 1, delivery: "live-burst", pageDurable: true });
  expect(await text(PATH)).toBe(NEW);

  const spec = {
    ...{ pathAlias: "plan", path: PATH, noteId: "plan", preimageSha256: sha256Hex(OLD) },
    ...{ targetSha256: sha256Hex(NEW), targetDeleted: false },
  };
  const inspected = await hook.inspectFixture({ ...run, paths: [spec] });
  expect(inspected.paths).toMatchObject([{ diskMatchesTarget: true, diskMatchesPreimage: false }]);
  expect(inspected.paths[0]?.history.preimageMatches).toBe(1);
  const restored = await hook.restoreArtifact({
    ...run,
    kind: "history",
    spec: { ...spec, preimageBase64: base64(OLD) },
  });
  expect(restored.oracleMatch).toBe(true);
  expect(await text(PATH)).toContain("old");
});

it("stops for good where the driver wants to end the application, and goes on after a restart", async () => {
  vi.spyOn(console, "info").mockImplementation(() => {});
  const first = await setUp();
  await first.claim();
  await first.hook.injectLiveBurst({ ...run, ...revision("upsert", OLD) });
  // The receiver reaches this point when the file is written, but before the write has returned to
  // the engine.
  first.hook.configure({ mode: "candidate", killPoint: "after-destination-verification-before-state" });
  // Not awaited, since it doesn't end once the point is reached; the marker tells when that is.
  void first.hook.injectLiveBurst({ ...run, ...revision("upsert", NEW) });
  await expect.poll(() => first.hook.state().marker).toMatchObject({ runId: "run-1" });
  const disk = first.fs.restart();

  // Disk, state and keys go on, while what the first hook held in memory is lost. The state is a
  // copy, apart from the halted engine's.
  const next = await setUp(disk, first.state.copy(), first.stored);
  expect(next.hook.state()).toMatchObject({ mode: "candidate", killPoint: null, marker: { version: 1 } });
  // The file got NEW before the halt, so the same change has to go through again over its own
  // result. The kill point is spent and doesn't halt it a second time.
  await next.hook.injectLiveBurst({ ...run, ...revision("upsert", NEW) });
  expect(await next.text(PATH)).toBe(NEW);
  await next.hook.injectLiveBurst({ ...run, ...revision("delete", null) });
  expect(await next.text(PATH)).toBeNull();
});

it("holds up pages of changes for as long as the driver wants", async () => {
  const { hook } = await setUp();
  let passed = 0;
  const wait = () => hook.beforeCatchUpPage().then(() => (passed += 1));
  await wait();
  hook.configure({ mode: "default", catchUpGate: true });
  void wait();
  void wait();
  // A full turn of the event loop gives both calls the chance to slip through, so a count that is
  // still 1 shows that the gate holds them.
  await new Promise((resolve) => setTimeout(resolve));
  expect([hook.state().catchUpGateArmed, passed]).toEqual([true, 1]);
  hook.releaseCatchUpGate();
  // One release lets both waiting calls go: 1 + 2 = 3.
  await expect.poll(() => passed).toBe(3);
  expect(hook.state().catchUpGateArmed).toBe(false);
});

it("measures what a person waits for while many changes come in, and only then", async () => {
  const counters: Record<string, number> = {};
  const { hook, claim, data, text } = await setUp(undefined, undefined, undefined, counters);
  await claim();
  await hook.injectLiveBurst({ ...run, ...revision("upsert", OLD) });
  await hook.injectLiveBurst({ ...run, ...revision("upsert", NEW) });
  const gone = "__quimbel_android_validation__/run-1/Gone.txt";
  // Puts the bytes in the safety trash directly, without a file ever having been at this path.
  await data.preserveSyncPreimage({
    ...{ path: gone, bytes: bytes("gone"), source: "sync-delete", reason: "", retention: "safety-trash" },
  });
  // A null target stands for a deletion: it has no note id and no target hash, but the bytes from
  // before go along all the same.
  const spec = (path: string, before: string, target: string | null) => ({
    ...{ pathAlias: "a", path, noteId: target === null ? null : "plan", preimageSha256: sha256Hex(before) },
    ...{ targetSha256: target && sha256Hex(target), targetDeleted: target === null, preimageBase64: base64(before) },
  });
  // The save writes the very text that is expected to be open.
  const control = { pathAlias: "c", path: PATH, noteId: "plan", openSha256: sha256Hex(NEW), saveBase64: base64(NEW) };
  const request = { ...run, control, historySpec: spec(PATH, OLD, NEW), trashSpec: spec(gone, "gone", null) };
  // The counters are still empty, and with too little pending the probe refuses to measure.
  await expect(hook.foregroundProbe(request)).rejects.toThrow("pending-drain threshold");
  Object.assign(counters, { "sync.preimage_pending_items": 32, "sync.preimage_pending_bytes": 25_000 });
  expect(await hook.foregroundProbe(request)).toMatchObject({ pendingAtStart: { items: 32, bytes: 25_000 } });
  expect([await text(PATH), await text(gone)]).toEqual([expect.stringContaining("old"), "gone"]);
});

it("measures pages of changes in a crowded folder, and what a person does", async () => {
  const { hook, claim } = await setUp();
  await claim();
  // Eight changes in pages of three make pages of 3, 3 and 2. Two of the eight meet a file that is
  // there already, and six make a new one.
  const density = { version: 1, runId: "performance-a", changeCount: 8, pageSize: 3, siblingCount: 2 };
  await hook.seedHighDensityBases(density);
  const measured = await hook.runHighDensityFixture(density);
  expect(measured).toMatchObject({
    existingDestinationCount: 2,
    newDestinationCount: 6,
    pageRevisionCounts: [3, 3, 2],
  });
  expect(await hook.inspectHighDensityFixture(density)).toMatchObject({
    ...{ matchedFileCount: 8, indexedFileCount: 8, presentSiblingCount: 2, unexpectedTempCount: 0 },
  });
  const local = await hook.runLocalMutationFixture({ version: 1, runId: "performance-b", iterations: 2 });
  expect(local.correctness).toMatchObject({ correctFlashcards: 2, correctHabitCompletions: 2, unexpectedTempCount: 0 });
});
