/*
 * Builds the dialog that opens over a matched word: an answer for each card and, where a card may
 * be explained, a panel whose meanings or sentence can be saved to it. One context per opening is
 * shared by the card elements and carries the editor, the ports, the sentence and the ways to
 * close, resize and register panels. An explanation passes through `choices` into checkboxes, and
 * `save` writes what was ticked. Whoever opens the popup must call `destroy`, which ends the
 * panels and the listening.
 */
import type { EditorView, Tooltip } from "@codemirror/view";
import { failureMessage } from "../../../shared/error-message";
import { buildElement, type ElementChild } from "../../kit/build-element";
import { createButton, createIconButton } from "../../kit/controls";
import type { Explanation } from "../../records/ai/translation";
import { createExplainPanel, type ExplainPanel, meaningChoices } from "../translate/explain-panel";
import { isPrivateNote } from "../translate/note-privacy";
import { closeOnEscapeAndPress } from "../translate/popup-closing";
import { sentenceAround } from "../translate/words";
import { type FlashcardPorts, updateFlashcardFromEditor } from "./card-operations";
import { closeFlashcardPopupEffect } from "./match-plugin";
import type { FlashcardMatch, MatchCard } from "./matcher";
import { mergeFlashcardMeanings, newFlashcardMeanings } from "./meanings";
import { flashcardPorts } from "./window-ports";
import "../translate/popup-surface.css";
import { editorVault } from "../kit/state-values";

const EXPANDED = "cm-flashcard-popup--expanded";

/** Shows the cards of a word over it. `tooltip` tells where the word stands by now. */
export function openFlashcardPopup(
  dom: HTMLElement,
  view: EditorView,
  match: FlashcardMatch,
  tooltip: () => Tooltip | null,
): { destroy(): void } {
  // The cards come from it.
  const ports = flashcardPorts(view.state.facet(editorVault)!);
  // Taken once at opening, so later edits don't change it, while `range` below follows them.
  const sentence = sentenceAround(view.state, match);
  const panels: ExplainPanel[] = [];
  const close = () => {
    // Read before the dispatch: the effect takes the tooltip away, and afterwards the focus could
    // no longer be found inside it.
    const hadFocus = dom.contains(document.activeElement);
    view.dispatch({ effects: closeFlashcardPopupEffect.of(null) });
    if (hadFocus) view.focus();
  };
  const context: PopupContext = {
    view,
    ports,
    sentence,
    close,
    // Asked for at each save, since the tooltip's place is mapped through changes: a word at 10–13
    // stands at 15–18 after five characters come in before it. The match's own places serve only
    // when the tooltip gives none.
    range: () => ({ from: tooltip()?.pos ?? match.from, to: tooltip()?.end ?? match.to }),
    addPanel: (panel) => panels.push(panel),
    place(isExpanded) {
      // Without an argument the class stays as it is, and only a new measurement is asked for.
      if (isExpanded !== undefined) dom.classList.toggle(EXPANDED, isExpanded);
      view.requestMeasure();
    },
  };
  dom.setAttribute("role", "dialog");
  dom.setAttribute("aria-label", "Flashcard translation");
  dom.replaceChildren(
    buildElement("div", { class: "cm-flashcard-popup-front", text: view.state.sliceDoc(match.from, match.to) }),
    ...match.cards.map((card) => cardElement(card, context, match.cards.length > 1)),
  );
  context.place();
  const stopListening = closeOnEscapeAndPress(dom, close);
  return {
    destroy() {
      for (const panel of panels) panel.destroy();
      stopListening();
    },
  };
}

interface PopupContext {
  readonly view: EditorView;
  readonly ports: FlashcardPorts;
  readonly sentence: string;
  close(): void;
  range(): { readonly from: number; readonly to: number };
  addPanel(panel: ExplainPanel): void;
  /** Lets the editor find room after a change of size. */
  place(isExpanded?: boolean): void;
}

