import { type HighlightStyle, syntaxTree } from "@codemirror/language";
import { type Extension, Prec, RangeSetBuilder } from "@codemirror/state";
import { Decoration, type DecorationSet, ViewPlugin } from "@codemirror/view";
import { highlightTree } from "@lezer/highlight";
import { DrawnLines } from "../kit/drawn-lines";
import type { TextInView } from "../kit/visible-lines";

const marks = new Map<string, Decoration>();

function markOf(classes: string): Decoration {
  let mark = marks.get(classes);
  if (!mark) {
    mark = Decoration.mark({ class: classes });
    marks.set(classes, mark);
  }
  return mark;
}

/** Gives the parts of the text in view their classes. Typing in a line looks at that line alone. */
export function highlightedText(style: HighlightStyle): Extension {
  const build = ({ state, visibleRanges }: TextInView): DecorationSet => {
    const builder = new RangeSetBuilder<Decoration>();
    for (const { from, to } of visibleRanges) {
      // Asked for the whole tree, it would go through all blocks above.
      const block = syntaxTree(state).cursor();
      for (let isInside = block.childAfter(from); isInside && block.from < to; isInside = block.nextSibling()) {
        const start = block.from;
        const add = (at: number, end: number, classes: string) => builder.add(start + at, start + end, markOf(classes));
        const tree = block.tree ?? block.node.toTree();
        highlightTree(tree, style, add, Math.max(0, from - start), Math.min(block.to, to) - start);
      }
    }
    return builder.finish();
  };
  const plugin = ViewPlugin.define(
    (view) => {
      const lines = new DrawnLines(view, build);
      return {
        lines,
        update(update) {
          const tree = syntaxTree(update.state);
          // Until the parser is there, words keep the looks that they had.
          if (tree.length < update.view.viewport.to && lines.move(update)) return;
          lines.update(update, update.viewportChanged || tree !== syntaxTree(update.startState));
        },
      };
    },
    { decorations: ({ lines }) => lines.decorations },
  );
  return Prec.high(plugin);
}
