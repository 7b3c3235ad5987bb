import { EditorSelection, type EditorState, type Extension } from "@codemirror/state";
import { type EditorView, keymap } from "@codemirror/view";
import { caretBesideLinks, dropBesideLinks } from "./caret-beside-links";
import { linksInLine } from "./links-in-line";

/**
 * Where the caret goes to leave the link or highlight that ends its line, or null when it is in none.
 * A line break there would tear the link apart.
 */
export function closingMarkerEscapePosition(
  state: EditorState | null | undefined,
  position = state?.selection.main.head,
): number | null {
  if (!state || position === undefined || !Number.isInteger(position)) return null;
  if (position < 0 || position > state.doc.length) return null;
  const line = state.doc.lineAt(position);
  const offset = position - line.from;
  if (offset >= line.length) return null;
  const isInLink = linksInLine(state, line).some(
    ({ labelTo, to }) => position >= labelTo && position < to && isBlank(line.text.slice(to - line.from)),
  );
  if (isInLink) return line.to;
  const before = line.text.slice(0, offset);
  const after = line.text.slice(offset);
  const leaves =
    (/^\]\][ \t]*$/.test(after) && /\[\[[^[\]\r\n]+$/.test(before)) ||
    (/^==[ \t]*$/.test(after) && /==(?:(?!==).)*[^=]$/.test(before));
  return leaves ? line.to : null;
}

function isBlank(text: string): boolean {
  return /^[ \t]*$/.test(text);
}

/** Enter leaves a finished link before it breaks the line; Tab only leaves it. Open menus hear both first. */
export const closingMarkerEscape: Extension = [
  caretBesideLinks,
  dropBesideLinks,
  keymap.of([
    { key: "Tab", run: leaveClosingMarker },
    {
      key: "Enter",
      run: (view) => {
        leaveClosingMarker(view);
        return false;
      },
    },
  ]),
];

function leaveClosingMarker(view: EditorView): boolean {
  const { ranges, main } = view.state.selection;
  const target = ranges.length === 1 && main.empty ? closingMarkerEscapePosition(view.state) : null;
  if (target === null || view.state.readOnly) return false;
  view.dispatch({ selection: EditorSelection.cursor(target), scrollIntoView: true, userEvent: "select" });
  return true;
}
