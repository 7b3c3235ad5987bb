import type { KeyboardEvent } from "react";
import { commandKey } from "../../../ui/kit/command-key";
import type { CanvasEditorInternals } from "../contracts/editor";
import { actionOfKey, chooseAction } from "../menus/choose-action";

/** Letters that follow each other faster are words, meant for a card that nobody is writing in. */
const WORD_PAUSE_MS = 400;
/** How long a letter that opens something waits for another one. */
const ALONE_MS = 250;

/** The letters that take up a tool or add something, each pressed by itself. */
class LetterKeys {
  private last = Number.NEGATIVE_INFINITY;
  private takeBack = () => {};

  /** False for a key that types nothing here. */
  press(editor: CanvasEditorInternals, event: KeyboardEvent): boolean {
    const { key, timeStamp, shiftKey } = event;
    const isInWord = timeStamp - this.last < WORD_PAUSE_MS;
    const types = !event.ctrlKey && !event.metaKey && !event.altKey && (key.length === 1 || key === "Backspace");
    // What was typed in error isn't a card.
    if (!types || (key === "Backspace" && !isInWord)) {
      if (key !== "Shift") this.last = Number.NEGATIVE_INFINITY;
      return false;
    }
    this.last = timeStamp;
    if (isInWord) this.takeBack();
    this.takeBack = () => {};
    const action = isInWord || shiftKey ? undefined : actionOfKey(commandKey(event));
    if (action?.tool) {
      const { tool, selectionMode } = editor.view.get();
      chooseAction(editor, action);
      this.takeBack = () => editor.view.set({ tool, selectionMode });
    } else if (key === "/" && action) {
      // No word begins with it: what follows is looked for.
      this.last = Number.NEGATIVE_INFINITY;
      chooseAction(editor, action);
    } else if (action) {
      const timer = setTimeout(() => editor.element() && chooseAction(editor, action), ALONE_MS);
      this.takeBack = () => clearTimeout(timer);
    }
    return true;
  }
}

/** There is one keyboard for all boards. */
export const letterKeys = new LetterKeys();
