import type { Text } from "@codemirror/state";

/** An edit makes a few new branches of the document's tree; the text of the others is known. */
const texts = new WeakMap<Text, string>();

/** The whole text of a document, put together from what hasn't changed since it was last asked for. */
export function documentText(doc: Text): string {
  let text = texts.get(doc);
  if (text === undefined) {
    // Joined with a sign, the parts are copied only when somebody reads the whole.
    // The smallest parts are joined at once, or whoever reads the whole would walk through every line.
    text = doc.children
      ? doc.children.map(documentText).reduce((all, part) => `${all}\n${part}`)
      : doc.toJSON().join("\n");
    texts.set(doc, text);
  }
  return text;
}
