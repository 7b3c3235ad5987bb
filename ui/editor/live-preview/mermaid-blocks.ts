/*
 * Draws fenced Mermaid code as a diagram while the caret is outside it, and writes a size changed
 * on the diagram back into the fence's first line. Fenced blocks become entries, entries become
 * widgets, and the element of a widget is filled once the asynchronous rendering is done. A record
 * for each element ties this together: newer widgets update it, destroying the element cancels a
 * drawing under way, and the sizing callback writes through it. Blocks are remembered by their
 * syntax tree and heights by their source, so unchanged code is neither read again nor given a
 * guessed height.
 */
import { syntaxTree } from "@codemirror/language";
import type { EditorState, Extension } from "@codemirror/state";
import { type EditorView, WidgetType } from "@codemirror/view";
import type { SyntaxNode, Tree } from "@lezer/common";
import { buildElement } from "../../kit/build-element";
import { caretPosition, showSourceAt } from "../kit/caret";
import { renderMermaidSvg } from "../kit/diagrams/diagram-renderer";
import { createMermaidView, type MermaidView } from "../kit/diagrams/mermaid-view";
import {
  applyDiagramSizing,
  type DiagramSizing,
  parseDiagramSizing,
  sameDiagramSizing,
  writeDiagramSizing,
} from "../kit/diagrams/sizing";
import { findBlockNodes } from "./block-nodes";
import { blockReplacements } from "./block-replacements";

