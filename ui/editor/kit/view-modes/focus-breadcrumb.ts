/*
 * Draws a bar of buttons that lead from the whole document down to the focused node, and keeps it
 * in step with the editor. Each view update decides between drawing at once, drawing after a pause
 * in typing, and nothing. The bar reads the focus through the two functions it is given and
 * changes it only by dispatching effects, whose update then draws the bar anew. Its hidden
 * property doubles as the record of whether a focus was showing at the last drawing.
 */
import type { EditorState } from "@codemirror/state";
import type { EditorView, PluginValue, ViewUpdate } from "@codemirror/view";
import { House } from "lucide";
import { buildElement } from "../../../kit/build-element";
import { createIcon } from "../../../kit/icons";
import { headingPlainText } from "../../../note/text/heading-plain-text";
import type { FocusSnapshot } from "../contracts/view-modes";
import { focusLine, leaveFocus } from "../view-effects";

/** A page puts this on the element inside the editor that the way to the focused node should follow. */
export const BREADCRUMB_ANCHOR_ATTRIBUTE = "data-breadcrumb-anchor";

/** Nobody reads a title while typing it; the tree behind it takes the whole document. */
const RETITLE_MS = 200;

/** Shows above the text which headings and items lead to the focused one. */
export class FocusBreadcrumb implements PluginValue {
  private readonly bar: HTMLElement;
  private retitle: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly view: EditorView,
    private readonly readFocus: (state: EditorState) => FocusSnapshot | null,
    private readonly isFocused: (state: EditorState) => boolean,
  ) {
    this.bar = buildElement("nav", { class: "cm-focus-breadcrumb", "aria-label": "Focused section", hidden: true });
    this.place();
    this.render(view.state);
  }

  update({ state, docChanged, transactions }: ViewUpdate): void {
    const changesFocus = transactions.some(({ effects }) =>
      effects.some((effect) => effect.is(focusLine) || effect.is(leaveFocus)),
    );
    // Equal values mean that the bar is out of step: focused but hidden, or shown without a focus.
    // That catches a focus which an edit ended without any effect.
    if (changesFocus || this.isFocused(state) === this.bar.hidden) this.render(state);
    else if (docChanged && !this.bar.hidden) {
      clearTimeout(this.retitle);
      // Each further edit restarts the wait. The state is read when the timer fires, because the
      // one of this update may be outdated by then.
      this.retitle = setTimeout(() => this.render(this.view.state), RETITLE_MS);
    }
  }

  destroy(): void {
    clearTimeout(this.retitle);
    this.bar.remove();
  }

  private place(): void {
    const { dom, scrollDOM } = this.view;
    const anchor = dom.querySelector<HTMLElement>(`[${BREADCRUMB_ANCHOR_ATTRIBUTE}]`);
    const isAnchored = anchor !== null && !anchor.hidden;
    this.bar.classList.toggle("cm-focus-breadcrumb--anchored", isAnchored);
    if (isAnchored) {
      // Moving an element that already stands in the right place would take the keyboard focus
      // from a button in it.
      if (anchor.nextElementSibling !== this.bar) anchor.after(this.bar);
    } else if (this.bar.parentElement !== dom) {
      if (scrollDOM.parentElement === dom) scrollDOM.before(this.bar);
      else dom.prepend(this.bar);
    }
  }

  private render(state: EditorState): void {
    clearTimeout(this.retitle);
    const focus = this.readFocus(state);
    this.bar.hidden = !focus;
    if (!focus) return;
    this.place();
    // The last crumb is the focused node itself, which is shown as plain text. For an item "c"
    // below the headings "A" and "B" the bar reads home › A › B › c, with buttons up to B.
    const way = focus.breadcrumb.slice(0, -1).map(({ title, lineStart }) => {
      const label = crumbLabel(title);
      return this.createCrumb(label, `Focus: ${label}`, () =>
        this.view.dispatch({ effects: focusLine.of({ lineNumber: lineStart }) }),
      );
    });
    const title = "Show full document";
    const home = this.createCrumb(createIcon(House, 14), title, () =>
      this.view.dispatch({ effects: leaveFocus.of(null) }),
    );
    home.classList.add("cm-focus-crumb-home");
    home.setAttribute("aria-label", title);
    const current = buildElement("span", {
      class: "cm-focus-crumb cm-focus-crumb-current",
      "aria-current": "true",
      text: crumbLabel(focus.node.text),
    });
    const crumbs = [home, ...way, current];
    this.bar.replaceChildren(...crumbs.flatMap((crumb, index) => (index === 0 ? [crumb] : [createSeparator(), crumb])));
  }

  private createCrumb(content: string | Element, title: string, run: () => void): HTMLElement {
    return buildElement(
      "button",
      {
        type: "button",
        class: "cm-focus-crumb",
        title,
        onClick: () => {
          run();
          // Drawing the bar anew has removed the pressed button, so the keyboard goes back to the
          // text.
          this.view.focus();
        },
      },
      [content],
    );
  }
}

function createSeparator(): HTMLElement {
  return buildElement("span", { class: "cm-focus-separator", "aria-hidden": "true", text: "›" });
}

function crumbLabel(text: string): string {
  // A task's box would be read as a link named "x".
  return headingPlainText(text.replace(/^\[[ xX]\]\s+/, "")).trim() || "Untitled";
}
