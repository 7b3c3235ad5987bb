// @vitest-environment happy-dom
import { EditorState } from "@codemirror/state";
import { EditorView, runScopeHandlers } from "@codemirror/view";
import { expect, it, onTestFinished } from "vitest";
import { installWindowKeys, isWindowKey } from "../../kit/window-keys";
import { DEFAULT_SHORTCUTS } from "../../shell/shortcuts/default-shortcuts";
import { ShortcutRegistry } from "../../shell/shortcuts/shortcut-registry";
import { EDITOR_KEYS } from "./editor-keys";
import { editorKeyBindings } from "./key-bindings";

/**
 * Installing the window's keys replaces a check that the whole module shares, so it is set back to
 * one that claims nothing when the test ends. The check asks the registry anew for each key, which
 * lets a test reassign shortcuts later.
 */
function openWindow(): ShortcutRegistry {
  const registry = new ShortcutRegistry(DEFAULT_SHORTCUTS);
  installWindowKeys((combo) => registry.actionOf(combo) !== null);
  onTestFinished(() => installWindowKeys(() => false));
  return registry;
}

it("leaves the window its shortcuts, and gives no key twice", () => {
  openWindow();
  const own = Object.values(EDITOR_KEYS).map(({ key }) => key);
  expect(own.filter(isWindowKey)).toEqual([]);
  // A set drops repeated keys, so it is smaller than the list as soon as two commands share one.
  expect(new Set(own).size).toBe(own.length);
});

it("has a key only while it is no shortcut of the window", () => {
  const registry = openWindow();
  const view = new EditorView({ state: EditorState.create({ doc: "One two\nthree", extensions: editorKeyBindings }) });
  // Answers whether the editor handled the key; false leaves it to the window.
  const takes = (init: KeyboardEventInit & { keyCode: number }) =>
    runScopeHandlers(view, new KeyboardEvent("keydown", init), "editor");
  const back = { key: "ArrowLeft", code: "ArrowLeft", keyCode: 37, altKey: true };
  const undoSelection = { key: "u", code: "KeyU", keyCode: 85, ctrlKey: true };
  const deleteLine = { key: "K", code: "KeyK", keyCode: 75, ctrlKey: true, shiftKey: true };
  view.dispatch({ selection: { anchor: 5 } });

  expect([back, undoSelection, deleteLine].map(takes)).toEqual([false, true, true]);
  // The same view goes on, without new extensions: moving "go-back" to Mod+U frees Alt+ArrowLeft
  // for the editor and takes Mod+U from it at once.
  registry.assign("go-back", "Mod+U");
  registry.assign("new-note", "Mod+Shift+K");
  expect([back, undoSelection, deleteLine].map(takes)).toEqual([true, false, false]);
  view.destroy();
});
