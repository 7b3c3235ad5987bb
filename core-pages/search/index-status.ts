/*
 * Builds a status line with buttons for the search index and keeps it in step with the reported
 * status. Each status sets the text and the visible buttons anew; clicks call the index, whose
 * later reports then correct what is shown. `dispose` ends the subscription and removes the
 * element.
 */
import { countOf } from "../../shared/count-of";
import { buildElement } from "../../ui/kit/build-element";
import {
  getSearchIndexStatus,
  onSearchIndexStatus,
  pauseSearchIndex,
  rebuildSearchIndex,
  retrySearchIndex,
} from "../../ui/search/index/installed";
import type { SearchIndexStatus } from "../../ui/search/index/records";

/** Tells how far the index of the open vault's texts is, and lets people pause and mend it. Hidden while all is well. */
export function mountIndexStatus(parent: HTMLElement): { dispose(): void } {
  let isPaused = false;
  let isDisposed = false;
  const message = buildElement("span", { role: "status" });
  const button = (text: string, onClick: () => void) =>
    buildElement("button", {
      type: "button",
      class: "kit-button kit-button--quiet kit-button--small search-header-btn",
      text,
      onClick,
    });
  const again = (work: () => Promise<void>) => {
    isPaused = false;
    // A failed attempt is told in the line itself. It may fail after `dispose`, when the text no
    // longer matters.
    work().catch(() => {
      if (!isDisposed) message.textContent = "Search index unavailable. Retry when storage is available.";
    });
  };
  const pause = button("Pause indexing", () => {
    // Flipped at once, so that a second click asks for the opposite even before a new status
    // arrives.
    isPaused = !isPaused;
    pauseSearchIndex(isPaused);
  });
  const retry = button("Retry", () => again(retrySearchIndex));
  const rebuild = button("Rebuild search index", () => again(rebuildSearchIndex));
  const element = buildElement("div", { class: "search-index-status" }, message, pause, retry, rebuild);
  const show = (status: SearchIndexStatus) => {
    const { state } = status;
    isPaused = state === "paused";
    element.hidden = state === "ready";
    message.textContent = messageOf(status);
    pause.textContent = isPaused ? "Resume indexing" : "Pause indexing";
    // In the error state, Retry and Rebuild take the place of the pause button.
    pause.hidden = state === "ready" || state === "error";
    retry.hidden = state !== "error";
    rebuild.hidden = state !== "error";
  };
  // Draws the present state, so the line is right before any change is reported.
  show(getSearchIndexStatus());
  parent.append(element);
  const stop = onSearchIndexStatus(show);
  return {
    dispose() {
      isDisposed = true;
      stop();
      element.remove();
    },
  };
}

function messageOf({ state, indexed, pending, error }: SearchIndexStatus): string {
  switch (state) {
    case "ready":
      return `Search index ready · ${countOf(indexed, "note")}`;
    case "error": {
      const code = error ? ` (${error})` : "";
      return `Search indexing stopped · ${countOf(indexed, "note")} indexed. Search will use available fallback.${code}`;
    }
    case "paused":
      return "Search indexing paused.";
    case "opening":
      return "Building search index…";
    // Any other state counts as indexing in progress.
    default:
      return `Indexing notes · ${pending} remaining`;
  }
}
