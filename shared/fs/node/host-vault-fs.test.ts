/*
 * Tries HostVaultFs on a real folder, first with the contract from describeVaultFs, then with what
 * a disk adds: links, Unicode forms, letter case, file modes, pipes and other programs that write
 * at the same time. Each test gets a fresh `base` with the vault inside it, so that files can also
 * lie outside the vault. `put` and `onDisk` go past the port, to prepare or check what is really
 * stored. Conditions that are hard to bring about on a disk come from mocks of `fs`.
 */
import { execFileSync } from "node:child_process";
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { sha256Hex } from "../../json/digest";
import { vaultFolderGoneError } from "../errors";
import { isPortableVaultPath } from "../paths";
import { describeVaultFs } from "../test-contract";
import { HostVaultFs } from "./host-vault-fs";
import { lookAsOnStick, testDiskIgnoresCase } from "./test-letter-case";

let base: string;
let root: string;
let vault: HostVaultFs;

beforeEach(() => {
  // The system's temporary folder may itself be reached through a link, as on macOS. Resolved
  // first, the only links in these paths are those that a test makes.
  base = fs.mkdtempSync(path.join(fs.realpathSync(os.tmpdir()), "quimbel-vault-"));
  root = path.join(base, "vault");
  fs.mkdirSync(root);
  vault = new HostVaultFs(root);
});
afterEach(() => {
  // Mocks go first, so that the removal below works with the real `fs`.
  vi.restoreAllMocks();
  fs.rmSync(base, { recursive: true });
});

// `vault` is set only in beforeEach, so the contract gets a function that looks it up when called.
describeVaultFs("host", async () => ({ fs: vault }), { checksIdentity: false, caseFolding: testDiskIgnoresCase });

const bytes = (text: string) => new TextEncoder().encode(text);
const text = async (vaultPath: string) => new TextDecoder().decode(await vault.read(vaultPath));
/** Puts a file with its folders on disk, beside the port; paths start above the vault. */
function put(file: string, content = file): void {
  fs.mkdirSync(path.dirname(path.join(base, file)), { recursive: true });
  fs.writeFileSync(path.join(base, file), content);
}
const onDisk = (file: string) => fs.readFileSync(path.join(base, file), "utf8");

it("neither follows nor replaces a link, nor reaches anything through one", async () => {
  put("outside/secret.md", "secret");
  put("vault/notes/a.md", "a");
  // `from` is the link's place in the vault, `to` its target counted from `base`, which may
  // therefore lie outside. symlinkSync takes the target first.
  const link = (from: string, to: string) => fs.symlinkSync(path.join(base, to), path.join(root, from));
  link("out.md", "outside/secret.md");
  link("out", "outside");
  link("in.md", "vault/notes/a.md");
  link("in", "vault/notes");

  // The link itself, a file behind it, a missing file and a missing folder: all four get the same
  // refusal, so the answer doesn't depend on what exists outside.
  for (const vaultPath of ["out.md", "out/secret.md", "out/nothing.md", "out/no/folder.md"]) {
    const refused = { name: "TypeError", message: "Vault path resolves outside the selected root." };
    await expect(vault.read(vaultPath)).rejects.toMatchObject(refused);
    await expect(vault.stat(vaultPath)).rejects.toMatchObject(refused);
    await expect(vault.write(vaultPath, bytes("x"))).rejects.toMatchObject(refused);
    await expect(vault.writeNew(vaultPath, bytes("x"))).rejects.toMatchObject(refused);
    await expect(vault.delete(vaultPath)).rejects.toMatchObject(refused);
    await expect(vault.rename("notes/a.md", vaultPath)).rejects.toMatchObject(refused);
    await expect(vault.rename(vaultPath, "b.md")).rejects.toMatchObject(refused);
  }
  // These targets lie inside the vault, but under another path than the one asked for, which is an
  // error of its own kind.
  for (const vaultPath of ["in.md", "in/a.md"]) {
    const refused = { name: "VaultPathIdentityError" };
    await expect(vault.read(vaultPath)).rejects.toMatchObject(refused);
    await expect(vault.write(vaultPath, bytes("x"))).rejects.toMatchObject(refused);
    await expect(vault.delete(vaultPath)).rejects.toMatchObject(refused);
  }
  // Asked about many paths, the port leaves links out of the result instead of failing for the
  // whole list.
  expect((await vault.statMany(["out.md", "out/secret.md", "in.md", "in/a.md"])).size).toBe(0);

  const listed = [];
  for await (const entry of vault.walk()) listed.push(entry.path);
  expect(listed.sort()).toEqual(["notes", "notes/a.md"]);
  const links = [];
  // Links show up only on request, and then as files, even `in` and `out`, which lead to folders.
  for await (const entry of vault.list("", { includeSymbolicLinks: true })) if (entry.symbolicLink) links.push(entry);
  expect(links.map((entry) => `${entry.kind} ${entry.path}`).sort()).toEqual([
    "file in",
    "file in.md",
    "file out",
    "file out.md",
  ]);

  // A recursive removal has to take away the link itself. If it went on into the target, the file
  // outside would be lost.
  link("notes/escape", "outside");
  await vault.deleteDir("notes", { recursive: true });
  expect([onDisk("outside/secret.md"), fs.existsSync(path.join(root, "notes"))]).toEqual(["secret", false]);
});

