// @vitest-environment happy-dom
import { EditorView } from "@codemirror/view";
import { expect, it, onTestFinished, vi } from "vitest";
import { Doc } from "yjs";
import { TRANSACTION_ORIGINS } from "../../vault/live/transaction-origins";
import { editSharedText } from "./shared-text";

it("draws what others write in a line once the word that is composed there is finished", async () => {
  const ydoc = new Doc();
  const shared = ydoc.getText();
  shared.insert(0, "Hello my friend\nLast");
  // The caret at 15 is at the end of "Hello my friend", which makes the first line the composed
  // one.
  const view = new EditorView({
    doc: shared.toString(),
    extensions: editSharedText(shared),
    selection: { anchor: 15 },
  });
  onTestFinished(() => view.destroy());
  // No input method runs here, so the view is only told that one does.
  const composing = vi.spyOn(view, "composing", "get").mockReturnValue(true);
  const write = (at: number, words: string) =>
    ydoc.transact(() => shared.insert(at, words), TRANSACTION_ORIGINS.external);
  const compose = (from: number, to: number, insert: string) =>
    view.dispatch({ changes: { from, to, insert }, userEvent: "input.type.compose" });

  write(shared.length, "!");
  expect(view.state.doc.toString(), "another line").toBe("Hello my friend\nLast!");
  compose(15, 15, "に");
  write(5, " there,");
  // Offsets are the editor's, which lacks the 7 characters held back: its 15 is 22 in the shared
  // text, and 28 after "Well: " is written.
  compose(15, 16, "にほん");
  write(0, "Well: ");
  compose(15, 18, "日本");
  expect(view.state.doc.toString()).toBe("Hello my friend日本\nLast!");
  expect(shared.toString()).toBe("Well: Hello there, my friend日本\nLast!");
  // Has to come before the event, as held changes aren't drawn while the view is composing.
  composing.mockReturnValue(false);
  view.contentDOM.dispatchEvent(new Event("compositionend"));
  // Polled, because drawing waits for a timeout after the event.
  await expect.poll(() => view.state.doc.toString()).toBe(shared.toString());
});
