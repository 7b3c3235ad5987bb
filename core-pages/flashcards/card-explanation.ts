/*
 * Builds the part of a flashcard where an explanation of its word can be asked for, and writes
 * chosen translations or a conjugation table back to the card. The explain panel supplies the
 * explanation, which translations and conjugation turn into controls. Ticks, messages and the
 * current card live in the closure rather than in the elements, so they outlast a refresh of the
 * panel. Both kinds of write go through save, which lets one run at a time, then hands the card to
 * the caller and redraws the panel.
 */
import { failureMessage } from "../../shared/error-message";
import { jsonEqual } from "../../shared/json/values";
import { addFlashcardMeanings } from "../../ui/editor/flashcards/card-operations";
import {
  type FlashcardContext,
  parseConjugation,
  writeFlashcardConjugation,
} from "../../ui/editor/flashcards/card-sections";
import { newFlashcardMeanings } from "../../ui/editor/flashcards/meanings";
import { createExplainPanel, meaningChoices } from "../../ui/editor/translate/explain-panel";
import { buildElement, type ElementChild } from "../../ui/kit/build-element";
import { createButton } from "../../ui/kit/controls";
import type { Conjugation, Explanation } from "../../ui/records/ai/translation";
import { DEFAULT_TARGET_LANGUAGE } from "../../ui/records/ai/translation";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";
import type { StudyCard } from "./card-loader";

/**
 * After a write that succeeds, cardChanged is called before the new card goes to onChange.
 */
export interface CardExplanationPorts {
  readonly data: VaultDataLayer;
  /** What was read of the card before is old. */
  cardChanged(noteId: string): void;
}

/** Lets the assistant explain a card's word, and adds to the card what one wants to keep of it. */
export function createCardExplanation(
  given: StudyCard,
  context: FlashcardContext | undefined,
  { data, cardChanged }: CardExplanationPorts,
  onChange: (card: StudyCard) => void,
): { readonly element: HTMLElement; destroy(): void } {
  let card = given;
  const selected = new Set<string>();
  let status = "";
  let conjugationStatus = "";
  let isSaving = false;
  let isOver = false;
  const panel = createExplainPanel({
    request: () => ({
      text: card.front,
      sentence: context?.text.replaceAll("**", "") ?? "",
      from: card.language,
      to: DEFAULT_TARGET_LANGUAGE,
      translation: card.back,
      conjugate: true,
    }),
    choices: (explanation) => [translations(explanation), conjugation(explanation)],
    onToggle: () => {},
  });
  const element = buildElement("div", { class: "flashcard-explanation" }, panel.button, panel.panel);
  return {
    element,
    destroy() {
      isOver = true;
      panel.destroy();
    },
  };

  function translations({ alternatives }: Explanation): ElementChild {
    const meanings = newFlashcardMeanings(card.back, alternatives);
    const note = buildElement("p", { class: "cm-explain-note", role: "status", text: status });
    if (meanings.length === 0) {
      // Once the last suggestion has been added, the status is no longer empty and stands alone,
      // without the sentence that there is nothing new.
      return [
        status === "" && buildElement("p", { class: "cm-explain-note", text: "No new translations suggested." }),
        note,
      ];
    }
    return [
      meaningChoices("Additional translations", meanings, {
        isTicked: (meaning) => selected.has(meaning),
        onTick: (meaning, isTicked) => void (isTicked ? selected.add(meaning) : selected.delete(meaning)),
      }),
      createButton({
        label: "Add selected translations",
        small: true,
        disabled: isSaving,
        onClick: () => void addMeanings(),
      }),
      note,
    ];
  }

  function conjugation({ conjugation: table }: Explanation): ElementChild {
    if (!table) return null;
    // Compared by value, because the table on the card is parsed from its text and is another
    // object than the suggested one.
    const isSaved = jsonEqual(table, card.conjugation);
    const save = createButton({
      label: card.conjugation ? "Replace conjugation on card" : "Add conjugation to card",
      small: true,
      disabled: isSaving,
      onClick: () => void saveConjugation(table),
    });
    const note = conjugationStatus || (isSaved ? "Conjugation is on the card." : "");
    return [
      buildElement("h3", { class: "flashcard-subheading", text: "Conjugation" }),
      // Once it is saved it stands on the card itself.
      !isSaved && [conjugationTable(table), save],
      buildElement("p", { class: "cm-explain-note", role: "status", text: note }),
    ];
  }

  async function addMeanings(): Promise<void> {
    if (selected.size === 0) return tell("Select at least one translation.");
    await save(tell, "Could not update flashcard.", async () => {
      const { changed, back } = await addFlashcardMeanings(card.noteId, [...selected], data);
      // Cleared only once the write has succeeded, so a failure leaves the ticks for another
      // attempt.
      selected.clear();
      card = { ...card, back };
      return changed ? "Translations added." : "Already saved.";
    });
  }

  async function saveConjugation(table: Conjugation): Promise<void> {
    const tellOfForms = (message: string) => {
      conjugationStatus = message;
      panel.refresh();
    };
    await save(tellOfForms, "Could not update flashcard.", async () => {
      const { content } = await writeFlashcardConjugation(card.noteId, table, data);
      // Read back from the written text, so that the comparison with the suggested table is made
      // against what the card now holds.
      card = { ...card, conjugation: parseConjugation(content) };
      return "Conjugation added to the card.";
    });
  }

  async function save(tellOf: (message: string) => void, failure: string, work: () => Promise<string>): Promise<void> {
    // One flag serves both buttons, so a conjugation can't be saved while translations are being
    // added.
    if (isSaving) return;
    isSaving = true;
    tellOf("Saving…");
    let message: string;
    try {
      message = await work();
      cardChanged(card.noteId);
    } catch (error) {
      message = failureMessage(failure, error);
    }
    // Reset before the message is told, because telling redraws the panel and the buttons take
    // their disabled state from this flag.
    isSaving = false;
    // After destroy neither onChange nor the panel is told, though the write has run to its end
    // and cardChanged was called if it succeeded. A failed write also gets past this line, and
    // onChange then receives the card as it was.
    if (isOver) return;
    onChange(card);
    tellOf(message);
  }

  function tell(message: string): void {
    status = message;
    panel.refresh();
  }
}

/** A verb's forms: a column for each tense. */
export function conjugationTable({ infinitive, tenses }: Conjugation): HTMLElement {
  const persons = [...new Set(tenses.flatMap(({ forms }) => forms.map(({ person }) => person)))];
  const cell = (tag: "th" | "td", text: string) => buildElement(tag, { text });
  return buildElement(
    "div",
    { class: "flashcard-conjugation" },
    buildElement("strong", { text: infinitive }),
    buildElement(
      "table",
      null,
      buildElement(
        "thead",
        null,
        buildElement("tr", null, [cell("td", ""), ...tenses.map(({ tense }) => cell("th", tense))]),
      ),
      buildElement(
        "tbody",
        null,
        persons.map((person) =>
          buildElement("tr", null, [
            cell("th", person),
            ...tenses.map(({ forms }) => cell("td", forms.find((form) => form.person === person)?.form ?? "")),
          ]),
        ),
      ),
    ),
  );
}
