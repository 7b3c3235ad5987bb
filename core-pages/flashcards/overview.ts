/*
 * Builds the overview as a fresh element from the cards, a moment and the actions of the page, and
 * keeps no state between calls. All counts are taken at the same moment, so the total, the
 * breakdown and the deck rows agree. The counts also decide what each study button offers, and a
 * press goes back to the page through the actions.
 */
import { buildElement } from "../../ui/kit/build-element";
import { createButton, createEmptyState } from "../../ui/kit/controls";
import { nextFlashcardDueAt } from "../../ui/records/routines/flashcard-schedule";
import { type DueCounts, deckLabel, durationText, type ListedCard, summarizeFlashcardDecks } from "./decks";

/** All due cards of a folder, or all its cards. */
export type StudyMode = "review" | "custom";

export interface OverviewActions {
  /** Without a folder, the cards of all decks. */
  study(mode: StudyMode, subdir?: string): void;
  /** Null for whoever may only read. */
  readonly addCard: (() => void) | null;
}

/** The decks, with what is due of each. */
export function renderOverview(cards: readonly ListedCard[], now: number, actions: OverviewActions): HTMLElement {
  const { decks, totals, total } = summarizeFlashcardDecks(cards, now);
  // Stays null for whoever may only read. Then the header has no button, and the empty state
  // leaves out the hint that speaks of it.
  const addCard =
    actions.addCard &&
    createButton({
      label: "New",
      icon: "add",
      kind: cards.length === 0 ? "primary" : "secondary",
      onClick: actions.addCard,
    });
  const noun = cards.length === 1 ? "card" : "cards";
  return buildElement(
    "div",
    { class: "kit-page flashcards-overview" },
    buildElement(
      "header",
      { class: "kit-page-header" },
      buildElement(
        "div",
        { class: "kit-page-title" },
        buildElement("h1", { text: "Flashcards" }),
        buildElement("p", { class: "flashcards-subtitle", text: `${total} due now · ${cards.length} ${noun}` }),
      ),
      addCard,
    ),
    cards.length === 0
      ? createEmptyState({
          icon: "flashcards",
          title: "No flashcards yet.",
          ...(addCard && { text: "Create one with New, or capture one from the translation popup while reading." }),
        })
      : [
          dueRow(),
          buildElement(
            "section",
            { class: "kit-section", "aria-label": "Decks" },
            buildElement("h2", { text: "Decks" }),
            buildElement(
              "ul",
              { class: "kit-list flashcards-decks" },
              decks.map((deck) => deckRow(deck.subdir, deck, () => actions.study(modeOf(deck), deck.subdir))),
            ),
          ),
        ],
  );

  // The breakdown shows only while something is due. Otherwise the row tells when the next card
  // comes, and its button offers custom study.
  function dueRow(): HTMLElement {
    const next = nextFlashcardDueAt(
      cards.map(({ schedule }) => schedule),
      now,
    );
    const breakdown = `${totals.new} new · ${totals.learning} learning · ${totals.due} review`;
    // With nothing due and the next card 259,200,000 ms away, this reads "Next review in 3 days".
    // Without a next date it stays empty.
    const note = total > 0 ? breakdown : next === null ? "" : `Next review in ${durationText(next - now)}`;
    return buildElement(
      "section",
      { class: "kit-card flashcards-due", "aria-label": "Due now" },
      buildElement("strong", { class: "flashcards-due-total", text: total }),
      buildElement(
        "div",
        { class: "flashcards-due-text" },
        buildElement("span", { text: "due now" }),
        buildElement("span", { class: "flashcards-subtitle", text: note }),
      ),
      createButton({
        label: total > 0 ? "Review all" : "Custom study",
        kind: total > 0 ? "primary" : "secondary",
        // No folder is passed, which means all decks.
        onClick: () => actions.study(modeOf(totals)),
      }),
    );
  }
}

/**
 * One due card is enough for a review. With none, custom study still has something to offer, since
 * a deck exists only through the cards in it.
 */
function modeOf(counts: DueCounts): StudyMode {
  return counts.new + counts.learning + counts.due > 0 ? "review" : "custom";
}

/**
 * Many rows carry the same button text, so its accessible name adds the deck, as in "Review: Vault
 * root". The label is repeated as a title, to be read in full on hover.
 */
function deckRow(subdir: string, deck: DueCounts, study: () => void): HTMLElement {
  const label = deckLabel(subdir);
  const action = modeOf(deck) === "review" ? "Review" : "Custom study";
  const count = (value: number, name: string) =>
    buildElement("span", { class: "flashcards-count", "data-empty": value === 0, text: `${value} ${name}` });
  return buildElement(
    "li",
    { class: "kit-row flashcards-deck" },
    buildElement("span", { class: "kit-row-label", text: label, title: label }),
    count(deck.new, "new"),
    count(deck.learning, "learning"),
    count(deck.due, "due"),
    createButton({ label: action, small: true, onClick: study, attributes: { "aria-label": `${action}: ${label}` } }),
  );
}
