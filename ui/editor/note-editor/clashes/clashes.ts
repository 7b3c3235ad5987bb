/*
 * Draws each clash, two versions of a text between three marker lines, as a frame with buttons,
 * and replaces it with the version that is chosen. `clashBlocks` holds the decorations, built from
 * the blocks that `clashesOf` reads out of the document. A button calls `resolveClash`, which
 * looks the clash up again by its id and dispatches the change; that change makes the field build
 * anew, and the frame goes. The decorations over marker text carry `isMarker`, by which other code
 * can tell them from the rest.
 */
import { type EditorState, RangeSetBuilder, StateField, type Transaction } from "@codemirror/state";
import { Decoration, type DecorationSet, EditorView, WidgetType } from "@codemirror/view";
import { messageOf } from "../../../../shared/error-message";
import { buildElement } from "../../../kit/build-element";
import { createButton } from "../../../kit/controls";
import { showToast } from "../../../kit/toast";
import {
  CLASH_MARKER_TEXT,
  type ClashBlock,
  parseClashBlocks,
  textBehindMarker,
} from "../../../records/editor/clash-blocks";
import { editorServices } from "../../kit/services";
import { editorSourceNoteId } from "../../kit/state-values";
import { documentReading } from "../../kit/structure/read-ahead";
import "./clashes.css";

export type ClashChoice = "first" | "second" | "both";

/** Shows what two devices wrote in the same place, and lets the user choose. */
export const clashBlocks = StateField.define<DecorationSet>({
  create: buildClashDecorations,
  update(decorations, transaction) {
    const { docChanged, startState, state } = transaction;
    // While no clash is drawn, only an edit on a line with marker text leads to a parse, so typing
    // in an ordinary note stays cheap.
    if (decorations.size === 0)
      return docChanged && bringsMarker(transaction) ? buildClashDecorations(state) : decorations;
    // The buttons are drawn enabled or disabled, so a change of `readOnly` has to redraw them even
    // when the text stays the same.
    return docChanged || startState.readOnly !== state.readOnly ? buildClashDecorations(state) : decorations;
  },
  provide: (field) => EditorView.decorations.from(field),
});

export function buildClashDecorations(state: EditorState): DecorationSet {
  // The builder takes ranges only in the order of their positions, so blocks and their lines must
  // be walked from top to bottom.
  const builder = new RangeSetBuilder<Decoration>();
  for (const block of clashesOf(state.doc)) {
    for (let index = block.startLine; index <= block.endLine; index += 1) {
      // Blocks count their lines from zero, the document from one.
      const { from, to, text } = state.doc.line(index + 1);
      const widget = markerWidget(block, index, state.readOnly);
      const behind = index === block.endLine ? textBehindMarker(text) : "";
      // A block replacement has to cover whole lines and would swallow the text behind the marker.
      // So the widget goes above the line and only the marker is hidden: on a line from 40 to 60
      // with 5 characters behind, that is 40 to 55. The widget must be added first, as its side of
      // -1 sorts it ahead at the same position.
      if (widget && behind !== "") {
        builder.add(from, from, Decoration.widget({ widget, block: true, side: -1 }));
        builder.add(from, to - behind.length, Decoration.replace({ isMarker: true }));
      } else if (widget) builder.add(from, to, Decoration.replace({ widget, block: true, isMarker: true }));
      else builder.add(from, from, index < block.otherLine ? firstVersion : secondVersion);
    }
  }
  return builder.finish();
}

/**
 * Each version ends with a line break unless it is empty, so the two can be joined as they are.
 */
export interface ClashRange {
  readonly from: number;
  readonly to: number;
  readonly first: string;
  readonly second: string;
}

