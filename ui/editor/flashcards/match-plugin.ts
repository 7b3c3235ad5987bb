import { syntaxTree } from "@codemirror/language";
import { type EditorState, type Extension, StateEffect, StateField } from "@codemirror/state";
import {
  Decoration,
  type DecorationSet,
  type EditorView,
  type PluginValue,
  showTooltip,
  type Tooltip,
  ViewPlugin,
  type ViewUpdate,
} from "@codemirror/view";
import { lazyPopup } from "../kit/lazy-popup";
import { allLinksInLine, isCode } from "../kit/links-in-line";
import { closeSelectionMenuEffect } from "../kit/selection-menu/effects";
import { editorVault } from "../kit/state-values";
import { closeTranslatePopupEffect } from "../translate/popup-field";
import { subscribeFlashcardIndex } from "./card-index";
import { subscribeFlashcardMatches } from "./match-preference";
import type { FlashcardMatch, FlashcardMatcher } from "./matcher";
import "./flashcards.css";

const MOST_MATCHES = 500;
/** Enough for a sentence; a whole book may stand on one line. */
const LONGEST_LINE_PART = 2000;

const openPopupEffect = StateEffect.define<FlashcardMatch>();
export const closeFlashcardPopupEffect = StateEffect.define<null>();
/** The cards have changed, or are shown or hidden now. */
const refreshEffect = StateEffect.define<null>();

const underline = Decoration.mark({ class: "cm-flashcard-match" });

/** The matches that can be seen, searched for with as much around them as the longest front is long. */
export function findVisibleFlashcardMatches(view: EditorView, matcher: FlashcardMatcher): readonly FlashcardMatch[] {
  const { doc } = view.state;
  const margin = matcher.maxPatternSourceLength - 1;
  const found = new Map<string, FlashcardMatch>();
  for (const range of view.visibleRanges) {
    const start = Math.max(doc.lineAt(range.from).from, range.from - LONGEST_LINE_PART) - margin;
    const end = Math.min(doc.lineAt(range.to).to, range.to + LONGEST_LINE_PART) + margin;
    const from = Math.max(0, start);
    for (const match of matcher.findMatches(doc.sliceString(from, Math.min(doc.length, end)), from)) {
      if (match.to <= range.from || match.from >= range.to || !isPlainText(view.state, match)) continue;
      found.set(`${match.from}-${match.to}`, match);
      if (found.size >= MOST_MATCHES) break;
    }
  }
  let last = 0;
  return [...found.values()]
    .sort((a, b) => a.from - b.from || b.to - a.to)
    .filter(({ from, to }) => {
      if (from < last) return false;
      last = to;
      return true;
    });
}

