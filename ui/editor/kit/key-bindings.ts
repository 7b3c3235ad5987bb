import { defaultKeymap, historyKeymap, indentLess, indentMore } from "@codemirror/commands";
import { deleteMarkupBackward } from "@codemirror/lang-markdown";
import { indentUnit } from "@codemirror/language";
import type { Extension } from "@codemirror/state";
import type { KeyBinding } from "@codemirror/view";
import { textKeymap } from "../../kit/text-keymap";
import {
  continueMarkupOnEnter,
  joinLineBackward,
  joinLineForward,
  leaveEmptyItem,
  leaveHeading,
} from "./commands/continue-markup";
import { deleteIntoBlockAbove, deleteIntoBlockBelow } from "./commands/delete-beside-blocks";
import { deleteUnspacedWord } from "./commands/delete-unspaced-word";
import { bindEditorKeys } from "./editor-keys";
import { parseBeforeCommands } from "./markdown/parse-progress";

/** Keys of the plain text editor for program code. In a note they would write comment signs, or mean something else. */
const OF_CODE = new Set("Mod-i Shift-Mod-\\ Mod-/ Alt-A Mod-Enter Mod-Alt-\\ Alt-l".split(" "));

const backspaces = [leaveEmptyItem, leaveHeading, deleteIntoBlockAbove, joinLineBackward, deleteMarkupBackward];
const deletes = [deleteIntoBlockBelow, joinLineForward];
const markdownKeys: readonly KeyBinding[] = [
  { key: "Enter", run: continueMarkupOnEnter },
  { key: "Backspace", run: (view) => backspaces.some((command) => command(view)) },
  { key: "Delete", run: (view) => deletes.some((command) => command(view)) },
  { key: "Mod-Backspace", mac: "Alt-Backspace", run: (view) => deleteUnspacedWord(view, false) },
  { key: "Mod-Delete", mac: "Alt-Delete", run: (view) => deleteUnspacedWord(view, true) },
];

const textKeys: readonly KeyBinding[] = [...defaultKeymap, ...historyKeymap].filter(
  ({ key }) => !key || !OF_CODE.has(key),
);

/** The keys that every Markdown editor has. Menus and commands stand before them and hear a key first. */
export const editorKeyBindings: Extension = [
  parseBeforeCommands,
  textKeymap([...markdownKeys, ...textKeys]),
  bindEditorKeys({ indent: indentMore, outdent: indentLess }),
  indentUnit.of("    "),
];
