/*
 * Changes the same files on two computers while their server is away, then brings it back and
 * settles each clash in the application. Pictures, a table and a deleted note are settled in
 * dialogs, a note with clashing lines in the note itself, and the long diary merges without a
 * question. Which computer is asked is not known beforehand, so the steps find it and derive the
 * expected contents from what it holds. The loop at the end waits until both vaults hold the same
 * files.
 */
import { readdir, readFile, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, it } from "vitest";
import type { Application } from "./application";
import { comeBackTo, startTwoComputers } from "./sync-server";

/**
 * Two pictures differ in their colour alone, so comparing the whole text tells whose picture a
 * file holds.
 */
const picture = (color: string) =>
  `<svg xmlns="http://www.w3.org/2000/svg" width="200" height="120"><rect width="200" height="120" fill="${color}"/></svg>`;
const list = (price: string) => `name,price\nbread,${price}\nmilk,2\n`;

const note = (text: string) => `---\nid: old\ntitle: Old\n---\n${text}\n`;
/** Long enough to be merged beside the window. */
const diary = (first: string, last: string) => {
  // The computers change the first and the last paragraph, with 2000 untouched ones between them,
  // so the edits do not overlap and the result can hold both.
  const days = Array.from({ length: 2000 }, (_, day) => `Day ${day} was fine.`);
  return `---\nid: diary\ntitle: Diary\n---\n${[first, ...days, last].join("\n\n")}\n`;
};

/** The files that sync has put aside on a computer. One that is still being written has another name a moment later. */
async function keptFiles({ vault }: Application): Promise<readonly string[]> {
  const folder = path.join(vault, ".quimbel/trash");
  const found = await readdir(folder, { recursive: true, withFileTypes: true });
  // A file that is renamed between listing and reading counts as an empty text instead of failing
  // the whole call. The caller polls, so a later round reads it under its new name.
  const read = (name: string) => readFile(name, "utf8").catch(() => "");
  return Promise.all(
    found.filter((entry) => entry.isFile()).map((entry) => read(path.join(entry.parentPath, entry.name))),
  );
}

