/*
 * Checks the merge of two edited versions of a text, first on a table of written cases, then on a
 * long paste, and last on random edits. All of it goes through one helper that turns the merged
 * parts into plain strings and pairs. Each check also merges with the sides swapped and expects
 * the same result, with any pairs turned round, so that the outcome can't depend on who merges.
 * The random check follows single words, whose presence in the base and on either side tells
 * whether the merge must keep them.
 */
import fc from "fast-check";
import { expect, it } from "vitest";
import { reconcileText } from "./reconcile-text";

/**
 * An agreed part becomes its text, and a clash becomes the pair of ours and theirs, in that order.
 * A line that one side changed to 12 and the other to 15 thus stands as an inner array between the
 * strings around it.
 */
const show = (base: string | null, ours: string, theirs: string) =>
  reconcileText(base, ours, theirs).map((part) => (part.kind === "agreed" ? part.text : [part.ours, part.theirs]));

// The columns are a name, the base, ours, theirs and the expected parts; the base is null where
// none is known. A clash is shown in whole lines, but edits beside it can still be merged: ours
// turns 10 into 12, theirs turns Anna into Bert and 10 into 15, and the pair is "Bert comes at
// 12." against "Bert comes at 15." Where both add an item in the same place, both stay, in an
// order that doesn't hang on the side: ours adds x, theirs adds b, and b comes first either way.
it.each<[string, string | null, string, string, ReturnType<typeof show>]>([
  ["different lines", "a\nb\nc\n", "A\nb\nc\n", "a\nb\nC\n", ["A\nb\nC\n"]],
  ["neighbouring lines", "a\nb\n", "A\nb\n", "a\nB\n", ["A\nB\n"]],
  ["different words of a line", "one two three\n", "ONE two three\n", "one two THREE\n", ["ONE two THREE\n"]],
  [
    "the same number",
    "x\nCosts 10 now.\ny\n",
    "x\nCosts 12 now.\ny\n",
    "x\nCosts 15 now.\ny\n",
    ["x\n", ["Costs 12 now.\n", "Costs 15 now.\n"], "y\n"],
  ],
  [
    "parts of one date",
    "On 2024-05-01.\n",
    "On 2024-06-01.\n",
    "On 2024-05-02.\n",
    [["On 2024-06-01.\n", "On 2024-05-02.\n"]],
  ],
  [
    "parts of one link",
    "See [[Plan B]].\n",
    "See [[Plan C]].\n",
    "See [[Road B]].\n",
    [["See [[Plan C]].\n", "See [[Road B]].\n"]],
  ],
  [
    "a sentence written anew",
    "The cat sat on the mat.\n",
    "A dog ran over a hill.\n",
    "The cat sat on the sofa.\n",
    [["A dog ran over a hill.\n", "The cat sat on the sofa.\n"]],
  ],
  [
    "far from a clash on its line",
    "Anna comes at 10.\n",
    "Anna comes at 12.\n",
    "Bert comes at 15.\n",
    [["Bert comes at 12.\n", "Bert comes at 15.\n"]],
  ],
  [
    "words in place of one that begin and end like it",
    "Be\n",
    "Bring me\n",
    "Bake cake\n",
    [["Bring me\n", "Bake cake\n"]],
  ],
  [
    "letters in a word in whose place the other side has several",
    "cat\n",
    "car is\nnew at\n",
    "coat\n",
    [["car is\n", "coat\n"], "new at\n"],
  ],
  [
    "one number, and a line that one side has written behind its own",
    "Buy 1 egg\n",
    "Buy 11 milk\nBuy 2 egg\n",
    "Buy 10 egg\n",
    [["Buy 11 milk\nBuy 2 egg\n", "Buy 10 egg\n"]],
  ],
  ["lines added in the same place", "a\n", "a\n- x\n", "a\n- b\n", ["a\n- b\n- x\n"]],
  ["added lines that one side has among others", "a\n", "a\n- b\n- x\n- c\n", "a\n- x\n", ["a\n- b\n- x\n- c\n"]],
  [
    "the same at several places",
    "# a\n\n# b\n\n# c\n",
    "# a\nx1\ny1\n\n# b\nz1\n\n# c\nv1\n",
    "# a\ny1\n\n# b\nz1\n\n# c\nv1\n",
    ["# a\nx1\ny1\n\n# b\nz1\n\n# c\nv1\n"],
  ],
  [
    "a new line that both have above one like it, which one side removed",
    "a\nb1\n",
    "a\nb10\nb1\n",
    "a\nb10\n",
    ["a\nb10\n"],
  ],
  [
    "a line written anew that one side has below its own",
    "x\na1\ny\n",
    "x\nb1\ny\n",
    "x\nc1\nb1\ny\n",
    ["x\nc1\nb1\ny\n"],
  ],
  [
    "what both wrote under the same new heading",
    "a\n",
    "a\n\n## Monday\n\n- run\n\n## Tuesday\n\n- eat\n",
    "a\n\n## Monday\n\n- swim\n",
    ["a\n\n## Monday\n\n- run\n- swim\n\n## Tuesday\n\n- eat\n"],
  ],
  [
    "what both wrote under the same new item",
    "a\n",
    "a\n- Trip\n  - book\n- Rent\n",
    "a\n- Trip\n  - pack\n",
    ["a\n- Trip\n  - book\n  - pack\n- Rent\n"],
  ],
  [
    "two new headings with the same tasks",
    "a\n",
    "a\n## Monday\n- run\n- eat\n",
    "a\n## Tuesday\n- run\n- eat\n",
    ["a\n## Monday\n- run\n- eat\n## Tuesday\n- run\n- eat\n"],
  ],
  ["new items, one of which both have", "a\n", "a\n- x\n- b\n", "a\n- y\n- b\n", ["a\n- x\n- y\n- b\n"]],
  ["new lines that go on from a common one", "a\n", "a\nb\nc\nd\n", "a\nc\ne\n", ["a\nb\nc\nd\ne\n"]],
  [
    "two days with the same tasks",
    "a\n",
    "a\nMonday\nrun\neat\n",
    "a\nTuesday\nrun\neat\n",
    ["a\nMonday\nrun\neat\nTuesday\nrun\neat\n"],
  ],
  [
    "what both wrote into an empty item",
    "- a\n- [ ] \n",
    "- a\n- [ ] x\n",
    "- a\n- [ ] b\n",
    ["- a\n- [ ] b\n- [ ] x\n"],
  ],
  ["an empty item that was removed, and what was written into it", "- a\n- \n", "- a\n", "- a\n- b\n", ["- a\n- b\n"]],
  ["a line that was read as it was being typed", "a\n", "a b c wor\n", "a b c words go on\n", ["a b c words go on\n"]],
  ["the same in front of a word", "oAnna\n", "one two thrAnna\n", "one two three foAnna\n", ["one two three foAnna\n"]],
  [
    "words typed in front of a word, without a blank so far, and others behind it",
    "one twAnna comes\n",
    "one twAnna surely comes\n",
    "one two three Anna comes\n",
    ["one two three Anna surely comes\n"],
  ],
  [
    "the same where neither has typed a blank",
    "one twAnna comes\n",
    "one twAnna surcomes\n",
    "one two thAnna comes\n",
    ["one two thAnna surcomes\n"],
  ],
  ["digits added to one number", "At 12.\n", "At 132.\n", "At 312.\n", [["At 132.\n", "At 312.\n"]]],
  [
    "a note and its heading renamed in one link",
    "[[Hub]] [[Hub#Part|it]]\n",
    "[[Big hub]] [[Big hub#Part|it]]\n",
    "[[Hub]] [[Hub#Parts of all|it]]\n",
    ["[[Big hub]] [[Big hub#Parts of all|it]]\n"],
  ],
  [
    "one link that leads to two other headings",
    "[[Hub#Part]]\n",
    "[[Big hub#Rest]]\n",
    "[[Hub#Start]]\n",
    [["[[Big hub#Rest]]\n", "[[Hub#Start]]\n"]],
  ],
  [
    "words added to one link",
    "See [[Plan B]].\n",
    "See [[Plan for B]].\n",
    "See [[Big Plan B]].\n",
    [["See [[Plan for B]].\n", "See [[Big Plan B]].\n"]],
  ],
  [
    "a new item at the end of a list, and a new heading below it",
    "- a\n",
    "- a\n- b\n",
    "- a\n\n## Later\n\n- c\n",
    ["- a\n- b\n\n## Later\n\n- c\n"],
  ],
  [
    "new blocks of code that begin alike",
    "a\n",
    "a\n## Do\n```\nb\n```\n",
    "a\n## Do\n```\nc\n```\n",
    ["a\n## Do\n```\nb\n```\n## Do\n```\nc\n```\n"],
  ],
  ["at the end of a text without a line end", "a", "a\nx", "a\nb", ["a\nb\nx"]],
  ["two new last lines, only one of them ended", "a\n", "a\nc\n", "a\nb", ["a\nb\nc\n"]],
  [
    "a new line and another word below it, into which others wrote a letter",
    "w1_\n",
    "w10_\nw6_\n",
    "w11_\n",
    [["w10_\n", "w11_\n"], "w6_\n"],
  ],
  ["letters at two places of one word", "wrte\n", "write\n", "wrtes\n", ["writes\n"]],
  ["a new line and an edit before it", "a b\n", "a b\nx\n", "a c\nd\n", ["a c\nd\nx\n"]],
  ["what both wrote in one empty line", "a\n\nb\n", "a\nx y\nb\n", "a\nz\nb\n", ["a\nx y\nz\nb\n"]],
  [
    "a line below others, which became a block",
    "Why not.\n",
    "Why.\n```\n- a: 1\n  b: 2\n```\n",
    "Why not.\n\nx\n",
    ["Why.\n```\n- a: 1\n  b: 2\n```\n\nx\n"],
  ],
  ["two who begin a line above another one", "First\n", "call AnnaFirst\n", "milkFirst\n", ["call AnnamilkFirst\n"]],
  [
    "two who go on with the lines that they have begun there",
    "call AnnamilkFirst\n",
    "call Anna\nmilkFirst\n",
    "call Annamilk and bread\nFirst\n",
    ["call Anna\nmilk and bread\nFirst\n"],
  ],
  ["two who go on with a line", "Buy milk\n", "Buy milk and tea\n", "Buy milk, rice\n", ["Buy milk and tea, rice\n"]],
  ["words added in the same place", "Price:\n", "Price: 12\n", "Price: 15\n", [["Price: 12\n", "Price: 15\n"]]],
  ["a deleted line and an edit of it", "a\nb c\nd\n", "a\nd\n", "a\nb x\nd\n", ["a\n", ["", "b x\n"], "d\n"]],
  ["an indented line and an edit of it", "a b\n", "  a b\n", "a c\n", ["  a c\n"]],
  [
    "tasks that came under a new one, and a tick",
    "- [ ] a\n- [ ] b\n",
    "- [ ] Trip\n  - [ ] a\n  - [ ] b\n",
    "- [x] a\n- [ ] b\n",
    ["- [ ] Trip\n  - [x] a\n  - [ ] b\n"],
  ],
  [
    "a task that was removed above one that was ticked",
    "- [x] a\n- [ ] b\n- [x] c\n",
    "- [ ] b\n",
    "- [x] a\n- [x] b\n- [x] c\n",
    ["- [x] b\n"],
  ],
  ["scripts without blanks", "価格は高い\n", "価格は安い\n", "値段は高い\n", ["値段は安い\n"]],
  [
    "links in them",
    "見る[[計画 B]]今\r\n",
    "見る[[計画 C]]今\r\n",
    "見る[[道 B]]日\r\n",
    [["見る[[計画 C]]今\r\n", "見る[[道 B]]日\r\n"]],
  ],
  ["no base, one went on", null, "a\nb\nc\n", "a\nb more\nc\nd\n", ["a\nb more\nc\nd\n"]],
  ["no base, in the middle of a word", null, "a\nTulips a\n", "a\nTulips and roses\n", ["a\nTulips and roses\n"]],
  ["no base, both differ", null, "a\n12\n", "a\n15\n", ["a\n", ["12\n", "15\n"]]],
])("merges %s", (_, base, ours, theirs, expected) => {
  expect(show(base, ours, theirs)).toEqual(expected);
  // Swapping the sides may only turn the pairs round. Agreed text has to stay the same to the
  // letter, so a rule that favours ours would fail here.
  const mirrored = expected.map((part) => (typeof part === "string" ? part : [part[1], part[0]]));
  expect(show(base, theirs, ours)).toEqual(mirrored);
});