/** The text of a clash with its markers, and what each version would leave in its place. */
export function clashRegionRange(state: EditorState, id: string): ClashRange | null {
  const block = clashesOf(state.doc).find((one) => one.id === id);
  if (!block) return null;
  const { doc } = state;
  const end = doc.line(block.endLine + 1);
  const behind = textBehindMarker(end.text);
  const textBetween = (before: number, after: number) =>
    after - before > 1 ? `${doc.sliceString(doc.line(before + 2).from, doc.line(after).to)}\n` : "";
  // The range includes the line break behind the last marker, because the chosen version brings
  // its own. At the end of the document there is none to take, hence the `Math.min`. Where text
  // stands behind the marker, the range stops right before it.
  return {
    from: doc.line(block.startLine + 1).from,
    to: behind === "" ? Math.min(end.to + 1, doc.length) : end.to - behind.length,
    first: textBetween(block.startLine, block.otherLine),
    second: textBetween(block.otherLine, block.endLine),
  };
}

/** Where the last marker of a clash ends without the end of its line. */
export function unendedClashes({ doc }: EditorState): readonly number[] {
  return clashesOf(doc).flatMap(({ endLine }) => {
    const { to, text, number } = doc.line(endLine + 1);
    const behind = textBehindMarker(text);
    // A marker is ended when nothing stands behind it and another line follows. Otherwise its own
    // end is returned, which is where a line break has to go.
    return behind === "" && number < doc.lines ? [] : to - behind.length;
  });
}

/** Puts the chosen version in the place of the clash; false when there is none of this id any more. */
export function resolveClash(view: EditorView, id: string, choice: ClashChoice): boolean {
  // The clash is looked up at the time of the click, as edits may have moved it since its button
  // was drawn.
  const range = clashRegionRange(view.state, id);
  if (!range) return false;
  const { from, to, first, second } = range;
  const insert = { first, second, both: first + second }[choice];
  // This counts as an input event, so filters on user edits see it too. It covers all three
  // markers whole, which tears none of them.
  view.dispatch({ changes: { from, to, insert }, selection: { anchor: from }, userEvent: "input.clash" });
  view.focus();
  return true;
}

/**
 * The field reads these two only when a state is built, after the module has run, so they may
 * stand below it.
 */
const firstVersion = Decoration.line({ class: "cm-clash-line cm-clash-first" });
const secondVersion = Decoration.line({ class: "cm-clash-line cm-clash-second" });

/**
 * `toJSON` gives the document as a list of lines, whose places in the list are the line numbers of
 * a block.
 */
const clashesOf = documentReading((doc): readonly ClashBlock[] => parseClashBlocks(doc.toJSON()));

/** Whether an edit wrote on a line that looks like a marker. Most notes never have one. */
function bringsMarker({ changes, newDoc }: Transaction): boolean {
  let found = false;
  changes.iterChangedRanges((_fromA, _toA, from, to) => {
    // The changed range is widened to whole lines, since typing a single character can complete a
    // marker whose other characters were there before.
    found ||= newDoc.sliceString(newDoc.lineAt(from).from, newDoc.lineAt(to).to).includes(CLASH_MARKER_TEXT);
  });
  return found;
}

/**
 * Gives null for the lines of the versions, which then get a line class and stay editable text.
 */
function markerWidget(block: ClashBlock, line: number, isReadOnly: boolean): WidgetType | null {
  const { id, startLine, otherLine, endLine, firstBy, secondBy } = block;
  if (line === startLine) {
    // A distance of 1 means that no line stands between the markers, so this version is empty.
    const label = versionLabel(firstBy, "First version", otherLine - startLine === 1);
    return new ClashHeaderWidget(id, firstBy, secondBy, label, isReadOnly);
  }
  if (line === otherLine)
    return new ClashDividerWidget(versionLabel(secondBy, "Second version", endLine - otherLine === 1));
  return line === endLine ? new ClashEndWidget() : null;
}

class ClashHeaderWidget extends WidgetType {
  constructor(
    readonly id: string,
    readonly firstBy: string,
    readonly secondBy: string,
    readonly firstLabel: string,
    readonly isReadOnly: boolean,
  ) {
    super();
  }

