/*
 * Checks that unsaved words find their way back into a note's file, and that packing them loses
 * nothing. The table drives `withLastWords` alone; the second test sends a chain of texts through
 * `packWords` and `unpackWords`, and each also through the stored form.
 */
import { expect, it } from "vitest";
import { fromStoredWords, type LastWords, packWords, toStoredWords, unpackWords, withLastWords } from "./last-words";

const header = "---\nid: plan\nupdated: today\n---\n";
const long = "Many words. ".repeat(50);
const note = { noteId: "plan", heading: "Plan" };

// Each row holds the file, the texts it may have had (`before`, then `writing`), the typed text
// and the result; null means the file must be left alone. In the row with a save on its way, the
// file ends in "One two", so only `writing` matches.
it.each([
  ["below the properties of now", `${header}\nOne\n`, ["One\n"], "One two\n", `${header}\nOne two\n`],
  ["into a file without properties", "One", ["One"], "One two", "One two"],
  ["into an empty note", header, [""], "One", `${header}One`],
  ["in the middle of a long text", header + long + long, [long + long], `${long}!${long}`, `${header}${long}!${long}`],
  [
    "over a save that was on its way",
    `${header}One two`,
    ["One", "One two"],
    "One two three",
    `${header}One two three`,
  ],
  ["with the line ends of the file", "a\r\nb", ["a\nb"], "a\nb\nc", "a\r\nb\r\nc"],
  ["not twice", `${header}One two`, ["One", "One two"], "One two", `${header}One two`],
  ["not twice above a rule", `${header}One\n---\nTwo`, ["Two"], "One\n---\nTwo", `${header}One\n---\nTwo`],
  ["not over what another program wrote", `${header}Theirs\nOne`, ["One"], "One two", null],
  ["not into other words of that length", `${header}Two`, ["One"], "One two", null],
  ["not into a header that isn't closed", "---\nid: plan\n", [""], "One", null],
])("writes what was typed last %s", (_, file, [before = "", writing = null], typed, expected) => {
  expect(withLastWords(file, { ...note, before, writing, typed })).toBe(expected);
});

it("hands over no more than what is new", () => {
  const words: LastWords[] = [
    { ...note, before: long, writing: null, typed: `${long}a` },
    { ...note, before: long, writing: `${long}a`, typed: `${long}ab` },
    { ...note, before: `${long}a`, writing: null, typed: `x${long}ab` },
    { ...note, before: "", writing: null, typed: "" },
  ];
  let [sent, received]: (string | undefined)[] = [];
  for (const [at, each] of words.entries()) {
    const packed = packWords(each, sent);
    // The first has no base and carries its 601 typed characters whole.
    if (at > 0) expect(JSON.stringify(packed).length).toBeLessThan(250);
    const unpacked = unpackWords(structuredClone(packed), received);
    expect(unpacked).toEqual(each);
    // The third is exempt: its `before` shares neither start nor end with `typed`, so it is stored
    // whole.
    const stored = JSON.stringify(toStoredWords(each));
    // A full disk has room for little more.
    if (at < 2) expect(stored.length).toBeLessThan(each.typed.length + 250);
    expect(fromStoredWords(JSON.parse(stored))).toEqual(each);
    // Each side keeps its own base, so a wrong unpacking would spoil the next round too.
    [sent, received] = [each.typed, unpacked.typed];
  }
  expect(() => unpackWords(packWords(words[1]!, long), undefined)).toThrow(TypeError);
});
