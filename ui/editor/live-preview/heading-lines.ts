/*
 * Walks the lines in view and gives each one at most one treatment. Lines in fenced code get none,
 * headings known to the structure index get a line class by level, and of the rest, list items
 * that read as headings get a line class and a mark on their text.
 */
import { Decoration, type DecorationSet } from "@codemirror/view";
import { parseBulletedHeading } from "../../note/text/headings";
import { getStructureIndex } from "../kit/structure/structure-index";
import { type TextInView, visibleLines } from "../kit/visible-lines";
import { DecorationList, lineClass } from "./decoration-list";

const headingText = [1, 2, 3, 4, 5, 6].map((level) =>
  Decoration.mark({ class: `cm-text-heading cm-text-heading-${level}` }),
);

/** Gives headings their room, and list items that are headings their looks. */
export function buildHeadingLineDecorations(view: TextInView): DecorationSet {
  const list = new DecorationList();
  const { levelByLineNumber, fenced } = getStructureIndex(view.state);
  for (const line of visibleLines(view)) {
    // Line numbers start at 1 and this array at 0, hence the shift.
    if (fenced[line.number - 1]) continue;
    const level = levelByLineNumber.get(line.number);
    if (level) {
      const above = levelByLineNumber.get(line.number - 1);
      const follows = above !== undefined && above < level;
      const place = follows ? " cm-heading-line-below-parent" : "";
      list.add(line.from, line.from, lineClass(`cm-heading-line cm-heading-line-${level}${place}`));
      continue;
    }
    const bulleted = line.text.includes("#") ? parseBulletedHeading(line.text) : null;
    if (!bulleted?.text) continue;
    list.add(line.from, line.from, lineClass(`cm-bulleted-heading-line cm-heading-line-${bulleted.level}`));
    list.add(line.from + line.text.indexOf("#"), line.to, headingText[bulleted.level - 1]!);
  }
  return list.finish();
}
