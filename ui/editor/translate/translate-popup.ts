/*
 * Fills a popup with the translation of a piece of the note and keeps it current until it is
 * closed. `mountTranslatePopup` reads the text, its sentence and the note's language once.
 * `translate` then asks for the answer, or opens the language picker where no language is known.
 * Result, error and picker each replace the whole content through `show`, and their buttons lead
 * back into `translate` or the picker. `running` tells which request still counts, so `cancel`
 * goes before each new request or picker and at the end.
 */
import type { EditorView } from "@codemirror/view";
import { failureMessage } from "../../../shared/error-message";
import { buildElement, type ElementChild, uniqueElementId } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import { languageLabel, languageOptions, normalizeLanguageCode } from "../../note/locale/languages";
import { DEFAULT_TARGET_LANGUAGE, type TranslationResult } from "../../records/ai/translation";
import { plainBlockText } from "../kit/block-links/link-text";
import type { TextRange } from "../kit/contracts/view-modes";
import { editorServices } from "../kit/services";
import { createExplainPanel, type ExplainPanel, meaningChoices } from "./explain-panel";
import { readNoteLanguage } from "./note-language";
import { isPrivateNote } from "./note-privacy";
import { renderPopupActions, type TranslatedText } from "./popup-actions";
import { closeOnEscapeAndPress } from "./popup-closing";
import { closeTranslatePopupEffect } from "./popup-field";
import { sentenceAround } from "./words";
import "./popup-surface.css";
import "./translate-popup.css";

/**
 * Set while the explain panel is open; `show` takes it off, because new content replaces that
 * panel.
 */
const EXPANDED = "cm-translate-popup--expanded";

/** What the user last said of a note that doesn't tell its language. It is offered for the next one. */
let lastPicked = "";

/** Fills the popup over a piece of text. The answer lets it go. */
export function mountTranslatePopup(dom: HTMLElement, view: EditorView, range: TextRange): () => void {
  const popup = new TranslatePopup(dom, view, range);
  return () => popup.destroy();
}

/**
 * `from` is null until the note or the user names a language, and it is the only part of the
 * question that changes later. `text`, `sentence` and `range` stay as they were when the popup
 * opened.
 */
class TranslatePopup {
  private readonly text: string;
  private readonly sentence: string;
  private readonly to = DEFAULT_TARGET_LANGUAGE;
  private from: string | null;
  private running: AbortController | null = null;
  private explain: ExplainPanel | null = null;
  private readonly stopListening: () => void;

  constructor(
    private readonly dom: HTMLElement,
    private readonly view: EditorView,
    private readonly range: TextRange,
  ) {
    const { state } = view;
    this.text = plainBlockText(state.sliceDoc(range.from, range.to));
    this.sentence = sentenceAround(state, range);
    this.from = readNoteLanguage(state);
    dom.setAttribute("role", "dialog");
    dom.setAttribute("aria-label", "Translation");
    this.stopListening = closeOnEscapeAndPress(dom, () => this.close());
    // Comes last: `translate` runs up to its first await at once, and already reads the fields set
    // above.
    void this.translate();
  }

  destroy(): void {
    this.cancel();
    this.stopListening();
  }

  private close(): void {
    // Read before the dispatch, since an element taken out of the document no longer holds the
    // focus. Where the focus was elsewhere, it is left there.
    const hadFocus = this.dom.contains(document.activeElement);
    this.view.dispatch({ effects: closeTranslatePopupEffect.of(null) });
    if (hadFocus) this.view.focus();
  }

  private cancel(): void {
    // The abort alone isn't enough, as an answer may already be on its way. With `running` at
    // null, the comparison in `translate` drops it.
    this.running?.abort();
    this.running = null;
    this.explain?.destroy();
    this.explain = null;
  }

  private show(...content: ElementChild[]): void {
    this.dom.classList.remove(EXPANDED);
    this.dom.replaceChildren(buildElement("div", { class: "cm-translate-body" }, content));
    this.place();
  }

  /** The editor places its tooltips by their size. */
  private place(): void {
    this.view.requestMeasure();
  }

  private async translate(): Promise<void> {
    this.cancel();
    const { text, sentence, from, to } = this;
    // Without a language nothing is requested. This is also how Retry leads back to the picker
    // after an entry that wasn't understood.
    if (!from) return this.showPicker();
    const request = new AbortController();
    this.running = request;
    this.show(
      this.line(buildElement("span", { class: "cm-translate-shimmer", role: "status", "aria-label": "Translating…" })),
    );
    try {
      // The tools are loaded within the try, so that a failure to load them, or their absence,
      // ends in the same error view as a failed request.
      const tools = await editorServices().languageTools?.();
      if (!tools) throw new Error("Translation is not available here.");
      const isPrivate = isPrivateNote(this.view.state);
      const result = await tools.translate({ text, sentence, from, to, private: isPrivate, signal: request.signal });
      // A later request, the picker or the end of the popup has changed `running` by then, so
      // neither a late answer nor the error of an abort overwrites what is shown now.
      if (this.running === request) this.showResult(result, from);
    } catch (error) {
      if (this.running === request) this.showError(failureMessage("Translation failed.", error));
    }
  }

  /** The text, an arrow, and what comes after it. */
  private line(after: ElementChild): HTMLElement {
    return buildElement(
      "div",
      { class: "cm-translate-line" },
      buildElement("span", { class: "cm-translate-source", text: this.text }),
      buildElement("span", { class: "cm-translate-arrow", text: "→" }),
      after,
    );
  }

