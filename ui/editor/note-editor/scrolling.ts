import { EditorView } from "@codemirror/view";
import { wordsStart } from "../kit/commands/text-start";
import { revealPosition } from "../kit/hidden-ranges";
import { focusLine } from "../kit/view-effects";
import { findScrollHost } from "../kit/view-modes/scroll-host";
import type { ScrollToLineOptions } from "./contracts";
import { flashLine } from "./line-flash";

const FLASH_MS = 5000;
const TARGET_MARGIN = 50;

/** The first line, counted from 0, below the upper edge of what scrolls. */
export function topVisibleLine(view: EditorView): number {
  const scroller = findScrollHost(view);
  const edge = Math.max(scroller?.getBoundingClientRect().top ?? 0, view.dom.getBoundingClientRect().top, 0);
  const x = view.contentDOM.getBoundingClientRect().left + 1;
  return view.state.doc.lineAt(view.posAtCoords({ x, y: edge + 1 }, false)).number - 1;
}

const flashEnds = new WeakMap<EditorView, ReturnType<typeof setTimeout>>();

/** Shows a line, counted from 0, at the top, whatever hid it. */
export function scrollToLine(
  view: EditorView,
  line: number,
  { zoom = false, highlight = false, focus = true, caret }: ScrollToLineOptions = {},
): boolean {
  if (!Number.isFinite(line)) return false;
  const lineNumber = Math.max(0, Math.min(Math.floor(line), view.state.doc.lines - 1));
  const target = view.state.doc.line(lineNumber + 1);
  const { from } = target;
  revealPosition(view, from);
  // Above the first line stands the title, which whoever comes back to the top has seen, too.
  const isTop = lineNumber === 0 && caret !== undefined;
  const scroll = () => (isTop ? [] : [EditorView.scrollIntoView(from, { y: "start", yMargin: TARGET_MARGIN })]);
  view.dispatch({
    selection: { anchor: Math.max(0, Math.min(caret ?? wordsStart(view.state, target), view.state.doc.length)) },
    effects: [...(zoom ? [focusLine.of({ lineNumber })] : []), ...scroll(), ...(highlight ? [flashLine.of(from)] : [])],
    userEvent: "select",
  });
  // Pictures and embeds above the line get their height only once they are drawn.
  const scrollAgain = (frames: number) => {
    requestAnimationFrame(() => {
      if (!view.dom.isConnected || from > view.state.doc.length) return;
      view.dispatch({ effects: scroll() });
      if (frames > 1) scrollAgain(frames - 1);
    });
  };
  scrollAgain(2);
  if (highlight) {
    // Who is sent to another line meanwhile sees that one for as long.
    clearTimeout(flashEnds.get(view));
    flashEnds.set(
      view,
      setTimeout(() => view.dispatch({ effects: flashLine.of(null) }), FLASH_MS),
    );
  }
  if (focus) view.focus();
  return true;
}