// The paste goes in front of the named word, so it begins in the middle of a line, behind "Hello
// ", and pushes that word onto a line of its own. The other side has written on the line above
// that spot, or right behind the word.
it.each([
  ["at the end of another line", "Hello first\nHello second\n", "Hello first, Bob\nHello second\n", "second"],
  ["in the same line", "Hello first\n", "Hello first of all\n", "first"],
])("takes in thousands of lines that were pasted while somebody wrote %s", (_, base, written, place) => {
  const pasted = Array.from({ length: 4000 }, (_, at) => `Line ${at} of a long text from elsewhere\n`).join("");
  // Replaces the first occurrence only, so the word should stand once in the base. It must also
  // still be in the written text, as the same call on that gives the expected merge.
  const paste = (text: string) => text.replace(place, pasted + place);
  expect(show(base, paste(base), written)).toEqual([paste(written)]);
  expect(show(base, written, paste(base))).toEqual([paste(written)]);
});

it("loses no word of either side, and comes to the same whoever merges", () => {
  const edit = fc.record({ at: fc.nat(40), drop: fc.nat(3), add: fc.nat(3), breaks: fc.boolean() });
  const edits = fc.array(edit, { maxLength: 6 });
  // Counts on through all runs, so no word is made twice and the two sides can't add the same one
  // by chance.
  let next = 0;
  const make = (
    words: readonly string[],
    changes: readonly { at: number; drop: number; add: number; breaks: boolean }[],
  ) =>
    changes.reduce<string[]>(
      (text, { at, drop, add, breaks }) => {
        const added = Array.from({ length: add }, () => `w${next++}`);
        // With the counter at 30, an edit at 1 that drops one word, adds two and breaks the line
        // turns w0 w1 w2 into w0 w30 w31, a line break and w2. The copy that toSpliced returns
        // leaves the array before it unchanged.
        return text.toSpliced(Math.min(at, text.length), drop, ...added, ...(breaks ? ["\n"] : []));
      },
      [...words],
    );
  // Takes away the blanks that joining puts around a line break. Where two breaks meet, or one
  // begins or ends the text, a blank stays beside it, so the merge gets such lines as well.
  const textOf = (words: readonly string[]) => words.join(" ").replaceAll(" \n ", "\n");
  // The digits are taken as far as they go, so w10 doesn't count as w1. A text without words gives
  // null, of which Set makes an empty set.
  const wordsOf = (text: string) => new Set(text.match(/w\d+/g));
  fc.assert(
    fc.property(edits, edits, edits, (first, one, other) => {
      // Thirty words on one line come first, so that the edits have something to drop and to
      // break.
      const start = make([], [{ at: 0, drop: 0, add: 30, breaks: false }, ...first]);
      const [base, ours, theirs] = [start, make(start, one), make(start, other)].map(textOf) as [
        string,
        string,
        string,
      ];
      const merged = show(base, ours, theirs);
      // Words on either side of a clash count as kept. The blank holds the last word of one part
      // apart from the first of the next.
      const kept = wordsOf(merged.flat().join(" "));
      const [before, left, right] = [base, ours, theirs].map(wordsOf) as [Set<string>, Set<string>, Set<string>];
      for (const word of new Set([...before, ...left, ...right])) {
        // A word must survive if a side added it, or if the base had it and neither side dropped
        // it. Where only one side dropped it, nothing is asked: it may go, or still show in a
        // clash.
        const isWanted = !before.has(word) || (left.has(word) && right.has(word));
        if (isWanted) expect(kept, word).toContain(word);
      }
      expect(show(base, theirs, ours)).toEqual(
        merged.map((part) => (typeof part === "string" ? part : part.toReversed())),
      );
      // Without a base, a word that one side lacks may be new on the other or dropped here, and
      // nothing tells which, so every word of both has to come through.
      const unknown = wordsOf(show(null, ours, theirs).flat().join(" "));
      expect([...left, ...right].filter((word) => !unknown.has(word))).toEqual([]);
    }),
    { numRuns: 500 },
  );
});