it("removes a folder that holds only what macOS has put there, and nothing from any other", async () => {
  for (const file of ["old/.DS_Store", "used/.DS_Store", "used/a.md"]) put(`vault/${file}`);
  await vault.deleteDir("old");
  // The refusal must leave the folder as it was: .DS_Store is still there below, so it can't be
  // removed before the rest has been looked at.
  await expect(vault.deleteDir("used")).rejects.toMatchObject({ code: "ENOTEMPTY" });
  expect([fs.readdirSync(root), fs.readdirSync(path.join(root, "used")).sort()]).toEqual([
    ["used"],
    [".DS_Store", "a.md"],
  ]);
});

it("finds what is stored in another Unicode form, never makes a second of it, and tells of one that is there", async () => {
  // An e followed by U+0301 looks like the single character U+00E9, but is stored as other bytes.
  // The vault is asked with the single characters, while the disk holds the pairs.
  put("vault/Re\u0301sume\u0301/cafe\u0301.md", "old");
  put("vault/both/e\u0301.md", "hidden");
  put("vault/both/\u00e9.md", "shown");
  const file = "R\u00e9sum\u00e9/caf\u00e9.md";
  expect(await text(file)).toBe("old");
  expect([...(await vault.statMany([file])).keys()]).toEqual([file]);
  await vault.write(file, bytes("new"));
  await expect(vault.writeNew(file, bytes("x"))).rejects.toMatchObject({ name: "AlreadyExistsError" });
  expect(await text(file)).toBe("new");

  const listed = [];
  for await (const { kind, path: found, unreachable } of vault.walk())
    if (kind === "file") listed.push(`${found}${unreachable ? " ✗" : ""}`);
  // The stored pair form of the first file is listed under the single form. In `both`, where each
  // form exists, the single one owns the name and the other is marked as unreachable under its own
  // spelling.
  expect(listed.sort()).toEqual([file, "both/e\u0301.md ✗", "both/\u00e9.md"]);
  expect(await text("both/\u00e9.md")).toBe("shown");
  await vault.rename(file, "caf\u00e9.md");
  expect(onDisk("vault/caf\u00e9.md")).toBe("new");
});

it("lets a module make something of many notes, but of nothing that a link leads to", async () => {
  put("outside.md");
  put("vault/notes/a.md", "Grüße");
  put("vault/notes/b.md", "fails");
  fs.symlinkSync(path.join(base, "outside.md"), path.join(root, "link.md"));
  const module = path.join(base, "summaries.mjs");
  fs.writeFileSync(
    module,
    `export function summarizeNote(path, bytes, { size, modifiedAt }) {
      const text = new TextDecoder().decode(bytes);
      if (text === "fails") throw new Error(text);
      return { path, text, size, modifiedAt };
    }`,
  );
  // Only the first path gives a summary. The second makes the module throw, the third is a link,
  // the fourth isn't in its plain form and the fifth doesn't exist. Each gives null at its own
  // place and spoils none of the others.
  const files = ["notes/a.md", "notes/b.md", "link.md", "notes/../notes/a.md", "gone.md"];
  const { size, modifiedAt } = (await vault.stat("notes/a.md"))!;
  expect(await new HostVaultFs(root, module).summarizeMany(files)).toEqual([
    { path: "notes/a.md", text: "Grüße", size, modifiedAt },
    ...Array(4).fill(null),
  ]);
  // Null for the whole list, not a list of nulls, says that no summaries can be made here: the
  // module can't be loaded, or, below, none was given.
  expect(await new HostVaultFs(root, `${module}.gone`).summarizeMany(files)).toBeNull();
  expect(await vault.summarizeMany(files)).toBeNull();
});

