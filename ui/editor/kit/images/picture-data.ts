import { type Range, StateField, type Text } from "@codemirror/state";
import { Decoration, type DecorationSet, EditorView, WidgetType } from "@codemirror/view";
import { buildElement } from "../../../kit/build-element";
import { documentReading } from "../structure/read-ahead";

/** In characters. */
const LONG_DATA = 5000;
const WRITTEN_PICTURE = /(!\[[^\]]{0,500}\]\(<?data:[^,\s)]{0,200},)([^\s)>]+)/g;

class PictureDataWidget extends WidgetType {
  override toDOM(): HTMLElement {
    return buildElement("span", { class: "cm-foldPlaceholder", text: "…", title: "The picture's data" });
  }
}

const shortened = Decoration.replace({ widget: new PictureDataWidget() });

/**
 * The data of pictures that are written out in the text. The editor draws only a part of a very long line, and leaves
 * room for the rest, unless its state says that this text takes none: the words behind a picture would be far away.
 */
export const pictureData = StateField.define<DecorationSet>({
  create: ({ doc }) => dataOfDocument(doc),
  update(known, transaction) {
    let ranges = known.map(transaction.changes);
    transaction.changes.iterChangedRanges((_fromA, _toA, from, to) => {
      const doc = transaction.newDoc;
      const [filterFrom, filterTo] = [doc.lineAt(from).from, doc.lineAt(to).to];
      let isTouched = to - from > LONG_DATA;
      ranges.between(from, to, () => {
        isTouched = true;
      });
      // Words typed beside a picture don't make us read it again.
      if (!isTouched) return;
      const add = findPictureData(doc, filterFrom, filterTo);
      ranges = ranges.update({ filterFrom, filterTo, filter: () => false, add });
    });
    return ranges;
  },
  provide: (field) => [
    EditorView.decorations.from(field),
    EditorView.atomicRanges.of((view) => view.state.field(field)),
  ],
});

const dataOfDocument = documentReading((doc) => Decoration.set(findPictureData(doc, 0, doc.length)));

function findPictureData(doc: Text, from: number, to: number): Range<Decoration>[] {
  const found: Range<Decoration>[] = [];
  let position = from;
  for (const text of doc.iterRange(from, to)) {
    for (const { 1: lead = "", 2: data = "", index } of text.length > LONG_DATA ? text.matchAll(WRITTEN_PICTURE) : []) {
      const start = position + index + lead.length;
      if (data.length > LONG_DATA) found.push(shortened.range(start, start + data.length));
    }
    position += text.length;
  }
  return found;
}
