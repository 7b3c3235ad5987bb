/*
 * Shows a conversation both from its stored messages and live while a turn runs. Live text goes
 * into one open answer; a tool call ends that answer and adds a chip, which later events find by
 * the call's id. When the stored history is shown, messages drawn before keep their elements, and
 * answers written live are taken over by their text instead of being drawn again. Additions keep
 * the end in view while the person is near it.
 */
import type { ToolCallEvent } from "../../../ui/ai/assistant/contracts";
import { contentBlocks } from "../../../ui/ai/selected-model";
import type { RenderMarkdownOptions } from "../../../ui/editor/kit/preview/render-markdown";
import { buildElement, type ElementChild } from "../../../ui/kit/build-element";
import type { ChatMessage } from "../../../ui/records/ai/chat";
import { DECLINED } from "../turn/agent-loop";
import { AnswerView } from "./answer-view";
import { createToolCallChip, updateToolCallChip } from "./tool-chip";

/** So near to its end, the transcript follows what is added. Who reads further up is left in peace. */
const NEAR_END = 80;

/** The conversation as it is shown. */
export class Transcript {
  readonly element = buildElement("div", { class: "ai-transcript", role: "log", "aria-label": "Conversation" });
  /** What each message looks like. Messages never change, so none is drawn twice. */
  private readonly drawn = new Map<ChatMessage, readonly HTMLElement[]>();
  /**
   * The chips by the id of their call, through which events and stored results reach them.
   */
  private readonly chips = new Map<string, HTMLElement>();
  private answer: AnswerView | null = null;
  /** Answers that were drawn while they were written, by their text. */
  private written: AnswerView[] = [];
  private status: HTMLElement | null = null;
  /** Whether the person looks at the end. Only scrolling changes that, so that no frame has to measure it. */
  private follows = true;

  constructor(
    private readonly scroller: HTMLElement,
    private readonly isWriteTool: (name: string) => boolean,
    private readonly titleOf: (noteId: string) => string | undefined,
  ) {
    scroller.addEventListener("scroll", () => {
      // At a height of 2000, with 600 visible, a position of 1330 leaves 70 and follows; 1300
      // leaves 100 and doesn't.
      this.follows = scroller.scrollHeight - scroller.clientHeight - scroller.scrollTop < NEAR_END;
    });
  }

  get isEmpty(): boolean {
    return this.element.childElementCount === 0;
  }

  /** Shows a conversation in place of what is there. */
  show(history: readonly ChatMessage[], rendering: RenderMarkdownOptions): void {
    // This has to come first: it hands the open answer to the written ones, where the drawing
    // below can find it.
    this.endAnswer();
    // Its line isn't among the elements of the history, so the clean-up below removes it.
    this.status = null;
    const kept = new Set(history);
    for (const message of this.drawn.keys()) if (!kept.has(message)) this.drawn.delete(message);
    this.chips.clear();
    const elements = history.flatMap((message) => {
      const known = this.drawn.get(message) ?? this.draw(message, rendering);
      this.drawn.set(message, known);
      // Chips are remembered before results are shown, because a result comes in a later message
      // than its call. Known elements take part too, since the map was just emptied.
      for (const element of known) this.rememberChip(element);
      this.showResults(message);
      return known;
    });
    // What no message has claimed by now is let go.
    this.written = [];
    // What is in its place stays untouched: to lay out a long conversation anew takes longer than a frame.
    for (const [index, element] of elements.entries()) {
      const present = this.element.children[index];
      // With x, a, b in place and a, b wanted, a and then b move before x. What isn't wanted
      // gathers at the end, where the next loop removes it.
      if (present !== element) this.element.insertBefore(element, present ?? null);
    }
    while (this.element.childElementCount > elements.length) this.element.lastElementChild?.remove();
    this.follow();
  }

  /** Adds a message at the end. */
  add(message: ChatMessage, rendering: RenderMarkdownOptions): void {
    const elements = this.draw(message, rendering);
    this.drawn.set(message, elements);
    this.element.append(...elements);
    // Unlike the other additions, this goes to the end even if the person has scrolled up.
    this.scrollToEnd();
  }

  addNote(text: string, ...more: ElementChild[]): HTMLElement {
    return this.addLine(buildElement("p", { class: "ai-line", role: "status" }, text, more));
  }

