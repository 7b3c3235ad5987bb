import { type Extension, type Range, StateField, type Text } from "@codemirror/state";
import { Decoration, type DecorationSet, EditorView, WidgetType } from "@codemirror/view";
import { buildElement } from "../../kit/build-element";
import { documentReading } from "./structure/read-ahead";

/** In characters. No shorter line holds anything that would keep the editor busy. */
const LONG_LINE = 5000;

/** What nobody reads in a very long line. */
export interface LongRun {
  /** Finds what stays, and behind it what is folded. */
  readonly pattern: RegExp;
  /** Shorter ones are drawn. */
  readonly least: number;
  readonly title: string;
}

class RunWidget extends WidgetType {
  constructor(private readonly title: string) {
    super();
  }

  override eq(other: RunWidget): boolean {
    return other.title === this.title;
  }

  override toDOM(): HTMLElement {
    return buildElement("span", { class: "cm-foldPlaceholder", text: "…", title: this.title });
  }
}

/**
 * Shows dots in place of such runs. The editor draws only a part of a very long line, and leaves room for the rest, unless its
 * state says that this text takes none.
 */
export function foldLongRuns({ pattern, least, title }: LongRun): Extension {
  const shortened = Decoration.replace({ widget: new RunWidget(title) });
  const find = (doc: Text, from: number, to: number) => {
    const found: Range<Decoration>[] = [];
    let position = from;
    for (const text of doc.iterRange(from, to)) {
      for (const { 1: lead = "", 2: run = "", index } of text.length > LONG_LINE ? text.matchAll(pattern) : []) {
        const start = position + index + lead.length;
        if (run.length > least) found.push(shortened.range(start, start + run.length));
      }
      position += text.length;
    }
    return found;
  };
  const ofDocument = documentReading((doc) => Decoration.set(find(doc, 0, doc.length)));
  return StateField.define<DecorationSet>({
    create: ({ doc }) => ofDocument(doc),
    update(known, transaction) {
      let ranges = known.map(transaction.changes);
      transaction.changes.iterChangedRanges((_fromA, _toA, from, to) => {
        const doc = transaction.newDoc;
        const [filterFrom, filterTo] = [doc.lineAt(from).from, doc.lineAt(to).to];
        let isTouched = to - from > LONG_LINE;
        ranges.between(from, to, () => {
          isTouched = true;
        });
        // Words typed beside a run don't make us read it again.
        if (!isTouched) return;
        const add = find(doc, filterFrom, filterTo);
        ranges = ranges.update({ filterFrom, filterTo, filter: () => false, add });
      });
      return ranges;
    },
    provide: (field) => [
      EditorView.decorations.from(field),
      EditorView.atomicRanges.of((view) => view.state.field(field)),
    ],
  });
}

/** Accents take no room, so that all of them would be in sight. The browser would be busy with them at each key. */
export const manyAccents = foldLongRuns({
  pattern: /(?<!\p{M})(\p{M}{100})(\p{M}+)/gu,
  least: 100,
  title: "More accents",
});
