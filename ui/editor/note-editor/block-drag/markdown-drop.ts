import { EditorState } from "@codemirror/state";
import { type EditorView, ViewPlugin } from "@codemirror/view";
import { insertionOf } from "../../kit/commands/block-gaps";
import { DropIndicator } from "./drop-indicator";
import { type Point, planDropAtPoint } from "./drop-plan";
import type { DropPlan } from "./move-blocks";

const MARKDOWN_TYPES = ["application/x-quimbel-markdown", "text/markdown"];

/** The type under which a drag offers Markdown. Plain text counts only where it can't be meant to move. */
function markdownTypeOf({ types, effectAllowed }: DataTransfer): string | null {
  const type = MARKDOWN_TYPES.find((one) => types.includes(one));
  return type ?? (effectAllowed === "copy" && types.includes("text/plain") ? "text/plain" : null);
}

/** The Markdown that a drag brings from elsewhere in the application; empty when it brings none. */
export function readMarkdownDragText({ dataTransfer }: Pick<DragEvent, "dataTransfer">): string {
  const type = dataTransfer && markdownTypeOf(dataTransfer);
  return type ? dataTransfer.getData(type) : "";
}

export function planMarkdownDrop(view: EditorView, point: Point, text: string): DropPlan | null {
  const source = { state: EditorState.create({ doc: text }), range: { from: 0, to: text.length }, text };
  return planDropAtPoint(view, point, source, false);
}

/** Puts the text between the blocks of the note. False when the note has changed since the plan was made. */
export function insertMarkdownDrop({ view, doc, plan }: DropPlan): boolean {
  const { state } = view;
  if (state.readOnly || state.doc !== doc) return false;
  const { insertPos: from, transformedText: text } = plan;
  const { insert, start } = insertionOf(doc, from, text, true);
  const anchor = from + start + text.length;
  view.dispatch({ changes: { from, insert }, selection: { anchor }, scrollIntoView: true, userEvent: "input.drop" });
  return true;
}

/** Takes Markdown that is dragged into the note, as an answer of the assistant. */
export const markdownDrop = ViewPlugin.fromClass(
  class {
    private readonly indicator = new DropIndicator();
    private readonly listening = new AbortController();

    constructor(private readonly view: EditorView) {
      const options = { capture: true, signal: this.listening.signal } as const;
      view.dom.addEventListener("dragover", (event) => this.over(event), options);
      view.dom.addEventListener("dragleave", (event) => this.leave(event), options);
      view.dom.addEventListener("drop", (event) => this.drop(event), options);
    }

    destroy(): void {
      this.listening.abort();
      this.indicator.remove();
    }

    private over(event: DragEvent): void {
      if (!this.claim(event)) return;
      // What a drag brings can be read only once it is dropped.
      this.indicator.show(this.view.state.readOnly ? null : planMarkdownDrop(this.view, pointOf(event), "text"));
    }

    private leave({ relatedTarget }: DragEvent): void {
      if (!(relatedTarget instanceof Node && this.view.dom.contains(relatedTarget))) this.indicator.remove();
    }

    private drop(event: DragEvent): void {
      const text = readMarkdownDragText(event);
      if (!this.claim(event)) return;
      this.indicator.remove();
      const plan = text === "" || this.view.state.readOnly ? null : planMarkdownDrop(this.view, pointOf(event), text);
      if (plan && insertMarkdownDrop(plan)) this.view.focus();
    }

    /** Whether the drag brings Markdown to this very text, and not to one inside it. */
    private claim(event: DragEvent): boolean {
      const { dataTransfer, target } = event;
      const isOwn = target instanceof Element && target.closest(".cm-editor") === this.view.dom;
      if (!isOwn || !dataTransfer || !markdownTypeOf(dataTransfer)) return false;
      event.preventDefault();
      event.stopPropagation();
      dataTransfer.dropEffect = "copy";
      return true;
    }
  },
);

function pointOf({ clientX, clientY }: DragEvent): Point {
  return { x: clientX, y: clientY };
}
