import { foldEffect, unfoldEffect } from "@codemirror/language";
import { EditorState, type Extension, type StateEffect, type TransactionSpec } from "@codemirror/state";
import { type Command, Decoration, type DecorationSet, type EditorView, WidgetType } from "@codemirror/view";
import { buildElement } from "../../../kit/build-element";
import { createIcon } from "../../../kit/icons";
import { headingPlainText } from "../../../note/text/heading-plain-text";
import { withoutLineStart } from "../../../note/text/line-start";
import type { FoldRange } from "../contracts/structure";
import type { TextRange } from "../contracts/view-modes";
import { drawLines } from "../drawn-lines";
import { bindEditorKeys } from "../editor-keys";
import { changesLines, listFoldedRanges } from "../hidden-ranges";
import { headingAtLine, headingFoldRange } from "../structure/heading-fold-range";
import { foldedRangeStartsAt, hasDeeperLines, listItemFoldRange, parseListLine } from "../structure/list-lines";
import { getStructureIndex } from "../structure/structure-index";
import { hideStructureRange, revealStructureRange } from "../view-effects";
import { type TextInView, visibleLines } from "../visible-lines";
import { dispatchKeepingScroll } from "./scroll-host";
import { getStructureToggleState, isStructureModeOn, structureModeField } from "./structure-mode";
import type { StructureToggleState } from "./structure-units";
import { bindToggleActivation } from "./toggle-activation";
import "./view-modes.css";

type FoldState = StructureToggleState["state"];

/** Tells apart the marks of a note, which all say the same to who sees where they stand. */
function nameToggle(toggle: HTMLElement, section: string): void {
  toggle.setAttribute("aria-label", `${toggle.title}: ${headingPlainText(section)}`);
}

/**
 * Folds the section of the heading that it stands in front of. It knows nothing of positions: those it looks up
 * when it is pressed, so that typing above or below leaves it as it is.
 */
export class HeadingFoldToggle extends WidgetType {
  constructor(
    readonly state: FoldState,
    readonly nativeFolded: boolean,
    /** Structure mode has a say in what shows below the heading. */
    readonly structureMode: boolean,
    /** The words of the heading. */
    readonly section: string,
  ) {
    super();
  }

  override eq(other: HeadingFoldToggle): boolean {
    return this.looksLike(other) && other.section === this.section;
  }

  private looksLike({ state, nativeFolded, structureMode }: HeadingFoldToggle): boolean {
    return state === this.state && nativeFolded === this.nativeFolded && structureMode === this.structureMode;
  }

  override updateDOM(toggle: HTMLElement, _view: EditorView, from: this): boolean {
    if (!this.looksLike(from)) return false;
    nameToggle(toggle, this.section);
    return true;
  }

  override toDOM(view: EditorView): HTMLElement {
    const { state, nativeFolded, structureMode } = this;
    const sectionTitle = nativeFolded ? "Expand section" : "Collapse section";
    const title = state === "partial" && !nativeFolded ? "Show hidden content" : sectionTitle;
    const toggle = buildElement(
      "span",
      {
        class: [
          "cm-fold-toggle",
          state === "collapsed" && "cm-fold-toggle-folded",
          structureMode && "cm-fold-toggle-structure",
          `cm-fold-toggle-${state}`,
        ]
          .filter(Boolean)
          .join(" "),
        role: "button",
        title,
        "aria-expanded": String(state === "expanded"),
      },
      [createIcon("chevron-down", 14)],
    );
    nameToggle(toggle, this.section);
    bindToggleActivation(toggle, () => toggleSection(view, view.posAtDOM(toggle)));
    return toggle;
  }

  override ignoreEvent(): boolean {
    return true;
  }
}

/** Folds the deeper lines below the line that it stands in front of. */
export class IndentFoldToggle extends WidgetType {
  constructor(
    readonly folded: boolean,
    /** The words of the line. */
    readonly section: string,
  ) {
    super();
  }

  override eq({ folded, section }: IndentFoldToggle): boolean {
    return folded === this.folded && section === this.section;
  }

  override updateDOM(toggle: HTMLElement, _view: EditorView, from: this): boolean {
    if (from.folded !== this.folded) return false;
    nameToggle(toggle, this.section);
    return true;
  }

  override toDOM(view: EditorView): HTMLElement {
    const title = this.folded ? "Expand section" : "Collapse section";
    const toggle = buildElement("span", {
      class: `kit-glyph cm-indent-fold-toggle${this.folded ? " cm-indent-fold-folded" : ""}`,
      role: "button",
      title,
      "aria-expanded": String(!this.folded),
      text: this.folded ? "▶" : "▼",
      onMousedown: (event) => {
        if (event.button !== 0) return;
        event.preventDefault();
        event.stopPropagation();
        toggleFold(view, listItemFoldRange(view.state, view.posAtDOM(toggle)));
      },
    });
    nameToggle(toggle, this.section);
    return toggle;
  }

  override ignoreEvent(): boolean {
    return true;
  }
}

