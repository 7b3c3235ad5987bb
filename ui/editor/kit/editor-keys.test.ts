import { EditorState } from "@codemirror/state";
import { keymap } from "@codemirror/view";
import { expect, it } from "vitest";
import { DEFAULT_SHORTCUTS } from "../../shell/shortcuts/default-shortcuts";
import { EDITOR_KEYS } from "./editor-keys";
import { editorKeyBindings } from "./key-bindings";

const ORDER = ["Mod", "Ctrl", "Alt", "Shift"];

/** A key of the editor as the window writes its own. */
function comboOf(key: string): string {
  const parts = key.split(/-(?=.)/);
  const name = parts.pop()!;
  const modifiers = parts
    .map((part) => (part === "Ctrl" ? "Mod" : part))
    .sort((a, b) => ORDER.indexOf(a) - ORDER.indexOf(b));
  return [...modifiers, name.length === 1 ? name.toUpperCase() : name].join("+");
}

it("leaves the window its shortcuts, and gives no key twice", () => {
  const taken = new Set(DEFAULT_SHORTCUTS.map(({ defaultCombo }) => defaultCombo));
  const bound = EditorState.create({ extensions: editorKeyBindings }).facet(keymap).flat();
  const keys = [...bound.flatMap(({ key }) => key ?? []), ...Object.values(EDITOR_KEYS).map(({ key }) => key)];
  expect(keys.filter((key) => taken.has(comboOf(key)))).toEqual([]);
  const own = Object.values(EDITOR_KEYS).map(({ key }) => key);
  expect(new Set(own).size).toBe(own.length);
});
