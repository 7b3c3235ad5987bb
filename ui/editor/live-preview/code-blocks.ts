import { syntaxTree } from "@codemirror/language";
import { Decoration, type DecorationSet, type Rect, WidgetType } from "@codemirror/view";
import { buildElement } from "../../kit/build-element";
import { copyTextToClipboard } from "../../kit/copy-text";
import { closesFence, openFence } from "../../note/text/fences";
import { caretPosition } from "../kit/caret";
import { type TextInView, visibleLines } from "../kit/visible-lines";
import { DecorationList, hiddenText, lineClass } from "./decoration-list";

const COPIED_MS = 1500;
const language = Decoration.mark({ class: "cm-code-language" });

/** Copies the code of a block. */
class CodeCopyWidget extends WidgetType {
  constructor(readonly content: string) {
    super();
  }

  override eq(other: CodeCopyWidget): boolean {
    return this.content === other.content;
  }

  override toDOM(): HTMLElement {
    const status = buildElement("span", {
      class: "cm-code-copy-status",
      "aria-live": "polite",
      hidden: true,
      text: "Copied",
    });
    let timer: ReturnType<typeof setTimeout> | undefined;
    const show = (copied: boolean) => {
      status.hidden = !copied;
      button.classList.toggle("cm-code-copy-copied", copied);
    };
    const button = buildElement("button", {
      type: "button",
      class: "cm-code-copy",
      "aria-label": "Copy code to clipboard",
      text: "Copy",
      onClick: (event) => {
        event.preventDefault();
        event.stopPropagation();
        copyTextToClipboard(this.content).then(
          () => {
            show(true);
            clearTimeout(timer);
            timer = setTimeout(() => show(false), COPIED_MS);
          },
          () => {},
        );
      },
    });
    return buildElement("span", { class: "cm-code-copy-controls" }, status, button);
  }

  /** The button stands at the far end. A caret beside it is at the start of the line, and goes up and down from there. */
  override coordsAt(element: HTMLElement): Rect | null {
    const line = element.closest(".cm-line");
    if (!line) return null;
    const { top, bottom } = element.getBoundingClientRect();
    const left = line.getBoundingClientRect().left + Number.parseFloat(getComputedStyle(line).paddingLeft);
    return { left, right: left, top, bottom };
  }

  /** Keys are for the button that has the focus. The editor would change the text at its caret. */
  override ignoreEvent(event: Event): boolean {
    return event.type.startsWith("key");
  }
}

interface LineSpan {
  readonly startLine: number;
  readonly endLine: number;
}

/** Makes a block of the lines of code in view, with a button that copies it. */
export function buildCodeBlockDecorations(view: TextInView): DecorationSet {
  const { state } = view;
  const { doc } = state;
  const lines = visibleLines(view);
  const list = new DecorationList();
  const caret = caretPosition(state);
  const blocks: LineSpan[] = [];
  // Between them there may be thousands of lines that a fold or a filter hides.
  for (const { from, to } of view.visibleRanges) {
    syntaxTree(state).iterate({
      from,
      to,
      enter(node) {
        // Most nodes are the words of paragraphs, where no code begins.
        if (node.name === "Paragraph") return false;
        if (node.name !== "FencedCode") return;
        blocks.push({ startLine: doc.lineAt(node.from).number, endLine: doc.lineAt(node.to).number });
        return false;
      },
    });
  }
  const blockOf = (number: number) => blocks.find(({ startLine, endLine }) => startLine <= number && number <= endLine);
  // What the parser hasn't reached yet.
  const parsedTo = syntaxTree(state).length;
  for (const line of lines) {
    if (line.from < parsedTo || blockOf(line.number)) continue;
    const fence = openFence(line.text);
    if (!fence) continue;
    let end = line.number + 1;
    while (end < doc.lines && !closesFence(doc.line(end).text, fence)) end += 1;
    blocks.push({ startLine: line.number, endLine: Math.min(end, doc.lines) });
  }
  for (const line of lines) {
    const block = blockOf(line.number);
    if (!block) continue;
    const { startLine, endLine } = block;
    const isFirst = line.number === startLine;
    const isLast = line.number === endLine;
    const place = isFirst && isLast ? "alone" : isFirst ? "first" : isLast ? "last" : "inner";
    list.add(line.from, line.from, lineClass(`cm-code-line cm-code-line-${place}`));
    // The fences show to whoever writes the code, the language to everybody.
    if ((isFirst || isLast) && !(caret >= doc.line(startLine).from && caret <= doc.line(endLine).to)) {
      const fence = /^[\s>]*(?:`{3,}|~{3,})\s*/.exec(line.text)?.[0].length ?? 0;
      if (fence > 0) list.add(line.from, line.from + fence, hiddenText);
      if (isFirst && line.from + fence < line.to) list.add(line.from + fence, line.to, language);
    }
    if (!isFirst) continue;
    const widget = new CodeCopyWidget(codeOf(view, block));
    list.add(line.from, line.from, Decoration.widget({ widget, side: 1 }));
  }
  return list.finish();
}

/** The code alone, without the signs of the quote or the indentation of the list that it stands in. */
function codeOf({ state: { doc } }: TextInView, { startLine, endLine }: LineSpan): string {
  const opening = doc.line(startLine).text;
  const before = opening.slice(0, Math.max(0, opening.search(/`{3}|~{3}/)));
  const quotes = before.split(">").length - 1;
  const indent = before.length - (before.lastIndexOf(">") + 1) - (quotes > 0 ? 1 : 0);
  const container = new RegExp(`^(?:[ \\t]*>){0,${quotes}}${quotes > 0 ? " ?" : ""}[ \\t]{0,${Math.max(0, indent)}}`);
  const fence = openFence(opening.slice(before.length));
  const lines: string[] = [];
  for (let number = startLine + 1; number <= endLine; number += 1)
    lines.push(doc.line(number).text.replace(container, ""));
  if (fence && lines.length > 0 && closesFence(lines.at(-1)!.trimStart(), fence)) lines.pop();
  return lines.join("\n");
}