it.runIf(process.platform === "linux")("finds nothing under another letter case than it is stored in", async () => {
  lookAsOnStick();
  put("vault/Trips/Rome.md");
  const files = Array.from({ length: 3 }, (_, index) => `Trips/${index}.md`);
  for (const file of files) put(`vault/${file}`);
  for (const lookalike of ["trips", "Trips/rome.md", "trips/Rome.md"]) {
    // Either answer will do, null or the identity error, as long as the file isn't reported under
    // the wrong spelling.
    const found = await vault.stat(lookalike).catch(({ name }) => name);
    expect([lookalike, found]).toEqual([lookalike, expect.toBeOneOf([null, "VaultPathIdentityError"])]);
  }
  expect([...(await vault.statMany(["trips", "Trips", "Trips/rome.md", ...files])).keys()]).toEqual([
    "Trips",
    ...files,
  ]);
});

it("keeps a private file private, and takes any name that fits the disk", async () => {
  put("vault/a.md");
  fs.chmodSync(path.join(root, "a.md"), 0o600);
  await vault.write("a.md", bytes("new"));
  // The mask drops the bits for the kind of file and leaves the permissions.
  expect(fs.statSync(path.join(root, "a.md")).mode & 0o777).toBe(0o600);

  // Each of the 84 characters takes three bytes in UTF-8, so the name has 252 + 3 = 255 bytes, the
  // limit of common Linux file systems. A temporary name made by adding to this one would no
  // longer fit.
  const long = `${"日".repeat(84)}.md`;
  await vault.writeNew(long, bytes("long"));
  await vault.write(long, bytes("longer"));
  expect(await text(long)).toBe("longer");
});

it("reports an entry it can't examine instead of calling it absent", async () => {
  await vault.mkdir("a");
  // EIO tells nothing about whether the entry exists. A null or a missing key would let the caller
  // take it for deleted.
  const broken = Object.assign(new Error("EIO: i/o error"), { code: "EIO" });
  vi.spyOn(fs as { lstat(path: string, done: unknown): void }, "lstat").mockImplementation((_, done) =>
    (done as (error: Error) => void)(broken),
  );
  await expect(vault.stat("a/b")).rejects.toMatchObject({ code: "EIO" });
  await expect(vault.statMany(["a", "a/b"])).rejects.toMatchObject({ code: "EIO" });
});

it("knows that nothing has a name that no disk can hold", async () => {
  // Common file systems allow 255 for one name, so 300 can't exist. Looking finds nothing and
  // deleting has nothing to do, while a write must fail aloud. The second path has the long name
  // as a folder.
  const tooLong = `a/${"n".repeat(300)}`;
  for (const path of [tooLong, `${tooLong}/b.md`]) {
    expect([await vault.stat(path), (await vault.statMany([path])).size]).toEqual([null, 0]);
    await expect(vault.read(path)).rejects.toMatchObject({ name: "NotFoundError" });
    await vault.delete(path);
    await expect(vault.write(path, bytes("x"))).rejects.toMatchObject({ code: "ENAMETOOLONG" });
  }
});

it("takes nothing for deleted while the vault's disk is away", async () => {
  put("vault/a.md");
  fs.renameSync(root, `${root}-unplugged`);
  // All five are asked together, and allSettled keeps each rejection, so one that answers with
  // "nothing there" can't hide behind another's error.
  const askAll = () =>
    Promise.allSettled([
      vault.stat("a.md"),
      vault.statMany(["a.md"]),
      vault.read("a.md"),
      vault.delete("a.md"),
      vault.walk().next(),
    ]);
  const gone = { reason: vaultFolderGoneError() };
  // Nothing, an empty folder, and what is in there after a start without the disk.
  for (const leftBehind of [null, root, path.join(root, ".quimbel/state")]) {
    // Each round adds to what the last one left: no folder, then an empty one, then one with the
    // state folder in it.
    if (leftBehind) fs.mkdirSync(leftBehind, { recursive: true });
    expect(await askAll()).toMatchObject(Array(5).fill(gone));
  }
  // What was left behind has to go first, since a folder can't be renamed onto one that holds
  // something.
  fs.rmSync(root, { recursive: true });
  fs.renameSync(`${root}-unplugged`, root);
  // The same `vault` object works again once the disk is back. `put` without content had written
  // the file's own path into it.
  expect(await text("a.md")).toBe("vault/a.md");
});