function headingFoldToggles(view: TextInView): DecorationSet {
  const { state } = view;
  const index = getStructureIndex(state);
  const hasStructure = isStructureModeOn(state);
  return Decoration.set(
    visibleLines(view).flatMap((line) => {
      // Most keys change a line that is none, and then nobody has to know where all headings stand now.
      const heading = index.levelByLineNumber.has(line.number) && headingAtLine(index.headings, line.number - 1);
      if (!heading || heading.sectionEnd <= heading.lineStart) return [];
      const isFolded = foldedRangeStartsAt(state, line.to);
      const structure = hasStructure ? getStructureToggleState(state, line.from) : null;
      if (hasStructure && !structure && !isFolded) return [];
      const shown = isFolded ? "collapsed" : (structure?.state ?? "expanded");
      const widget = new HeadingFoldToggle(shown, isFolded, structure !== null, heading.text);
      return [Decoration.widget({ widget, side: -1 }).range(line.from)];
    }),
  );
}

const parentLine = Decoration.line({ class: "cm-list-line-with-children" });
const foldedParentLine = Decoration.line({ class: "cm-list-line-with-children cm-list-line-folded" });

function indentFoldToggles(view: TextInView): DecorationSet {
  const { state } = view;
  return Decoration.set(
    visibleLines(view).flatMap((line) => {
      if (line.text.trim() === "" || /^#{1,6}[ \t]/.test(line.text) || !hasDeeperLines(state, line)) return [];
      const isFolded = foldedRangeStartsAt(state, line.to);
      const widget = new IndentFoldToggle(isFolded, withoutLineStart(line.text));
      const toggle = Decoration.widget({ widget, side: -1 }).range(line.from);
      if (!parseListLine(line.text)) return [toggle];
      return [(isFolded ? foldedParentLine : parentLine).range(line.from), toggle];
    }),
    true,
  );
}

/** Folds and unfolds what belongs to a heading or an item. What structure mode hides below a heading shows first. */
export function toggleSection(view: EditorView, position: number): void {
  const range = headingFoldRange(view.state, position);
  if (!range) {
    toggleFold(view, listItemFoldRange(view.state, position));
    return;
  }
  const isFolded = foldedRangeStartsAt(view.state, range.from);
  const structure = isFolded ? null : getStructureToggleState(view.state, position);
  if (structure && structure.state !== "expanded") {
    dispatchKeepingScroll(
      view,
      structure.ranges.map((hidden) => revealStructureRange.of(hidden)),
    );
    return;
  }
  toggleFold(
    view,
    range,
    structure?.ranges.map((shown) => hideStructureRange.of(shown)),
  );
}

function toggleFold(view: EditorView, range: FoldRange | null, more: readonly StateEffect<unknown>[] = []): void {
  if (!range) return;
  const folded = foldedRangeAt(view.state, range.from);
  if (folded) dispatchKeepingScroll(view, [...more, unfoldEffect.of(folded)]);
  else dispatchKeepingScroll(view, [...more, foldEffect.of(range)], caretOutOf(view.state, range));
}

/** Where nobody sees the caret, the next letter would land in the hidden text. */
function caretOutOf({ selection }: EditorState, { from, to }: TextRange): Pick<TransactionSpec, "selection"> {
  const { head } = selection.main;
  return head > from && head <= to ? { selection: { anchor: from } } : {};
}

function foldedRangeAt(state: EditorState, from: number): TextRange | null {
  return listFoldedRanges(state).find((range) => range.from === from) ?? null;
}

/** Folds what stands below the caret's line, or the section or item around it. */
const foldAtCaret: Command = (view) => {
  const { state } = view;
  const { head } = state.selection.main;
  const line = state.doc.lineAt(head);
  const own = headingFoldRange(state, head) ?? listItemFoldRange(state, head);
  const isOpen = own && !foldedRangeStartsAt(state, own.from);
  const above = isOpen
    ? null
    : getStructureIndex(state).headings.findLast(({ lineNumber }) => lineNumber < line.number);
  const range = isOpen ? own : above && headingFoldRange(state, above.from);
  if (!range || foldedRangeStartsAt(state, range.from)) return true;
  view.dispatch({ effects: foldEffect.of(range), scrollIntoView: true, ...caretOutOf(state, range) });
  return true;
};

const unfoldAtCaret: Command = (view) => {
  const line = view.state.doc.lineAt(view.state.selection.main.head);
  const folded = foldedRangeAt(view.state, line.to);
  if (folded) view.dispatch({ effects: unfoldEffect.of(folded) });
  return true;
};

/** Marks in front of headings and of lines with deeper ones below them, which fold what belongs to them. */
export const foldToggles: Extension = [
  drawLines(
    headingFoldToggles,
    (update) =>
      changesLines(update) ||
      update.startState.field(structureModeField, false) !== update.state.field(structureModeField, false),
    // What structure mode shows below a heading may change with every key.
    ({ spec }) => spec.widget instanceof HeadingFoldToggle && spec.widget.structureMode,
  ),
  drawLines(indentFoldToggles, changesLines),
  EditorState.phrases.of({ "folded code": "Folded text", unfold: "Expand section" }),
  bindEditorKeys({ fold: foldAtCaret, unfold: unfoldAtCaret }),
];
