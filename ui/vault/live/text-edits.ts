import type * as Y from "yjs";
import type { TextEdit } from "../../note/text/diff-text";

/** To be called in a transaction, or every edit is a change of its own. */
export function applyTextEdits(text: Y.Text, edits: readonly TextEdit[]): void {
  // From the end, so that the positions of those before stay true.
  for (const { position, removed, inserted } of [...edits].reverse()) {
    if (removed !== "") text.delete(position, removed.length);
    if (inserted !== "") text.insert(position, inserted);
  }
}