it("writes nothing to names that Windows takes for something else", async () => {
  put("vault/a.md");
  // With the rule for portable names in place of the system's own, the refusals can be tested on
  // every system.
  vi.spyOn(vault, "canRepresentPath").mockImplementation(isPortableVaultPath);
  // Windows would take these for a stream within a.md, a path relative to drive C, a device, and a
  // folder whose final dot is dropped.
  for (const name of ["a.md:b.md", "C:a.md", "nul.md", "b./c.md"]) {
    for (const write of [
      () => vault.write(name, bytes("lost")),
      () => vault.writeNew(name, bytes("lost")),
      () => vault.mkdir(name),
      () => vault.rename("a.md", name),
    ]) {
      await expect(write()).rejects.toThrow("Windows can't store");
    }
  }
  // No folder `b.` may be left either, so names must be checked before parents are made.
  expect(fs.readdirSync(root)).toEqual(["a.md"]);
});

it.runIf(process.platform === "linux")("isn't held up by a pipe", async () => {
  // Opening a pipe to read waits until somebody opens it to write. Nobody does here, so a plain
  // open would hang.
  execFileSync("mkfifo", [path.join(root, "pipe.md")]);
  await expect(vault.read("pipe.md")).rejects.toMatchObject({ name: "NotFoundError" });
  expect(await vault.stat("pipe.md")).toBeNull();
});

it("creates files where the disk has no hard links, and still replaces none", async () => {
  // File systems such as FAT answer like this. The listing at the end also shows that no temporary
  // file stays behind.
  vi.spyOn(fs.promises, "link").mockRejectedValue(Object.assign(new Error("link"), { code: "EPERM" }));
  await vault.writeNew("a.md", bytes("one"));
  await expect(vault.writeNew("a.md", bytes("two"))).rejects.toMatchObject({ name: "AlreadyExistsError" });
  expect([await text("a.md"), fs.readdirSync(root)]).toEqual(["one", ["a.md"]]);
});

it("reads many files at once also where the vault is a whole disk", async () => {
  put("vault/a.md", "one");
  const disk = path.parse(root).root;
  // The root of a disk already ends in a separator, unlike other folders, which matters wherever
  // paths are joined or compared by their start.
  const file = path.relative(disk, path.join(root, "a.md")).replaceAll(path.sep, "/");
  expect(await new HostVaultFs(disk).readMany([file])).toMatchObject([{ bytes: bytes("one") }]);
});

it("brings no folder back for a file that was to be replaced in it", async () => {
  // `replaces` says that the file was there, so a missing one counts as changed, and its folder
  // must not be created on the way. The size 5 is the length of "first".
  const saving = vault.write("Gone/a.md", bytes("second"), { replaces: { size: 5, sha256: sha256Hex("first") } });
  await expect(saving).rejects.toMatchObject({ name: "FileChangedError" });
  expect(fs.readdirSync(root)).toEqual([]);
});

it("replaces a file only while it is the one that the caller saw", async () => {
  await vault.write("a.md", bytes("first"));
  await vault.write("a.md", bytes("second"), { replaces: { size: 5, sha256: sha256Hex("first") } });
  const saving = vault.write("a.md", bytes("third"), { replaces: { size: 6, sha256: sha256Hex("second") } });
  // The write has been started but not awaited, so this lands while it is under way. The file then
  // no longer has the 6 bytes of "second", and the added text must survive.
  fs.appendFileSync(path.join(root, "a.md"), " and outside");
  await expect(saving).rejects.toMatchObject({ name: "FileChangedError" });
  expect([await text("a.md"), fs.readdirSync(root)]).toEqual(["second and outside", ["a.md"]]);
});

it("brings back what another program still writes into the file that was replaced", async () => {
  put("vault/a.md", "first");
  // This handle stays with the file it opened, even after another has taken its name.
  const other = fs.openSync(path.join(root, "a.md"), "a");
  const { renameSync } = fs;
  // Only the first rename is followed by the foreign write, at the moment when the old file has
  // just lost its place. Later calls reach the real function, so the old file can be put back with
  // the added text.
  vi.spyOn(fs, "renameSync").mockImplementationOnce((from, to) => {
    renameSync(from, to);
    fs.writeSync(other, " and outside");
  });
  const saving = vault.write("a.md", bytes("second"), { replaces: { size: 5, sha256: sha256Hex("first") } });
  await expect(saving).rejects.toMatchObject({ name: "FileChangedError" });
  fs.closeSync(other);
  expect([await text("a.md"), fs.readdirSync(root)]).toEqual(["first and outside", ["a.md"]]);
});