it("shows both versions of a file that two computers changed offline, and keeps the one that is chosen", async () => {
  const pictures = { "sky.svg": picture("gray"), "sea.svg": picture("gray") };
  const files = {
    ...pictures,
    "prices.csv": list("1"),
    "Old.md": note("First"),
    "Diary.md": diary("a", "b"),
    "Date.md": "Monday\n",
  };
  const { server, laptop, desk } = await startTwoComputers(files);
  const computers = [laptop, desk];
  // The server stops before anything is changed. Otherwise one computer could receive the other's
  // change before making its own, and nothing would clash.
  await server.stop();
  for (const [{ vault }, color, price] of [
    [laptop, "teal", "3"],
    [desk, "orange", "4"],
  ] as const) {
    for (const name of Object.keys(pictures)) await writeFile(path.join(vault, name), picture(color));
    await writeFile(path.join(vault, "prices.csv"), list(price));
  }
  await writeFile(path.join(laptop.vault, "Diary.md"), diary("Laptop", "b"));
  await writeFile(path.join(desk.vault, "Diary.md"), diary("a", "Desk"));
  await writeFile(path.join(laptop.vault, "Date.md"), "Tuesday\n");
  await writeFile(path.join(desk.vault, "Date.md"), "Friday\n");
  // The wait for the worker is set up before the server returns, because an event that has already
  // passed is not reported again. A merge on either computer is enough.
  const merging = Promise.any(
    computers.map(({ page }) => page.waitForEvent("worker", (worker) => worker.url().includes("merge-worker"))),
  );
  await rm(path.join(laptop.vault, "Old.md"));
  await writeFile(path.join(desk.vault, "Old.md"), note("Second"));
  // Both have to notice the outage before the server resumes, so that their changes are known to
  // have been made offline.
  await Promise.all(computers.map(({ page }) => page.getByText("The account server can’t be reached.").waitFor()));
  await server.resume();
  await Promise.all(computers.map(comeBackTo));
  await merging;

  /** Each choice ends its dialog before the next one opens. */
  const choose = async ({ page }: Application, choice: string) => {
    await page.getByRole("button", { name: choice }).click();
    await page.getByRole("dialog").waitFor({ state: "hidden" });
  };
  // Whoever came second has to choose.
  const review = (name: string) =>
    Promise.any(
      computers.map(async (computer) => {
        // Both computers wait for the button, and the one that shows it first is returned. The
        // other wait may fail later without harm, since Promise.any has already settled.
        await computer.page.getByRole("button", { name: `Review ${name}` }).press("Enter");
        return computer;
      }),
    );
  const second = await review("sky.svg");
  const { page } = second;
  // Read before the choice, which replaces it. If this is the teal picture, the incoming one must
  // be orange, and the other way round.
  const mine = await second.read("sky.svg");
  const other = picture(mine === picture("teal") ? "orange" : "teal");
  for (const name of ["Local", "Incoming"]) await page.getByRole("img", { name: `${name}: sky.svg` }).waitFor();
  await choose(second, "Keep incoming");
  await expect.poll(() => second.read("sky.svg")).toBe(other);
  await expect.poll(() => keptFiles(second)).toContain(mine);

  const keeperOfBoth = await review("sea.svg");
  await choose(keeperOfBoth, "Keep both");
  await keeperOfBoth.page.getByText("Both are kept.").waitFor();
  const seas = ["sea (other version).svg", "sea.svg"];

  const chooser = await review("prices.csv");
  // The second line, bread,3 or bread,4, has to appear on the local side. The full text is what
  // both computers must hold at the end.
  const chosen = await chooser.read("prices.csv");
  await chooser.page
    .getByRole("group", { name: "Local" })
    .filter({ hasText: chosen!.split("\n")[1]! })
    .waitFor();
  await choose(chooser, "Keep local");
  // What one computer deleted and the other changed can be had again.
  const keeper = await review("Old.md");
  // Reading gives null where the file is missing, which tells the computer that deleted it from
  // the one that changed it. Whichever is asked, the choice below picks the side that still has
  // the text.
  const isGone = (await keeper.read("Old.md")) === null;
  await keeper.page.getByText(`Deleted on ${isGone ? "this" : "another"} device`).waitFor();
  await keeper.page
    .getByRole("group", { name: isGone ? "Incoming" : "Local" })
    .filter({ hasText: "Second" })
    .waitFor();
  await choose(keeper, isGone ? "Keep incoming" : "Keep local");

  // Both are told of a note that holds two versions of the same line, until either of them has chosen.
  for (const { page } of computers) await page.getByRole("button", { name: "Open Date.md" }).waitFor();
  // Only the laptop chooses. The desk has to arrive at the same text through sync, which the loop
  // below checks.
  await laptop.page.getByRole("button", { name: "Open Date.md" }).press("Enter");
  await laptop.page.getByRole("status").filter({ hasText: "Changes clashed" }).waitFor();
  await laptop.page.getByRole("button", { name: "Keep second" }).click();

  for (const computer of computers) {
    await expect.poll(() => computer.read("Date.md")).toMatch(/^(?:---\n.*\n---\n)?Tuesday\n$/s);
    await expect.poll(() => computer.read("Diary.md")).toBe(diary("Laptop", "Desk"));
    await expect.poll(() => computer.read("Old.md")).toBe(note("Second"));
    await expect.poll(() => computer.read("prices.csv")).toBe(chosen);
    await expect.poll(() => computer.read("sky.svg")).toBe(other);
    const read = () => Promise.all(seas.map((name) => computer.read(name)));
    // Which name holds which colour depends on who was asked, so the contents are sorted: orange
    // comes before teal.
    await expect.poll(async () => (await read()).sort()).toEqual([picture("orange"), picture("teal")]);
    await computer.page.getByText("Everything is in sync.").waitFor();
    // The complete listing is compared, so a leftover copy under another name fails as well.
    await expect
      .poll(async () => (await readdir(computer.vault)).sort())
      .toEqual([".quimbel", "Date.md", "Diary.md", "Old.md", "prices.csv", ...seas, "sky.svg"]);
  }
});
