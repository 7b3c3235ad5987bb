// @vitest-environment happy-dom
import { expect, it } from "vitest";
import type { ReviewedVersion } from "../records/sync/conflict-review";
import { compareVersions } from "./conflict-versions";

const version = (text: string): ReviewedVersion => ({
  content: { availability: "available", bytes: new TextEncoder().encode(text) },
  time: null,
});

it("shows between two versions what both began with, as far as it concerns what differs", async () => {
  const lines = Array.from({ length: 30 }, (_, at) => `${at}\n`);
  // Gives the 30 lines with some replaced by their number: an empty string removes a line, and no
  // arguments give the text that both began with.
  const text = (...changed: [number, string][]) => {
    const now = [...lines];
    for (const [at, line] of changed) now[at] = line;
    return version(now.join(""));
  };
  const file = { path: "Costs.csv", isShared: true, titleOf: () => null, openLocked: async () => undefined };
  // A line that only they have changed, one that both have, and one that is gone here.
  const [ours, theirs] = [text([2, "2\nnew\n"], [10, "mine\n"], [20, ""]), text([2, "2\nnew\n"], [10, "theirs\n"])];
  // The first element holds the headings, and the rest are the rows of the comparison.
  const [heads, ...shown] = await compareVersions(file, ours, theirs, text());
  expect([...heads!.querySelectorAll("h3")].map(({ textContent }) => textContent)).toEqual([
    "Your version",
    "Version before",
    "Incoming version",
  ]);
  // The second pre of a row is the column of the version before. Rows without one add nothing.
  const middle = shown.flatMap((row) => row.querySelectorAll("pre")[1]?.textContent ?? []);
  expect(middle).toEqual(["8\n9\n10\n11\n12\n", "18\n19\n20\n21\n22\n"]);
});

it("shows what somebody else wrote in a note that is locked here, and says so", async () => {
  const locked = version("---\nid: a\nlocked: 1\nlockedKey: key\n---\nsealed\n");
  // Giving undefined plays a note that can't be opened here.
  const file = { path: "Plan.md", isShared: true, titleOf: () => null, openLocked: async () => undefined };
  const shown = await compareVersions(file, locked, version("---\nid: a\n---\ntheir words\n"));
  const text = shown.map(({ textContent }) => textContent).join();
  expect(text).toContain("This version is locked.");
  expect(text).toContain("their words");
  // The stored body of a locked note is no text for reading, so it must not reach the screen.
  expect(text).not.toContain("sealed");
});

it("shows what differs between two versions of a locked note, with the name that each has now", async () => {
  const locked = (title: string, words: string) =>
    version(`---\nid: a\ntitle: ${title}\nlocked: 1\nlockedKey: key\n---\n${words}\n`);
  // Opens to the last line of the stored text, but always under the title "Plan". "Road" can
  // therefore only come from the head of the locked file, which holds the present name.
  const openLocked = async (text: string) => `---\nid: a\ntitle: Plan\n---\n${text.split("\n").at(-2)}\n`;
  const file = { path: "Plan.md", isShared: false, titleOf: () => null, openLocked };
  const shown = await compareVersions(file, locked("Road", "mine"), locked("Plan", "theirs"));
  const marked = shown.flatMap((row) => [...row.querySelectorAll("mark")].map(({ textContent }) => textContent));
  // Ours comes before theirs, and in each the name before the words.
  expect(marked).toEqual(["Road", "mine", "Plan", "theirs"]);
  // Both versions could be opened, so neither the notice nor the lines about the lock may show.
  expect(shown.map(({ textContent }) => textContent).join()).not.toContain("locked");
});
