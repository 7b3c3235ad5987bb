import { defaultKeymap, historyKeymap, indentLess, indentMore } from "@codemirror/commands";
import { deleteMarkupBackward } from "@codemirror/lang-markdown";
import { indentUnit } from "@codemirror/language";
import type { Extension } from "@codemirror/state";
import { type KeyBinding, keymap } from "@codemirror/view";
import { continueMarkupOnEnter, joinItemBackward, joinItemForward, leaveEmptyItem } from "./commands/continue-markup";
import { bindEditorKeys } from "./editor-keys";
import { parseBeforeCommands } from "./markdown/parse-progress";

/**
 * Keys of the plain text editor that mean something else here: the window's own shortcuts, and commands
 * for program code that would write comment signs into a note.
 */
const TAKEN = new Set(
  "Mod-i Shift-Mod-\\ Mod-/ Alt-A Mod-Enter Mod-Alt-\\ Alt-l Ctrl-l Alt-ArrowLeft Alt-ArrowRight".split(" "),
);

const markdownKeys: readonly KeyBinding[] = [
  { key: "Enter", run: continueMarkupOnEnter },
  { key: "Backspace", run: (view) => leaveEmptyItem(view) || joinItemBackward(view) || deleteMarkupBackward(view) },
  { key: "Delete", run: joinItemForward },
];

const textKeys: readonly KeyBinding[] = [...defaultKeymap, ...historyKeymap].filter(
  ({ key }) => !key || !TAKEN.has(key),
);

/** The keys that every Markdown editor has. Menus and commands stand before them and hear a key first. */
export const editorKeyBindings: Extension = [
  parseBeforeCommands,
  keymap.of([...markdownKeys, ...textKeys]),
  bindEditorKeys({ indent: indentMore, outdent: indentLess }),
  indentUnit.of("    "),
];
