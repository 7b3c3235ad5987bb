/*
 * Reads 20 notes ahead through `VaultFiles`, rewrites them on the disk and then asks for their
 * summaries. The summary module written here returns the plain text of a note, so `old` or `new`
 * in an answer tells whether it was read before or after the rewriting.
 */
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { VaultFiles } from "./vault-files";

let base: string;
let files: VaultFiles;
const NOTES = Array.from({ length: 20 }, (_, number) => `notes/${number}.md`);

beforeEach(() => {
  base = fs.mkdtempSync(path.join(fs.realpathSync(os.tmpdir()), "quimbel-ahead-"));
  fs.mkdirSync(path.join(base, "vault/notes"), { recursive: true });
  // A minute is well past the 3000 ms in which a file counts as still being written, so these may
  // be read ahead.
  for (const note of NOTES) put(note, "old", 60);
  const noteSummaries = path.join(base, "summaries.mjs");
  const code = "export const summarizeNote = (path, bytes) => ({ path, text: new TextDecoder().decode(bytes) });";
  fs.writeFileSync(noteSummaries, code);
  files = new VaultFiles(path.join(base, "vault"), { noteSummaries });
});
afterEach(() => {
  files.close();
  fs.rmSync(base, { recursive: true });
});

function put(note: string, text: string, secondsAgo: number): void {
  const file = path.join(base, "vault", note);
  fs.writeFileSync(file, text);
  fs.utimesSync(file, new Date(), Date.now() / 1000 - secondsAgo);
}

/** What the window gets for all notes. */
async function textsOf(): Promise<string[]> {
  const list = JSON.parse(new TextDecoder().decode((await files.summarizeMany(NOTES))!));
  expect(list.map((each: { path: string }) => each.path)).toEqual(NOTES);
  return list.map((each: { text: string }) => each.text);
}

it("gives once what it read ahead, but nothing of a file that was being written then", async () => {
  put(NOTES[3]!, "fresh", 0);
  await files.summarizeAhead();
  // The first answer comes from before, and by its time the window tells that it is out of date.
  for (const note of NOTES) put(note, "new", 0);
  // Note 3 was changed just before the reading ahead, so it was passed over and is read only now.
  // The other 19 answers were ready.
  expect(await textsOf()).toEqual(NOTES.map((_, number) => (number === 3 ? "new" : "old")));
  // What was read ahead is gone once given, so this answer comes from the disk.
  expect(await textsOf()).toEqual(NOTES.map(() => "new"));
});

it("reads nothing ahead where the window has an index", async () => {
  fs.mkdirSync(path.join(base, "vault/.quimbel"));
  // An index of `{}` is enough. Had the notes been read ahead all the same, the answer would be
  // `old`.
  fs.writeFileSync(path.join(base, "vault/.quimbel/index.json"), "{}");
  await files.summarizeAhead();
  for (const note of NOTES) put(note, "new", 0);
  expect(await textsOf()).toEqual(NOTES.map(() => "new"));
});