/** Whether a press on the text means nothing else: it is no link, tag or address, and no code. */
function isPlainText(state: EditorState, { from, to }: FlashcardMatch): boolean {
  const line = state.doc.lineAt(from);
  const before = /(?<!\S)\S*$/.exec(line.text.slice(0, from - line.from))?.[0] ?? "";
  if (/[#@]|:\/\//.test(before) || isCode(state, from)) return false;
  return allLinksInLine(state, line).every((link) => to <= link.from || from >= link.to);
}

class FlashcardMatchPlugin implements PluginValue {
  matches: readonly FlashcardMatch[] = [];
  decorations: DecorationSet = Decoration.none;
  private matcher: FlashcardMatcher | null = null;
  private stopIndex: (() => void) | null = null;
  private readonly stopPreference: () => void;
  private isRefreshQueued = false;
  private isDestroyed = false;

  constructor(private readonly view: EditorView) {
    this.stopPreference = subscribeFlashcardMatches((enabled) => this.setEnabled(enabled));
  }

  update(update: ViewUpdate): void {
    const isRefreshed = update.transactions.some(({ effects }) => effects.some((effect) => effect.is(refreshEffect)));
    // What is code shows once the text has been parsed that far.
    const isParsed = syntaxTree(update.startState) !== syntaxTree(update.state);
    if (isRefreshed || isParsed || update.docChanged || update.viewportChanged) this.findMatches();
  }

  destroy(): void {
    this.isDestroyed = true;
    this.stopPreference();
    this.stopIndex?.();
  }

  /** The match at a position; its very end counts where no other begins. */
  matchAt(position: number): FlashcardMatch | null {
    return (
      this.matches.find(({ from, to }) => from <= position && position < to) ??
      this.matches.find(({ to }) => to === position) ??
      null
    );
  }

  private setEnabled(enabled: boolean): void {
    if (enabled === (this.stopIndex !== null)) return;
    if (enabled) {
      this.stopIndex = () => {};
      this.stopIndex = subscribeFlashcardIndex(this.view.state.facet(editorVault), ({ matcher }) => {
        if (matcher === this.matcher) return;
        this.matcher = matcher;
        this.queueRefresh();
      });
      return;
    }
    this.stopIndex?.();
    this.stopIndex = null;
    this.matcher = null;
    this.queueRefresh();
  }

  /** At most once for all that happens in one go, and never while the editor updates. */
  private queueRefresh(): void {
    if (this.isRefreshQueued) return;
    this.isRefreshQueued = true;
    setTimeout(() => {
      this.isRefreshQueued = false;
      if (!this.isDestroyed) this.view.dispatch({ effects: refreshEffect.of(null) });
    });
  }

  private findMatches(): void {
    if (!this.matcher && this.matches.length === 0) return;
    this.matches = this.matcher ? findVisibleFlashcardMatches(this.view, this.matcher) : [];
    this.decorations = Decoration.set(this.matches.map(({ from, to }) => underline.range(from, to)));
  }
}

const matchPlugin = ViewPlugin.fromClass(FlashcardMatchPlugin, {
  decorations: (plugin) => plugin.decorations,
  eventHandlers: {
    // A press that goes on selects words, as everywhere else.
    click(event, view) {
      const isPlain = event.button === 0 && !(event.altKey || event.ctrlKey || event.metaKey || event.shiftKey);
      const isOnMatch = event.target instanceof Element && event.target.closest(".cm-flashcard-match") !== null;
      if (!isPlain || !isOnMatch || event.detail > 1 || !view.state.selection.main.empty) return false;
      const position = view.posAtCoords({ x: event.clientX, y: event.clientY });
      const match = position === null ? null : this.matchAt(position);
      if (!match) return false;
      // The word can still be edited: the caret stands where one pressed, and typing closes the popup.
      const others = [closeSelectionMenuEffect.of(null), closeTranslatePopupEffect.of(null)];
      view.dispatch({ effects: [...others, openPopupEffect.of(match)] });
      return true;
    },
  },
});

const popupField = StateField.define<Tooltip | null>({
  create: () => null,
  update(shown, transaction) {
    const { effects, changes, docChanged } = transaction;
    for (const effect of effects) {
      if (effect.is(closeFlashcardPopupEffect)) return null;
      if (effect.is(openPopupEffect)) return popupOver(effect.value);
    }
    if (shown && !transaction.newSelection.main.empty) return null;
    if (!shown || !docChanged) return shown;
    if (transaction.isUserEvent("input") || transaction.isUserEvent("delete")) return null;
    // A context that is saved gives its block an anchor, which changes the text around the popup.
    const [pos, end] = [changes.mapPos(shown.pos, 1), changes.mapPos(shown.end ?? shown.pos, -1)];
    return pos < end ? { ...shown, pos, end } : null;
  },
  provide: (field) => showTooltip.from(field),
});

function popupOver(match: FlashcardMatch): Tooltip {
  return lazyPopup(match, {
    class: "cm-flashcard-popup",
    failure: "The flashcard could not be loaded.",
    async load() {
      const { openFlashcardPopup } = await import("./flashcard-popup");
      return (dom, view) => {
        const popup = openFlashcardPopup(dom, view, match, () => view.state.field(popupField));
        return () => popup.destroy();
      };
    },
  });
}

export const flashcardMatches: Extension = [matchPlugin, popupField];
