import { buildElement } from "../../kit/build-element";

/** What decides where the letters of a field stand. */
const TEXT_STYLES = [
  "padding",
  "borderWidth",
  "borderStyle",
  "font",
  "lineHeight",
  "letterSpacing",
  "wordSpacing",
  "whiteSpace",
  "overflowWrap",
  "wordBreak",
  "textIndent",
  "textAlign",
] as const;

/** Puts the caret where a field was pressed. Without a press, all of it is selected. */
export function placeCaretAtPoint(input: HTMLInputElement | HTMLTextAreaElement, press?: MouseEvent | null): void {
  if (!press || input.selectionStart === null) {
    input.select();
    return;
  }
  const at = textOffsetAt(input, press.clientX, press.clientY) ?? input.value.length;
  input.setSelectionRange(at, at);
}

/** Fields don't tell which letter is at a point; a copy of their text does. */
function textOffsetAt(input: HTMLInputElement | HTMLTextAreaElement, x: number, y: number): number | null {
  const { left, top, width, height } = input.getBoundingClientRect();
  const copy = buildElement("div", { text: input.value, "aria-hidden": "true" });
  const look = getComputedStyle(input);
  for (const name of TEXT_STYLES) copy.style[name] = look[name];
  Object.assign(copy.style, {
    position: "fixed",
    left: `${left}px`,
    top: `${top}px`,
    width: `${width}px`,
    height: `${height}px`,
    margin: "0",
    boxSizing: "border-box",
    overflow: "hidden",
    color: "transparent",
    zIndex: "99999",
  });
  document.body.append(copy);
  const caret = document.caretPositionFromPoint?.(x, y);
  const isInside = caret && copy.contains(caret.offsetNode);
  copy.remove();
  return isInside ? caret.offset : null;
}
