import { foldEffect, unfoldEffect } from "@codemirror/language";
import type { EditorState, Extension } from "@codemirror/state";
import { Decoration, type DecorationSet, type EditorView, WidgetType } from "@codemirror/view";
import { buildElement } from "../../kit/build-element";
import type { FoldRange } from "../kit/contracts/structure";
import { drawLines } from "../kit/drawn-lines";
import { changesLines } from "../kit/hidden-ranges";
import {
  foldedRangeStartsAt,
  indentWidth,
  LIST_LEVEL_WIDTH,
  listItemFoldRange,
  parseListLine,
} from "../kit/structure/list-lines";
import { getStructureIndex } from "../kit/structure/structure-index";
import { type TextInView, visibleLines } from "../kit/visible-lines";
import { DecorationList } from "./decoration-list";
import { LIST_INDENT_STEP } from "./list-indent";

export interface ListAncestor {
  readonly lineNumber: number;
  readonly from: number;
  readonly indentLen: number;
  readonly level: number;
}

/**
 * The items that a line of a list stands below, outermost first. `known` has those of lines above it, by their
 * numbers, and spares the way past thousands of siblings.
 */
export function listAncestors(
  { doc }: EditorState,
  lineNumber: number,
  known?: ReadonlyMap<number, readonly ListAncestor[]>,
): ListAncestor[] {
  const ancestors: ListAncestor[] = [];
  let threshold = parseListLine(doc.line(lineNumber).text)?.indentLen ?? 0;
  for (let number = lineNumber - 1; number >= 1 && threshold > 0; number -= 1) {
    const { from, text } = doc.line(number);
    const width = indentWidth(text);
    const ofSibling = width === threshold && known?.get(number);
    if (ofSibling) return [...ofSibling, ...ancestors];
    // Most lines on the way are deeper, and need no closer look.
    if (width >= threshold || text.trim() === "") continue;
    const above = parseListLine(text);
    if (!above) break;
    ancestors.unshift({ lineNumber: number, from, ...above });
    threshold = above.indentLen;
  }
  return ancestors;
}

/** What folds below the direct children of a list item. */
export function childListFoldRanges(state: EditorState, position: number): FoldRange[] {
  const line = state.doc.lineAt(position);
  const item = parseListLine(line.text);
  if (!item) return [];
  const ranges: FoldRange[] = [];
  let childIndent = Number.POSITIVE_INFINITY;
  for (let number = line.number + 1; number <= state.doc.lines; number += 1) {
    const { from, text } = state.doc.line(number);
    if (text.trim() === "") continue;
    if (indentWidth(text) <= item.indentLen) break;
    const child = parseListLine(text);
    if (!child || child.indentLen > childIndent) continue;
    childIndent = child.indentLen;
    const range = listItemFoldRange(state, from);
    if (range) ranges.push(range);
  }
  return ranges;
}

/** Folds everything below an item's children, or unfolds it when all of it is folded. */
function toggleChildBullets(view: EditorView, lineNumber: number): void {
  if (lineNumber > view.state.doc.lines) return;
  const itemFrom = view.state.doc.line(lineNumber).from;
  const ranges = childListFoldRanges(view.state, itemFrom);
  const own = ranges.length === 0 ? listItemFoldRange(view.state, itemFrom) : null;
  const all = own ? [own] : ranges;
  const open = all.filter(({ from }) => !foldedRangeStartsAt(view.state, from));
  const effects =
    open.length > 0 ? open.map((range) => foldEffect.of(range)) : all.map((range) => unfoldEffect.of(range));
  if (effects.length > 0) view.dispatch({ effects });
}

/** Knows its items by their lines, which stay the same while somebody types in one. */
class ListGuidesWidget extends WidgetType {
  private readonly key: string;

  constructor(readonly ancestors: readonly ListAncestor[]) {
    super();
    this.key = ancestors.map(({ lineNumber, indentLen }) => `${lineNumber}:${indentLen}`).join("|");
  }

  override eq(other: ListGuidesWidget): boolean {
    return this.key === other.key;
  }

  override toDOM(view: EditorView): HTMLElement {
    const guides = this.ancestors.map(({ lineNumber, indentLen }) => {
      const highlight = (on: boolean) => {
        const { line } = hit.dataset;
        for (const guide of view.contentDOM.querySelectorAll(`.cm-list-guide-hit[data-line="${line}"]`)) {
          guide.classList.toggle("is-active", on);
        }
      };
      const hit = buildElement(
        "span",
        {
          class: "cm-list-guide-hit",
          title: "Toggle child bullets",
          "aria-label": "Toggle child bullets",
          role: "button",
          "data-line": lineNumber,
          onMousedown: (event) => {
            if (event.button !== 0) return;
            event.preventDefault();
            event.stopPropagation();
            toggleChildBullets(view, Number(hit.dataset.line));
          },
          onPointerenter: () => highlight(true),
          onPointerleave: () => highlight(false),
        },
        buildElement("span", { class: "cm-list-guide-line" }),
      );
      hit.style.insetInlineStart = `${(indentLen / LIST_LEVEL_WIDTH) * LIST_INDENT_STEP}em`;
      return hit;
    });
    return buildElement("span", { class: "cm-list-guides", "data-levels": this.levels }, guides);
  }

  /** A new line above the list moves its items: what is drawn stays, and learns where its items are now. */
  override updateDOM(element: HTMLElement): boolean {
    if (element.dataset.levels !== this.levels) return false;
    this.ancestors.forEach(({ lineNumber }, index) => {
      (element.children[index] as HTMLElement).dataset.line = String(lineNumber);
    });
    return true;
  }

  private get levels(): string {
    return this.ancestors.map(({ indentLen }) => indentLen).join();
  }

  override ignoreEvent(): boolean {
    return false;
  }
}

function buildListGuides(view: TextInView): DecorationSet {
  const { state } = view;
  const { fenced } = getStructureIndex(state);
  const list = new DecorationList();
  const known = new Map<number, readonly ListAncestor[]>();
  for (const line of visibleLines(view)) {
    // Items of other kinds keep their blanks, and so have no place for the lines.
    if (fenced[line.number - 1] || !/^\s+(?:-|\d{1,9}[.)]) /.test(line.text)) continue;
    const ancestors = listAncestors(state, line.number, known);
    known.set(line.number, ancestors);
    if (ancestors.length === 0) continue;
    list.add(line.from, line.from, Decoration.widget({ widget: new ListGuidesWidget(ancestors), side: -1 }));
  }
  return list.finish();
}

/** Lines down the levels of a list. A press on one folds what stands below its item's children. */
export const listGuides: Extension = drawLines(buildListGuides, changesLines);
