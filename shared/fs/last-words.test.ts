import { expect, it } from "vitest";
import { lastWordsOf, withLastWords } from "./last-words";

const header = "---\nid: plan\nupdated: today\n---\n";
const long = "Many words. ".repeat(50);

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
  ["not twice", `${header}One two`, ["One", "One two"], "One two", null],
  ["not twice above a rule", `${header}One\n---\nTwo`, ["Two", "One\n---\nTwo"], "One\n---\nTwo", null],
  ["not over what another program wrote", `${header}Theirs\nOne`, ["One"], "One two", null],
  ["not into other words of that length", `${header}Two`, ["One"], "One two", null],
  ["not into a header that isn't closed", "---\nid: plan\n", [""], "One", null],
])("writes what was typed last %s", (_, file, saved, text, expected) => {
  expect(withLastWords(file, lastWordsOf(text, saved))).toBe(expected);
});
