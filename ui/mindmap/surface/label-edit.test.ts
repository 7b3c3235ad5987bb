// @vitest-environment happy-dom
import { EditorView } from "@codemirror/view";
import { expect, it, vi } from "vitest";
import type { MindmapHeadingNode } from "../contracts/layout";
import { LabelEdit, type LabelEditPorts } from "./label-edit";
import { NodeEditor, type NodeEditorOptions } from "./node-editor";

// The binding waits for an anchor that the test hands out by hand, so typing and closing both
// happen while LabelEdit has nothing to write to.
it("writes what was typed and closed before the note was ready", async () => {
  const written: string[] = [];
  // The constructor starts binding at once and calls onEnsureAnchor before its first wait, so this
  // stub is replaced by the real resolver long before ready("sea") runs.
  let ready = (_blockId: string) => {};
  const onEnd = vi.fn(() => written.push("over"));
  const ports = {
    noteId: "a",
    controller: { beginLabelEdit: () => ({ status: "applied" }), endLabelEdit() {}, getSnapshot: () => ({}) },
    onEnsureAnchor: () => new Promise<string>((resolve) => (ready = resolve)),
    onBindLabel: async ({ surface }: { surface: LabelEdit }) => {
      surface.setText("## ", { readOnly: false });
      surface.onTextChange((text) => written.push(text));
      return { destroy() {} };
    },
    onEnding() {},
    onEnd,
    onFailure: (message: string) => expect.fail(message),
  };
  const heading = { id: "h", key: "h", blockId: null, label: "" } as unknown as MindmapHeadingNode;
  const edit = new LabelEdit(heading, ports as unknown as LabelEditPorts);
  edit.mount(document.body);
  const view = EditorView.findFromDOM(document.body.querySelector<HTMLElement>(".cm-editor")!)!;
  view.dispatch({ changes: { from: 0, insert: "Milk" }, userEvent: "input.type" });
  // With early typing pending, end() only stores how to end. The first ending is kept, so the
  // second call with refocus false changes nothing.
  edit.end({ refocus: true, action: "child" });
  edit.end({ refocus: false });
  expect(written).toEqual([]);
  ready("sea");
  // setText("## ") takes over only the hashes, because the early "Milk" must not be overwritten.
  // The joined line is written first and the edit ends after it, hence this order.
  await vi.waitFor(() => expect(written).toEqual(["## Milk", "over"]));
  expect(onEnd).toHaveBeenCalledExactlyOnceWith({ refocus: true, action: "child" });
});

it.each(["before the heading has an anchor", "after another device has deleted the heading"])(
  "hands out a name that isn't in the note: typed %s",
  async (when) => {
    let lose = () => {};
    const isEarly = when.startsWith("before");
    const onUnwritten = vi.fn();
    const ports = {
      noteId: "a",
      controller: {
        beginLabelEdit: () => ({ status: "applied" }),
        endLabelEdit() {},
        // A truthy labelEdit is what makes onLost report the loss; without it the edit would end
        // silently.
        getSnapshot: () => ({ labelEdit: {} }),
      },
      // The rejection arrives in a later microtask, after the typing below has run, so the name is
      // already there to be handed out.
      onEnsureAnchor: async () => (isEarly ? Promise.reject(new Error("The mind map is closed.")) : "sea"),
      onBindLabel: async ({ onLost }: { onLost: () => void }) => {
        lose = onLost;
        return { destroy() {} };
      },
      onEnding() {},
      onEnd() {},
      onUnwritten,
    };
    const heading = { id: "h", key: "h", blockId: null, label: "" } as unknown as MindmapHeadingNode;
    const edit = new LabelEdit(heading, ports as unknown as LabelEditPorts);
    const parent = document.createElement("div");
    document.body.append(parent);
    edit.mount(parent);
    const view = EditorView.findFromDOM(parent.querySelector<HTMLElement>(".cm-editor")!)!;
    view.dispatch({ changes: { from: 0, insert: "Milk" }, userEvent: "input.type" });
    if (!isEarly) {
      // An arrow function is named after the variable or property it is first assigned to: "lose"
      // for the stub, "onLost" for the real callback. The name thus shows that onBindLabel has
      // been called.
      await vi.waitFor(() => expect(lose.name).toBe("onLost"));
      lose();
    }
    await vi.waitFor(() => expect(onUnwritten).toHaveBeenCalledExactlyOnceWith("Milk", expect.any(String)));
  },
);

it("keeps the blank behind the word that was just typed while others write before it", () => {
  const heading = { id: "h", key: "h", blockId: null, label: "Old sea " } as unknown as MindmapHeadingNode;
  // The promise never settles, so binding stays pending and setText works on the label alone, with
  // no editor mounted.
  const ports = { onEnsureAnchor: () => new Promise<string>(() => {}) };
  const edit = new LabelEdit(heading, ports as unknown as LabelEditPorts);
  edit.setText("## Very old sea");
  expect(edit.getText()).toBe("## Very old sea ");
  // The last word is now another one, so the blank typed behind "sea" is not carried over to
  // "lake".
  edit.setText("## Very old lake");
  expect(edit.getText()).toBe("## Very old lake");
});

it("leaves the caret between the words where somebody writes, while others write in the same heading", () => {
  const onText = vi.fn();
  const options = { parent: document.body, text: "Sea salt", name: "Heading", vault: null, noteId: "a", onText };
  const editor = new NodeEditor({ ...options, onKey: () => false, onLeave() {} } as unknown as NodeEditorOptions);
  const { view } = editor;
  // Offset 3 lies right behind "Sea". Ten characters come in before it, so the caret has to land
  // at 13, and what is added at the end must not move it.
  view.dispatch({ selection: { anchor: 3 } });
  editor.setText("Very good Sea salt of old");
  expect(view.state.sliceDoc(0, view.state.selection.main.head)).toBe("Very good Sea");
  // Text set from outside must not come back as typing, or LabelEdit would write it to the note
  // again.
  expect(onText).not.toHaveBeenCalled();
  editor.destroy();
});
