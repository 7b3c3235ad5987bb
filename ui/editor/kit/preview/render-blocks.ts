/*
 * Turns the parsed blocks of a note into elements. A block first gets the chance to be shown as
 * special code, such as a formula, a diagram or a plug-in block; otherwise one basic element is
 * built for its type. Quotes and columns parse their content again and come back to the same
 * functions, with line numbers that still count in the whole text. Building is synchronous: what
 * takes longer is left in the context's lists of pending mounts and unfinished steps, for the
 * caller to wait for or run on.
 */
import { messageOf } from "../../../../shared/error-message";
import { buildElement } from "../../../kit/build-element";
import { copyTextToClipboard } from "../../../kit/copy-text";
import type { BlockFence } from "../../../note/structure/block-fences";
import { HABIT_LOG_INFO } from "../../../records/routines/constants";
import { habitLogLabel } from "../../../records/routines/habit-log-items";
import { renderMermaidBlock } from "../diagrams/mermaid-block";
import { calloutIconSvg, parseCalloutHeader } from "../markdown/callouts";
import { createMathElement } from "../math/math-element";
import { keepFigureWhole } from "./append-markup";
import { type InlineContext, renderInlineText } from "./inline-text";
import {
  type CodeBlock,
  type ColumnsBlock,
  type ListItem,
  type MarkdownBlock,
  parseMarkdownBlocks,
  type TableBlock,
} from "./markdown-blocks";
import type { MarkdownBlockHost, MountedBlock } from "./ports";
import { keepOneBox } from "./task-links";

export type CodeBlockRenderer = (element: HTMLElement, code: string) => void;

/** Writes a task as done or open. Its line counts from 0 in the whole text. Throws when it can't. */
export type TickTask = (line: number, isDone: boolean) => void | Promise<void>;

/** What one rendering of a note is made with. */
export interface RenderContext extends InlineContext {
  /**
   * When true, the custom renderers are not consulted, and their fences go on to the later cases.
   */
  readonly untrustedSharedContent: boolean;
  readonly customRenderers: ReadonlyMap<string, CodeBlockRenderer> | null;
  /**
   * Without a host, a plug-in fence is treated like code of any other language.
   */
  readonly markdownBlockHost: MarkdownBlockHost | null;
  /**
   * Filled as mounts finish, so the order may differ from that in the text. Blocks that finish
   * after the rendering was replaced are destroyed instead of being added.
   */
  readonly mountedBlocks: MountedBlock[];
  /** Work that goes on after the blocks stand: diagrams and the blocks of plug-ins. */
  readonly pendingBlockMounts: Promise<unknown>[];
  /** Blocks too long to be rendered at once. Each step renders a little more. */
  readonly unfinished: Iterator<void>[];
  /** Whether this rendering is still the one that the element shows. */
  readonly isCurrent: () => boolean;
  readonly readOnly: boolean;
  readonly interactive: boolean;
  /**
   * Null disables the checkboxes of tasks.
   */
  readonly tickTask: TickTask | null;
  readonly signal?: AbortSignal;
}

export interface CalloutContent {
  readonly type: string;
  readonly title: string;
  readonly body: string;
  readonly collapsible: boolean;
  /**
   * Counts only when the callout is collapsible.
   */
  readonly open: boolean;
  /** The line of the whole text on which the body begins. */
  readonly bodyLine?: number;
}

/** The language of a fence that stands for a block of a plug-in. */
const PLUGIN_BLOCK_LANGUAGE: BlockFence = "quimbel-plugin";
/** Quotes within quotes are taken apart down to here; each costs another look at the text. */
const MAX_QUOTE_DEPTH = 16;
const SOURCE_LINE = "data-markdown-source-line";

/** Adds a block of a note to its parent. */
export function renderPreviewBlock(parent: ParentNode, block: MarkdownBlock, context: RenderContext): void {
  // Quotes call renderBasicBlock directly, so a special fence within a quote or callout is shown
  // as ordinary code.
  if (block.type === "code" && renderSpecialCode(parent, block, context)) return;
  parent.append(renderBasicBlock(block, context));
}

