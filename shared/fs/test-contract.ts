/*
 * A suite of behaviours that any IVaultFs must show, for each implementation to run against
 * itself. describeVaultFs turns the CONTRACT table into tests: each opens its own vault, hands the
 * port to the check and closes the vault afterwards, even when the check fails. The traits decide
 * which cases are skipped, so a port isn't held to what its storage or its layer doesn't promise.
 * Small helpers turn bytes and async listings into values that can be compared.
 */
import { describe, expect, it } from "vitest";
import { sha256Hex } from "../json/digest";
import { isMissingEntryError } from "./errors";
import { isTempFile } from "./temp-names";
import type { IVaultFs, VaultFsEntry } from "./types";

/**
 * The two traits work together: the lookalike case needs both to be true, and the case that keeps
 * "Plan.md" and "plan.md" apart needs caseFolding to be false. A port that folds case but leaves
 * identity to the layer above runs neither.
 */
export interface VaultFsTraits {
  /**
   * Whether this port knows a lookalike (another letter case or Unicode form) from the exact name. One that
   * leaves this to the layer above says false.
   */
  readonly checksIdentity: boolean;
  /** Whether the storage finds entries under any letter case. */
  readonly caseFolding: boolean;
}

/** What a test gets: an empty vault, and how to clear it away. */
export interface OpenedVaultFs {
  readonly fs: IVaultFs;
  readonly close?: () => Promise<void>;
}

/** What every vault port must do, whatever stores the files. Run it from the test of each implementation. */
export function describeVaultFs(name: string, open: () => Promise<OpenedVaultFs>, traits: VaultFsTraits): void {
  describe(`${name} as a vault port`, () => {
    for (const [behaviour, check, applies] of CONTRACT) {
      it.skipIf(applies && !applies(traits))(behaviour, async () => {
        const { fs, close } = await open();
        // The vault is opened before the try, so when open rejects, close isn't called and open
        // has to clear up after itself.
        try {
          await check(fs);
        } finally {
          await close?.();
        }
      });
    }
  });
}

/**
 * A check passes when its promise resolves. Without a third element the case runs for every port.
 */
type ContractCase = [
  behaviour: string,
  check: (fs: IVaultFs) => Promise<void>,
  applies?: (traits: VaultFsTraits) => boolean,
];

/**
 * Checks may rely on an empty vault, and several compare its whole listing, so open must not hand
 * out one that another case has used.
 */
