import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { sha256Hex } from "../../json/digest";
import { HostVaultFs } from "./host-vault-fs";
import { type WriteJob, writeInThread } from "./write-threads";

let root: string;
const bytes = (text: string) => new TextEncoder().encode(text);
const replaces = (text: string) => ({ size: bytes(text).length, sha256: sha256Hex(text) });
const at = (name: string) => path.join(root, name);
const textOf = (name: string) => fs.readFileSync(at(name), "utf8");
const job = (name: string, more: Partial<WriteJob> = {}): WriteJob => ({
  root,
  folder: path.dirname(at(name)),
  name: path.basename(name),
  tempName: ".temp",
  bytes: bytes("new"),
  isNew: false,
  ...more,
});

beforeEach(async () => {
  root = fs.mkdtempSync(path.join(fs.realpathSync(os.tmpdir()), "quimbel-write-"));
  // The first ones are left to others, until a thread has started.
  while (!(await writeInThread(job("warm.md")))) await new Promise((resolve) => setTimeout(resolve));
  fs.rmSync(at("warm.md"));
});
afterEach(() => fs.rmSync(root, { recursive: true }));

// Elsewhere no thread can hold a folder, and none is used.
const onLinux = it.runIf(process.platform === "linux");

onLinux("writes plain files, keeps them private, and creates their folders", async () => {
  fs.writeFileSync(at("a.md"), "old", { mode: 0o600 });
  expect(await writeInThread(job("a.md", { replaces: replaces("old") }))).toMatchObject({
    stat: { size: 3, modifiedAt: fs.statSync(at("a.md")).mtimeMs },
    hasMoved: false,
  });
  expect([textOf("a.md"), fs.statSync(at("a.md")).mode & 0o777]).toEqual(["new", 0o600]);
  expect(await writeInThread(job("b/c/d.md", { isNew: true }))).toMatchObject({ hasMoved: false });
  expect([textOf("b/c/d.md"), fs.readdirSync(at("b/c")), fs.readdirSync(root).sort()]).toEqual([
    "new",
    ["d.md"],
    ["a.md", "b"],
  ]);
});

onLinux.each<[string, string, Partial<WriteJob>]>([
  ["a file that another program has changed", "a.md", { replaces: replaces("else") }],
  ["a file that is gone", "gone/a.md", { replaces: replaces("old") }],
  ["a new file where one is", "a.md", { isNew: true }],
  ["a read-only file", "fixed.md", {}],
  ["a link", "link.md", {}],
  ["a path through a link", "folder/a.md", {}],
  ["a name with other Unicode forms", "é.md", {}],
  ["a folder with other Unicode forms", "é/a.md", {}],
  ["a path out of the vault", "x.md", { folder: "/proc/self/cwd/.." }],
])("leaves to others, and as it is: %s", async (_, name, how) => {
  fs.writeFileSync(at("a.md"), "old");
  fs.writeFileSync(at("fixed.md"), "old", { mode: 0o444 });
  fs.symlinkSync("a.md", at("link.md"));
  fs.symlinkSync(".", at("folder"));
  const before = fs.readdirSync(root);
  expect(await writeInThread(job(name, how))).toBeNull();
  expect(fs.readdirSync(root)).toEqual(before);
  expect([textOf("a.md"), textOf("fixed.md")]).toEqual(["old", "old"]);
});

onLinux("lets one of many win who replace the same text", async () => {
  const vault = new HostVaultFs(root);
  const files = Array.from({ length: 40 }, (_, index) => `${index}.md`);
  await Promise.all(files.map((file) => vault.writeNew(file, bytes("first"))));
  const condition = { replaces: replaces("first") };
  const outcomes = await Promise.all(
    files.map((file) =>
      Promise.allSettled([
        vault.write(file, bytes("one"), condition),
        vault.write(file, bytes("two"), condition),
        vault.delete(file, condition),
      ]),
    ),
  );
  const winners = outcomes.map((outcome) => outcome.findIndex(({ status }) => status === "fulfilled"));
  expect(outcomes.map((outcome) => outcome.filter(({ status }) => status === "fulfilled").length)).toEqual(
    files.map(() => 1),
  );
  const present = files.map((file) => (fs.existsSync(at(file)) ? textOf(file) : null));
  expect(present).toEqual(winners.map((winner) => ["one", "two", null][winner]));
});
