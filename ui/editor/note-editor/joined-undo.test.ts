// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { Doc } from "yjs";
import { JoinedUndoManager } from "./joined-undo";

function openText(words: string) {
  const text = new Doc().getText();
  text.insert(0, words);
  const manager = new JoinedUndoManager(text, { captureTimeout: 0 });
  manager.canFollow = () => true;
  return { text, manager };
}

it("takes a block back from another text in one step, and moves it again", () => {
  const [source, target] = [openText("One Two"), openText("a ")];
  const read = () => [source.text.toString(), target.text.toString()];
  target.text.insert(2, "Two");
  source.text.delete(4, 3);
  source.manager.join(target.manager);
  source.text.insert(0, "New ");

  target.manager.undo();
  expect(read()).toEqual(["New One Two", "a "]);
  target.manager.redo();
  expect(read()).toEqual(["New One ", "a Two"]);
  source.manager.undo();
  expect(read()).toEqual(["New One Two", "a "]);
  source.manager.redo();

  // Alone, the block would be in neither text.
  source.manager.canFollow = () => false;
  target.manager.undo();
  expect(read()).toEqual(["New One ", "a Two"]);
});
