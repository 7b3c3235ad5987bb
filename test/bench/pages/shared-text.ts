import * as Y from "yjs";

/** A note's session hands its editor a shared text. */
export function sharedText(text: string): Y.Text {
  const shared = new Y.Doc().getText();
  shared.insert(0, text);
  return shared;
}
