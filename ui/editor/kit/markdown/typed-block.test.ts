/*
 * Compares the tree after an edit, built on the one before it, with what the same text yields from
 * scratch. A property test edits a text of random blocks step by step, each time on the state that
 * the last edit left, so an error carried along shows too. The other test checks by identity that
 * untouched groups of the tree are reused.
 */
import { ensureSyntaxTree, syntaxTree } from "@codemirror/language";
import { EditorState } from "@codemirror/state";
import type { Tree } from "@lezer/common";
import fc from "fast-check";
import { expect, it } from "vitest";
import { noteMarkdown, noteMarkdownParser } from "./language";

const BLOCKS = [
  "Plain words with *strong* ones\nin two lines",
  "# A heading",
  "- one\n- two\n\n  more of two\n- three",
  "1. first\n2. second",
  "> a quote\ngoes on",
  "| Name | Count |\n| --- | --- |\n| Flour | 3 |",
  "```js\nlet a = 1\n\nlet b\n```",
  "$$\na^2\n$$",
  "<!-- a comment\n\ngoes on -->",
  "A [[Link]] with <b>signs</b> <!--^=anchor-->",
  "---",
  "    code by its indent",
];
const TYPED = [
  "",
  "a",
  " ",
  "    ",
  "\n",
  "\n\n",
  "`",
  "```",
  "> ",
  "- ",
  "2. ",
  "$$",
  "# ",
  "|",
  "---",
  "<!--",
  "-->",
];
const TITLE = "# The title\n\n";

/**
 * Behind a single line break, neighbours may run into each other, as plain words do into a quote
 * above them.
 */
const text = fc
  .array(fc.tuple(fc.constantFrom(...BLOCKS), fc.constantFrom("\n", "\n\n")), { minLength: 12, maxLength: 40 })
  .map((blocks) => TITLE + blocks.flat().join(""));
const edits = fc.array(fc.record({ at: fc.nat(), removed: fc.nat(3), typed: fc.constantFrom(...TYPED) }), {
  minLength: 1,
  maxLength: 12,
});

it("knows after any typing what it reads in a text that is opened anew", () => {
  fc.assert(
    fc.property(text, edits, (doc, changes) => {
      let state = openParsed(doc);
      for (const { at, removed, typed } of changes) {
        // Keeps the title out of the edits but allows the very end. In a text of 113 characters,
        // 13 of them the title, 205 gives 205 % 101 = 3 and so position 16.
        const from = TITLE.length + (at % (state.doc.length - TITLE.length + 1));
        const to = Math.min(from + removed, state.doc.length);
        state = state.update({ changes: { from, to, insert: typed } }).state;
        const tree = ensureSyntaxTree(state, state.doc.length, Number.POSITIVE_INFINITY)!;
        expect(nodesOf(tree)).toEqual(nodesOf(noteMarkdownParser.parse(state.doc.toString())));
      }
    }),
    { numRuns: 60 },
  );
});

it("takes over all other blocks in groups when a word is typed in one", () => {
  const state = openParsed("Some words\n\n- an item\n\n".repeat(50));
  const at = state.doc.line(101).to;
  const after = state.update({ changes: { from: at, insert: "!" } }).state;
  const [before, now] = [syntaxTree(state).children, syntaxTree(after).children];
  expect(now).toHaveLength(before.length);
  expect(now.filter((group, index) => group !== before[index])).toHaveLength(1);
});

function openParsed(doc: string): EditorState {
  const state = EditorState.create({ doc, extensions: noteMarkdown });
  ensureSyntaxTree(state, doc.length, Number.POSITIVE_INFINITY);
  // A state shows what was parsed since it was made from the next one on.
  return state.update({ selection: { anchor: 0 } }).state;
}

/**
 * Leaves out the top node, and the walk passes over unnamed groups, so trees may be grouped
 * differently and still be equal.
 */
function nodesOf(tree: Tree): string[] {
  const nodes: string[] = [];
  tree.iterate({
    enter: ({ type, name, from, to }) => {
      if (!type.isTop) nodes.push(`${name} ${from}-${to}`);
    },
  });
  return nodes;
}