  private showError(message: string): void {
    this.show(
      buildElement("p", { class: "cm-translate-error", role: "alert", text: message }),
      this.pressButton("Retry", () => void this.translate()),
    );
  }

  private showPicker(): void {
    this.cancel();
    // The input finds its suggestions by this id, so it has to be unique in the page. They are
    // only suggestions: any text may be typed, and `pick` checks it.
    const list = buildElement(
      "datalist",
      { id: uniqueElementId("languages") },
      languageOptions.map(({ code, label }) => buildElement("option", { value: code, label })),
    );
    const input = buildElement("input", {
      class: "kit-input",
      type: "text",
      placeholder: "Language or code, e.g. pl",
      "aria-label": "Source language",
      autocomplete: "off",
      list: list.id,
      value: this.from ?? lastPicked,
      onKeydown: (event: KeyboardEvent) => {
        // While a word is being composed with an input method, Enter confirms that word and must
        // not start the translation.
        if (event.key !== "Enter" || event.isComposing) return;
        // The text has the focus by the time the key would write something.
        event.preventDefault();
        pick();
      },
    });
    const pick = () => {
      const code = normalizeLanguageCode(input.value);
      // The error takes the place of the picker and leaves `from` as it was: Retry opens the
      // picker again if there was no language yet, and otherwise translates from the former one.
      if (!code) return this.showError("Enter a language name or code, such as Polish or pl.");
      this.from = code;
      lastPicked = code;
      // The keys belong to the text again.
      if (this.dom.contains(document.activeElement)) this.view.focus();
      void this.translate();
    };
    this.show(
      buildElement("div", { class: "cm-translate-label", text: "Source language" }),
      buildElement("div", { class: "cm-translate-picker" }, input, this.pressButton("Translate", pick)),
      list,
    );
    // Only after `show`, as an input that isn't in the popup yet can't take the focus. Selecting
    // the offered language lets the first key replace it.
    input.focus({ preventScroll: true });
    input.select();
  }

  private showResult(given: TranslationResult, from: string): void {
    const { text, sentence, view, range, to } = this;
    // `result` holds this very array, and the ticks below change it in place. A new array on each
    // tick would leave `translated`, which the actions get, with the old choice.
    const selectedTranslations = [given.translation];
    const result = { ...given, selectedTranslations };
    const translated: TranslatedText = { view, ...range, text, sentence, pair: { from, to }, result };
    // A base form that differs from the text only in case tells nothing new: for “Dom” with the
    // lemma “dom”, it is left out.
    const lemma = given.lemma?.toLocaleLowerCase() === text.toLocaleLowerCase() ? undefined : given.lemma;
    const details = [given.partOfSpeech, lemma].filter(Boolean).join(" · ");
    const nameOf = (code: string) => languageLabel(code) ?? code;

    const explain = createExplainPanel({
      // A function, so that whether the note is private is read when the explanation is requested,
      // not when the panel is built.
      request: () => ({
        text,
        sentence,
        from,
        to,
        translation: given.translation,
        private: isPrivateNote(view.state),
      }),
      choices: ({ alternatives }) =>
        meaningChoices("Translations for flashcard", [...new Set([given.translation, ...alternatives])], {
          isTicked: (meaning) => selectedTranslations.includes(meaning),
          onTick(meaning, ticked) {
            // Expects a meaning that is ticked. For one that isn't, `indexOf` gives -1 and the
            // last entry would go.
            if (ticked) selectedTranslations.push(meaning);
            else selectedTranslations.splice(selectedTranslations.indexOf(meaning), 1);
          },
        }),
      onToggle: (isOpen) => {
        this.dom.classList.toggle(EXPANDED, isOpen);
        this.place();
      },
    });
    // Kept so that `cancel` can destroy the panel when other content or the end of the popup
    // follows.
    this.explain = explain;
    const actions = renderPopupActions(translated);
    this.show(
      this.line(buildElement("strong", { class: "cm-translate-result", text: given.translation })),
      buildElement(
        "div",
        { class: "cm-translate-details" },
        details !== "" && buildElement("span", { text: details }),
        this.pressButton(`${nameOf(from)} → ${nameOf(to)}`, () => this.showPicker(), {
          class: "cm-translate-pair",
          "aria-label": `Change source language (${from} to ${to})`,
          "aria-haspopup": "listbox",
        }),
        explain.button,
      ),
      explain.panel,
      actions.length > 0 &&
        buildElement(
          "div",
          { class: "cm-translate-footer" },
          actions.map(([id, element]) => buildElement("div", { "data-action": id }, element)),
        ),
    );
  }

  /** Acts on the press, so that the text keeps its focus and its selection; with the keyboard, on the click. */
  private pressButton(label: string, run: () => void, attributes: Record<string, string> = {}): HTMLButtonElement {
    return createButton({
      label,
      small: true,
      kind: attributes["class"] ? "quiet" : "secondary",
      attributes: {
        ...attributes,
        class: `kit-button kit-button--small ${attributes["class"] ?? "kit-button--secondary"}`,
        onMousedown: (event: MouseEvent) => {
          // The default of a press would move the focus to the button.
          event.preventDefault();
          if (event.button === 0) run();
        },
        onClick: (event: MouseEvent) => {
          // A click with the mouse counts its presses in `detail`, so it is at least 1 and has
          // been handled above; one from the keyboard has 0.
          if (event.detail === 0) run();
        },
      },
    });
  }
}