/** Code that is shown as something else. False for ordinary code. */
function renderSpecialCode(parent: ParentNode, block: CodeBlock, context: RenderContext): boolean {
  const { lang, content } = block;
  const lines = { "data-lang": lang, [SOURCE_LINE]: block.lineStart };
  if (lang === PLUGIN_BLOCK_LANGUAGE && context.markdownBlockHost) {
    const container = buildElement("div", { class: "md-custom-code md-plugin-block", ...lines });
    parent.append(container);
    // The empty container already has its place in the note, so blocks may finish in any order
    // without moving.
    context.pendingBlockMounts.push(mountPluginBlock(container, content, context.markdownBlockHost, context));
    return true;
  }
  // Asked before the built-in cases, so a custom renderer for "math" or "mermaid" replaces them.
  // It must match the language exactly, while those two ignore case.
  const custom = context.untrustedSharedContent ? undefined : context.customRenderers?.get(lang);
  if (custom) {
    const container = buildElement("div", { class: "md-custom-code", ...lines });
    try {
      custom(container, content);
    } catch (error) {
      const reason = messageOf(error);
      // Replaces whatever the renderer had drawn before it threw, and keeps the source readable
      // below the message.
      container.replaceChildren(
        buildElement("div", { class: "md-custom-code-error", text: `Failed to render ${lang} block: ${reason}` }),
        buildElement("pre", null, buildElement("code", { class: `language-${lang}`, text: content })),
      );
    }
    parent.append(container);
    return true;
  }
  if (lang.toLowerCase() === "math") {
    const math = createMathElement(content.trim(), true, true, context.equations);
    math.setAttribute(SOURCE_LINE, String(block.lineStart));
    parent.append(math);
    return true;
  }
  if (lang === HABIT_LOG_INFO) {
    // Starts with its summary alone. The text is added at the first toggle, and the listener runs
    // only once, so that closing and opening again adds no second copy.
    const log = buildElement("details", { class: "md-habit-log", ...lines });
    log.append(buildElement("summary", { text: habitLogLabel(content) }));
    // Years of check-ins are a megabyte of text, which few want to see.
    log.addEventListener("toggle", () => log.append(renderBasicBlock(block, context)), { once: true });
    parent.append(log);
    return true;
  }
  // Half a diagram would be drawn anew with each word.
  if (lang.toLowerCase() !== "mermaid" || context.textSoFar !== undefined) return false;
  const text = "Rendering diagram…";
  const placeholder = buildElement("div", { class: "md-mermaid md-mermaid-loading", ...lines, text });
  parent.append(placeholder);
  // A function, so that the code block is built only if it is called for.
  const createFallback = () => renderBasicBlock(block, context);
  context.pendingBlockMounts.push(renderMermaidBlock(placeholder, block, context.isCurrent, createFallback));
  return true;
}

async function mountPluginBlock(
  container: HTMLElement,
  rawBody: string,
  host: MarkdownBlockHost,
  context: RenderContext,
): Promise<void> {
  const { readOnly, interactive, signal, sourceNoteId } = context;
  try {
    const block = await host.mount(container, {
      rawBody,
      sourceNote: { id: sourceNoteId },
      readOnly,
      interactive,
      ...(signal && { signal }),
    });
    // The rendering may have been replaced during the wait. A late block would then be in nobody's
    // list, so it is destroyed here.
    if (context.isCurrent()) context.mountedBlocks.push(block);
    else block.destroy();
  } catch {
    // The host has said in the container what went wrong.
  }
}

/** The one element of a block, without what code may stand for. */
export function renderBasicBlock(block: MarkdownBlock, context: RenderContext, depth = 0): HTMLElement {
  // The depth counts the quotes around this block and matters only to blockquotes, which pass it
  // on to their content.
  const element = createBlockElement(block, context, depth);
  element.setAttribute(SOURCE_LINE, String(block.lineStart));
  return element;
}

function createBlockElement(block: MarkdownBlock, context: RenderContext, depth: number): HTMLElement {
  switch (block.type) {
    case "blank":
      return buildElement("div", { class: "md-blank-line" });
    case "columns":
      return renderColumnsRegion(block, context);
    case "code":
      return createCodeBlock(block);
    case "math":
      return createMathElement(block.content, true, true, context.equations);
    case "heading":
      return withText(`h${block.level}`, block.content, context);
    case "hr":
      return buildElement("hr");
    case "table":
      return createTable(block, context);
    case "blockquote":
      return createQuote(block.content, block.lineStart, context, depth);
    case "tasklist":
    case "list":
      return createList(block.items, context);
    case "paragraph":
      // Blanks before a formula with a line to itself would be a line, too.
      return withText("p", block.content.replace(/^[ \t]+(?=\$\$)/gm, ""), context);
  }
}

