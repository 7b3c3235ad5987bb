/*
 * Carries out what the outline offers for a heading or block: folding, selecting, going to the
 * source and moving it elsewhere in the note. Folding asks the structure helpers for a range,
 * compares it with the ranges folded now and dispatches the matching effect. The menu wraps the
 * same actions in entries that do nothing once the text has changed. A move goes through a dialog,
 * and its offsets are used only if the document is still the one the dialog was opened on.
 */
import { foldEffect, unfoldEffect } from "@codemirror/language";
import type { StateEffect } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { buildElement } from "../../../kit/build-element";
import { showConfirmDialog } from "../../../kit/dialogs";
import { type MenuEntry, openMenu } from "../../../kit/menu";
import { createNumberInput, numberIn } from "../../../kit/number-input";
import type { PopoverAnchor } from "../../../kit/popover";
import { showToast } from "../../../kit/toast";
import { applySameDocumentMove, type BlockMoveIntent, planBlockMove } from "../../kit/commands/block-move";
import { blockRangeAtLine } from "../../kit/commands/block-ranges";
import type { FoldRange } from "../../kit/contracts/structure";
import { listFoldedRanges, revealPosition } from "../../kit/hidden-ranges";
import { headingFoldRange, sectionFoldRange } from "../../kit/structure/heading-fold-range";
import { listItemFoldRange } from "../../kit/structure/list-lines";
import { getStructureIndex } from "../../kit/structure/structure-index";
import { focusLine } from "../../kit/view-effects";
import { lastHeadingAt, type OutlineRow } from "./outline-rows";

const PREVIEW_LENGTH = 160;
const SOURCE_MARGIN_PX = 40;

/**
 * Headings are missing here because their label is made from level and text. A kind without an
 * entry is called "Block".
 */
const KIND_LABELS: Readonly<Record<string, string>> = {
  paragraph: "Paragraph",
  "list-item": "List item",
  quote: "Quote",
  callout: "Callout",
  code: "Code",
  table: "Table",
  blank: "Empty line",
};

/** Folds what stands directly below a heading; once all of it is folded, unfolds it. */
export function toggleHeadingChildren(view: EditorView, headingIndex: number): boolean {
  const { state } = view;
  const { headings, fenced } = getStructureIndex(state);
  const heading = headings[headingIndex];
  if (!heading) return false;
  // Only direct children count. A heading two levels down is folded along with its parent's
  // section.
  const below = headings.filter(({ parentIndex }) => parentIndex === headingIndex);
  const ranges: FoldRange[] = below.flatMap((child) => sectionFoldRange(state, child) ?? []);
  // These lines count from 0 and `bodyEnd` is inclusive, while `doc.line` counts from 1, hence the
  // `+ 1` below.
  for (let line = heading.lineStart + 1; line <= heading.bodyEnd; line += 1) {
    const { from, text } = state.doc.line(line + 1);
    // Only items at the left margin are taken, since indented ones vanish with the item above
    // them. Lines in a code fence may look like items and are passed over.
    const range = /^\S/.test(text) && !fenced[line] ? listItemFoldRange(state, from) : null;
    if (range) ranges.push(range);
  }
  ranges.sort((a, b) => a.from - b.from);
  const folded = listFoldedRanges(state);
  // Compared by start alone, so a fold is still found when its end differs from the range computed
  // now. Unfolding needs the stored range, because the effect removes only a fold with the same
  // start and end.
  const foldedAt = ({ from }: FoldRange) => folded.find((range) => range.from === from);
  // With three ranges of which one is folded, the first press folds the other two and the next
  // press unfolds all three.
  const open = ranges.filter((range) => !foldedAt(range));
  const effects: StateEffect<unknown>[] =
    open.length > 0
      ? open.map((range) => foldEffect.of(range))
      : ranges.flatMap((range) => unfoldEffect.of(foldedAt(range)!));
  if (effects.length === 0) return false;
  view.dispatch({ effects });
  return true;
}

export function toggleRowFold(view: EditorView, { from }: OutlineRow): boolean {
  // Returns false for a row that has no fold range, on which the pointer code selects the row
  // instead.
  const range = headingFoldRange(view.state, from) ?? listItemFoldRange(view.state, from);
  if (!range) return false;
  const folded = listFoldedRanges(view.state).find((other) => other.from === range.from);
  view.dispatch({ effects: folded ? unfoldEffect.of(folded) : foldEffect.of(range) });
  return true;
}

export function selectRow(view: EditorView, { from, to }: OutlineRow): void {
  view.dispatch({ selection: { anchor: from, head: to }, userEvent: "select" });
  view.focus();
}

export function openOutlineMenu(view: EditorView, row: OutlineRow, anchor: PopoverAnchor): void {
  openMenu({ anchor, label: outlineMenuLabel(view, row), entries: outlineMenuItems(view, row) });
}

