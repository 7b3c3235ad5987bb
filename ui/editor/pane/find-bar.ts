import { buildElement } from "../../kit/build-element";
import { createIconButton } from "../../kit/controls";
import { isCaretAtStart } from "../kit/caret";
import type { NoteEditorView } from "../note-editor/contracts";
import type { PropertyMatch, PropertyPanel } from "./property-panel";

export type FindMatch = PropertyMatch | { readonly kind: "body"; readonly from: number; readonly to: number };

export interface FindBarPorts {
  readonly main: HTMLElement;
  readonly getEditor: () => NoteEditorView | null;
  /** Waits for a panel that is just being drawn. */
  readonly getPanel: () => Promise<PropertyPanel | null>;
  /** Opens the place where the properties stand. */
  readonly focusProperties: () => Promise<PropertyPanel | null>;
}

const REFRESH_DELAY_MS = 120;

/** Searches the properties and the text of one note. */
export class FindBar {
  private bar: { readonly element: HTMLElement; readonly input: HTMLInputElement; readonly count: HTMLElement } | null =
    null;
  private matches: readonly FindMatch[] = [];
  private current = -1;
  /** The current match has been shown, so the next step goes on from it. */
  private isRevealed = false;
  private generation = 0;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private panel: PropertyPanel | null = null;

  constructor(private readonly ports: FindBarPorts) {}

  get isOpen(): boolean {
    return this.bar !== null;
  }

  get query(): string {
    return this.bar?.input.value ?? "";
  }

  open(): void {
    const bar = this.bar ?? this.build();
    const selected = this.ports.getEditor()?.getSelectedTextForFind() ?? "";
    if (selected !== "" && selected !== bar.input.value) {
      bar.input.value = selected;
      void this.refresh({ resetIndex: true });
    } else if (this.current < 0) void this.refresh({ resetIndex: true });
    // At once: a key that came before the next frame would replace what is selected in the note.
    bar.input.focus({ preventScroll: true });
    bar.input.select();
  }

  close({ focusEditor = false } = {}): void {
    if (!this.bar) return;
    clearTimeout(this.timer);
    this.generation += 1;
    this.matches = [];
    this.current = -1;
    const editor = this.ports.getEditor();
    editor?.clearFindQuery();
    this.panel?.clearSearchHighlight();
    this.panel = null;
    this.bar.element.remove();
    this.bar = null;
    this.ports.main.classList.remove("editor-pane-main--find-open");
    if (focusEditor) editor?.focus();
  }

  /** Text or properties have changed. Many calls in a row search once. */
  scheduleRefresh(): void {
    if (!this.bar) return;
    clearTimeout(this.timer);
    this.timer = setTimeout(() => void this.refresh(), REFRESH_DELAY_MS);
  }

  async refresh({ resetIndex = false, reveal = false } = {}): Promise<void> {
    const { bar } = this;
    if (!bar) return;
    const generation = ++this.generation;
    const query = bar.input.value;
    const editor = this.ports.getEditor();
    if (query === "") {
      this.matches = [];
      this.current = -1;
      editor?.clearFindQuery();
      this.panel?.clearSearchHighlight();
      this.showCount();
      return;
    }
    editor?.setFindQuery(query);
    this.panel = await this.ports.getPanel().catch(() => null);
    if (generation !== this.generation || bar.input.value !== query) return;
    const inBody = this.ports.getEditor()?.findBodyMatches(query) ?? [];
    this.matches = [
      ...(this.panel?.getSearchMatches(query) ?? []),
      ...inBody.map(({ from, to }) => ({ kind: "body" as const, from, to })),
    ];
    // What is typed now, or a text that has only come now, may hold the first match.
    if (resetIndex || this.current < 0) {
      this.current = this.nearestMatch();
      this.isRevealed = false;
    } else this.current = Math.min(this.current, this.matches.length - 1);
    this.showCount();
    // Unfolding the properties with every letter would move the text to and fro: they wait for Enter.
    if (reveal && this.matches[this.current]?.kind === "body") await this.revealCurrent();
    else if (this.matches.length === 0) this.panel?.clearSearchHighlight();
  }

  /** The first match at the caret or after it, so that the view jumps as little as it can. */
  private nearestMatch(): number {
    if (this.matches.length === 0) return -1;
    const state = this.ports.getEditor()?.getView().state;
    if (!state || isCaretAtStart(state)) return 0;
    const { from } = state.selection.main;
    const after = this.matches.findIndex((match) => match.kind === "body" && match.from >= from);
    return Math.max(after, 0);
  }

  private async step(by: 1 | -1): Promise<void> {
    const count = this.matches.length;
    if (count === 0) return;
    if (this.isRevealed || by < 0) this.current = (this.current + by + count) % count;
    await this.revealCurrent();
  }

  private async revealCurrent(): Promise<void> {
    const match = this.matches[this.current];
    this.showCount();
    if (!match) {
      this.panel?.clearSearchHighlight();
      return;
    }
    this.isRevealed = true;
    // Who steps through the matches goes on in this bar: a further Enter must never replace the selected text.
    const { activeElement } = document;
    const keeper = activeElement instanceof HTMLElement && this.bar?.element.contains(activeElement) && activeElement;
    const editor = this.ports.getEditor();
    if (match.kind === "body") {
      this.panel?.clearSearchHighlight();
      editor?.revealBodyFindRange(match);
    } else {
      editor?.clearFindSelection();
      this.panel = await this.ports.focusProperties();
      this.panel?.focusSearchMatch(match);
    }
    if (keeper) keeper.focus({ preventScroll: true });
  }

  private showCount(): void {
    if (this.bar) this.bar.count.textContent = `${this.current + 1} of ${this.matches.length}`;
  }

  private build(): NonNullable<FindBar["bar"]> {
    const input = buildElement("input", {
      type: "search",
      class: "editor-pane-find-input kit-input",
      placeholder: "Find in file",
      "aria-label": "Find in file",
      autocomplete: "off",
      spellcheck: "false",
      // A match that is shown takes the focus for a moment, which would end the word that an input method composes.
      onInput: (event) => void this.refresh({ resetIndex: true, reveal: !(event as InputEvent).isComposing }),
      onCompositionend: () => {
        clearTimeout(this.timer);
        this.timer = setTimeout(() => void this.refresh({ resetIndex: true, reveal: true }), REFRESH_DELAY_MS);
      },
      // In Korean, the next syllable begins with the end of the last one.
      onCompositionstart: () => clearTimeout(this.timer),
      onKeydown: (event: KeyboardEvent) => {
        if (event.isComposing || (event.key !== "Enter" && event.key !== "Escape")) return;
        event.preventDefault();
        event.stopPropagation();
        if (event.key === "Escape") this.close({ focusEditor: true });
        else void this.step(event.shiftKey ? -1 : 1);
      },
    });
    const count = buildElement("span", { class: "editor-pane-find-count", "aria-live": "polite", text: "0 of 0" });
    const element = buildElement(
      "div",
      { class: "editor-pane-find-bar", role: "search" },
      buildElement("div", { class: "editor-pane-find-input-wrap" }, input, count),
      createIconButton({ label: "Previous match", icon: "chevron-up", onClick: () => void this.step(-1) }),
      createIconButton({ label: "Next match", icon: "chevron-down", onClick: () => void this.step(1) }),
      createIconButton({
        label: "Close find in file",
        icon: "close",
        onClick: () => this.close({ focusEditor: true }),
      }),
    );
    this.bar = { element, input, count };
    this.ports.main.prepend(element);
    this.ports.main.classList.add("editor-pane-main--find-open");
    return this.bar;
  }
}