function withText(tag: string, text: string, context: RenderContext): HTMLElement {
  const element = document.createElement(tag);
  renderInlineText(element, text, context);
  return element;
}

const COPIED_MS = 1500;

function createCodeBlock({ lang, content }: CodeBlock): HTMLElement {
  const status = buildElement("span", { class: "md-code-status", "aria-live": "polite" });
  let timer: ReturnType<typeof setTimeout> | undefined;
  const copy = async () => {
    // Whatever went wrong is replaced by a sentence fit for the status beside the button.
    await copyTextToClipboard(content).catch(() => {
      throw new Error("The code could not be copied.");
    });
    status.textContent = "Copied";
    // A second copy within the 1.5 seconds starts the time anew; otherwise the first timer would
    // clear the second message too early.
    clearTimeout(timer);
    timer = setTimeout(() => {
      status.textContent = "";
    }, COPIED_MS);
  };
  const button = buildElement("button", {
    type: "button",
    class: "md-code-copy",
    "aria-label": "Copy code to clipboard",
    text: "Copy",
    onClick: (event) => {
      // Keeps the click from handlers on the elements around the code block.
      event.stopPropagation();
      copy().catch((error: Error) => {
        status.textContent = error.message;
      });
    },
  });
  return buildElement(
    "div",
    { class: "md-code-block" },
    buildElement(
      "div",
      { class: "md-code-header" },
      buildElement("span", { class: "md-code-language", text: lang }),
      status,
      button,
    ),
    buildElement("pre", null, buildElement("code", { class: lang ? `language-${lang}` : undefined, text: content })),
  );
}

const ROWS_AT_ONCE = 200;

function createTable({ header, align, rows }: TableBlock, context: RenderContext): HTMLElement {
  // Cells share the lists and callbacks of the context; only the flag for inline text differs.
  const inCell = { ...context, isCell: true };
  const row = (cells: readonly string[], tag: "th" | "td") => {
    const line = buildElement("tr");
    cells.forEach((text, column) => {
      const cell = withText(tag, text, inCell);
      if (align[column]) cell.style.textAlign = align[column];
      keepFigureWhole(cell, text);
      line.append(cell);
    });
    return line;
  };
  // Of 450 rows, the first 200 are built here and the other 250 are left to the unfinished steps.
  const body = buildElement("tbody", null, ...rows.slice(0, ROWS_AT_ONCE).map((cells) => row(cells, "td")));
  if (rows.length > ROWS_AT_ONCE) {
    const appendRest = function* () {
      // Each step of the iterator builds and adds one row, then pauses. The rows go into the body
      // that is already in the table, so they appear in order.
      for (const cells of rows.slice(ROWS_AT_ONCE)) yield body.append(row(cells, "td"));
    };
    context.unfinished.push(appendRest());
  }
  const head = buildElement("thead", null, row(header, "th"));
  // A table without rows gets no body element.
  return buildElement("table", { dir: "auto" }, head, rows.length > 0 && body);
}

function createQuote(content: string, line: number, context: RenderContext, depth: number): HTMLElement {
  const headerEnd = content.indexOf("\n");
  const callout = parseCalloutHeader(headerEnd < 0 ? content : content.slice(0, headerEnd));
  if (callout) {
    const { type, title, suffix } = callout;
    return createCallout(
      {
        type,
        title: title || type.charAt(0).toUpperCase() + type.slice(1),
        body: headerEnd < 0 ? "" : content.slice(headerEnd + 1),
        collapsible: suffix !== "",
        open: suffix === "+",
        bodyLine: line + 1,
      },
      context,
      depth,
    );
  }
  const quote = buildElement("blockquote", { dir: "auto" });
  appendQuoted(quote, content, line, context, depth);
  return quote;
}

function appendQuoted(parent: HTMLElement, text: string, line: number, context: RenderContext, depth: number): void {
  // The outermost quote comes with depth 0 and its inner blocks with 1. So the contents of sixteen
  // nested quotes are parsed, and that of the seventeenth is added as plain text with its marks.
  if (depth >= MAX_QUOTE_DEPTH) {
    parent.append(text);
    return;
  }
  for (const block of parseMarkdownBlocks(text, line)) parent.append(renderBasicBlock(block, context, depth + 1));
}