  override eq(other: ClashHeaderWidget): boolean {
    const isSameClash = other.id === this.id && other.firstBy === this.firstBy && other.secondBy === this.secondBy;
    return isSameClash && other.firstLabel === this.firstLabel && other.isReadOnly === this.isReadOnly;
  }

  override toDOM(view: EditorView): HTMLElement {
    const choice = (value: ClashChoice, label: string) => {
      const button = createButton({ label, onClick: () => resolveClash(view, this.id, value) });
      button.classList.add("cm-clash-button");
      button.dataset.clashChoice = value;
      button.disabled = this.isReadOnly;
      // Without this, pressing the button would take the focus from the editor before the click
      // arrives.
      button.addEventListener("mousedown", (event) => event.preventDefault());
      return button;
    };
    const noteId = view.state.facet(editorSourceNoteId);
    // The way back is offered only in a read-only note whose id is known, and only if the service
    // exists. It then takes the place of the three choices, which would be disabled anyway.
    const goBack = this.isReadOnly && noteId !== null ? (editorServices().backToShared?.(noteId) ?? null) : null;
    return buildElement(
      "div",
      { class: "cm-clash-header", role: "group", "aria-label": "Changes clashed" },
      buildElement("strong", { class: "cm-clash-title", text: "Changes clashed" }),
      buildElement("span", {
        class: "cm-clash-hint",
        text: goBack
          ? "You can read this note, but not change it for the others. What you wrote is kept beside the shared folder."
          : "Both versions are kept below. Choose one, or edit them and keep both.",
      }),
      buildElement(
        "div",
        { class: "cm-clash-actions" },
        goBack
          ? backButton(goBack)
          : [
              choice("first", this.firstBy ? `Keep ${this.firstBy}’s` : "Keep first"),
              choice("second", this.secondBy ? `Keep ${this.secondBy}’s` : "Keep second"),
              choice("both", "Keep both"),
            ],
      ),
      buildElement("span", { class: "cm-clash-version-label", text: this.firstLabel }),
    );
  }

  /**
   * The editor leaves events inside the header alone, so that clicks belong to the buttons.
   */
  override ignoreEvent(): boolean {
    return true;
  }
}

function backButton(goBack: () => Promise<void>): HTMLElement {
  const button = createButton({
    label: "Back to the shared version",
    onClick: async () => {
      // Disabled while the work runs, so a second click can't start it again. It is enabled
      // afterwards whether that succeeded or failed, and a failure can be tried again.
      button.disabled = true;
      try {
        await goBack();
      } catch (error) {
        showToast({ message: `The shared version could not be brought back: ${messageOf(error)}` });
      }
      button.disabled = false;
    },
  });
  button.classList.add("cm-clash-button");
  button.addEventListener("mousedown", (event) => event.preventDefault());
  return button;
}

class ClashDividerWidget extends WidgetType {
  constructor(readonly label: string) {
    super();
  }

  override eq(other: ClashDividerWidget): boolean {
    return other.label === this.label;
  }

  override toDOM(): HTMLElement {
    return buildElement("div", { class: "cm-clash-divider cm-clash-version-label", text: this.label });
  }

  override ignoreEvent(): boolean {
    return true;
  }
}

class ClashEndWidget extends WidgetType {
  /**
   * End widgets hold no data, so any one can stand for another and its element is kept.
   */
  override eq(): boolean {
    return true;
  }

  override toDOM(): HTMLElement {
    return buildElement("div", { class: "cm-clash-end" });
  }
}

/** Somebody who removed the text has nothing to show for it. */
function versionLabel(author: string, unknown: string, isRemoved: boolean): string {
  // For example "Ann’s version: removed", or "First version" where the author is unknown and the
  // text is there.
  return `${author ? `${author}’s version` : unknown}${isRemoved ? ": removed" : ""}`;
}
