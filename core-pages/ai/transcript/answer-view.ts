/*
 * Draws a growing Markdown answer block by block and leaves alone the blocks that stay the same.
 * Pieces gather in the text until one animation frame draws them. The drawing splits what lies
 * beyond the settled point, matches blocks to the elements shown before by their position, and
 * then settles all but the last two. Finishing skips the wait and draws at once. Each block keeps
 * its source in its dataset, from which the drag handle takes the Markdown.
 */
import { splitMarkdownBlocks } from "../../../ui/editor/kit/preview/markdown-blocks";
import { type RenderMarkdownOptions, renderMarkdown } from "../../../ui/editor/kit/preview/render-markdown";
import { buildElement } from "../../../ui/kit/build-element";
import { showConfirmDialog } from "../../../ui/kit/dialogs";
import { createIcon } from "../../../ui/kit/icons";
import { inDollarSigns, warnOfPictures } from "../conversation/markdown";

/** The last blocks of an answer may still become others: a line turns into a table with the next one. */
const UNSETTLED_BLOCKS = 2;
/** What drawing takes is paid back in frames that are left to the window. */
const REST_FACTOR = 6;
/**
 * A drawing that takes no more milliseconds than this is followed by no rest.
 */
const FREE_MS = 4;

interface ShownBlock {
  readonly source: string;
  readonly isUnfinished: boolean;
  readonly element: HTMLElement;
}

/** An answer in blocks that can be dragged into notes. It grows as it is written, drawn once in a frame at most. */
export class AnswerView {
  readonly element = buildElement("div", { class: "ai-answer" });
  private text = "";
  /** Up to here the text stands for good. */
  private settled = 0;
  /**
   * The blocks from the settled point on, in order. The next drawing compares its parts with these
   * by index.
   */
  private open: ShownBlock[] = [];
  private frame = 0;
  private restUntil = 0;

  constructor(
    private readonly rendering: RenderMarkdownOptions,
    private readonly onDrawn: () => void = () => {},
  ) {}

  get content(): string {
    return this.text;
  }

  /** The next piece of an answer that is being written. */
  append(piece: string): void {
    this.text += piece;
    this.element.classList.add("ai-answer--streaming");
    this.schedule();
  }

  /** Nothing more comes. */
  finish(text = this.text): void {
    cancelAnimationFrame(this.frame);
    this.frame = 0;
    // The settled offset and the open blocks belong to the old text. If the new one doesn't
    // continue it, they would point into the wrong words.
    if (!text.startsWith(this.text)) this.startOver();
    this.text = text;
    this.draw(true);
    this.element.classList.remove("ai-answer--streaming");
  }

  private startOver(): void {
    this.settled = 0;
    this.open = [];
    this.element.replaceChildren();
  }

  private schedule(): void {
    if (this.frame) return;
    this.frame = requestAnimationFrame((now) => {
      this.frame = 0;
      if (now < this.restUntil) {
        this.schedule();
        return;
      }
      const started = performance.now();
      this.draw();
      this.onDrawn();
      const took = performance.now() - started;
      // A drawing of 10 ms that began at 1000 rests until 1060, and frames before that merely ask
      // for the next one. After 3 ms there is no rest.
      this.restUntil = took > FREE_MS ? started + took * REST_FACTOR : 0;
    });
  }

  private draw(isWhole = false): void {
    const parts: { source: string; from: number }[] = [];
    let from = this.settled;
    // The offset counts in the converted text, so the whole text is converted before it is cut.
    for (const { type, source } of splitMarkdownBlocks(inDollarSigns(this.text).slice(this.settled))) {
      if (type !== "blank") parts.push({ source, from });
      // Blank blocks aren't drawn but still count. The one added is for the break after a block:
      // 11 characters from 0 put the next block at 12.
      from += source.length + 1;
    }
    const shown = this.open;
    this.open = parts.map(({ source }, index) => {
      const before = shown[index];
      const isUnfinished = !isWhole && index === parts.length - 1;
      // The flag counts as well as the source: a last block that is now followed by another, or by
      // the end of the answer, is drawn again as finished.
      if (before?.source === source && before.isUnfinished === isUnfinished) return before;
      // A changed block is drawn into its old element, so it keeps its place and its handle.
      const element = before?.element ?? this.element.appendChild(createBlock());
      element.dataset.source = source;
      void renderMarkdown(element.querySelector<HTMLElement>(".ai-block-content")!, source, {
        ...this.rendering,
        isUnfinished,
      });
      return { source, isUnfinished, element };
    });
    // Blocks can become fewer, as when two of them merge into one.
    for (const { element } of shown.slice(parts.length)) element.remove();
    const settledBlocks = parts.length - UNSETTLED_BLOCKS;
    if (settledBlocks <= 0) return;
    // With five parts, three are settled: the offset moves to the start of the fourth, and the
    // last two stay open.
    this.settled = parts[settledBlocks]!.from;
    this.open = this.open.slice(settledBlocks);
  }
}

/**
 * The permission is kept per block as the very text that was allowed, so a block whose text
 * changes has to ask again.
 */
function createBlock(): HTMLElement {
  /** The text that may be dragged with its pictures of the web. */
  let allowed: string | null = null;
  // A drag can't wait for the dialog. It is cancelled, and a yes merely lets the next one through.
  const ask = async (source: string, warning: string) => {
    const isAllowed = await showConfirmDialog({
      heading: "Drag pictures of the web into a note?",
      message: `${warning}\n\nIf you allow it, drag the block once more.`,
      confirmText: "Allow",
      cancelText: "Cancel",
      careful: true,
    });
    if (isAllowed) allowed = source;
  };
  const handle = buildElement(
    "button",
    {
      type: "button",
      class: "ai-block-handle",
      draggable: "true",
      "data-tooltip": "Drag Markdown into a note",
      "aria-label": "Drag Markdown block into a note",
      onDragstart: (event) => {
        const { dataTransfer } = event;
        // Read when the drag begins, since the block may have been drawn again with other text.
        const source = block.dataset.source ?? "";
        const warning = source === allowed ? null : warnOfPictures(source);
        if (warning !== null) {
          event.preventDefault();
          void ask(source, warning);
          return;
        }
        for (const type of DRAG_TYPES) dataTransfer?.setData(type, source);
        if (dataTransfer) dataTransfer.effectAllowed = "copy";
        block.classList.add("ai-block--dragging");
      },
      onDragend: () => block.classList.remove("ai-block--dragging"),
    },
    createIcon("drag", 14),
  );
  const block = buildElement("div", { class: "ai-block" }, handle, buildElement("div", { class: "ai-block-content" }));
  return block;
}

/**
 * The same Markdown is set under each type, so that a target can take the one it knows.
 */
const DRAG_TYPES = ["application/x-quimbel-markdown", "text/markdown", "text/plain"];
