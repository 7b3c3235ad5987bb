import { renderInlineMarkdown, renderMarkdown } from "../../../editor/kit/preview/render-markdown";

export interface MarkdownCellOptions {
  /** Keeps a single paragraph as one. */
  readonly block?: boolean;
  readonly sourceNoteId?: string;
  /** A task of the text was ticked: its line, counted from 0. */
  readonly onToggleLine?: (line: number) => void;
}

/** What a line needs to be more than running text. */
const BLOCK_START = /^\s*(?:[-*+>#|]|\d+[.)]|```|~~~|\$\$)/m;

/** Shows a text as Markdown in a cell. */
export function renderMarkdownCell(element: HTMLElement, markdown: string, options: MarkdownCellOptions = {}): void {
  const { block = false, sourceNoteId, onToggleLine } = options;
  const context = sourceNoteId ? { sourceNoteId } : {};
  if (!block && !markdown.includes("\n") && !BLOCK_START.test(markdown)) {
    renderInlineMarkdown(element, markdown, context);
    return;
  }
  void renderMarkdown(element, markdown, { ...context, interactive: onToggleLine !== undefined });
  const [only] = element.children;
  if (!block && element.children.length === 1 && only instanceof HTMLParagraphElement) {
    only.replaceWith(...only.childNodes);
  }
  if (!onToggleLine) return;
  // A property rather than a listener: the same element is drawn again and again.
  element.onclick = (event) => {
    const box = event.target instanceof Element && event.target.closest<HTMLElement>("input.md-task-checkbox");
    const line = box ? Number(box.dataset["mdLine"] ?? Number.NaN) : Number.NaN;
    if (!Number.isInteger(line) || line < 0) return;
    event.stopPropagation();
    onToggleLine(line);
  };
}

const TASK_LINE = /^(\s*(?:[-*+]|\d+[.)])\s+)\[(.)\](.*)$/u;

/** Ticks a task of a text, or opens it again. Any other line leaves the text as it is. */
export function toggleTaskLine<Text>(text: Text, lineIndex: number): Text | string {
  if (typeof text !== "string" || !Number.isInteger(lineIndex) || lineIndex < 0) return text;
  const lines = text.split("\n");
  const line = lines[lineIndex];
  const end = line?.endsWith("\r") ? "\r" : "";
  const [, prefix, marker, rest] = TASK_LINE.exec(line?.slice(0, line.length - end.length) ?? "") ?? [];
  if (prefix === undefined) return text;
  return lines.with(lineIndex, `${prefix}[${marker === " " ? "x" : " "}]${rest}${end}`).join("\n");
}

/** Whether a text has a task in it. */
export function hasTasks(text: string): boolean {
  return text.includes("[") && text.split("\n").some((line) => TASK_LINE.test(line));
}
