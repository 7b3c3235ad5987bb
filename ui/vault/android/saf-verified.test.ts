/*
 * Runs AndroidSafVaultFs against a plugin made over files in memory. Verified writes are stopped
 * or made to fail at one step after another, once with the native commit and once with the
 * fallback, and the file must hold the old or the new content as a whole. The other tests cover
 * what happens when native calls are unimplemented, the checks on exact stats, and prepared
 * sessions from staging to closing.
 */
import { afterEach, describe, expect, it, vi } from "vitest";
import { activeAtomicWriteTemps } from "../../../shared/fs/atomic-write";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { sha256Hex } from "../../../shared/json/digest";
import { AndroidSafVaultFs } from "./saf-vault-fs";
import { createMemoryAndroidStore } from "./test-android-store";
import { createTestSaf, TREE_URI, unimplemented } from "./test-saf";
import { addVerifiedWrites } from "./test-saf-writes";
import { keepWriteJournal } from "./write-journal";

const bytes = (text: string) => new TextEncoder().encode(text);
/**
 * The old text has 12 bytes and the new one 23. They part after "the ", so neither is the
 * beginning of the other, and a half-written file would equal neither.
 */
const OLD = { "a.md": "the old text" };
const CONTENT = "the new and longer text";
const NEW = { "a.md": CONTENT };

function open(disk: MemoryVaultFs) {
  const saf = addVerifiedWrites(createTestSaf(disk), disk);
  return { saf, fs: new AndroidSafVaultFs(saf, TREE_URI) };
}

/**
 * Leaves out temporary files, which a stopped or failed write may leave behind. The tests that
 * compare `disk.texts()` directly demand that none are left.
 */
const visible = (disk: MemoryVaultFs) =>
  Object.fromEntries(Object.entries(disk.texts()).filter(([path]) => !path.includes(".tmp-")));

/**
 * Replaced by each journal that a test keeps, so the last one is also removed when an expectation
 * fails.
 */
let removeJournal = () => {};
afterEach(() => {
  removeJournal();
  activeAtomicWriteTemps.clear();
});

describe.each([
  ["by the native side", true],
  ["on this side of the bridge", false],
])("a write that is verified %s", (_, isNative) => {
  const write = ({ saf, fs }: ReturnType<typeof open>, sha256 = sha256Hex(CONTENT)) => {
    // The method is still there, so the first write tries the native commit, learns that it is
    // unimplemented and then falls back. This tests the change from one way to the other, too.
    if (!isNative) saf.commitVerifiedWrite = unimplemented;
    return fs.writeVerified("a.md", bytes(CONTENT), sha256);
  };

  it("keeps the file whole through a kill at any step", async () => {
    // There is no fixed number of steps: the loop stops the disk at step 1, 2, 3 and so on, until
    // a write ends before its stop is reached.
    for (let step = 1, isFinished = false; !isFinished; step++) {
      const disk = new MemoryVaultFs(OLD);
      const store = createMemoryAndroidStore();
      const opened = open(disk);
      removeJournal = await keepWriteJournal(store, "vault", opened.fs);
      const killed = disk.stopAt(step).then(() => false);
      // A stopped write may stay pending for good, so it races against the stop. False means that
      // the stop came first.
      isFinished = await Promise.race([killed, write(opened).then(() => true)]);
      removeJournal();
      // The set lives in the memory of the module, which a killed application would lose. Clearing
      // it lets the restart begin without knowledge of the write.
      activeAtomicWriteTemps.clear();
      const next = disk.restart();
      // The journal is opened again with the same store before the files are compared, so whatever
      // it does about the unfinished write has been done by then.
      removeJournal = await keepWriteJournal(store, "vault", open(next).fs);
      // A finished write must show the new text; after a stop, the old one is as good.
      expect(isFinished ? [NEW] : [OLD, NEW]).toContainEqual(visible(next));
    }
  });

  it("is done or refused as a whole when any step fails", async () => {
    // `steps` starts at 1 to let the first round run, and then takes the count of the round
    // before. A write that recovers with extra steps makes the loop longer, so those are made to
    // fail as well.
    for (let step = 1, steps = 1; step <= steps; step++) {
      const disk = new MemoryVaultFs(OLD);
      disk.failAt(step);
      const isWritten = await write(open(disk)).then(
        () => true,
        () => false,
      );
      steps = disk.steps;
      expect(visible(disk)).toEqual(isWritten ? NEW : OLD);
    }
  });

  it("replaces nothing when the content has another hash", async () => {
    const disk = new MemoryVaultFs(OLD);
    await expect(write(open(disk), sha256Hex("else"))).rejects.toThrow("SAF verified write hash mismatch for a.md");
    expect(disk.texts()).toEqual(OLD);
  });
});

