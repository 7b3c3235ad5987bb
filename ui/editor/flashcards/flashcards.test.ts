/*
 * Pins down how fronts are found in a text, how notes become cards, how meanings are merged and
 * where a context is put in a card's body. The matching cases go through `mark`, which builds a
 * matcher and shows its ranges as brackets, so each row checks places in the source and not in the
 * normalized text.
 */
import { describe, expect, it } from "vitest";
import { appendFlashcardContext } from "./contexts";
import { buildFlashcardMatcher, type MatchCard, toMatchCard } from "./matcher";
import { mergeFlashcardMeanings, newFlashcardMeanings } from "./meanings";

const card = (front: string, id = front): MatchCard => ({
  id,
  front,
  back: "",
  language: "",
  subdir: "",
  isPrivate: false,
});

/** The text with what is found in brackets. */
function mark(text: string, ...fronts: string[]): string {
  // The matcher is null when no front is left to look for; the text then comes back unmarked.
  const matches = buildFlashcardMatcher(fronts.map((front) => card(front)))?.findMatches(text) ?? [];
  // Goes from last to first, because brackets move whatever follows them: in "KOT i Kot", marking
  // 6–9 first leaves 0–3 valid.
  return [...matches].reverse().reduce((marked, { from, to }) => {
    return `${marked.slice(0, from)}[${marked.slice(from, to)}]${marked.slice(to)}`;
  }, text);
}

describe("fronts of flashcards in a text", () => {
  // In the row on how accents are written, the source word has four units and its normalized form
  // three, so the match 0–3 must come back as 0–4.
  it.each([
    ["the longer one of two", "A big cat sat.", ["cat", "big cat"], "A [big cat] sat."],
    ["no part of a word", "Concatenate the cat's cats", ["cat"], "Concatenate the [cat]'s cats"],
    ["whatever the letter case", "KOT i Kot", ["kot"], "[KOT] i [Kot]"],
    ["but with its own accents", "sad i sąd", ["sąd"], "sad i [sąd]"],
    ["however accents are written", "sa\u0328d tu", ["s\u0105d"], "[sa\u0328d] tu"],
    ["behind a letter when it begins with a sign", "so!ma", ["!ma"], "so[!ma]"],
    ["of a single letter", "I w domu", ["w"], "I [w] domu"],
    ["where words have no blanks between them", "我喜欢猫咪", ["猫"], "我喜欢[猫]咪"],
    ["beside what takes two units", "🐈kot🐈 ko", ["kot"], "🐈[kot]🐈 ko"],
    ["over a line's end", "ice\ncream", ["ice cream"], "[ice\ncream]"],
    ["with either apostrophe", "C’est l'eau", ["l’eau"], "C’est [l'eau]"],
  ])("are found %s", (_, text, fronts, marked) => {
    expect(mark(text, ...fronts)).toBe(marked);
  });

  it("share a place when they are the same", () => {
    const matcher = buildFlashcardMatcher([card("Kot", "1"), card("kot ", "2"), card("x".repeat(300))]);
    // "Kot" and "kot " both become "kot" and count once; the front of 300 letters is over the
    // limit of 200 and is left out.
    expect(matcher?.patternCount).toBe(1);
    expect(matcher?.findMatches("kot", 10)).toMatchObject([{ from: 10, to: 13, cards: [{ id: "1" }, { id: "2" }] }]);
    expect(buildFlashcardMatcher([])).toBeNull();
  });

  it("come from a property, or else the title", () => {
    const note = { id: "1", title: "Kot", subdir: "a", custom: { back: " cat " } };
    expect(toMatchCard(note)).toMatchObject({ front: "Kot", back: "cat", language: "" });
    // A number counts as a front and goes before the title.
    expect(toMatchCard({ ...note, custom: { front: 7 } })).toMatchObject({ front: "7" });
    expect(toMatchCard({ ...note, title: " " })).toBeNull();
  });
});

it("adds to a card only meanings that it doesn't have", () => {
  // "B " is already there as "b", the blank is dropped, and the second "a" repeats the first.
  expect(mergeFlashcardMeanings("b / c", ["a", "B ", "", "a"])).toBe("b / c / a");
  expect(mergeFlashcardMeanings(" cat ", ["Cat"])).toBe("cat");
  expect(mergeFlashcardMeanings("", ["cat", "tomcat"])).toBe("cat / tomcat");
  expect(newFlashcardMeanings("a / b", ["c", "A"])).toEqual(["c"]);
});

// The new context ends its own section, even before another heading. A heading inside a code fence
// doesn't count, and the body's line endings are kept.
it.each([
  ["", "## Contexts\n\nnew\n"],
  ["Mine.\n\n\n", "Mine.\n\n## Contexts\n\nnew\n"],
  ["## Contexts\n", "## Contexts\n\nnew\n"],
  ["## Contexts\n\nold\n\n\n\n## Reviews\n- a", "## Contexts\n\nold\n\nnew\n\n## Reviews\n- a"],
  ["```\n## Contexts\n```", "```\n## Contexts\n```\n\n## Contexts\n\nnew\n"],
  ["A\r\n\r\n## Contexts\r\n\r\nold\r\n", "A\r\n\r\n## Contexts\r\n\r\nold\r\n\r\nnew\r\n"],
])("adds a context to %j", (body, expected) => {
  expect(appendFlashcardContext(body, "new")).toBe(expected);
});
