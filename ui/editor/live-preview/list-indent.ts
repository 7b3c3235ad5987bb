import { Decoration, WidgetType } from "@codemirror/view";
import { buildElement } from "../../kit/build-element";
import { indentWidth, LIST_LEVEL_WIDTH } from "../kit/structure/list-lines";

/** In em. */
export const LIST_INDENT_STEP = 1.6;
const LIST_LINE_TOP_PADDING = 0.1;

class HiddenIndentation extends WidgetType {
  override eq(): boolean {
    return true;
  }

  override toDOM(): HTMLElement {
    return buildElement("span", { class: "cm-list-indentation" });
  }
}

const hiddenIndentation = Decoration.replace({ widget: new HiddenIndentation() });

/**
 * Indents a line of a list so that its text stands below itself where it wraps, with the marker in front of it.
 * The blanks that were typed are taken out of sight.
 */
export function listLineIndent(
  list: { add(from: number, to: number, decoration: Decoration): void },
  line: { readonly from: number; readonly text: string },
  indentLength: number,
  markerWidth: number,
  start = line.from,
): void {
  const typed = line.text.slice(start - line.from, start - line.from + indentLength);
  const level = (typed.includes("\t") ? indentWidth(typed) : indentLength) / LIST_LEVEL_WIDTH;
  const padding = Math.round((markerWidth + level * LIST_INDENT_STEP) * 1000) / 1000;
  const style =
    `--cm-list-indent-step: ${LIST_INDENT_STEP}em;--cm-list-marker-em: ${markerWidth}em;--cm-list-level: ${level};` +
    `--cm-list-pad-left: ${padding}em;` +
    "padding-inline-start: calc(var(--cm-list-pad-left) + var(--cm-list-context-padding, 0px));" +
    `text-indent: calc(-1 * var(--cm-list-marker-em));padding-top: ${LIST_LINE_TOP_PADDING}em;`;
  list.add(line.from, line.from, lineStyle(style));
  if (indentLength > 0) list.add(start, start + indentLength, hiddenIndentation);
}

const styles = new Map<string, Decoration>();

function lineStyle(style: string): Decoration {
  let decoration = styles.get(style);
  if (!decoration) {
    // Levels are few, but any number of blanks can be typed.
    if (styles.size > 200) styles.clear();
    decoration = Decoration.line({ class: "cm-list-line", attributes: { style } });
    styles.set(style, decoration);
  }
  return decoration;
}
