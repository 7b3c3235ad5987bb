// @vitest-environment happy-dom
import { EditorView } from "@codemirror/view";
import { expect, it, onTestFinished } from "vitest";
import { createEditor } from "../../editor/note-editor/create-editor";
import { setEditorExtensionHost } from "../../editor/note-editor/plugin-extensions";
import type { EditorExtensionRecord } from "../contracts/registry";
import { PluginEditorExtensions, selectExtensions } from "./editor-extensions";

type Changes = Partial<EditorExtensionRecord>;

/**
 * Holds just the fields that these tests need, hence the cast. `changes` comes last and replaces
 * whole fields: a new `appliesTo` keeps nothing of the default modes.
 */
function extension(name: string, changes: Changes = {}): EditorExtensionRecord {
  return {
    ...{ pluginId: "p", globalId: `p:${name}`, title: name, hostApiVersion: "1.0.0" },
    ...{ appliesTo: { modes: ["edit", "read"] }, priority: { tier: "normal", order: 0 } },
    configSchema: { version: 1, type: "object", properties: {}, additionalProperties: false },
    // Puts a class on the editor's outer element, so that a test can see in the DOM which
    // extensions are at work.
    create: () => EditorView.editorAttributes.of({ class: `has-${name}` }),
    ...changes,
  } as EditorExtensionRecord;
}

it("puts extensions in their order, each only where it belongs", () => {
  // The tier outweighs the number: "first" has order 1000 but is low, and still comes before
  // normal ones with 0.
  const priority = (tier: "low" | "normal" | "high", order = 0): Changes => ({ priority: { tier, order } });
  const all = [
    extension("late", priority("high")),
    extension("b"),
    extension("a"),
    extension("first", priority("low", 1000)),
    extension("tasks", { appliesTo: { modes: ["edit"], noteTypes: ["task"] } }),
    extension("edits", { appliesTo: { modes: ["edit"] }, ...priority("normal", 1) }),
  ];
  const names = (noteType: string, readOnly: boolean) =>
    selectExtensions(all, { noteType, readOnly }).map(({ title }) => title);
  // Within the normal tier, "a" and "b" tie at 0 and go by name although "b" was listed first;
  // "edits" has 1 and follows. "tasks" is missing, as the note has no type.
  expect(names("", false)).toEqual(["first", "a", "b", "edits", "late"]);
  expect(names("task", false)).toEqual(["first", "a", "b", "tasks", "edits", "late"]);
  // Reading drops "tasks" and "edits", which name only the edit mode, even though the type of the
  // note fits.
  expect(names("task", true)).toEqual(["first", "a", "b", "late"]);
});

it("gives open editors what plug-ins add, without what fails, until it is gone", () => {
  const problems: string[] = [];
  let records: EditorExtensionRecord[] = [];
  const editor = createEditor({
    ...{ el: document.body, vault: null, noteId: "n", content: "text" },
    pluginExtensionContext: { noteType: "note" },
  });
  // The list is read through a function, so the host sees the array that `records` holds at that
  // moment, not the one from the start.
  const host = new PluginEditorExtensions({ list: () => records as never }, (error) =>
    problems.push((error as { code: string }).code),
  );
  // The host is set for the whole module and would reach editors of later tests. This runs even
  // when an expectation fails.
  onTestFinished(() => {
    setEditorExtensionHost(null);
    editor.destroy();
  });
  const added = () => [...editor.getView().dom.classList].filter((name) => name.startsWith("has-")).sort();
  const fails = () => {
    throw new Error("no");
  };
  // Two that work and two that fail: one throws, the other returns an object that CodeMirror
  // doesn't know as an extension. Neither may keep the good ones from the editor.
  records = [
    extension("a"),
    extension("edits", { appliesTo: { modes: ["edit"] } }),
    extension("throws", { create: fails }),
    extension("foreign", { create: () => ({ made: "by another copy" }) }),
  ];
  // Plug-ins come after the first note is there.
  setEditorExtensionHost(host);
  expect(added()).toEqual(["has-a", "has-edits"]);
  expect(problems).toEqual(["editor-extension.create-failed", "editor-extension.duplicate-runtime"]);
  // Changing the mode is enough to drop "edits"; nobody calls refresh() here.
  editor.setReadOnly(true);
  expect(added()).toEqual(["has-a"]);
  records = [];
  host.refresh();
  expect(added()).toEqual([]);
  // Taking extensions in and out must leave the text of the note as it was.
  expect(editor.getContent()).toBe("text");
});
