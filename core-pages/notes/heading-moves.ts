import { setStructureLevel } from "../../ui/editor/kit/view-effects";
import { describeColumnsStructure } from "../../ui/editor/note-editor/blocks/columns-structure";
import type { EditorPane } from "../../ui/editor/pane/contracts";
import type { HeadingMoves } from "../../ui/editor/pane/table-of-contents";
import { showToast } from "../../ui/kit/toast";
import { withMovableSections } from "../../ui/mindmap/commands/column-limits";
import { moveHeadingSections } from "../../ui/mindmap/commands/move-sections";
import { parseMindmapSource } from "../../ui/mindmap/source/parse-source";
import {
  type HeadingOutlineNode,
  parseAtxHeadingLine,
  parseBulletedHeading,
  rewriteHeadingLevel,
  scanFencesAndHeadings,
} from "../../ui/note/text/headings";

const DEEPEST_LEVEL = 6;

/** What the contents of a note can do with its headings. Each change is one step of the editor's undo. */
export function createHeadingMoves(getPane: () => EditorPane): HeadingMoves {
  const edit = (headings: readonly HeadingOutlineNode[], change: (text: string) => string | null): boolean => {
    const pane = getPane();
    const editor = pane.getEditor();
    // Also in reading mode, when only the text can't be changed.
    if (editor?.getView().state.readOnly) {
      showToast({ message: "This note is only for reading now, so its headings stay where they are." });
      return false;
    }
    const text = editor?.getContent();
    if (text !== undefined && !hasHeadings(text, headings)) {
      showToast({ message: "The note has changed meanwhile, so its headings stay where they are." });
      pane.refresh();
      return false;
    }
    const next = text === undefined ? null : change(text);
    if (!editor || next === null || next === text) return false;
    editor.setContent(next, { preserveHeadingFolds: true, minimalChange: true });
    pane.refresh();
    return true;
  };

  return {
    // The text shows the same headings as the list.
    onFoldLevel: (level) =>
      getPane()
        .getEditor()
        ?.getView()
        .dispatch({ effects: setStructureLevel.of(level) }),
    onMoveHeadings: (sources, target, placement) =>
      edit([...sources, target], (text) => {
        const lines = sources.map(({ lineStart }) => lineStart);
        const moved = moveHeadingSections(withMovableSections(parseMindmapSource(text, 0)), {
          sources: lines,
          target: target.lineStart,
          placement,
        });
        if (!("reason" in moved)) {
          if (countTornColumns(moved.content) <= countTornColumns(text)) return moved.content;
          showToast({ message: "Columns can't stand in other columns." });
          return null;
        }
        if (moved.reason === "over-depth") showToast({ message: "That move would place a heading below H6." });
        return null;
      }),
    onShiftHeading: (heading, step) => edit([heading], (text) => shiftHeadingLevels(text, heading, step)),
  };
}

const countTornColumns = (text: string) => describeColumnsStructure(text).diagnostics.length;

/** Whether headings that were listed are still in their lines. A drag takes its time, and others write meanwhile. */
function hasHeadings(text: string, headings: readonly HeadingOutlineNode[]): boolean {
  const lines = text.split("\n");
  return headings.every(({ lineStart, text: heading }) => {
    const line = lines[lineStart] ?? "";
    return (parseAtxHeadingLine(line) ?? parseBulletedHeading(line))?.text === heading;
  });
}

/** Raises or lowers a heading with all below it. Null when the heading itself can't go there. */
export function shiftHeadingLevels(
  text: string,
  { level, lineStart }: { readonly level: number; readonly lineStart: number },
  step: 1 | -1,
): string | null {
  if (level + step < 1 || level + step > DEEPEST_LEVEL) return null;
  const lines = text.split("\n");
  // Comments in code begin like headings.
  const { headings } = scanFencesAndHeadings(lines);
  const below = headings.filter((heading) => heading.lineStart >= lineStart);
  const end = below.find((heading) => heading.lineStart > lineStart && heading.level <= level)?.lineStart;
  for (const heading of below) {
    if (end !== undefined && heading.lineStart >= end) break;
    const shifted = Math.min(Math.max(heading.level + step, 1), DEEPEST_LEVEL);
    lines[heading.lineStart] = rewriteHeadingLevel(lines[heading.lineStart]!, shifted) ?? lines[heading.lineStart]!;
  }
  return lines.join("\n");
}
