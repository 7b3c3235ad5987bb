import type { EditorView } from "@codemirror/view";
import type { TextRange } from "../kit/contracts/view-modes";
import { wordAt, wordInText } from "./words";

export interface PressedWord extends TextRange {
  /** Where it is drawn, for a word of a table. */
  readonly drawnAt?: Range;
}

/** The word of the note's text under the pointer; null where there is none, or an editor inside this one has it. */
export function pressedWord(view: EditorView, event: MouseEvent): PressedWord | null {
  const target = event.target instanceof Element ? event.target : null;
  const row = target?.closest(".cm-table-widget-host tr");
  const owner = (row ?? target)?.closest(".cm-editor");
  if (!target || !owner || (row ? row.closest(".cm-table-widget-host")!.closest(".cm-editor") : owner) !== view.dom) {
    return null;
  }
  // With the Alt key, a tag is deleted.
  if (target.closest(".cm-tag-pill, .cm-mention-pill")) return null;
  if (row) return wordOfRow(view, row as HTMLTableRowElement, event);
  const link = target.closest(".cm-wikilink, .cm-md-link");
  if (link) return wordOfLink(view, link, event);
  const place = view.posAndSideAtCoords({ x: event.clientX, y: event.clientY });
  // On the right half of a letter, the position is already behind it.
  return place && (wordAt(view.state, place.pos) ?? (place.assoc < 0 ? wordAt(view.state, place.pos - 1) : null));
}

function wordOfLink(view: EditorView, link: Element, event: MouseEvent): PressedWord | null {
  const drawn = drawnWord(link, event);
  const from = view.posAtDOM(link);
  return drawn && findWord(view, from, view.state.doc.lineAt(from).to, drawn);
}

function wordOfRow(view: EditorView, row: HTMLTableRowElement, event: MouseEvent): PressedWord | null {
  const drawn = drawnWord(row, event);
  const { doc } = view.state;
  const first = doc.lineAt(view.posAtDOM(row.closest(".cm-table-widget-host")!)).number;
  // Between the header and the first row stands the line that makes it a table.
  const number = row.closest("thead") ? first : first + 2 + row.sectionRowIndex;
  if (!drawn || number > doc.lines) return null;
  const line = doc.line(number);
  const found = findWord(view, line.from, line.to, drawn);
  return found && { ...found, drawnAt: drawn.range };
}

interface DrawnWord {
  readonly text: string;
  /** How often it stands before this place. */
  readonly nth: number;
  readonly range: Range;
}

/** The word under the pointer as it is drawn within an element. */
function drawnWord(within: Element, { clientX, clientY }: MouseEvent): DrawnWord | null {
  const page = within.ownerDocument;
  const caret = page.caretPositionFromPoint(clientX, clientY);
  const node = caret?.offsetNode;
  if (!caret || !(node instanceof Text) || !within.contains(node)) return null;
  const word =
    wordInText(node.data, caret.offset) ?? (caret.offset > 0 ? wordInText(node.data, caret.offset - 1) : null);
  if (!word) return null;
  const range = page.createRange();
  range.setStart(within, 0);
  range.setEnd(node, word.from);
  const text = node.data.slice(word.from, word.to);
  const nth = range.toString().split(text).length - 1;
  range.setStart(node, word.from);
  range.setEnd(node, word.to);
  return { text, nth, range };
}

/** Where a drawn word stands in the text. A link may show other words than its source has. */
function findWord(view: EditorView, from: number, to: number, { text, nth }: DrawnWord): TextRange | null {
  const parts = view.state.sliceDoc(from, to).split(text);
  if (parts.length < 2) return null;
  const start = from + parts.slice(0, Math.min(nth + 1, parts.length - 1)).join(text).length;
  return { from: start, to: start + text.length };
}
