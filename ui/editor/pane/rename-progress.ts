/*
 * Builds two cards on the document body: one for the time in which links are still being looked
 * for, one for the time in which they are updated. Neither does any renaming itself. The caller
 * reports totals and counts, asks whether a stop was requested, and takes the card away with
 * close.
 */
import { buildElement } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import "./rename-progress.css";

export interface RenameProgress {
  setTotal(total: number): void;
  update(done: number, label: string): void;
  /**
   * Pressing the button only sets a flag and interrupts nothing, so the caller has to ask between
   * its steps.
   */
  cancelRequested(): boolean;
  showCancelled(): void;
  close(): void;
}

/** Says that a rename waits until all links are known, and lets the person give it up. */
export function openRenameWait(newTitle: string): { readonly stopped: Promise<void>; close(): void } {
  const heading = buildElement("p", { class: "rename-progress-title", text: `Renaming to “${newTitle}”` });
  const text = buildElement("p", { class: "rename-progress-text", role: "status" });
  text.textContent = "Looking for links that have to follow…";
  const element = buildElement("div", { class: "rename-progress kit-card" }, heading, text);
  // Resolves on a press of the button and never rejects. If nobody presses, it stays pending. The
  // press leaves the card in place, so close is needed either way.
  const stopped = new Promise<void>((resolve) => {
    element.append(createButton({ label: "Keep the old title", small: true, onClick: () => resolve() }));
  });
  document.body.append(element);
  return { stopped, close: () => element.remove() };
}

/** Shows how far the links to a renamed note have followed, while the person goes on working. */
export function openRenameProgress(about: {
  readonly total: number;
  readonly oldTitle: string;
  readonly newTitle: string;
}): RenameProgress {
  let { total } = about;
  let done = 0;
  let isCancelled = false;
  const heading = buildElement("p", { class: "rename-progress-title", text: `Renaming to “${about.newTitle}”` });
  const text = buildElement("p", { class: "rename-progress-text", role: "status" });
  const bar = buildElement("div", { class: "kit-progress", role: "progressbar", "aria-label": "Links updated" });
  const cancel = createButton({
    label: "Stop",
    small: true,
    onClick: () => {
      isCancelled = true;
      cancel.disabled = true;
      text.textContent = "Stopping…";
    },
  });
  const element = buildElement("div", { class: "rename-progress kit-card" }, heading, text, bar, cancel);
  document.body.append(element);
  show("");

  function show(label: string): void {
    text.textContent = `${done} of ${total} notes with links updated${label ? `: ${label}` : ""}`;
    // A total of 0 gives an empty bar instead of a division by zero, and a count beyond the total
    // stops at full: 3 of 4 gives 0.75, 5 of 4 gives 1.
    bar.style.setProperty("--progress", String(total > 0 ? Math.min(1, done / total) : 0));
  }

  return {
    setTotal(next) {
      total = next;
      show("");
    },
    update(next, label) {
      done = next;
      // The count is kept even after a stop, because showCancelled names it, but the text goes on
      // saying “Stopping…”.
      if (!isCancelled) show(label);
    },
    cancelRequested: () => isCancelled,
    showCancelled() {
      element.dataset.stopped = "";
      heading.textContent = `Renamed to “${about.newTitle}”, and stopped`;
      text.textContent = `${done} of ${total} notes link to the new title. The others still name “${about.oldTitle}”.`;
      cancel.replaceWith(createButton({ label: "Close", small: true, onClick: () => element.remove() }));
    },
    close: () => element.remove(),
  };
}
