// @vitest-environment happy-dom
import { EditorState } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import fc from "fast-check";
import { expect, it, vi } from "vitest";
import { foldedText } from "../kit/hidden-ranges";
import { markdownHighlight } from "../kit/markdown/highlight";
import { noteMarkdown } from "../kit/markdown/language";

import { structureIndexField } from "../kit/structure/structure-index";
import { foldToggles } from "../kit/view-modes/folding";
import { highlightedText } from "./highlighted-text";
import { inlineDecorations } from "./inline-decorations";
import { lineDecorations } from "./line-decorations";
import { listGuides } from "./list-guides";
import { drawnMath } from "./math";
import { toldLines } from "./told-lines";

/**
 * Nested lists, a callout, code, a formula and a table stand close together, so that a small edit
 * can turn one into another. The definition at the end serves references further up, which lets an
 * edit in one place change how a distant line is drawn.
 */
const TEXT = `# Aims and **more**
Some words with a [[Plan]] and #tag
that go on, with a [link
over](https://x.org) two lines
- one **bold**
    - [ ] deeper [[Road|road]]
    - [x] done
1. first

> [!tip] Title
> said _so_ and
> on

\`\`\`js
let a = 1
\`\`\`
A ==highlight== here[^1] and $a^2$
a | b
last *line* with \`code\` and [an aim][aim] or [aim]

[aim]: https://x.org
`;

/**
 * The caret is part of what is compared, since source shows where it stands. Two views are alike
 * only if they are opened with the same text and the same anchor.
 */
function open(doc: string, anchor: number): EditorView {
  const extensions = [
    noteMarkdown,
    structureIndexField,
    highlightedText(markdownHighlight),
    inlineDecorations,
    drawnMath,
    lineDecorations,
    toldLines,
    listGuides,
    foldedText,
    foldToggles,
  ];
  return new EditorView({ state: EditorState.create({ doc, selection: { anchor }, extensions }) });
}

/** Several things give a line its classes and attributes, in any order. */
function markupOf({ contentDOM }: EditorView): string {
  // Class names are sorted first, then attributes. The second split is at spaces that follow a
  // quotation mark, so the spaces within a class list stay: class="b a" role="img" gives class="a
  // b" role="img" whatever the order was.
  return contentDOM.innerHTML
    .replace(/class="([^"]*)"/g, (_, classes: string) => `class="${classes.split(" ").sort().join(" ")}"`)
    .replace(
      /( [\w-]+="[^"]*")+/g,
      (all) =>
        ` ${all
          .trim()
          .split(/(?<=") /)
          .sort()
          .join(" ")}`,
    );
}

// The numbers are the range to delete. 4 to 29 is the whole link, 5 to 13 just its words, which
// leaves empty brackets before the address, and 5 to 14 the highlight with its signs.
it.each([
  ["a link is cut out", "See [the road](https://x.org) there", 4, 29],
  ["its words are deleted", "See [the road](https://x.org) there", 5, 13],
  ["a highlight is cut out", "Some ==words== here", 5, 14],
])("shows no source once %s", (_, doc, from, to) => {
  const view = open(`${doc}\n\nLast **line**`, from);
  view.dispatch({ changes: { from, to }, userEvent: "delete.cut" });
  const fresh = open(view.state.doc.toString(), from);
  expect(markupOf(view)).toBe(markupOf(fresh));
  for (const each of [view, fresh]) each.destroy();
});

const edit = fc.record({
  at: fc.nat(TEXT.length),
  removed: fc.nat(3),
  inserted: fc.constantFrom(
    "a",
    " ",
    "b c",
    "*",
    "**",
    "`",
    "[",
    "]",
    "[[",
    "]: ",
    "#",
    ">",
    "- ",
    "=",
    "==",
    "|",
    "\n",
    "1. ",
    "$",
    "-",
  ),
  // Most people go on where they are.
  stays: fc.integer({ min: 0, max: 3 }),
});

it("looks after any typing as a text that is opened anew", async () => {
  // The fixed seed gives the same edits on each run of the test, and endOnFailure reports the
  // first failure without looking for a smaller one.
  fc.assert(
    fc.property(fc.array(edit, { minLength: 1, maxLength: 12 }), (edits) => {
      const view = open(TEXT, 0);
      for (const { at, removed, inserted, stays } of edits) {
        const { doc, selection } = view.state;
        // The place was drawn for the length of the first text, and earlier edits may have made
        // the document shorter.
        const from = stays > 0 ? selection.main.head : Math.min(at, doc.length);
        if (stays === 0) view.dispatch({ selection: { anchor: from } });
        // Of the four values of stays, 0 jumps elsewhere and inserts, 1 replaces up to three
        // characters at the caret, and 2 and 3 insert there.
        const to = Math.min(doc.length, from + (stays === 1 ? removed : 0));
        view.dispatch({ changes: { from, to, insert: inserted }, selection: { anchor: from + inserted.length } });
        const fresh = open(view.state.doc.toString(), view.state.selection.main.head);
        const [drawn, wanted] = [markupOf(view), markupOf(fresh)];
        fresh.destroy();
        // The view has been through all the edits so far, so a decoration left over from an
        // earlier one shows up here too.
        if (drawn !== wanted) expect(drawn).toBe(wanted);
      }
      view.destroy();
    }),
    { numRuns: 15, endOnFailure: true, seed: 7 },
  );
  // What draws formulas is loaded late, and speaks of this document.
  await vi.dynamicImportSettled();
});
