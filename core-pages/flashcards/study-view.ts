/*
 * Shows one question and takes it from the hidden answer to a rating, by mouse or by keyboard.
 * Each change of state goes through `draw`, which builds the content anew inside a root element
 * that stays the same. The root carries the key listener, so the focus is put back on it whenever
 * a redraw may have removed the focused button. A rating leaves through `ports.rate` and changes
 * nothing here; whoever owns the question decides what comes next and calls `destroy` at the end.
 */
import { jsonEqual } from "../../shared/json/values";
import type { FlashcardContext } from "../../ui/editor/flashcards/card-sections";
import { announce } from "../../ui/kit/announce";
import { buildElement, type ElementChild } from "../../ui/kit/build-element";
import { createButton } from "../../ui/kit/controls";
import { type FlashcardRating, scheduleFlashcardReview } from "../../ui/records/routines/flashcard-review";
import { type CardExplanationPorts, conjugationTable, createCardExplanation } from "./card-explanation";
import type { StudyCard } from "./card-loader";
import { durationText } from "./decks";
import type { CardSide } from "./study-queue";

export interface StudyViewPorts extends CardExplanationPorts {
  rate(rating: FlashcardRating): void;
  openContext(link: string): void;
  openNote(noteId: string): void;
}

const RATINGS: readonly (readonly [FlashcardRating, string])[] = [
  [1, "Again"],
  [2, "Hard"],
  [3, "Good"],
  [4, "Easy"],
];

/** One question: a side of a card, and the other one when it is asked for. */
export class StudyQuestion {
  /**
   * The tabindex of -1 lets code focus the group without making it a stop for the Tab key.
   */
  readonly element = buildElement("div", { class: "flashcard-study", tabindex: -1, role: "group" });
  /**
   * Picked once for each question, so that the sentence doesn't change under the reader when the
   * card is redrawn or updated.
   */
  private readonly context: FlashcardContext | undefined;
  private card: StudyCard;
  /**
   * Goes from false to true and never back, so a corrected card keeps its answer open.
   */
  private isRevealed = false;
  private isContextOpen = false;
  /**
   * Made when it is first drawn and then kept, as a redraw would otherwise start it afresh.
   */
  private explanation: ReturnType<typeof createCardExplanation> | null = null;

  constructor(
    card: StudyCard,
    private readonly side: CardSide,
    private readonly ports: StudyViewPorts,
  ) {
    this.card = card;
    // With three contexts, a random 0.7 gives 2.1 and so index 2. With none the index is 0, which
    // finds undefined, and no context is drawn.
    this.context = card.contexts[Math.floor(Math.random() * card.contexts.length)];
    // Said when the question gets the focus.
    this.element.setAttribute("aria-label", `${this.nameOf(side)}: ${this.textOf(side)}`);
    this.element.addEventListener("keydown", (event) => this.handleKey(event));
    this.draw();
  }

  destroy(): void {
    this.explanation?.destroy();
  }

  /** Shows the card as somebody has corrected it. */
  update(card: StudyCard): void {
    // Only what is compared here leads to a redraw. A change elsewhere in the note, such as in its
    // frontmatter, is stored but leaves the screen and the focus alone.
    const shown = ({ front, back, conjugation }: StudyCard) => ({ front, back, conjugation });
    const isSame = jsonEqual(shown(card), shown(this.card));
    this.card = card;
    if (isSame) return;
    // Has to be asked before `draw`, which removes a focused button and the focus along with it.
    // The focus is taken back only if it was here, so that an update doesn't pull it away from
    // another place.
    const hadFocus = this.element.contains(document.activeElement);
    this.draw();
    if (hadFocus) this.element.focus({ preventScroll: true });
  }

  private reveal(): void {
    if (this.isRevealed) return;
    this.isRevealed = true;
    this.draw();
    // The button that was pressed is gone after the redraw. Without the focus on the root, the
    // keys for rating would no longer arrive.
    this.element.focus({ preventScroll: true });
    const other = this.side === "front" ? "back" : "front";
    announce(`${this.nameOf(other)}: ${this.textOf(other)}`);
  }

  private nameOf(side: CardSide): string {
    return side === "front" ? "Front" : "Back";
  }

  private textOf(side: CardSide): string {
    // An empty string counts as missing too, so the question is never blank.
    return this.card[side] || "(empty)";
  }

  private handleKey(event: KeyboardEvent): void {
    // Combinations belong to the browser or the app, and a key pressed while composing belongs to
    // the input method.
    if (event.ctrlKey || event.metaKey || event.altKey || event.isComposing) return;
    const target = event.target as HTMLElement;
    // Keys pressed within the explanation are left to it, so that a digit there doesn't rate the
    // card.
    if (target.closest(".cm-explain")) return;
    // Space on a focused button or link has to keep its own effect there. The digits rate even
    // then.
    const isControl = target !== this.element && target.closest("button, a, input") !== null;
    // Space gives 0 and a letter gives NaN, so neither is taken for one of the four ratings.
    const rating = Number(event.key);
    const isSpace = event.key === " " && !isControl;
    const isRating = this.isRevealed && [1, 2, 3, 4].includes(rating);
    if (!isSpace && !isRating) return;
    // Comes before the check for repeats on purpose: a held Space is ignored as an answer, but it
    // mustn't scroll the page either.
    event.preventDefault();
    event.stopPropagation();
    // A key that is held down would answer one card after the other, unseen.
    if (event.repeat) return;
    if (isRating) this.ports.rate(rating as FlashcardRating);
    else if (this.isRevealed) this.ports.rate(3);
    else this.reveal();
  }

