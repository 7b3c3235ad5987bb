// @vitest-environment happy-dom
import { beforeEach, expect, it, vi } from "vitest";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { openTestVault } from "../../vault/data-layer/test-vault";
import { KeptWords, keptWordsPath, writeKeptWords } from "./kept-words";

const header = "---\nid: n1\ntitle: Plan\n---\n";
const note = { noteId: "n1", heading: "Plan" };

// Toasts land in the document body, so one left by an earlier test could satisfy the check for a
// message in a later one.
beforeEach(() => document.body.replaceChildren());

/** What a start has kept before it was cut short. */
async function filesWithKeptWords(files: Readonly<Record<string, string>>): Promise<MemoryVaultFs> {
  const fs = new MemoryVaultFs(files);
  vi.useFakeTimers();
  const kept = new KeptWords(fs, note);
  // Both calls fall within the 500 ms delay. The second replaces the words but not the running
  // timer, so a single write at 500 ms stores "One, typed."
  kept.keep("One.\n\nTwo.\n", "One, ty.\n\nTwo.\n");
  kept.keep("One.\n\nTwo.\n", "One, typed.\n\nTwo.\n");
  // The async variant also lets promises settle between timers, so the write that the timer starts
  // can finish before real time returns.
  await vi.advanceTimersByTimeAsync(1000);
  vi.useRealTimers();
  return fs;
}

// Each row gives the body on the disk at the next start and the body after the merge. Text that
// already has the typed words, as in "One, typed on.", must not get them twice.
it.each([
  ["as it was", "One.\n\nTwo.\n", "One, typed.\n\nTwo.\n"],
  ["changed by another program", "One.\n\nTwo, theirs.\n", "One, typed.\n\nTwo, theirs.\n"],
  ["with the words, and more", "One, typed on.\n\nTwo.\n", "One, typed on.\n\nTwo.\n"],
  ["with the words, and changed elsewhere", "One, typed on.\n\n2.\n", "One, typed on.\n\n2.\n"],
  ["with other line ends", "One.\r\n\r\nTwo.\r\n", "One, typed.\r\n\r\nTwo.\r\n"],
])("puts kept words into a note %s", async (_, body, expected) => {
  // The file name differs from the kept heading "Plan", so the note can only be found by the id in
  // its header.
  const fs = await filesWithKeptWords({ "Renamed.md": header + body });
  const { data, text } = await openTestVault(fs);
  await writeKeptWords(fs, data, [keptWordsPath("n1")]);
  expect((await text("Renamed.md"))?.split("\n---\n").at(-1)).toBe(expected);
  expect(await text(keptWordsPath("n1"))).toBeNull();
});

it("puts words into a note that had got some of them when its page ended", async () => {
  // The file equals `writing`, so that replaces `before` as the base of the merge. From "One." to
  // an empty text everything was deleted, and the note ends up empty.
  const words = { noteId: "n1", heading: "Plan", before: "One, two.\n", writing: "One.\n", typed: "" };
  const fs = new MemoryVaultFs({ "Plan.md": `${header}One.\n`, [keptWordsPath("n1")]: JSON.stringify(words) });
  const { data, text } = await openTestVault(fs);
  await writeKeptWords(fs, data, [keptWordsPath("n1")]);
  expect((await text("Plan.md"))?.split("\n---\n").at(-1)).toBe("");
});

it("keeps the words of a note that is gone in its History, and tells of them", async () => {
  const fs = await filesWithKeptWords({});
  const { data, versions } = await openTestVault(fs);
  await writeKeptWords(fs, data, [keptWordsPath("n1")]);
  expect(await versions("n1")).toEqual([expect.stringContaining("One, typed.")]);
  expect(document.body.textContent).toContain("could not be written into “Plan”");
});

it("makes a new note of what was typed for one, once", async () => {
  const fs = new MemoryVaultFs();
  vi.useFakeTimers();
  // The heading passed to `keep` wins over this one, so the note is titled "Plan", not "Pl".
  const kept = new KeptWords(fs, { noteId: "new", heading: "Pl", isNew: true });
  kept.keep("", "First words", "Plan");
  await vi.advanceTimersByTimeAsync(1000);
  vi.useRealTimers();
  const left = await fs.read(keptWordsPath("new"));
  const { data, text } = await openTestVault(fs);
  await writeKeptWords(fs, data, [keptWordsPath("new")]);
  // The power may also fail between the note and the end of what was kept for it.
  await fs.write(keptWordsPath("new"), left);
  // Now the note exists under its id, so this run takes the path for revising. Its text already
  // equals what was typed, and nothing is added.
  await writeKeptWords(fs, data, [keptWordsPath("new")]);
  expect(data.listFiles().map(({ id, title }) => [id, title])).toEqual([["new", "Plan"]]);
  expect(await text("inbox/Plan.md")).toMatch(/\n---\nFirst words$/);
});

it("leaves the words where they are while the disk is full", async () => {
  const fs = await filesWithKeptWords({ "Plan.md": `${header}One.\n\nTwo.\n` });
  const { data, text } = await openTestVault(fs);
  fs.beforeStep = ({ operation }) => {
    // Only writes fail here. A delete would still succeed, so the file survives only because the
    // failed attempt answers false.
    if (operation.startsWith("write")) throw new Error("No space");
  };
  await writeKeptWords(fs, data, [keptWordsPath("n1")]);
  expect(await text(keptWordsPath("n1"))).toContain("One, typed.");
});
