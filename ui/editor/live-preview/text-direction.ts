import { type EditorState, type Extension, StateField } from "@codemirror/state";
import { Decoration, type DecorationSet, EditorView } from "@codemirror/view";
import { drawLines } from "../kit/drawn-lines";
import { changesLines } from "../kit/hidden-ranges";
import { wordsFrom } from "../kit/markdown/line-words";
import { documentReading } from "../kit/structure/read-ahead";
import { getStructureIndex } from "../kit/structure/structure-index";
import { type TextInView, visibleLines } from "../kit/visible-lines";
import { DecorationList } from "./decoration-list";

/** Hebrew, Arabic and the other scripts that are written from right to left. */
const RIGHT_TO_LEFT = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]/;
/** The name of an embedded file says nothing about what is shown of it. */
const BEGINS_AT_RIGHT = /^(?!!\[)\P{L}*[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]/u;

const line = Decoration.line({ attributes: { dir: "rtl" } });

const directionsOfDocument = documentReading((doc) => ({
  holdsBoth: [...doc.iter()].some((part) => RIGHT_TO_LEFT.test(part)),
}));

/** Asking each line for its direction costs a look at the page, which most texts never need. */
const holdsBoth = StateField.define<boolean>({
  create: ({ doc }) => directionsOfDocument(doc).holdsBoth,
  update(known, { changes, docChanged }) {
    let holds = known;
    if (docChanged && !holds) {
      changes.iterChanges((_fromA, _toA, _fromB, _toB, inserted) => {
        holds ||= RIGHT_TO_LEFT.test(inserted.toString());
      });
    }
    return holds;
  },
  provide: (field) => EditorView.perLineTextDirection.from(field),
});

/** As on any page, the first letter of a line tells from which side it is read. Code never changes sides. */
function buildDirections(view: TextInView): DecorationSet {
  if (!view.state.field(holdsBoth)) return Decoration.none;
  const list = new DecorationList();
  for (const { number, from, text } of visibleLines(view)) {
    if (isCode(view.state, number) || !BEGINS_AT_RIGHT.test(text.slice(wordsFrom(text)))) continue;
    list.add(from, from, line);
  }
  return list.finish();
}

function isCode(state: EditorState, number: number): boolean {
  return getStructureIndex(state).fenced[number - 1] === 1;
}

/** Lets the lines of Hebrew, Arabic and other such texts begin at the right. */
export const textDirection: Extension = [holdsBoth, drawLines(buildDirections, changesLines)];
