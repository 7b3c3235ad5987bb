/*
 * Runs long changes of many notes with a card that shows progress and can stop them, and puts
 * their result into words. The work reports through `onProgress` and learns of a stop from the
 * signal. The card goes when the work settles, not when Stop is pressed.
 */
import { nameOfRest } from "../../shared/count-of";
import { buildElement } from "../../ui/kit/build-element";
import { createButton } from "../../ui/kit/controls";
import type { ReviseNotesResult } from "../../ui/note-actions/vault-renames/revise-notes";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";
import "../../ui/editor/pane/rename-progress.css";

/** Not before a person would wonder whether anything happens. */
const SHOW_AFTER_MS = 400;

/** Runs a change of many notes, and shows how far it is in a corner of the window, where it can be stopped. */
export async function withProgress<T>(
  title: string,
  run: (options: { readonly signal: AbortSignal; onProgress(done: number, total: number): void }) => Promise<T>,
): Promise<T> {
  const stop = new AbortController();
  const text = buildElement("p", { class: "rename-progress-text", role: "status", text: "Starting…" });
  const bar = buildElement("div", { class: "kit-progress", role: "progressbar", "aria-label": title });
  const cancel = createButton({
    label: "Stop",
    small: true,
    onClick: () => {
      // Only signals the wish to stop; the work has to heed it and settle.
      stop.abort();
      cancel.disabled = true;
      text.textContent = "Stopping…";
    },
  });
  const heading = buildElement("p", { class: "rename-progress-title", text: title });
  const element = buildElement("div", { class: "rename-progress kit-card" }, heading, text, bar, cancel);
  // Work that settles within 400 ms never shows the card, because the timer is cleared at the end.
  const showing = setTimeout(() => document.body.append(element), SHOW_AFTER_MS);
  let shown = 0;
  try {
    return await run({
      signal: stop.signal,
      onProgress(done, total) {
        const now = performance.now();
        // Draws at most once in 50 ms, but lets the last report through, as done equals total
        // then. After a stop nothing may overwrite "Stopping…".
        if (stop.signal.aborted || (now - shown < 50 && done < total)) return;
        shown = now;
        text.textContent = `${done.toLocaleString()} of ${total.toLocaleString()} notes`;
        // Without notes the share is 0 instead of NaN.
        bar.style.setProperty("--progress", String(total > 0 ? done / total : 0));
      },
    });
  } finally {
    // Runs after a failure too. Removing a card that was never attached does nothing.
    clearTimeout(showing);
    element.remove();
  }
}

/** What came of it, in a sentence; null when all went well. */
export function describeRest(
  { changed, failedIds, reason, isStopped }: ReviseNotesResult,
  data: Pick<VaultDataLayer, "getFile">,
): string | null {
  const notes = (count: number) => `${count.toLocaleString()} ${count === 1 ? "note" : "notes"}`;
  const failed = failedIds.map((id) => data.getFile(id)?.title ?? "");
  const rest = failed.length > 0 ? `${nameOfRest(failed, "note")} could not be changed: ${reason}` : "";
  // A stop is told even when nothing failed; `rest` is empty then and the trim takes the space
  // before it.
  if (isStopped) return `Stopped after ${notes(changed)}. The others are as they were. ${rest}`.trim();
  return rest || null;
}

export function namesOf(names: readonly string[]): string {
  return names.map((name) => `“${name}”`).join(", ");
}