  addError(text: string, ...more: ElementChild[]): HTMLElement {
    return this.addLine(buildElement("div", { class: "ai-line ai-line--error", role: "alert" }, text, more));
  }

  private addLine(line: HTMLElement): HTMLElement {
    this.element.append(line);
    this.follow();
    return line;
  }

  /** One line that each new text replaces; null takes it away. */
  setStatus(text: string | null): void {
    if (text === null) {
      this.status?.remove();
      this.status = null;
      return;
    }
    // A line that is there already keeps its place and merely changes its words.
    this.status ??= this.addLine(buildElement("p", { class: "ai-line ai-line--waiting", role: "status" }));
    this.status.textContent = text;
  }

  /** A piece of the answer that is being written. */
  write(piece: string, rendering: RenderMarkdownOptions): void {
    this.setStatus(null);
    if (!this.answer) {
      // The options of the first piece hold for the whole answer; those passed with later pieces
      // aren't used.
      this.answer = new AnswerView(rendering, () => this.follow());
      this.element.append(this.answer.element);
    }
    this.answer.append(piece);
  }

  endAnswer(): void {
    const { answer } = this;
    if (!answer) return;
    this.answer = null;
    // A model may write nothing but spaces before it calls a tool. No empty block is left for
    // that.
    if (answer.content.trim() === "") {
      answer.element.remove();
      return;
    }
    // Draws the pieces that still wait for a frame, so that the element is complete when a message
    // takes it over.
    answer.finish();
    this.written.push(answer);
    this.follow();
  }

  tell(event: ToolCallEvent): void {
    if (event.kind !== "start") {
      updateToolCallChip(this.chips.get(event.id), event);
      return;
    }
    this.setStatus(null);
    // With the answer ended, the chip stands below its words, and what is written next begins a
    // new answer under the chip.
    this.endAnswer();
    const chip = createToolCallChip({ ...event, titleOf: this.titleOf });
    this.chips.set(event.id, chip);
    this.addLine(chip);
  }

  scrollToEnd(): void {
    // Set here as well, because the scroll event comes later and more may be added before it.
    this.follows = true;
    this.scroller.scrollTop = this.scroller.scrollHeight;
  }

  private follow(): void {
    if (this.follows) this.scrollToEnd();
  }

  private draw(message: ChatMessage, rendering: RenderMarkdownOptions): readonly HTMLElement[] {
    return contentBlocks(message).flatMap((block): HTMLElement[] => {
      if (block.type === "tool_use") {
        const { id, name, input } = block;
        return [createToolCallChip({ id, name, input, isWrite: this.isWriteTool(name), titleOf: this.titleOf })];
      }
      // Results give no elements of their own: they are written into the chip of their call.
      if (block.type !== "text" || block.text.trim() === "") return [];
      // What the person wrote is shown as plain text, not as Markdown.
      if (message.role === "user") return [buildElement("div", { class: "ai-question", text: block.text })];
      return [this.drawAnswer(block.text, rendering)];
    });
  }

  private drawAnswer(text: string, rendering: RenderMarkdownOptions): HTMLElement {
    const at = this.written.findIndex(({ content }) => content === text);
    // Taken out of the list, so that two answers with the same words each get a view of their own.
    const [known] = at < 0 ? [] : this.written.splice(at, 1);
    if (known) return known.element;
    const answer = new AnswerView(rendering);
    answer.finish(text);
    return answer.element;
  }

  private rememberChip(element: HTMLElement): void {
    const { toolCallId } = element.dataset;
    if (toolCallId !== undefined) this.chips.set(toolCallId, element);
  }

  private showResults(message: ChatMessage): void {
    for (const block of contentBlocks(message)) {
      if (block.type !== "tool_result") continue;
      const { tool_use_id: id, content: result, is_error: isError } = block;
      const chip = this.chips.get(id);
      // A refusal is stored as an error like others, and its text alone tells it apart.
      if (isError && result === DECLINED) updateToolCallChip(chip, { kind: "declined" });
      else if (isError) updateToolCallChip(chip, { kind: "error", error: String(result) });
      else updateToolCallChip(chip, { kind: "ok", result });
    }
  }
}