function outlineMenuItems(view: EditorView, row: OutlineRow): readonly MenuEntry[] {
  // A document is immutable and an edit makes a new one, so comparing by identity tells whether
  // `row` still fits. Moving the caret or folding keeps the same document.
  const { doc } = view.state;
  const item = (label: string, run: () => void): MenuEntry => ({
    label,
    onSelect() {
      // The row says nothing of another text.
      if (view.dom.isConnected && view.state.doc === doc) run();
    },
  });
  // The label is settled when the menu opens; the action looks up the fold state again when it
  // runs.
  const range = row.kind === "heading" ? headingFoldRange(view.state, row.from) : null;
  const isFolded = range !== null && listFoldedRanges(view.state).some(({ from }) => from === range.from);
  return [
    ...(row.kind === "heading"
      ? [
          item("Zoom to section", () => view.dispatch({ effects: focusLine.of({ lineNumber: row.lineStart }) })),
          ...(range ? [item(isFolded ? "Expand section" : "Collapse section", () => toggleRowFold(view, row))] : []),
        ]
      : []),
    ...(view.state.readOnly ? [] : [item("Move block…", () => void showMoveBlockDialog(view, row))]),
    item("Go to source", () => {
      revealPosition(view, row.from);
      view.dispatch({
        selection: { anchor: row.from },
        effects: EditorView.scrollIntoView(row.from, { y: "nearest", yMargin: SOURCE_MARGIN_PX }),
        userEvent: "select",
      });
      view.focus();
    }),
    item("Select block", () => selectRow(view, row)),
  ];
}

function outlineMenuLabel({ state }: EditorView, { kind, lineStart, headingIndex }: OutlineRow): string {
  const { headings } = getStructureIndex(state);
  // Compared with undefined, since the first heading has index 0.
  if (headingIndex !== undefined) {
    const { level, text } = headings[headingIndex]!;
    return `Heading level ${level}: ${text || "untitled"}`;
  }
  const above = lastHeadingAt(headings, lineStart);
  const name = KIND_LABELS[kind] ?? "Block";
  return above ? `${name} under ${above.text || "an untitled heading"}` : `${name} before the first heading`;
}

async function showMoveBlockDialog(view: EditorView, row: OutlineRow): Promise<void> {
  // Kept for the whole dialog: line numbers are resolved against this document, and it is compared
  // with the current one after the wait.
  const { doc } = view.state;
  const line = createNumberInput(
    { value: row.lineStart + 1, min: 1, max: doc.lines },
    { class: "kit-input", onInput: showPreview },
  );
  const placement = buildElement(
    "select",
    { class: "kit-input" },
    buildElement("option", { value: "before", text: "Before block" }),
    buildElement("option", { value: "after", text: "After block" }),
    buildElement("option", { value: "child", text: "As list child" }),
  );
  const preview = buildElement("p", { class: "outline-move-preview", role: "status" });
  // Reads the input anew at each call. Empty, fractional and out-of-range numbers give null,
  // because `doc.line` throws for a line that does not exist.
  const destination = () => {
    const number = numberIn(line);
    return number !== null && Number.isInteger(number) && number >= 1 && number <= doc.lines ? doc.line(number) : null;
  };
  function showPreview(): void {
    // An empty destination line shows an empty preview; the hint appears only when there is no
    // valid line.
    preview.textContent = destination()?.text.slice(0, PREVIEW_LENGTH) ?? "Choose a line in this note.";
  }
  showPreview();
  const isConfirmed = await showConfirmDialog({
    heading: "Move block",
    message: "Choose a destination in this note. List child placement is available between list items.",
    bodyNode: buildElement(
      "div",
      { class: "outline-move-dialog" },
      buildElement("label", {}, "Destination line ", line),
      buildElement("label", {}, " Placement ", placement),
      preview,
    ),
    confirmText: "Move",
    cancelText: "Cancel",
  });
  if (!isConfirmed || !view.dom.isConnected) return;
  // Both `row.from` and the target are offsets into the old text and would point at other blocks
  // after an edit.
  if (view.state.doc !== doc) {
    showToast({ message: "The note changed meanwhile. The block is where it was." });
    return;
  }
  const target = destination();
  if (!target || !moveBlock(view, row.from, target.from, placement.value as BlockMoveIntent)) {
    showToast({ message: "This block cannot be moved to that destination." });
  }
}

function moveBlock(view: EditorView, from: number, targetLineFrom: number, intent: BlockMoveIntent): boolean {
  const { state } = view;
  // Asked again here, since the editor may have become read-only while the dialog was open.
  if (state.readOnly) return false;
  const plan = planBlockMove({
    sourceState: state,
    sourceRange: blockRangeAtLine(state, from),
    targetLineFrom,
    intent,
  });
  // A plan that changes nothing is not applied, and the null changes then lead to the return
  // below.
  const { changed, changes, movedTextStart } = plan.changed
    ? applySameDocumentMove(state, plan)
    : { changed: false, changes: null, movedTextStart: null };
  if (!changed || !changes) return false;
  // The anchor is a position in the text after the move, as CodeMirror reads a selection given
  // along with changes.
  view.dispatch({ changes, selection: { anchor: movedTextStart ?? 0 }, scrollIntoView: true, userEvent: "move.drag" });
  // A transaction filter can drop the changes, so success is judged by the document and not by the
  // dispatch.
  return view.state.doc !== state.doc;
}