// Each native call is replaced by one that is unimplemented and used in two rounds. The results
// must match the native ones, and each mock must have been called just once, in the first round.
it("asks the native side once for what it can't do", async () => {
  const disk = new MemoryVaultFs(OLD);
  const { saf, fs } = open(disk);
  const expected = await fs.hashFile("a.md");
  const hashFile = vi.fn(unimplemented);
  const copyVerifiedFile = vi.fn(unimplemented);
  const statManyExact = vi.fn(unimplemented);
  Object.assign(saf, { hashFile, copyVerifiedFile, statManyExact });
  // The second copy goes to a folder that doesn't exist yet. By then copyVerified skips its native
  // branch, and the mkdir in it.
  for (const copy of ["b.md", "c/d.md"]) {
    expect(await fs.hashFile("a.md")).toEqual(expected);
    expect(await fs.copyVerified("a.md", copy, expected.sha256)).toMatchObject({ sha256: expected.sha256 });
    expect(await fs.statManyExact(["a.md"])).toBeNull();
  }
  expect([hashFile, copyVerifiedFile, statManyExact].map((call) => call.mock.calls.length)).toEqual([1, 1, 1]);
  expect(Object.keys(disk.texts())).toEqual(["a.md", "b.md", "c/d.md"]);
});

it("looks at many files exactly, or says that the native side answered nonsense", async () => {
  const { saf, fs } = open(new MemoryVaultFs(OLD));
  expect([...((await fs.statManyExact(["a.md", "b.md"])) ?? [])]).toMatchObject([
    ["a.md", { kind: "entry", stat: { size: 12 } }],
    ["b.md", { kind: "absent" }],
  ]);
  // One path more than the limit of 32 gives null and no error.
  expect(await fs.statManyExact(Array.from({ length: 33 }, (_, index) => `${index}.md`))).toBeNull();
  await expect(fs.statManyExact(["a.md", "a.md"])).rejects.toThrow("Exact stat batch paths must be unique");
  // Nothing is observed for one asked path, so the count of 0 is less than 1.
  saf.statManyExact = async () => ({ observations: [] });
  await expect(fs.statManyExact(["a.md"])).rejects.toThrow("returned an incomplete result");
});

describe("a batch of verified writes", () => {
  // The hash is in capitals to show that a session takes it in either case. The length counts
  // characters, which equals the bytes as long as the content is ASCII.
  const item = (path: string, content: string) => ({
    path,
    expectedSha256: sha256Hex(content).toUpperCase(),
    byteLength: content.length,
  });

  it("writes what is committed and leaves out the rest", async () => {
    const disk = new MemoryVaultFs(OLD);
    const { fs } = open(disk);
    const session = await fs.prepareVerifiedWriteSession([item("a.md", "new"), item("b.md", "b"), item("c.md", "c")]);
    const first = await session!.stage("a.md", bytes("new"));
    await session!.stage("b.md", bytes("b"));
    await expect(session!.stage("b.md", bytes("b"))).rejects.toThrow("already staged");
    // Planned with 1 byte, staged with 6.
    await expect(session!.stage("c.md", bytes("longer"))).rejects.toThrow("byte length changed after planning");
    expect(await first.commit()).toMatchObject({ size: 3, sha256: sha256Hex("new") });
    await session!.close();
    // Closing twice must do no harm. The staged `b.md` was not committed, so neither it nor its
    // temporary file may remain.
    await session!.close();
    expect(disk.texts()).toEqual({ "a.md": "new" });
  });

  // Four items of one byte make one case, and 20 + 1 = 21 bytes in two items another. A refusal is
  // null, not an error, so the caller can write in another way.
  it.each([
    ["has no items", []],
    ["has too many items", ["a", "b", "c", "d"].map((path) => item(path, path))],
    ["has too many bytes", [item("a.md", "x".repeat(20)), item("a.md", "x")]],
  ])("is refused when it %s", async (_, items) => {
    expect(await open(new MemoryVaultFs()).fs.prepareVerifiedWriteSession(items)).toBeNull();
  });

  it("trusts no session whose files lead elsewhere", async () => {
    const { saf, fs } = open(new MemoryVaultFs());
    const close = vi.spyOn(saf, "closeVerifiedWriteBatch");
    saf.beginVerifiedWriteBatch = async () => ({
      version: 1,
      sessionId: "session",
      items: [{ path: "a.md", itemId: "1", tempPath: ".b.md.tmp-0123456789ab" }],
    });
    await expect(fs.prepareVerifiedWriteSession([item("a.md", "a")])).rejects.toThrow(
      "SAF prepared-write session item identity mismatch",
    );
    expect(close).toHaveBeenCalledOnce();
  });
});
