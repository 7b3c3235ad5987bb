import type { Extension, Range } from "@codemirror/state";
import { Decoration, type DecorationSet, EditorView, ViewPlugin, type ViewUpdate } from "@codemirror/view";
import { parseBulletedHeading } from "../../note/text/headings";
import { isRule } from "../../note/text/line-start";
import { changesLines } from "../kit/hidden-ranges";
import { parseQuotePrefix } from "../kit/markdown/callouts";
import { parseListLine } from "../kit/structure/list-lines";
import { getStructureIndex } from "../kit/structure/structure-index";
import { type TextInView, visibleLines } from "../kit/visible-lines";
import { lineClass } from "./decoration-list";

/** Around the words alone: what folds the section in front of them isn't part of its name. */
const HEADINGS = [1, 2, 3, 4, 5, 6].map((level) =>
  Decoration.mark({ attributes: { role: "heading", "aria-level": String(level) } }),
);

const quote = Decoration.line({ attributes: { role: "blockquote" } });

/**
 * Items need no list around them as long as they have no role: the browser takes them for what their style says. An
 * element around several lines would be in the way of typing.
 */
const item = lineClass("cm-list-item");

interface ToldText {
  readonly lines: DecorationSet;
  readonly headings: DecorationSet;
}

function readLines(view: TextInView): ToldText {
  const { levelByLineNumber, fenced } = getStructureIndex(view.state);
  const lines: Range<Decoration>[] = [];
  const headings: Range<Decoration>[] = [];
  for (const { number, from, to, text } of visibleLines(view)) {
    if (fenced[number - 1]) continue;
    const level = levelByLineNumber.get(number);
    if (level) headings.push(HEADINGS[level - 1]!.range(from, to));
    else if (parseQuotePrefix(text)) lines.push(quote.range(from));
    else if (parseListLine(text) && !isRule(text)) {
      lines.push(item.range(from));
      const heading = text.includes("#") ? parseBulletedHeading(text) : null;
      if (heading?.text) headings.push(HEADINGS[heading.level - 1]!.range(from + text.indexOf("#"), to));
    }
  }
  return { lines: Decoration.set(lines), headings: Decoration.set(headings) };
}

const toldText = ViewPlugin.define(
  (view) => {
    const plugin = {
      text: readLines(view),
      update(update: ViewUpdate) {
        if (changesLines(update)) plugin.text = readLines(update.view);
      },
    };
    return plugin;
  },
  { decorations: ({ text }) => text.lines },
);

/** Tells screen readers what the lines in view are: headings with their level, quotes and items of lists. */
export const toldLines: Extension = [
  toldText,
  EditorView.outerDecorations.of((view) => view.plugin(toldText)?.text.headings ?? Decoration.none),
];
