import type { Extension } from "@codemirror/state";
import type { Command } from "@codemirror/view";
import { textKeymap } from "../../kit/text-keymap";

/**
 * The keys of the editor's commands, in one place: none may be a shortcut of the window, and none may be a
 * character of some keyboard, as Ctrl and Alt together are.
 */
export const EDITOR_KEYS = {
  bold: { label: "Bold", key: "Mod-b" },
  italic: { label: "Italic", key: "Mod-i" },
  strikethrough: { label: "Strikethrough", key: "Mod-Shift-x" },
  highlight: { label: "Highlight", key: "Mod-Shift-h" },
  code: { label: "Code", key: "Mod-e" },
  heading1: { label: "Heading 1", key: "Mod-1" },
  heading2: { label: "Heading 2", key: "Mod-2" },
  heading3: { label: "Heading 3", key: "Mod-3" },
  heading4: { label: "Heading 4", key: "Mod-4" },
  heading5: { label: "Heading 5", key: "Mod-5" },
  heading6: { label: "Heading 6", key: "Mod-6" },
  indent: { label: "Indent", key: "Tab" },
  outdent: { label: "Outdent", key: "Shift-Tab" },
  toggleTask: { label: "Tick or untick a task", key: "Mod-Enter" },
  moveUp: { label: "Move the block up", key: "Alt-ArrowUp" },
  moveDown: { label: "Move the block down", key: "Alt-ArrowDown" },
  deleteLine: { label: "Delete the line", key: "Mod-Shift-k" },
  fold: { label: "Fold the section", key: "Mod-Shift-[" },
  unfold: { label: "Unfold the section", key: "Mod-Shift-]" },
  focusNode: { label: "Show only this section", key: "Mod-Shift-." },
  widenFocus: { label: "Show what is around it", key: "Mod-Shift-," },
  openLink: { label: "Open the link, tag or footnote at the caret", key: "Alt-Enter" },
  selectionMenu: { label: "Go to the menu of the selection", key: "Alt-F10" },
  undo: { label: "Undo", key: "Mod-z" },
  redo: { label: "Redo", key: "Mod-Shift-z" },
} as const satisfies Record<string, { readonly label: string; readonly key: string }>;

export type EditorKey = keyof typeof EDITOR_KEYS;

/**
 * Binds commands to their keys, but for those that somebody made a shortcut of the window. A command that answers false lets the
 * next binding of its key run.
 */
export function bindEditorKeys(commands: { readonly [K in EditorKey]?: Command }): Extension {
  return textKeymap(
    Object.entries(commands).map(([name, command]) => ({
      key: EDITOR_KEYS[name as EditorKey].key,
      run: command,
    })),
  );
}