function cardElement(card: MatchCard, context: PopupContext, isOneOfMany: boolean): HTMLElement {
  const { ports, view } = context;
  const answer = buildElement("strong", {
    class: "cm-flashcard-popup-answer",
    text: card.back || "No translation saved",
  });
  const open = createIconButton({
    label: `Open ${card.front}`,
    icon: "arrow-right",
    onClick() {
      // Closing comes first because it may give the focus back to the editor; the card opens after
      // that.
      context.close();
      ports.openCard(card.id);
    },
    attributes: { class: "kit-icon-button cm-flashcard-popup-open", title: card.front },
  });
  // A card without a language, a private card or a private note gets no explain button and no
  // panel, just its answer and the button that opens it.
  const mayExplain = card.language !== "" && !card.isPrivate && !isPrivateNote(view.state);
  const explain = mayExplain ? explainCard(card, answer, context) : null;
  return buildElement(
    "div",
    { class: "cm-flashcard-popup-card" },
    buildElement("div", { class: "cm-flashcard-popup-row" }, answer, open, explain?.button),
    isOneOfMany && buildElement("div", { class: "cm-flashcard-popup-meta", text: card.subdir || "Flashcard" }),
    explain?.panel,
  );
}

/** Explains a card's word in its sentence, and adds what the user learns by it to the card. */
function explainCard(card: MatchCard, answer: HTMLElement, context: PopupContext): ExplainPanel {
  const { view, ports, sentence } = context;
  // Grows with each save of meanings, while `card` keeps the text it had when it was matched.
  let back = card.back;
  // Kept outside `choices`, so ticks outlive a redrawn list. They are cleared only once their
  // meanings are saved.
  const ticked = new Set<string>();
  const status = buildElement("p", { class: "cm-flashcard-popup-status", role: "status" });
  const saveMeanings = createButton({
    label: "Add selected translations",
    small: true,
    onClick: () => void save(false),
  });
  const saveContext = createButton({
    label: "Add this sentence as context",
    small: true,
    onClick: () => void save(true),
  });

  const panel = createExplainPanel({
    // A function, so that each call reads the current `back` and the note's privacy at that
    // moment.
    request: () => ({
      text: card.front,
      sentence,
      from: card.language,
      to: "en",
      translation: back,
      private: isPrivateNote(view.state),
    }),
    choices,
    onToggle: (isOpen) => context.place(isOpen),
  });
  context.addPanel(panel);
  return panel;

  function choices({ alternatives }: Explanation): ElementChild {
    // Compared without regard to case: with "cat" on the back, the alternatives "Cat" and "tomcat"
    // leave only "tomcat" to choose.
    const meanings = newFlashcardMeanings(back, alternatives);
    saveMeanings.disabled = meanings.length === 0;
    context.place();
    return [
      meanings.length > 0 &&
        meaningChoices("Additional translations", meanings, {
          isTicked: (meaning) => ticked.has(meaning),
          onTick: (meaning, isTicked) => void (isTicked ? ticked.add(meaning) : ticked.delete(meaning)),
        }),
      buildElement("div", { class: "cm-flashcard-popup-actions" }, saveMeanings, saveContext),
      status,
    ];
  }

  function tell(message: string, isError = false): void {
    status.textContent = message;
    status.classList.toggle("cm-flashcard-popup-status--error", isError);
    context.place();
  }

  async function save(addContext: boolean): Promise<void> {
    // Saving the sentence leaves the ticked meanings out, and they stay ticked for a later save.
    const meanings = addContext ? [] : [...ticked];
    if (!addContext && meanings.length === 0) return tell("Select at least one translation.");
    saveMeanings.disabled = true;
    saveContext.disabled = true;
    tell("Saving…");
    try {
      const request = { cardId: card.id, view, ...context.range(), sentence, meanings, addContext };
      const isChanged = await updateFlashcardFromEditor(request, ports.data);
      if (!addContext) {
        // Merged here as well, so the popup needn't read the card again: "cat" and a ticked
        // "tomcat" show as "cat / tomcat".
        back = mergeFlashcardMeanings(back, meanings);
        answer.textContent = back;
        ticked.clear();
      }
      // Enabled before the refresh, so that `choices`, when it runs again, has the last word on
      // this button.
      saveMeanings.disabled = false;
      panel.refresh();
      tell(!isChanged ? "Already saved." : addContext ? "Context added." : "Translations added.");
    } catch (error) {
      // After a failure `back` and the ticks are unchanged, so the same choice can be sent again.
      saveMeanings.disabled = false;
      tell(failureMessage("Could not update flashcard.", error), true);
    }
    saveContext.disabled = false;
  }
}
