import { type EditorView, repositionTooltips } from "@codemirror/view";
import { buildElement, uniqueElementId } from "../../../kit/build-element";
import { keepTyping } from "../../../kit/keep-typing";
import type { MenuKeyResult } from "../contracts/autocomplete-menu";
import { closeMenus } from "./menu-host";
import "../menu-tooltips.css";
import "./menus.css";

export interface ListMenuRow {
  readonly element: HTMLElement;
  readonly choose: () => void;
  /** Given where the text says it already, and nothing is left to complete: Enter does this, and ends the line. */
  readonly finish?: () => void;
}

/** Rows of which one is chosen: by the arrows and Enter, by Tab, or by a press. */
export class ListMenu {
  readonly dom: HTMLElement;
  private rows: readonly ListMenuRow[] = [];
  /** The row that somebody went to; -1 before that. */
  private entered = -1;
  private loading: Promise<unknown> | null = null;

  constructor(
    private readonly view: EditorView,
    className: string,
    label: string,
  ) {
    this.dom = buildElement("div", { class: `kit-raised ${className}`, role: "listbox", "aria-label": label });
  }

  /** Shows other rows, or a hint where there are none. */
  show(rows: readonly ListMenuRow[], hint = "", keepsSelection = false): void {
    this.rows = rows;
    this.entered = keepsSelection ? Math.min(this.entered, rows.length - 1) : -1;
    for (const [index, { element, choose }] of rows.entries()) {
      element.id ||= uniqueElementId("menu-row");
      element.setAttribute("role", "option");
      element.tabIndex = -1;
      // A menu that opens below a resting pointer keeps its own choice.
      element.addEventListener("pointermove", ({ movementX, movementY }) => {
        if ((movementX || movementY) && index !== this.selected) this.select(index);
      });
      element.addEventListener("mousedown", (event) => {
        // The text keeps the focus.
        event.preventDefault();
        if (event.button !== 0) return;
        choose();
        this.view.dispatch({ effects: closeMenus.of({ dismissed: true }) });
      });
    }
    const content = rows.map(({ element }) => element);
    this.dom.replaceChildren(
      ...(content.length > 0 ? content : [buildElement("p", { class: "editor-menu-hint", text: hint })]),
    );
    this.dom.hidden = content.length === 0 && hint === "";
    this.dom.scrollTop = 0;
    this.mark();
    if (this.dom.isConnected) repositionTooltips(this.view);
  }

  /** What Enter takes; -1 where it ends the line. */
  private get selected(): number {
    return this.entered < 0 && !this.rows[0]?.finish ? 0 : this.entered;
  }

  /** Rows that are still looked up: the key that chooses one waits for them, and so does what is typed after it. */
  waitFor(loading: Promise<unknown>): void {
    const end = () => {
      if (this.loading !== waiting) return;
      this.loading = null;
      this.dom.removeAttribute("aria-busy");
    };
    const waiting = loading.then(end, end);
    this.loading = waiting;
    this.dom.setAttribute("aria-busy", "true");
  }

  keydown(event: KeyboardEvent): MenuKeyResult {
    if (event.ctrlKey || event.metaKey || event.altKey) return null;
    const result = this.answer(event);
    if (result) event.preventDefault();
    return result;
  }

  private answer(event: KeyboardEvent): MenuKeyResult {
    const { key, shiftKey } = event;
    if (key === "Escape") return "dismiss";
    const isChoice = !shiftKey && (key === "Enter" || key === "Tab");
    if (isChoice && this.loading) {
      const handOverTyping = keepTyping({ first: event });
      void this.loading.then(() => handOverTyping(this.dom.isConnected && this.view.hasFocus));
      return "handled";
    }
    const count = this.rows.length;
    if (count === 0 || shiftKey) return null;
    const { selected } = this;
    if (isChoice && selected < 0 && key === "Enter") {
      this.rows[0]?.finish?.();
      return null;
    }
    if (isChoice) {
      this.rows[Math.max(0, selected)]?.choose();
      return "selected";
    }
    if (key !== "ArrowDown" && key !== "ArrowUp") return null;
    this.select((key === "ArrowDown" ? selected + 1 : Math.max(0, selected) + count - 1) % count);
    this.rows[this.selected]?.element.scrollIntoView?.({ block: "nearest" });
    return "handled";
  }

  private select(index: number): void {
    this.entered = index;
    this.mark();
  }

  private mark(): void {
    const { selected } = this;
    this.rows.forEach(({ element }, index) => {
      element.setAttribute("aria-selected", String(index === selected));
    });
  }
}
