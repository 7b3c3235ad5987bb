// @vitest-environment happy-dom
import { EditorState, StateField } from "@codemirror/state";
import { Decoration, EditorView, WidgetType } from "@codemirror/view";
import { expect, it } from "vitest";
import { writtenElsewhere } from "../note-editor/own-line";
import { lasting, lastingWidgets } from "./lasting-widgets";

/** A field in place of each line that begins with "#". */
class Field extends WidgetType {
  constructor(readonly text: string) {
    super();
  }

  /**
   * Fields with the same text are equal, so the editor alone could not tell two "#x" lines apart.
   */
  override eq(other: Field): boolean {
    return other.text === this.text;
  }

  override toDOM(): HTMLElement {
    return document.createElement("input");
  }
}

function drawFields({ doc }: EditorState) {
  const lines = Array.from({ length: doc.lines }, (_, index) => doc.line(index + 1));
  return Decoration.set(
    lines
      .filter(({ text }) => text.startsWith("#"))
      .map(({ from, to, text }) =>
        Decoration.replace({ widget: lasting(new Field(text)), block: true }).range(from, to),
      ),
  );
}

/**
 * Block decorations that replace lines have to come from a state field, because they affect the
 * layout of the whole text.
 */
const fields = StateField.define({
  create: drawFields,
  // Each transaction makes new widget objects, so an input survives only if its element is handed
  // on.
  update: (_, { state }) => drawFields(state),
  provide: (field) => EditorView.decorations.from(field),
});

/**
 * Reads a text in which "+…+" comes in and "-…-" goes. Somebody writes in the field behind "[", which stands behind "]"
 * afterwards.
 */
function readChange(marked: string) {
  // All positions refer to the text before the change, as one set of changes expects.
  const changes: { from: number; to?: number; insert?: string }[] = [];
  let [before, after] = ["", ""];
  // Without a "]" the expected place stays -1, which stands for a field that goes.
  let [used, expected] = [-1, -1];
  // The capturing group keeps the marked pieces in the result. "a\n+new\n+[]#x\nb" gives
  // "a\n#x\nb" before, an insertion at 2, the field in use at 2 and expected at 6.
  for (const sign of marked.split(/([+-][^+-]*[+-]|[[\]])/)) {
    const text = sign.replace(/[[\]+-]/g, "");
    if (sign.includes("[")) used = before.length;
    // A "]" within an inserted piece adds the characters before it, less the plus sign: in
    // "+z\n]#x+" it has index 3, which adds 2.
    if (sign.includes("]")) expected = after.length + (sign.length > 1 ? sign.indexOf("]") - 1 : 0);
    if (sign.startsWith("+")) changes.push({ from: before.length, insert: text });
    else before += text;
    // The removed text has been added to the old one by now, so its start is counted back from the
    // end.
    if (sign.startsWith("-")) changes.push({ from: before.length - text.length, to: before.length });
    else after += text;
  }
  return { before, changes, used, expected };
}

it.each([
  ["a line comes in above", "a\n+new\n+[]#x\nb"],
  ["lines come in on both sides", "a\n+new\n+[]#x+\nnew+\nb"],
  ["the equal one above goes", "a\n-#x\n-c\n+new\n+[]#x\nb"],
  ["another one above goes", "a\n-#y\n-c\n+new\n+[]#x\nb"],
  ["lines come in above it and an equal one", "a\n+new\n+[]#x\nc\n+new\n+#x\nb"],
  ["an equal one comes in above", "a\n+#x\n+[]#x\nb"],
  ["another one comes in that begins alike", "a\n[#x+z\n]#x+y\nb"],
  ["it goes itself, and a line comes in above an equal one", "a\n-[#x\n-c\n+new\n+#x\nb"],
])("leaves the field in which somebody writes at its place as %s", async (_, marked) => {
  const { before, changes, used, expected } = readChange(marked);
  // The editor has to be in the document, or its inputs could not take the focus.
  const parent = document.body.appendChild(document.createElement("div"));
  const state = EditorState.create({ doc: before, extensions: [fields, lastingWidgets] });
  const view = new EditorView({ parent, state });
  const fieldAt = (position: number) =>
    [...view.contentDOM.querySelectorAll("input")].find((input) => view.posAtDOM(input) === position);
  const field = fieldAt(used)!;
  field.focus();
  // The annotation marks the change as made by others. Without it the loss of a field would bring
  // no message.
  view.dispatch({ changes, annotations: writtenElsewhere.of(true) });
  expect(fieldAt(expected)).toBe(expected < 0 ? undefined : field);
  // The very same element must still be connected and focused; an equal new one would not do.
  expect(document.activeElement === field && field.isConnected).toBe(expected >= 0);
  expect(document.body.textContent?.includes("gone from this note")).toBe(expected < 0);
  // Whoever types on without looking does so in the text.
  await Promise.resolve();
  // The focus returns to the text in a microtask, hence the wait before this.
  expect(view.hasFocus).toBe(expected < 0);
  view.destroy();
});