function createCallout(callout: CalloutContent, context: RenderContext, depth: number): HTMLElement {
  const { type, title, body, collapsible, open, bodyLine = 0 } = callout;
  const icon = buildElement("span", { class: "md-callout-icon" });
  icon.innerHTML = calloutIconSvg(type);
  const text = buildElement("span", { class: "md-callout-title-text" });
  renderInlineText(text, title, context);
  const element = buildElement(
    collapsible ? "details" : "div",
    { class: "md-callout", "data-callout-type": type, open: collapsible && open },
    buildElement(collapsible ? "summary" : "div", { class: "md-callout-title" }, icon, text),
  );
  // A body of blanks alone adds no element.
  if (body.trim() !== "") {
    const content = buildElement("div", { class: "md-callout-body" });
    appendQuoted(content, body, bodyLine, context, depth);
    element.append(content);
  }
  return element;
}

function createList(items: readonly ListItem[], context: RenderContext): HTMLElement {
  // The first item decides the kind of the whole list; items of the other kind get a class of
  // their own below.
  const type = items[0]?.type ?? "ul";
  // One item without a checkbox is enough to make this an ordinary list, though its tasks keep
  // their boxes.
  const isTaskList = items.every(({ checked }) => checked !== null);
  // Its marks stand where its words begin.
  const list = buildElement(type, { dir: "auto", class: isTaskList && "md-task-list" });
  // A list that begins with 3 gets a start of 3; 1 is what browsers count from anyway.
  const first = items[0]?.number ?? 1;
  if (type === "ol" && first !== 1) list.setAttribute("start", String(first));
  for (const item of items) {
    const line = item.checked === null ? withText("li", item.text, context) : createTask(item, context);
    line.setAttribute(SOURCE_LINE, String(item.line));
    // Items of both kinds may stand at one level; each keeps its own sign.
    if (item.type !== type) line.classList.add(item.type === "ol" ? "md-item--numbered" : "md-item--bullet");
    // The nested list goes inside its parent's item, after the words.
    if (item.children.length > 0) line.append(createList(item.children, context));
    list.append(line);
  }
  return list;
}

function createTask({ checked, text: words, line }: ListItem, context: RenderContext): HTMLElement {
  const { tickTask } = context;
  const text = buildElement("span", { class: "md-task-text" });
  // Must come before the box is built, since the box takes its label from the rendered words.
  renderInlineText(text, words, context);
  // Keeps the box and the class of the item in step. It uses both elements, so it can be called
  // only once they exist, as at the end of this function.
  const show = (isDone: boolean) => {
    box.checked = isDone;
    task.classList.toggle("md-task--done", isDone);
  };
  const box = buildElement("input", {
    type: "checkbox",
    class: "md-task-checkbox",
    "data-md-line": line,
    disabled: tickTask === null,
    "aria-label": text.textContent,
    // Whatever opens when it is pressed stays closed.
    onClick: (event) => event.stopPropagation(),
    onChange: async () => {
      // The browser has already changed the box by now, so this is the new state.
      const isDone = box.checked;
      show(isDone);
      try {
        await tickTask?.(line, isDone);
      } catch (error) {
        console.warn("A task could not be ticked.", error);
        // Goes back to the state before the press: if ticking an open task fails, isDone is true
        // and the task is shown as open again.
        show(!isDone);
      }
    },
  });
  const task = buildElement("li", { class: "md-task" }, box, text);
  keepOneBox(text);
  show(checked === true);
  return task;
}

/** Columns side by side, each a text of its own with all that a note can hold. */
export function renderColumnsRegion({ region, columns }: ColumnsBlock, context: RenderContext): HTMLElement {
  const grid = buildElement("div", { class: "md-columns-grid", "data-column-count": columns.length });
  // Widths of 1 and 2 give "minmax(0, 1fr) minmax(0, 2fr)". The minimum of 0 lets a column become
  // narrower than its content, so a long line can't upset the proportions.
  grid.style.gridTemplateColumns = columns.map(({ width }) => `minmax(0, ${width}fr)`).join(" ");
  for (const { id, content, sourceLineStart } of columns) {
    const column = buildElement("article", { class: "md-column", "data-column-id": id, "aria-label": "Column" });
    // Goes through renderPreviewBlock, so that diagrams and plug-in blocks work in columns too.
    // Starting at the column's own source line keeps ticked tasks pointing at the right line of
    // the note.
    for (const block of parseMarkdownBlocks(content, sourceLineStart)) renderPreviewBlock(column, block, context);
    grid.append(column);
  }
  const attributes = { "data-region-id": region.id, "data-layout": region.layoutMode, "aria-label": "Columns" };
  return buildElement("section", { class: "md-columns-region", ...attributes }, grid);
}