  private draw(): void {
    const { card, side, isRevealed, ports } = this;
    const face = buildElement(
      "div",
      { class: "flashcard-face", "data-revealed": isRevealed, onClick: !isRevealed && (() => this.reveal()) },
      buildElement("p", { class: "flashcard-side", text: this.nameOf(side) }),
      buildElement("p", { class: "flashcard-question", text: this.textOf(side) }),
      this.drawContext(),
      isRevealed && [
        buildElement("hr", { class: "flashcard-fold" }),
        buildElement("p", { class: "flashcard-answer", text: this.textOf(side === "front" ? "back" : "front") }),
        card.conjugation && conjugationTable(card.conjugation),
        this.drawExplanation(),
      ],
    );
    // Replaces the children and not the root, which keeps its listener and its place in the page.
    this.element.replaceChildren(
      face,
      buildElement("div", { class: "flashcard-actions" }, isRevealed ? this.ratingButtons() : this.revealButton()),
      buildElement(
        "div",
        { class: "flashcard-footer" },
        createButton({ label: "Open as note", kind: "quiet", small: true, onClick: () => ports.openNote(card.noteId) }),
      ),
    );
  }

  private revealButton(): HTMLElement {
    return createButton({
      label: "Reveal",
      kind: "primary",
      onClick: () => this.reveal(),
      attributes: { "data-tooltip": "Show the answer", "data-tooltip-keys": "Space" },
    });
  }

  private ratingButtons(): ElementChild {
    // Taken once, so that all four intervals are counted from the same moment.
    const now = Date.now();
    return RATINGS.map(([rating, label]) => {
      // Just a preview of when the card would be due; nothing is saved until `rate` is called. A
      // due time eight days from now is shown as "8d".
      const { dueAt } = scheduleFlashcardReview(this.card.frontmatter, rating, now).fields;
      return buildElement(
        "button",
        { type: "button", class: "flashcard-rating", "data-rating": rating, onClick: () => this.ports.rate(rating) },
        buildElement("span", { class: "flashcard-rating-label", text: label }),
        buildElement("span", { class: "flashcard-rating-next", text: durationText(Date.parse(dueAt) - now, "narrow") }),
        buildElement("kbd", { class: "kit-keys", "aria-hidden": "true", text: rating }),
      );
    });
  }

  /** The sentence holds the front, and would give it away as an answer. */
  private drawContext(): ElementChild {
    const { context, isContextOpen } = this;
    if (!context || (this.side === "back" && !this.isRevealed)) return null;
    const toggle = createButton({
      label: isContextOpen ? "Hide context" : "Show context",
      kind: "quiet",
      small: true,
      onClick: (event) => {
        // The button lies inside the face, where a click reveals the answer. Without this, opening
        // the context would give the answer away as well.
        event.stopPropagation();
        // Negates the value that this button was drawn with, which holds because each toggle is
        // replaced by the redraw that follows.
        this.isContextOpen = !isContextOpen;
        this.draw();
        this.element.focus({ preventScroll: true });
      },
      attributes: { "aria-expanded": String(isContextOpen) },
    });
    if (!isContextOpen) return toggle;
    const { text, link } = context;
    return [
      toggle,
      buildElement("blockquote", { class: "flashcard-context" }, markedText(text)),
      link !== undefined &&
        buildElement("p", { class: "flashcard-source" }, [
          "Source: ",
          buildElement("button", {
            type: "button",
            class: "flashcard-link",
            text: linkLabel(link),
            onClick: (event: MouseEvent) => {
              // This too lies inside the face, so following the source would otherwise reveal a
              // card that is still hidden.
              event.stopPropagation();
              this.ports.openContext(link);
            },
          }),
        ]),
    ];
  }

  private drawExplanation(): ElementChild {
    const { card } = this;
    // Cards without a language and private ones get no explanation at all, so none is created for
    // them.
    if (card.language === "" || card.isPrivate) return null;
    // A changed card comes back through this callback and is drawn again. That redraw finds the
    // explanation already made and puts the same element back.
    this.explanation ??= createCardExplanation(card, this.context, this.ports, (changed) => {
      this.card = changed;
      this.draw();
    });
    return this.explanation.element;
  }
}

/** The word stands between two pairs of stars. */
function markedText(text: string): ElementChild {
  // "I **went** home" splits into "I ", "went" and " home", so the odd parts are those between the
  // stars.
  return text.split("**").map((part, index) => (index % 2 === 1 ? buildElement("strong", { text: part }) : part));
}

/**
 * "Videos/Talk#^b1" becomes "Talk", while anything after a bar is shown instead of the target. A
 * link such as "#part" would leave nothing once the heading is cut off, so the whole target is
 * shown then.
 */
function linkLabel(link: string): string {
  const [target = "", alias] = link.split("|");
  return alias || target.replace(/#.*$/, "").split("/").at(-1) || target;
}
