// @vitest-environment happy-dom
import { EditorView } from "@codemirror/view";
import { expect, it, onTestFinished } from "vitest";
import { Doc } from "yjs";
import { TRANSACTION_ORIGINS } from "../../vault/live/transaction-origins";
import { editSharedText } from "./shared-text";

// Each case gives the text at the start, after the others have written, and after `b` is typed; ‸
// is the caret. The last one starts in front of words, so no line break may be added.
it.each([
  ["an empty line", "One\n‸\nTwo", "One\n‸Milk\nTwo", "One\nb‸\nMilk\nTwo"],
  ["an empty task", "- [ ] ‸", "- [ ] ‸Milk", "- [ ] b‸\n- [ ] Milk"],
  ["a line with words", "One\n‸ham", "One\n‸Milk, ham", "One\nb‸Milk, ham"],
])("begins a line of its own where others have written into %s", (_, start, written, expected) => {
  const ydoc = new Doc();
  const shared = ydoc.getText();
  const [caret, text] = [start.indexOf("‸"), start.replace("‸", "")];
  shared.insert(0, text);
  const view = new EditorView({ doc: text, extensions: editSharedText(shared), selection: { anchor: caret } });
  onTestFinished(() => view.destroy());
  const show = () => {
    const { doc, selection } = view.state;
    return `${doc.sliceString(0, selection.main.head)}‸${doc.sliceString(selection.main.head)}`;
  };
  // Cuts out what the others add. In the first case the caret is 4 and the text has 8 characters,
  // so slice(5, 9) gives "Milk".
  const added = written.slice(caret + 1, written.length - (text.length - caret));
  // One transaction for each character: the state has to last beyond the first, which alone finds
  // the line empty.
  for (const [at, sign] of [...added].entries()) {
    ydoc.transact(() => shared.insert(caret + at, sign), TRANSACTION_ORIGINS.external);
  }
  expect(show()).toBe(written);
  const type = (typed: string) => view.dispatch(view.state.replaceSelection(typed), { userEvent: "input.type" });
  type("b");
  expect(show()).toBe(expected);
  expect(shared.toString()).toBe(view.state.doc.toString());
  // The second character must join the first, not begin yet another line.
  type("c");
  expect(show()).toBe(expected.replace("b", "bc"));
});
