import { forceParsing, syntaxTree } from "@codemirror/language";
import { EditorView } from "@codemirror/view";
import type { MarkdownConfig } from "@lezer/markdown";

// The editor lets its parser work for some milliseconds by the clock and goes on with the tree as far as it got.
// Below that point there are no lists, tables or code, neither for the eye nor for a key.

/** How long a command may wait for the parser. */
export const PARSE_MS = 50;

/** Far more than an edit needs: it takes over what stands before and behind its own block in a step each. */
const STEPS_AT_ONCE = 32;

/** Parses some blocks between two looks at the clock, so that a pause of the machine doesn't cut the tree short. */
export const steadyParsing: MarkdownConfig = {
  wrap: (parse) => ({
    advance() {
      let tree = null;
      for (let step = 0; step < STEPS_AT_ONCE && !tree; step += 1) tree = parse.advance();
      return tree;
    },
    stopAt: (position) => parse.stopAt(position),
    get parsedPos() {
      return parse.parsedPos;
    },
    get stoppedAt() {
      return parse.stoppedAt;
    },
  }),
};

const BLOCK_KEYS = new Set(["Enter", "Backspace", "Tab"]);

/** After a jump into a long note the caret is ahead of the parser. A key that asks what stands there waits for it. */
export const parseBeforeCommands = EditorView.domEventObservers({
  keydown({ key, altKey, ctrlKey, metaKey, isComposing }, view) {
    if (isComposing || !(BLOCK_KEYS.has(key) || altKey || ctrlKey || metaKey)) return;
    const { state } = view;
    const { to } = state.doc.lineAt(state.selection.main.to);
    if (syntaxTree(state).length < to) forceParsing(view, to, PARSE_MS);
  },
});
