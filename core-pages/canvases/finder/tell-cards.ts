import { tellCanvasCards } from "../../../ui/shell/canvas-cards";
import type { CanvasEditorInternals } from "../contracts/editor";
import { instancesReader } from "./finder-results";

/** A drag changes the nodes at every step, and seldom what they stand for. */
const TELL_DELAY_MS = 200;

/** Lets the tree of files mark what lies on the board. The answer ends that. */
export function tellCards(editor: CanvasEditorInternals): () => void {
  const read = instancesReader(editor);
  let timer: ReturnType<typeof setTimeout> | undefined;
  const tell = () => {
    timer = undefined;
    tellCanvasCards(editor, read(editor.nodes()));
  };
  tell();
  const stop = editor.subscribeNodes(() => {
    timer ??= setTimeout(tell, TELL_DELAY_MS);
  });
  return () => {
    stop();
    clearTimeout(timer);
    tellCanvasCards(editor, null);
  };
}
