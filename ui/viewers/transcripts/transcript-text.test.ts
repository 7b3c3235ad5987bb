/*
 * Checks how transcript text is read from a paste, grouped into paragraphs, written as links into
 * the video and found again in a note.
 */
import { expect, it } from "vitest";
import {
  appendTranscriptText,
  buildTranscriptBody,
  findTranscriptLinks,
  formatTranscriptTimestamp,
  groupTranscriptParagraphs,
  parsePastedTranscript,
  parseTranscriptTimestamp,
} from "./transcript-text";

const URL = "https://www.youtube.com/watch?v=abcdef";

// With minutes in front, seconds above 59 are carried: `1:75` is 60 + 75 = 135. After hours, a
// minute of one digit is refused, as is a leading space.
it.each([
  ["0:05", 5],
  ["1:75", 135],
  ["90:00", 5400],
  ["1:02:05", 3725],
  ["1:2:05", null],
  [" 1:00", null],
])("reads the time %j", (text, seconds) => {
  expect(parseTranscriptTimestamp(text)).toBe(seconds);
});

// In a copied panel the time runs into its spoken form: `0:055 secondsHello` is `0:05`, `5
// seconds` and `Hello`. In the last case `1:15` is followed by `9 seconds`, so the line yields
// nothing.
it.each([
  [
    "times on lines of their own",
    "stray\n0:00\nAnn\nHello\r\n0:04\n\nworld",
    [
      [0, "Ann"],
      [0, "Hello"],
      [4, "world"],
    ],
  ],
  [
    "times before the text",
    "0:00 Hello\n1:02:03  world",
    [
      [0, "Hello"],
      [3723, "world"],
    ],
  ],
  [
    "a copied panel",
    "0:055 secondsHello\n1:151 minute, 15 seconds world",
    [
      [5, "Hello"],
      [75, "world"],
    ],
  ],
  ["a panel line that contradicts itself", "1:159 secondsHello", []],
])("reads a pasted transcript with %s", (_, text, segments) => {
  expect(parsePastedTranscript(text).map(({ start, text: said }) => [start, said])).toEqual(segments);
});

it("ends a paragraph with a sentence, or when it is long enough", () => {
  const every10 = (texts: readonly string[]) => texts.map((text, index) => ({ start: index * 10, text }));
  const starts = (texts: readonly string[]) => groupTranscriptParagraphs(every10(texts)).map(({ start }) => start);
  // No sentence ends here, so the length decides and a new paragraph starts every 60 seconds.
  expect(starts(Array(13).fill("and on"))).toEqual([0, 60, 120]);
  // `b.` ends a sentence at 10 seconds, too early for a break. `“e.”` does so at 40 seconds, even
  // with the closing quote, so the next paragraph starts at 50.
  expect(starts(["a", "b.", "c", "d", "“e.”", "f", "g"])).toEqual([0, 50]);
});

it("writes a transcript whose times lead into the video, and finds it again", () => {
  const paragraphs = [{ start: 3725.8, text: "Hello" }];
  const line = `[1:02:05](${URL}&t=3725s) Hello`;
  expect(buildTranscriptBody(URL, paragraphs)).toBe(`${URL}\n\n${line}`);
  for (const [content, gap] of [
    ["", ""],
    ["abc", "\n\n"],
    ["abc\n", "\n"],
    ["abc\n\n", ""],
  ] as const) {
    expect(appendTranscriptText(content, "https://youtu.be/abcdef?t=9", paragraphs)).toBe(gap + line);
  }
  const content = `x ${line}\n[0:01](https://youtu.be/abcdef?t=1) y [z](https://youtu.be/ghijkl)`;
  // A range runs from its link to the next link of the same video, line break included, or to the
  // end of the text. The link to another video does not cut it short.
  expect(findTranscriptLinks(content, "abcdef")).toEqual([
    { seconds: 3725, from: 2, to: line.length + 3 },
    { seconds: 1, from: line.length + 3, to: content.length },
  ]);
  expect(formatTranscriptTimestamp(-3)).toBe("0:00");
});
