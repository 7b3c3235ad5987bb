/*
 * Types random edits into a note and checks that block places carried over from the tree before
 * each change equal those of a fresh parse.
 */
import { EditorState } from "@codemirror/state";
import fc from "fast-check";
import { expect, it } from "vitest";
import { noteMarkdown } from "../kit/markdown/language";
import { findBlockNodes, followBlockNodes } from "./block-nodes";

const TEXT = `Words
> a quote
goes on

- one
  \`\`\`js
  let a
  \`\`\`
- two

More words here

The *loss* is
$$a
+ b$$ and $c$

- [ ] solve $a +
  b$

\`\`\`
code
\`\`\`

Last *words*

$$
a
$$
`;

const edit = fc.record({
  at: fc.nat(TEXT.length),
  removed: fc.nat(3),
  inserted: fc.constantFrom("", "a", " ", "\n", "\n\n", "`", "```", "> ", "- ", "$$", "    "),
});

const open = (doc: string) => EditorState.create({ doc, extensions: noteMarkdown });
const placesOf = (state: EditorState) => findBlockNodes(state).map(({ name, from, to }) => `${name} ${from}-${to}`);

it("finds after any typing what it finds in a text that is opened anew", () => {
  fc.assert(
    fc.property(fc.array(edit, { minLength: 1, maxLength: 12 }), (edits) => {
      let state = open(TEXT);
      for (const { at, removed, inserted } of edits) {
        // Positions are drawn for the first text, which earlier edits may have shortened.
        const from = Math.min(at, state.doc.length);
        const to = Math.min(from + removed, state.doc.length);
        // Following starts from the blocks stored for the old tree and gives up without them.
        // Later rounds have them from the comparison below.
        findBlockNodes(state);
        const transaction = state.update({ changes: { from, to, insert: inserted } });
        followBlockNodes(transaction);
        state = transaction.state;
        // Names and places only, since a fresh parse builds other tree objects.
        expect(placesOf(state)).toEqual(placesOf(open(state.doc.toString())));
      }
    }),
    { numRuns: 60 },
  );
});
