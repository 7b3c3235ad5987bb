/*
 * Shows messages in the main element of a pane: notices that stay at its top until they are
 * answered, and one toast at a time that goes by itself. The toast's steps share one set of
 * timers, so a new toast or the end of the pane cancels them together. After `destroy`, both kinds
 * go to the window's toast instead, while notices already in the element are left there.
 */
import { buildElement } from "../../kit/build-element";
import { createButton, createIconButton } from "../../kit/controls";
import { showToast } from "../../kit/toast";

export interface NoticeAction {
  readonly label: string;
  readonly onClick: () => unknown;
}

const TOAST_IN_MS = 10;
const TOAST_MS = 3000;
const TOAST_OUT_MS = 300;

/** What a pane has to say about its note: notices above the text, and short messages below. */
export class PaneMessages {
  private toast: HTMLElement | null = null;
  private readonly timers = new Set<ReturnType<typeof setTimeout>>();

  private isDestroyed = false;

  constructor(
    private readonly main: HTMLElement,
    /** Whoever has answered a notice goes on writing. */
    private readonly focusText: () => void,
  ) {}

  /** Stays until somebody answers it. The same text is shown once. The answer takes it away. */
  showNotice(text: string, actions: readonly NoticeAction[] = []): () => void {
    if (this.isDestroyed) return this.tellWindow(text, actions);
    for (const shown of this.main.querySelectorAll<HTMLElement>(":scope > .editor-pane-notice")) {
      if (shown.dataset.text === text) shown.remove();
    }
    const close = () => {
      // Must be read before the notice is removed, because removing a focused element takes the
      // focus from it.
      const hasFocus = notice.contains(document.activeElement);
      notice.remove();
      if (hasFocus) this.focusText();
    };
    const notice = buildElement(
      "div",
      { class: "editor-pane-notice kit-notice kit-notice--warning", role: "alert", "data-text": text },
      buildElement("span", { class: "editor-pane-notice-text", text }),
      actions.map(({ label, onClick }) =>
        createButton({
          label,
          small: true,
          attributes: { class: "kit-button kit-button--secondary kit-button--small editor-pane-notice-btn" },
          onClick: () => {
            // Closing first gives the focus back to the text, so an action that moves the focus
            // has the last word.
            close();
            onClick();
          },
        }),
      ),
      createIconButton({ label: "Dismiss", icon: "close", onClick: close }),
    );
    this.main.prepend(notice);
    return close;
  }

  showToast(text: string): void {
    if (this.isDestroyed) {
      this.tellWindow(text);
      return;
    }
    this.clearToast();
    const toast = buildElement("div", { class: "editor-pane-toast", role: "status", text });
    this.toast = toast;
    this.main.append(toast);
    // The class is added a moment after the element, so that a style transition has a state to
    // start from. Counted from the call, the toast shows at 10 ms, begins to hide at 3010 and is
    // removed at 3310.
    this.after(TOAST_IN_MS, () => {
      toast.classList.add("editor-pane-toast--visible");
      this.after(TOAST_MS, () => {
        toast.classList.remove("editor-pane-toast--visible");
        this.after(TOAST_OUT_MS, () => toast.remove());
      });
    });
  }

  destroy(): void {
    this.isDestroyed = true;
    this.clearToast();
  }

  /** The pane is closed, but what went wrong with its last changes must still be heard. */
  private tellWindow(message: string, [action]: readonly NoticeAction[] = []): () => void {
    // Only the first action is passed on; any others are dropped. The window's toast gets a
    // duration of 0 in place of a time limit.
    return showToast({ message, duration: 0, ...(action && { action }) });
  }

  private clearToast(): void {
    for (const timer of this.timers) clearTimeout(timer);
    this.timers.clear();
    this.toast?.remove();
    this.toast = null;
  }

  /**
   * A timer leaves the set before its step runs, so the set holds just those still pending,
   * including one that the step itself starts.
   */
  private after(ms: number, run: () => void): void {
    const timer = setTimeout(() => {
      this.timers.delete(timer);
      run();
    }, ms);
    this.timers.add(timer);
  }
}
