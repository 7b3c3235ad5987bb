import { defaultKeymap, historyKeymap } from "@codemirror/commands";
import { deleteMarkupBackward, insertNewlineContinueMarkup } from "@codemirror/lang-markdown";
import { type KeyBinding, keymap } from "@codemirror/view";

/**
 * Keys of the plain text editor that mean something else here: the window's own shortcuts, and commands
 * for program code that would write comment signs into a note.
 */
const TAKEN = new Set(["Mod-i", "Shift-Mod-\\", "Mod-/", "Alt-A", "Mod-Enter", "Mod-Alt-\\"]);

const markdownKeys: readonly KeyBinding[] = [
  { key: "Enter", run: insertNewlineContinueMarkup },
  { key: "Backspace", run: deleteMarkupBackward },
];

const textKeys: readonly KeyBinding[] = [...defaultKeymap, ...historyKeymap].filter(
  ({ key }) => !key || !TAKEN.has(key),
);

/** The keys that every Markdown editor has. Menus and commands stand before them and hear a key first. */
export const editorKeyBindings = keymap.of([...markdownKeys, ...textKeys]);