it.runIf(process.platform === "linux")("holds no file open while it is replaced on a Windows server", async () => {
  put("vault/a.md", "first");
  const statfs = vi.spyOn(fs, "statfsSync").mockReturnValue({ type: 0xfe534d42 } as fs.StatsFs);
  const { renameSync } = fs;
  vi.spyOn(fs, "renameSync").mockImplementationOnce((from, to) => {
    // On Linux this folder has an entry for each handle the process holds, and stat follows it to
    // the open file. Inode numbers are compared, as they identify a file whatever its path. A
    // handle closed since the listing gives undefined.
    const open = fs.readdirSync("/proc/self/fd").map((handle) => {
      return fs.statSync(`/proc/self/fd/${handle}`, { throwIfNoEntry: false })?.ino;
    });
    expect(open).not.toContain(fs.statSync(to).ino);
    renameSync(from, to);
  });
  await vault.write("a.md", bytes("second"), { replaces: { size: 5, sha256: sha256Hex("first") } });
  expect([await text("a.md"), statfs.mock.calls.length]).toEqual(["second", 1]);
});

it("replaces files on disks that tell another time at each look", async () => {
  put("vault/a.md", "first");
  const { fstatSync } = fs;
  let looks = 0;
  vi.spyOn(fs, "fstatSync").mockImplementation(((handle: number) => {
    const stats = fstatSync(handle);
    // Adds 0, 1, 2 and so on, so the time differs at every look although nobody writes. HeldFile's
    // hasChanged() then answers true, and the write has to get through all the same.
    stats.mtimeMs += looks++;
    return stats;
  }) as typeof fs.fstatSync);
  await vault.write("a.md", bytes("second"), { replaces: { size: 5, sha256: sha256Hex("first") } });
  expect(await text("a.md")).toBe("second");
});

it("leaves a file alone that is set to read-only, until its owner allows changes", async () => {
  put("vault/Fixed.md", "old");
  // On POSIX systems a rename over a file needs rights on the folder, not on the file, so this
  // mode wouldn't stop a replacement by itself.
  fs.chmodSync(path.join(root, "Fixed.md"), 0o444);
  await expect(vault.write("Fixed.md", bytes("new"))).rejects.toThrow("set to read-only");
  expect(await text("Fixed.md")).toBe("old");
  await vault.allowWriting("Fixed.md");
  await vault.write("Fixed.md", bytes("new"));
  expect(await text("Fixed.md")).toBe("new");
});

it.runIf(process.platform === "linux")(
  "leaves alone what has a name that isn't text, and says that it is there",
  async () => {
    // In latin1, \xE9 becomes the single byte E9, which isn't valid UTF-8 in these names. As a
    // plain string it would be stored as a proper é.
    const place = (name: string) => Buffer.from(`${root}/${name}`, "latin1");
    put("vault/old/a.md", "a");
    fs.mkdirSync(place("R\xE9sum\xE9"));
    for (const name of ["Caf\xE9.md", "Caf\xE8.md", "R\xE9sum\xE9/b.md", "old/x\xE9.txt"])
      fs.writeFileSync(place(name), name);
    const listed: string[] = [];
    for await (const { path: found, unreachable } of vault.walk()) listed.push(`${found}${unreachable ? " ✗" : ""}`);
    // Both Caf files read as the same text, so that path appears twice. The folder with such a
    // name is listed, but b.md in it isn't.
    expect(listed.sort()).toEqual([
      "Caf\uFFFD.md ✗",
      "Caf\uFFFD.md ✗",
      "R\uFFFDsum\uFFFD ✗",
      "old",
      "old/a.md",
      "old/x\uFFFD.txt ✗",
    ]);

    // This makes a third file whose name really contains U+FFFD. The two that merely look like it
    // must keep their content, as checked below.
    await vault.write("Caf\uFFFD.md", bytes("new"));
    await vault.renameDir("old", "new");
    await vault.delete("new/a.md");
    // With a.md gone, the folder still holds the file with the unreadable name, which moved along
    // with it, so it must not pass for empty.
    await expect(vault.deleteDir("new")).rejects.toThrow();
    for (const name of ["Caf\xE9.md", "Caf\xE8.md", "R\xE9sum\xE9/b.md"]) {
      // The content was written as UTF-8 but is read as latin1, so the expected text is converted
      // the same way.
      expect(fs.readFileSync(place(name), "latin1")).toBe(Buffer.from(name).toString("latin1"));
    }
    expect(fs.readdirSync(`${root}/new`, "latin1")).toEqual(["x\xE9.txt"]);
    expect(await text("Caf\uFFFD.md")).toBe("new");
  },
);