/** Within the items of lists, code is set in further. */
const FENCE = /^(\s*(?:`{3,}|~{3,}))(.*)$/;

export interface MermaidBlock {
  readonly source: string;
  readonly sizing: DiagramSizing;
  readonly from: number;
  readonly to: number;
}

/** Reads fenced code as a diagram; null for code of another language. */
export function parseMermaidFence(state: EditorState, node: SyntaxNode): MermaidBlock | null {
  const line = state.doc.lineAt(node.from);
  const info = FENCE.exec(line.text)?.[2]?.trim() ?? "";
  // Only the first word counts, in any case: "Mermaid x" is a diagram, "mermaidx" and an empty
  // info text are not.
  if (info.split(/\s/, 1)[0]!.toLowerCase() !== "mermaid") return null;
  // There, each line is a text of its own.
  const source = node.getChildren("CodeText").map(({ from, to }) => state.sliceDoc(from, to));
  return { source: source.join(""), sizing: parseDiagramSizing(info), from: node.from, to: node.to };
}

/**
 * These positions belong to the current state and start at the beginning of a line. Those inside
 * diagram may date from an earlier reading, as a remembered block isn't updated when text above it
 * changes, so use these for placing.
 */
interface DiagramEntry {
  readonly from: number;
  readonly to: number;
  readonly block: true;
  readonly diagram: MermaidBlock;
}

/** What was read of code that is still the same. */
const known = new WeakMap<Tree, MermaidBlock | null>();

function findDiagrams(state: EditorState): DiagramEntry[] {
  const found: DiagramEntry[] = [];
  for (const { tree, name, from, to } of findBlockNodes(state)) {
    if (name !== "FencedCode") continue;
    let diagram = known.get(tree);
    // Undefined means not read yet, while null means read and found to be no diagram. Both results
    // are kept, so other code isn't parsed at each search either.
    if (diagram === undefined) {
      const node = fenceAt(state, from);
      diagram = node && parseMermaidFence(state, node);
      known.set(tree, diagram);
    }
    // Drawn in place of whole lines.
    if (diagram) found.push({ from: state.doc.lineAt(from).from, to, block: true, diagram });
  }
  return found;
}

function fenceAt(state: EditorState, position: number): SyntaxNode | null {
  // Side 1 enters the node that begins at the position. That may be an inner one such as the
  // fence's mark, hence the climb to the block.
  let node: SyntaxNode | null = syntaxTree(state).resolveInner(position, 1);
  while (node && node.name !== "FencedCode") node = node.parent;
  return node;
}

interface DiagramRecord {
  /**
   * Set when the element is destroyed, and looked at after the rendering, which can't be stopped
   * itself.
   */
  cancelled: boolean;
  readonly source: string;
  /**
   * Serves as the place of the code only when the element is no longer inside the editor.
   */
  from: number;
  readonly readOnly: boolean;
  sizing: DiagramSizing;
  /**
   * Null until the drawing succeeds. A new size is then applied to the bare element instead.
   */
  view: MermaidView | null;
}

const records = new WeakMap<HTMLElement, DiagramRecord>();
/** How high diagrams were when last seen. */
const heights = new Map<string, number>();

export class MermaidBlockWidget extends WidgetType {
  constructor(
    readonly source: string,
    readonly from: number,
    readonly readOnly: boolean,
    readonly sizing: DiagramSizing,
  ) {
    super();
  }

  /**
   * The position is left out on purpose: code that merely moved keeps its drawing. An element's
   * recorded position can therefore lag behind, which is why places are asked of the DOM first.
   */
  override eq(other: MermaidBlockWidget): boolean {
    return (
      this.source === other.source && this.readOnly === other.readOnly && sameDiagramSizing(this.sizing, other.sizing)
    );
  }

  override get estimatedHeight(): number {
    return heights.get(this.source) ?? 220;
  }

  override toDOM(view: EditorView): HTMLElement {
    const record: DiagramRecord = {
      cancelled: false,
      source: this.source,
      from: this.from,
      readOnly: this.readOnly,
      sizing: this.sizing,
      view: null,
    };
    const controls = buildElement("span", { class: "cm-mermaid-block-controls" });
    const edit = buildElement("button", {
      type: "button",
      class: "cm-mermaid-block-edit",
      text: "Edit source",
      onClick: (event) => {
        event.preventDefault();
        event.stopPropagation();
        const line = view.state.doc.lineAt(view.posAtDOM(element));
        // One past the end of the fence's line is the start of the code: a line ending at 10 gives
        // 11. The limit matters when the document ends with that line.
        showSourceAt(view, Math.min(line.to + 1, view.state.doc.length));
      },
    });
    const body = buildElement("div", { class: "cm-mermaid-block-body", text: "Rendering diagram…" });
    const element = buildElement(
      "div",
      { class: "cm-mermaid-block cm-mermaid-block--loading", contenteditable: "false" },
      buildElement(
        "div",
        { class: "cm-mermaid-block-header" },
        buildElement("span", { class: "cm-mermaid-block-label", text: "Mermaid diagram" }),
        controls,
        !this.readOnly && edit,
      ),
      body,
    );
    const height = heights.get(this.source);
    // Holds the height last seen while the diagram is rendered, so the text below doesn't jump. It
    // is cleared after drawing.
    if (height) element.style.minHeight = `${height}px`;
    applyDiagramSizing(element, this.sizing);
    records.set(element, record);
    void drawDiagram(view, element, record, body, controls);
    return element;
  }

  /**
   * Keeps the element when at most size and position differ, and returns false to have it built
   * anew otherwise. After a person resizes a diagram, the record already has the new size when the
   * written fence comes back as a widget, so it isn't applied twice.
   */
  override updateDOM(element: HTMLElement): boolean {
    const record = records.get(element);
    if (!record || record.source !== this.source || record.readOnly !== this.readOnly) return false;
    record.from = this.from;
    if (!sameDiagramSizing(record.sizing, this.sizing)) {
      record.sizing = this.sizing;
      if (record.view) record.view.setSizing(this.sizing);
      else applyDiagramSizing(element, this.sizing);
    }
    return true;
  }

  override destroy(element: HTMLElement): void {
    const record = records.get(element);
    if (record) record.cancelled = true;
  }

  override ignoreEvent(): boolean {
    return true;
  }
}

async function drawDiagram(
  view: EditorView,
  element: HTMLElement,
  record: DiagramRecord,
  body: HTMLElement,
  controls: HTMLElement,
): Promise<void> {
  const { source } = record;
  try {
    const svg = await renderMermaidSvg(source);
    // The element may have been destroyed or taken out while the rendering ran; the same holds for
    // a failure below.
    if (record.cancelled || !element.isConnected) return;
    record.view = createMermaidView({
      svg,
      text: source,
      frame: element,
      sizing: record.sizing,
      label: "Mermaid diagram",
      onSizingChange(sizing) {
        // The record must have the size before the text is changed, because that change can reach
        // updateDOM at once.
        record.sizing = sizing;
        writeMermaidSizing(view, element, record, sizing);
        view.requestMeasure();
      },
    });
    const { figure, toolbar } = record.view;
    figure.querySelector("svg")?.classList.add("cm-mermaid-block-svg");
    element.className = "cm-mermaid-block";
    body.replaceChildren(figure);
    controls.replaceChildren(toolbar);
  } catch {
    if (record.cancelled || !element.isConnected) return;
    element.className = "cm-mermaid-block cm-mermaid-block--error";
    const text = "Could not render this Mermaid diagram.";
    body.replaceChildren(
      buildElement("div", { class: "cm-mermaid-block-error-message", text }),
      buildElement("pre", null, buildElement("code", { text: source })),
    );
  }
  element.style.minHeight = "";
  // Measured after the minimum height is gone, so that the true height is remembered. A height of
  // 0, as of a hidden element, is not.
  view.requestMeasure({
    read: () => element.offsetHeight,
    write: (height) => {
      if (height > 0) heights.set(source, height);
    },
  });
}

/** Writes the size that a person gave a diagram into the first line of its code. */
export function writeMermaidSizing(
  view: EditorView,
  element: HTMLElement,
  record: Pick<DiagramRecord, "from" | "readOnly">,
  sizing: DiagramSizing,
): void {
  if (record.readOnly || view.state.readOnly || !view.dom.isConnected) return;
  const position = view.dom.contains(element) ? view.posAtDOM(element) : record.from;
  // A recorded position may lie beyond a text that has been shortened, so it is brought into
  // range.
  const line = view.state.doc.lineAt(Math.max(0, Math.min(position, view.state.doc.length)));
  const [, fence, info = ""] = FENCE.exec(line.text) ?? [];
  // The line may have been edited into something that is no fence, and is then left as it is.
  if (fence === undefined) return;
  const next = writeDiagramSizing(info, sizing);
  // Runs of blanks are evened out before comparing, so a size that is already written causes no
  // transaction.
  if (next === info.trim().split(/\s+/).join(" ")) return;
  // The blanks after the fence stay: "``` mermaid" keeps its space in front of the new text.
  const insert = /^\s*/.exec(info)![0] + next;
  view.dispatch({ changes: { from: line.from + fence.length, to: line.to, insert }, userEvent: "input.format" });
}

const diagrams = blockReplacements<DiagramEntry>({
  find: findDiagrams,
  // Both ends count as inside, so a caret just before the fence or just after it shows the source.
  isRevealed(state, { from, to }) {
    const caret = caretPosition(state);
    return caret >= from && caret <= to;
  },
  createWidget: (state, { from, diagram }) =>
    new MermaidBlockWidget(diagram.source, from, state.readOnly, diagram.sizing),
});

/** Draws every diagram that the caret is not in. */
export const mermaidBlocks: Extension = diagrams;
