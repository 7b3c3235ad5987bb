/*
 * Keeps two computers in sync through one server, sets that server back to an earlier backup, and
 * checks that both still have the same notes afterwards, including those written since the backup.
 * Notes are compared as a map from path to their line of words. Nearly every change is followed by
 * a wait until both computers show the same map, because the next step builds on it.
 */
import { cp, mkdir, readdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { COMMANDS } from "../../server/commands";
import { PATIENCE_MS } from "../patience";
import { signIn } from "../synced-vault";
import type { Application } from "./application";
import { comeBackTo, startTwoComputers } from "./sync-server";

type Notes = Readonly<Record<string, string>>;

/**
 * "old Rome" gives the id "old-Rome", the title "Rome" and the body "old Rome". The first word
 * goes into the id, so an old and a new note at one path are different notes.
 */
const textOf = (words: string) => `---\nid: ${words.replace(" ", "-")}\ntitle: ${words.split(" ")[1]}\n---\n${words}\n`;

/** By path, the words of all notes that somebody has. */
async function notesOf({ vault }: Application): Promise<Notes> {
  // Leaves out whatever lies under a top-level name that starts with a dot.
  const paths = (await readdir(vault, { recursive: true })).filter((each) => /^[^.].*\.md$/.test(each));
  const read = async (name: string) =>
    [name, (await readFile(path.join(vault, name), "utf8")).split("\n")[4]!] as const;
  return Object.fromEntries(await Promise.all(paths.map(read)));
}

async function write({ vault }: Application, notes: Notes): Promise<void> {
  // Overwrites what is there but makes no folders, which is why Trips is made again before its new
  // notes.
  for (const [name, words] of Object.entries(notes)) await writeFile(path.join(vault, name), textOf(words));
}

it("keeps every note on both computers when the server is restored, whose backup has other notes by their names", async () => {
  const old = { "Trips/Rome.md": "old Rome", "Trips/Oslo.md": "old Oslo", "Plan.md": "old Plan" };
  const files = Object.fromEntries(Object.entries(old).map(([name, words]) => [name, textOf(words)]));
  const { server, laptop, desk } = await startTwoComputers(files);
  const bothHave = async (notes: Notes) => {
    for (const each of [laptop, desk]) await expect.poll(() => notesOf(each), { timeout: PATIENCE_MS }).toEqual(notes);
  };
  await bothHave(old);
  // Moving the folder and removing Plan.md frees all three old paths for the notes in next.
  await rename(path.join(laptop.vault, "Trips"), path.join(laptop.vault, "Travel"));
  await rm(path.join(laptop.vault, "Plan.md"));
  const moved = { "Travel/Rome.md": "old Rome", "Travel/Oslo.md": "old Oslo" };
  await bothHave(moved);

  const backup = `${server.folder}-backup`;
  onTestFinished(() => rm(backup, { recursive: true, force: true }));
  // The backup is taken after the move and before next is written, so only the computers can bring
  // those notes back.
  await COMMANDS["backup"]!(server.folder, backup);
  await mkdir(path.join(laptop.vault, "Trips"));
  const next = { "Trips/Rome.md": "new Rome", "Trips/Oslo.md": "new Oslo", "Plan.md": "new Plan" };
  await write(laptop, next);
  await bothHave({ ...moved, ...next });

  // The folder is replaced only while the server is stopped, and "restored" runs on the copy
  // before the server resumes.
  await server.stop();
  await rm(server.folder, { recursive: true });
  await cp(backup, server.folder, { recursive: true });
  await COMMANDS["restored"]!(server.folder, "");
  await server.resume();
  for (const computer of [laptop, desk]) {
    await comeBackTo(computer);
    await computer.page.getByText("This device was signed out of its account.").waitFor();
    await signIn(computer.page);
    await computer.page.getByText("Everything is in sync.").waitFor();
  }
  // What is written now comes after all that the server had to say.
  for (const [computer, words] of [
    [laptop, "last Words"],
    [desk, "very last Words"],
  ] as const) {
    // The second round overwrites the same file from the other computer, so changes are seen to
    // travel both ways.
    await write(computer, { "Words.md": words });
    await bothHave({ ...moved, ...next, "Words.md": words });
  }
});
