/*
 * Tests the vault on a folder in memory that can be told to move files or not and to ignore letter
 * case. The shared contract runs for three such storages. The other tests cover what is peculiar
 * to a browser's folder: names in another Unicode form, writes that break off, a folder that is
 * gone or refused, and two tabs that change one file.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { describeVaultFs } from "../../../shared/fs/test-contract";
import type { VaultCondition } from "../../../shared/fs/types";
import { sha256Hex } from "../../../shared/json/digest";
import { WriteQueues } from "../../../shared/write-queues";
import { FsAccessFs } from "./fs-access-fs";
import { type MemoryStorageTraits, memoryDirectoryHandle } from "./memory-directory-handle";

const bytes = (text: string) => new TextEncoder().encode(text);
const all = async <T>(sequence: AsyncIterable<T>) => {
  const items: T[] = [];
  for await (const item of sequence) items.push(item);
  return items;
};
const text = async (fs: FsAccessFs, path: string) => new TextDecoder().decode(await fs.read(path));

for (const traits of [{ moves: true }, {}, { moves: true, caseFolding: true }] satisfies MemoryStorageTraits[]) {
  describeVaultFs(
    `a browser's folder ${JSON.stringify(traits)}`,
    async () => ({ fs: new FsAccessFs(memoryDirectoryHandle(traits)) }),
    { checksIdentity: true, caseFolding: "caseFolding" in traits },
  );
}

it("leaves out names that no other device can hold, says so, and reads names in the form of macOS", async () => {
  const folder = memoryDirectoryHandle({ moves: true });
  // Made on the handle itself, since these stand for files that something other than the vault has
  // put there. The second name holds its accent as a separate character.
  for (const name of ["a:b.md", "Cafe\u0301.md"]) await folder.getFileHandle(name, { create: true });
  const told: string[] = [];
  const fs = new FsAccessFs(folder, (paths) => told.push(...paths));
  const listed = (await all(fs.walk())).map(({ path }) => path);
  expect([listed, told, fs.unrepresentableEntries()]).toEqual([["Caf\u00e9.md"], ["a:b.md"], ["a:b.md"]]);
  await fs.write("Caf\u00e9.md", bytes("one"));
  // The write with the composed name went to the file already there; a second one that looks the
  // same would be wrong.
  expect(await all(folder.keys())).toEqual(["a:b.md", "Cafe\u0301.md"]);
  await folder.removeEntry("a:b.md");
  await all(fs.walk());
  // A new listing replaces what the last one left out, so the removed name is no longer reported.
  expect(fs.unrepresentableEntries()).toEqual([]);
});

it.each([{ moves: true }, {}])(
  "keeps a file that is moved onto itself, and leaves nothing of a failed write",
  async (traits) => {
    const folder = memoryDirectoryHandle(traits);
    const fs = new FsAccessFs(folder);
    await fs.write("a.md", bytes("words"));
    // On the storage without moves, a copy onto itself followed by a deletion would lose the file.
    await fs.rename("a.md", "a.md");
    expect(await text(fs, "a.md")).toBe("words");

    const { getFileHandle } = folder;
    // The handle is still made, and only writing to it fails. So an empty file exists at that
    // moment and has to be cleared away.
    folder.getFileHandle = async (...request) => {
      const file = await getFileHandle.apply(folder, request);
      file.createWritable = async () => {
        throw new DOMException("The disk is full.", "QuotaExceededError");
      };
      return file;
    };
    await expect(fs.write("a.md", bytes("more"))).rejects.toThrow("The disk is full.");
    await expect(fs.writeNew("b.md", bytes("more"))).rejects.toThrow("The disk is full.");
    // Neither a temporary file nor an empty `b.md` is left.
    expect(await all(folder.keys())).toEqual(["a.md"]);
    expect(await text(fs, "a.md")).toBe("words");
  },
);

it("never takes the files of a folder for deleted that is gone or refused, and goes on once it may", async () => {
  const folder = memoryDirectoryHandle({ moves: true });
  const state: { fault: string | null; isAllowed: boolean } = { fault: null, isAllowed: false };
  // The ways in which the vault reaches the entries of its root; while a fault is set, each of
  // them fails with it.
  for (const name of ["getFileHandle", "getDirectoryHandle", "values", "keys"] as const) {
    const work = folder[name] as (...request: unknown[]) => unknown;
    Reflect.set(folder, name, (...request: unknown[]) => {
      if (state.fault === null) return work.apply(folder, request);
      const failure = () => Promise.reject(new DOMException("", state.fault!));
      // Getting a handle gives a promise, while `values` and `keys` give iterators, which fail
      // only when the first item is asked for.
      return name.startsWith("get") ? failure() : { next: failure, [Symbol.asyncIterator]: () => ({ next: failure }) };
    });
  }
  const isAllowed = async () => {
    // The fault ends only once the person has agreed, so the vault has to ask and then repeat its
    // work.
    if (state.isAllowed) state.fault = null;
    return state.isAllowed;
  };
  const fs = new FsAccessFs(folder, undefined, isAllowed);
  const heard: string[] = [];
  fs.onStorageAvailabilityChange(({ kind }) => heard.push(kind));
  await fs.write("a.md", bytes("words"));
  // With a folder in order, a missing file is no failure. Below, the same error comes from a
  // folder that is gone, and even `stat` has to fail.
  expect(await fs.stat("b.md")).toBeNull();
  for (const [fault, message] of [
    ["NotFoundError", "The vault's folder is gone."],
    ["NotAllowedError", "The browser no longer lets Quimbel use the folder “vault”."],
  ] as const) {
    state.fault = fault;
    for (const work of [
      () => fs.stat("a.md"),
      () => fs.read("a.md"),
      () => fs.delete("a.md"),
      () => fs.write("a.md", bytes("more")),
      () => all(fs.walk()),
    ]) {
      await expect(work()).rejects.toThrow(message);
    }
  }
  state.isAllowed = true;
  expect(await text(fs, "a.md")).toBe("words");
  // Five operations fail for each fault, yet each state is heard once.
  expect(heard).toEqual(["temporarily-unavailable", "permission-lost", "available"]);
});

it("takes a vault that is suddenly empty, without our own records, for one whose drive was pulled out", async () => {
  const folder = memoryDirectoryHandle({ moves: true });
  const fs = new FsAccessFs(folder);
  await fs.write("a.md", bytes("words"));
  await fs.write(".quimbel/index.json", bytes("{}"));
  // Finding the records under the root is what makes the vault remember that it had them.
  await fs.stat(".quimbel/index.json");
  await fs.delete("a.md");
  // The root still holds the records and so isn't empty: here the file is really deleted.
  expect(await fs.stat("a.md")).toBeNull();
  await folder.removeEntry(".quimbel", { recursive: true });
  await expect(fs.stat("a.md")).rejects.toThrow("The vault's folder is gone.");
  // Writing must not make the folder anew either, or the vault would go on in the empty place left
  // by the drive.
  await expect(fs.write(".quimbel/index.json", bytes("{}"))).rejects.toThrow("The vault's folder is gone.");
  // Stands for the drive coming back: the root is no longer empty, and a missing file is simply
  // missing again.
  await folder.getDirectoryHandle(".quimbel", { create: true });
  expect(await fs.stat("a.md")).toBeNull();
});

it.each<[string, (fs: FsAccessFs, read: VaultCondition) => Promise<void>, string[]]>([
  ["written", (fs, read) => fs.write("a.md", bytes("theirs"), read), ["a.md"]],
  ["moved", (fs) => fs.rename("a.md", "b.md"), ["b.md"]],
])("writes no file that another tab has just %s", async (_, change, left) => {
  const queues = new WriteQueues();
  // Work under one name runs one after the other, as with the browser's own locks.
  const request = (name: string, work: () => Promise<unknown>) => queues.run(name, work);
  vi.stubGlobal("navigator", { locks: { request } });
  onTestFinished(() => void vi.unstubAllGlobals());
  // The other tab has all the time that it needs between a look at the file and its replacement.
  const beforeMove = async () => {
    for (let turn = 0; turn < 20; turn += 1) await new Promise(setImmediate);
  };
  const folder = memoryDirectoryHandle({ moves: true, beforeMove });
  // Two objects have separate write queues, as two tabs would, so only the locks keep them apart.
  const [own, other] = [new FsAccessFs(folder), new FsAccessFs(folder)];
  await own.write("a.md", bytes("read"));
  const read = { replaces: { size: 4, sha256: sha256Hex("read") } };
  const [written, changed] = await Promise.allSettled([own.write("a.md", bytes("own"), read), change(other, read)]);
  expect(await all(folder.keys())).toEqual(left);
  // Whichever write comes second finds other content than it read and is rejected. With the move,
  // both orders leave `b.md` alone: the own write is moved along, or it fails because the file is
  // gone.
  if (left[0] === "a.md") expect([written.status, changed.status].sort()).toEqual(["fulfilled", "rejected"]);
});