const CONTRACT: readonly ContractCase[] = [
  [
    "creates and replaces whole files, with their folders",
    async (fs) => {
      await fs.write("a/b/plan.md", bytes("a longer first text"));
      // Shorter than the first text on purpose of the check: a port that overwrites without
      // truncating would leave the old tail behind.
      await fs.write("a/b/plan.md", bytes("second"));
      expect(await text(fs, "a/b/plan.md")).toBe("second");
      await fs.write("empty.md", bytes(""));
      expect((await fs.read("empty.md")).length).toBe(0);
      // All 256 byte values, many of them invalid as UTF-8, would come back changed from a port
      // that treats content as text.
      const everyByte = Uint8Array.from({ length: 256 }, (_, value) => value);
      await fs.write("image.png", everyByte);
      expect(new Uint8Array(await fs.read("image.png"))).toEqual(everyByte);
      expect(await paths(fs.walk())).toEqual(["a", "a/b", "a/b/plan.md", "empty.md", "image.png"]);
    },
  ],
  [
    "keeps any name that the storage can hold",
    async (fs) => {
      const names = ["Why?.md", "12:30.md", "con.md", " led by a space.md", "a.b. .md", "日記.md", "-rf"];
      // A port without canRepresentPath is taken to hold every name.
      const held = names.filter((name) => fs.canRepresentPath?.(name) ?? true);
      // Without this, a port that refuses all the names would pass with an empty loop.
      expect(held.length).toBeGreaterThan(0);
      for (const name of held) {
        await fs.write(name, bytes(name));
        expect(await text(fs, name)).toBe(name);
      }
      expect(await paths(fs.list(""))).toEqual([...held].sort());
    },
  ],
  [
    "creates a new file only where nothing is",
    async (fs) => {
      await fs.writeNew("a/new.md", bytes("first"));
      await expect(fs.writeNew("a/new.md", bytes("second"))).rejects.toMatchObject({ name: "AlreadyExistsError" });
      // A folder occupies a name as much as a file does.
      await expect(fs.writeNew("a", bytes("a folder is there"))).rejects.toMatchObject({ name: "AlreadyExistsError" });
      expect(await text(fs, "a/new.md")).toBe("first");
      expect(await paths(fs.walk())).toEqual(["a", "a/new.md"]);
    },
  ],
  [
    "lets one of two creations win, whole",
    async (fs) => {
      const contents = ["one", "two", "three"];
      // The calls start together, without waiting for each other. Exactly one may succeed, and the
      // file must then hold that call's content, not a loser's or a mixture.
      const outcomes = await Promise.allSettled(contents.map((content) => fs.writeNew("same.md", bytes(content))));
      expect(outcomes.filter((outcome) => outcome.status === "fulfilled")).toHaveLength(1);
      const winner = contents[outcomes.findIndex((outcome) => outcome.status === "fulfilled")];
      expect(await text(fs, "same.md")).toBe(winner);
    },
  ],
  [
    "tells a missing file apart from all other failures",
    async (fs) => {
      const missing = { name: "NotFoundError", message: "File not found: gone.md" };
      await expect(fs.read("gone.md")).rejects.toMatchObject(missing);
      await expect(fs.readBounded("gone.md", 10)).rejects.toMatchObject(missing);
      expect(await fs.stat("gone.md")).toBeNull();
      // Deleting what is already gone succeeds, for files and folders alike, so callers needn't
      // check first.
      await fs.delete("gone.md");
      await fs.deleteDir("gone", { recursive: true });
      // The listing has to reject: if it resolved, even with an empty array, the value compared
      // with true would be that array.
      expect(await paths(fs.list("gone")).catch(isMissingEntryError)).toBe(true);
      await expect(fs.rename("gone.md", "b.md")).rejects.toThrow();
    },
  ],
  [
    "reads no more than it is allowed to",
    async (fs) => {
      await fs.write("a.md", bytes("12345"));
      // The limit is inclusive: five bytes pass a limit of 5 and fail one of 4.
      expect(decode(await fs.readBounded("a.md", 5))).toBe("12345");
      await expect(fs.readBounded("a.md", 4)).rejects.toMatchObject({
        name: "RangeError",
        message: "File exceeds the 4-byte read limit",
      });
      // A senseless limit is a TypeError, which keeps it apart from the RangeError of a file that
      // is too large.
      await expect(fs.readBounded("a.md", -1)).rejects.toMatchObject({ name: "TypeError" });
      // The limit of 9 would suffice, so only the signal, aborted before the call, can cause this
      // failure.
      await expect(fs.readBounded("a.md", 9, AbortSignal.abort())).rejects.toMatchObject({
        name: "AbortError",
        message: "The read was cancelled.",
      });
    },
  ],
  [
    "lists a folder, or all below it",
    async (fs) => {
      await fs.write("a/one.md", bytes("1"));
      await fs.write("a/b/two.md", bytes("22"));
      await fs.mkdir("a/c/d");
      expect(await paths(fs.list("a"))).toEqual(["a/b", "a/c", "a/one.md"]);
      // Collected with entries, not paths, because paths sorts and would hide the order that is
      // checked next.
      const found = await entries(fs.list("a", { recursive: true }));
      expect(found.map((entry) => entry.path).sort()).toEqual(["a/b", "a/b/two.md", "a/c", "a/c/d", "a/one.md"]);
      // A folder must come before what lies in it, so a consumer can create folders as it reads:
      // "a/c" before "a/c/d". "a" itself isn't part of its own listing and is passed over.
      for (const [index, { path }] of found.entries()) {
        const parent = path.slice(0, path.lastIndexOf("/"));
        if (parent !== "a") expect(found.slice(0, index).map((entry) => entry.path)).toContain(parent);
      }
      // Folders report 0 for size and time, whatever the storage knows about them.
      expect(found.find((entry) => entry.path === "a/b")).toMatchObject({ kind: "dir", size: 0, modifiedAt: 0 });
      expect(found.find((entry) => entry.path === "a/b/two.md")).toMatchObject({ kind: "file", size: 2 });
      expect(await paths(fs.walk("a/b"))).toEqual(["a/b/two.md"]);
    },
  ],
  [
    "describes what is there",
    async (fs) => {
      await fs.write("a/one.md", bytes("123"));
      const stat = await fs.stat("a/one.md");
      expect(stat).toMatchObject({ kind: "file", size: 3 });
      expect(stat?.modifiedAt).toBeGreaterThan(0);
      expect(stat?.symbolicLink).toBeUndefined();
      expect(await fs.stat("a")).toMatchObject({ kind: "dir", size: 0, modifiedAt: 0 });
      expect(await fs.stat("")).toMatchObject({ kind: "dir" });
      // Missing paths are left out instead of mapped to null, and the rest keep the order in which
      // they were asked for.
      const many = await fs.statMany(["gone.md", "a/one.md", "a"]);
      expect([...many]).toMatchObject([
        ["a/one.md", stat],
        ["a", { kind: "dir", size: 0, modifiedAt: 0 }],
      ]);
    },
  ],
  [
    "removes folders with care",
    async (fs) => {
      await fs.write("a/b/one.md", bytes("1"));
      // Creating a folder that exists, the root included, is no error.
      await fs.mkdir("");
      await fs.mkdir("a/b");
      await expect(fs.deleteDir("", { recursive: true })).rejects.toThrow("Cannot delete vault root");
      // Without the recursive option a folder with content must be refused before anything in it
      // is lost, which the next line confirms.
      await expect(fs.deleteDir("a")).rejects.toThrow();
      expect(await text(fs, "a/b/one.md")).toBe("1");
      await fs.deleteDir("a", { recursive: true });
      expect(await paths(fs.walk())).toEqual([]);
    },
  ],
  [
    "moves files and folders",
    async (fs) => {
      await fs.write("a.md", bytes("a"));
      await fs.write("old.md", bytes("old"));
      await fs.write("taken.md", bytes("t"));
      await expect(fs.rename("a.md", "taken.md", { isNew: true })).rejects.toMatchObject({
        name: "AlreadyExistsError",
      });
      expect(await text(fs, "taken.md")).toBe("t");
      // The missing folders "new" and "new/place" are created by the move. The rename after it has
      // no isNew and so replaces "old.md".
      await fs.rename("a.md", "new/place/b.md", { isNew: true });
      await fs.rename("new/place/b.md", "old.md");
      expect(await text(fs, "old.md")).toBe("a");
      await fs.write("folder/sub/c.md", bytes("c"));
      // Moving a folder in one step is optional; a port that says it can't isn't tested for it.
      if (fs.supportsNativeDirectoryMove()) {
        await fs.renameDir("folder", "other/moved");
        expect(await text(fs, "other/moved/sub/c.md")).toBe("c");
        expect(await fs.stat("folder")).toBeNull();
      }
    },
  ],
  [
    "never shows a mixture to a reader",
    async (fs) => {
      // Long texts give a read the chance to meet a write halfway. Each version repeats a single
      // letter, so a cut or mixed text equals neither.
      const versions = ["a", "b"].map((letter) => letter.repeat(200_000));
      await fs.write("a.md", bytes(versions[0]!));
      const writes = Array.from({ length: 8 }, (_, turn) => fs.write("a.md", bytes(versions[turn % 2]!)));
      const reads = Array.from({ length: 8 }, () => text(fs, "a.md"));
      for (const seen of await Promise.all(reads)) expect(versions.includes(seen)).toBe(true);
      // The writes must finish before the listing, since a write under way may still have its
      // temporary file there.
      await Promise.all(writes);
      expect((await paths(fs.list(""))).filter(isTempFile)).toEqual([]);
    },
  ],
  [
    "replaces or removes a file only while it holds what the caller read",
    async (fs) => {
      // Describes the content that the caller believes is there. The length in characters equals
      // the size in bytes only because these texts are ASCII.
      const read = (content: string) => ({ replaces: { size: content.length, sha256: sha256Hex(content) } });
      const changed = { name: "FileChangedError" };
      await fs.write("a.md", bytes("one"));
      await fs.write("a.md", bytes("two"), read("one"));
      // "one" is as long as the current "two", so only the hash gives it away; "tw" differs in
      // size as well.
      for (const old of ["one", "tw"]) {
        await expect(fs.write("a.md", bytes("three"), read(old))).rejects.toMatchObject(changed);
        await expect(fs.delete("a.md", read(old))).rejects.toMatchObject(changed);
      }
      expect(await text(fs, "a.md")).toBe("two");
      await fs.delete("a.md", read("two"));
      // The file is gone by now, and deleting it again still succeeds. A write that expects the
      // old content fails instead, because there is nothing left to replace.
      await fs.delete("a.md", read("two"));
      await expect(fs.write("a.md", bytes("three"), read("two"))).rejects.toMatchObject(changed);
      expect(await paths(fs.list(""))).toEqual([]);
    },
  ],
  [
    "has one writer at a time",
    async (fs) => {
      if (!fs.acquireWriterGrant) return;
      const grant = await fs.acquireWriterGrant();
      expect(grant).not.toBeNull();
      expect(await fs.acquireWriterGrant()).toBeNull();
      // Releasing twice, even at the same moment, must not fail.
      await Promise.all([grant?.release(), grant?.release()]);
    },
  ],
  [
    "keeps names that differ in letter case apart",
    async (fs) => {
      await fs.write("Plan.md", bytes("upper"));
      await fs.write("plan.md", bytes("lower"));
      await expect(fs.rename("Plan.md", "plan.md", { isNew: true })).rejects.toMatchObject({
        name: "AlreadyExistsError",
      });
      expect([await text(fs, "Plan.md"), await text(fs, "plan.md")]).toEqual(["upper", "lower"]);
    },
    (traits) => !traits.caseFolding,
  ],
  [
    "never takes an entry for its lookalike in another letter case",
    async (fs) => {
      await fs.write("Notes/Plan.md", bytes("mine"));
      await expect(fs.read("Notes/plan.md")).rejects.toMatchObject({ name: "NotFoundError" });
      expect(await fs.stat("Notes/plan.md")).toBeNull();
      expect((await fs.statMany(["notes/Plan.md"])).size).toBe(0);
      // Under a lookalike name these deletions find nothing and resolve quietly. A port that
      // passed them straight to case-folding storage would delete "Plan.md", whose content is
      // checked further down.
      await fs.delete("Notes/plan.md");
      await fs.deleteDir("notes", { recursive: true });
      const lookalike = { name: "PathIdentityError", requestedPath: "Notes/plan.md" };
      await expect(fs.write("Notes/plan.md", bytes("x"))).rejects.toMatchObject({ ...lookalike, operation: "write" });
      await expect(fs.writeNew("Notes/plan.md", bytes("x"))).rejects.toMatchObject({ name: "PathIdentityError" });
      await fs.write("other.md", bytes("other"));
      await expect(fs.rename("other.md", "Notes/plan.md")).rejects.toMatchObject({ ...lookalike, operation: "rename" });
      expect(await text(fs, "Notes/Plan.md")).toBe("mine");
      // Renaming an entry to its own lookalike is allowed, since it changes the letter case of one
      // file and replaces no other.
      await fs.rename("Notes/Plan.md", "Notes/plan.md");
      expect(await paths(fs.list("Notes"))).toEqual(["Notes/plan.md"]);
    },
    (traits) => traits.checksIdentity && traits.caseFolding,
  ],
  [
    "knows a name in either Unicode form",
    async (fs) => {
      // The first name has a combining accent, the second a single letter. Both mean one file, so
      // the second write replaces the first, and the listing shows the composed form.
      await fs.write("Cafe\u0301.md", bytes("one"));
      await fs.write("Caf\u00e9.md", bytes("two"));
      expect(await text(fs, "Cafe\u0301.md")).toBe("two");
      expect(await paths(fs.list(""))).toEqual(["Caf\u00e9.md"]);
    },
    (traits) => traits.checksIdentity,
  ],
  [
    "refuses paths that leave the vault",
    async (fs) => {
      // The last two don't climb out of the vault, but a leading or doubled slash is refused in
      // the same way, for reads as for writes.
      for (const path of ["../a.md", "a/../../b.md", "/a.md", "a//b.md"]) {
        await expect(fs.write(path, bytes("x"))).rejects.toMatchObject({ name: "TypeError" });
        await expect(fs.read(path)).rejects.toMatchObject({ name: "TypeError" });
      }
    },
    (traits) => traits.checksIdentity,
  ],
];

function bytes(content: string): Uint8Array {
  return new TextEncoder().encode(content);
}

function decode(content: Uint8Array): string {
  return new TextDecoder().decode(content);
}

async function text(fs: IVaultFs, path: string): Promise<string> {
  return decode(await fs.read(path));
}

async function entries(sequence: AsyncIterable<VaultFsEntry>): Promise<VaultFsEntry[]> {
  const found: VaultFsEntry[] = [];
  for await (const entry of sequence) found.push(entry);
  return found;
}

/**
 * Sorted because the contract doesn't fix the order among siblings; expected lists have to be in
 * the same plain string order.
 */
async function paths(sequence: AsyncIterable<VaultFsEntry>): Promise<string[]> {
  return (await entries(sequence)).map((entry) => entry.path).sort();
}
