/*
 * Checks what goes into a folder's fingerprint and where its limits lie, against a vault held in
 * memory. `folderOf` answers both listings and reads from one record of paths to bytes, so a test
 * describes a folder by its files alone, and notes each path read in an array that the test may
 * pass in. The expected hashes come from Node's own SHA-256, not from the code under test.
 */
import { createHash } from "node:crypto";
import { expect, it } from "vitest";
import { type FolderAccess, fingerprintFolder, MAX_SNAPSHOT_BYTES } from "./folder-snapshot";

const sha256 = (data: string | Uint8Array) => createHash("sha256").update(data).digest("hex");

function folderOf(files: Readonly<Record<string, Uint8Array>>, reads: string[] = []): FolderAccess {
  return {
    async listChildren(folder) {
      const names = new Map<string, boolean>();
      for (const path of Object.keys(files)) {
        if (!path.startsWith(`${folder}/`)) continue;
        // For the folder "site", "site/a/z.css" gives the name "a" with a rest, hence a folder,
        // and "site/b.js" gives "b.js" without one. The map folds all files below "a" into one
        // entry.
        const [name, ...rest] = path.slice(folder.length + 1).split("/");
        names.set(name!, rest.length > 0);
      }
      const entries = [...names].map(([name, isFolder]) => ({ name, path: `${folder}/${name}`, isFolder }));
      return { children: entries.filter((entry) => entry.isFolder), files: entries.filter((entry) => !entry.isFolder) };
    },
    async readBytes(path) {
      reads.push(path);
      return files[path]!;
    },
  };
}

const bytes = (text: string) => new TextEncoder().encode(text);

it("gives one fingerprint to the same files, wherever they lie, and leaves hidden ones out", async () => {
  const files = { "b.js": "2", "a/z.css": "1", "a/ü.css": "3" };
  const place = (folder: string, more = {}) =>
    Object.fromEntries(Object.entries({ ...files, ...more }).map(([path, text]) => [`${folder}/${path}`, bytes(text)]));
  const hidden = { ".git/x": "9", "a/.hidden": "9" };
  const one = await fingerprintFolder({ folder: "site", ...folderOf(place("site", hidden)) });
  const other = await fingerprintFolder({ folder: "deep/site", ...folderOf(place("deep/site")) });
  // "z" stands before "ü" by code unit, where many locales sort them the other way round; that
  // order would give another hash.
  const lines = ["a/z.css", "a/ü.css", "b.js"].map((path) => `${path}\0${sha256(files[path as "b.js"])}\n`);
  expect(one.fingerprint).toBe(sha256(lines.join("")));
  expect(other.fingerprint).toBe(one.fingerprint);
  expect([one.totalBytes, one.files.size]).toEqual([3, 3]);
});

it("refuses a folder with too many files before it reads any, and one that is too large", async () => {
  const many = (count: number) =>
    Object.fromEntries(Array.from({ length: count }, (_, index) => [`f/${index}.txt`, bytes("x")]));
  const reads: string[] = [];
  await expect(fingerprintFolder({ folder: "f", ...folderOf(many(1001), reads) })).rejects.toThrow(
    "This folder has more than 1000 files.",
  );
  expect(reads).toEqual([]);
  expect((await fingerprintFolder({ folder: "f", ...folderOf(many(1000)) })).files.size).toBe(1000);
  // The first file fills the limit to the byte, so the single byte of the second is what tips it
  // over.
  const large = { "f/a": new Uint8Array(MAX_SNAPSHOT_BYTES), "f/b": bytes("x") };
  await expect(fingerprintFolder({ folder: "f", ...folderOf(large) })).rejects.toMatchObject({ code: "too-large" });
});
