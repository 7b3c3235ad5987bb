import { spawn } from "node:child_process";
import { once } from "node:events";
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import Database from "better-sqlite3";
import { afterEach, beforeEach, expect, it } from "vitest";
import { acquireSqliteWriterGrant, NATIVE_WRITER_GRANT_PATH } from "./writer-grant";

let root: string;

beforeEach(() => {
  root = fs.mkdtempSync(path.join(os.tmpdir(), "quimbel-grant-"));
});
afterEach(() => fs.rmSync(root, { recursive: true }));

it("waits for no other process, and follows one that was killed", async () => {
  await (await acquireSqliteWriterGrant(root))?.release();
  const file = path.join(root, NATIVE_WRITER_GRANT_PATH);
  const holder = spawn(
    process.execPath,
    [
      "-e",
      `const db = new (require("better-sqlite3"))(process.argv[1]);
       db.exec("BEGIN EXCLUSIVE");
       console.log("held");
       setInterval(() => {}, 1000);`,
      file,
    ],
    { stdio: ["ignore", "pipe", "inherit"] },
  );
  await once(holder.stdout, "data");
  expect(await acquireSqliteWriterGrant(root)).toBeNull();

  const ended = once(holder, "exit");
  holder.kill("SIGKILL");
  await ended;
  const grant = await acquireSqliteWriterGrant(root);
  expect(grant).not.toBeNull();
  await grant?.release();
  expect(fs.statSync(file).size).toBe(0);
});

it.each([
  [".quimbel", "Writer grant directory identity is unsafe"],
  [".quimbel/state", "Writer grant directory identity is unsafe"],
  [NATIVE_WRITER_GRANT_PATH, "Writer grant file identity is unsafe"],
])("locks nothing through a link at %s", async (link, message) => {
  const elsewhere = path.join(root, "elsewhere");
  fs.mkdirSync(path.join(elsewhere, "state"), { recursive: true });
  fs.mkdirSync(path.dirname(path.join(root, link)), { recursive: true });
  fs.symlinkSync(elsewhere, path.join(root, link));
  await expect(acquireSqliteWriterGrant(root)).rejects.toThrow(message);
});

it("believes no journal that came with the vault", async () => {
  const file = path.join(root, NATIVE_WRITER_GRANT_PATH);
  const outside = path.join(root, "thesis.odt");
  fs.writeFileSync(outside, "years of work");
  fs.mkdirSync(path.dirname(file), { recursive: true });
  new Database(file).exec("CREATE TABLE t (a)").close();
  fs.writeFileSync(`${file}-journal`, journalOfMany(outside));

  const grant = await acquireSqliteWriterGrant(root);
  expect(grant).not.toBeNull();
  await grant?.release();
  expect(fs.readFileSync(outside, "utf8")).toBe("years of work");
  expect(fs.readdirSync(path.dirname(file))).toEqual([path.basename(file)]);
});

/** Left by a transaction over many databases. Who rolls it back deletes the file that joined them. */
function journalOfMany(joinedBy: string): Uint8Array {
  const magic = Buffer.from("d9d505f920a163d7", "hex");
  const numbers = (...values: number[]) => Buffer.from(Uint32Array.from(values).buffer).swap32();
  const [sectorSize, pageSize] = [512, 4096];
  const header = Buffer.concat([magic, numbers(0, 0, 2, sectorSize, pageSize)], sectorSize);
  const name = Buffer.from(joinedBy);
  const sum = name.reduce((total, byte) => total + byte, 0);
  return Buffer.concat([header, numbers(2 ** 30 / pageSize + 1), name, numbers(name.length, sum), magic]);
}
