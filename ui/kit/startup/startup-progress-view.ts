/*
 * Writes the tracker's snapshots into elements that the page already holds. Each change that the
 * tracker tells of is rendered at once, and a timer renders once a second besides, so that the
 * elapsed time moves on while no report comes. The first render that finds start-up over stops the
 * timer; the returned function stops the timer and the subscription.
 */
import { removeFirstWords } from "./first-words";
import { SHOW_HINT_FROM_MS, STARTUP_STAGE_LABELS, type StartupSnapshot, type StartupTracker } from "./startup-tracker";
import "./startup-progress.css";

const REFRESH_MS = 1000;
/** Below this nobody needs to know how long it takes. */
const SHOW_ELAPSED_FROM_S = 5;

/**
 * Shows a tracker's progress in the start-up overlay of the page, until start-up ends. A page without the
 * overlay is left alone. The answer unbinds it.
 */
export function StartupProgressView(tracker: StartupTracker, page: Document): () => void {
  const overlay = page.getElementById("startup-progress");
  if (!overlay) return () => {};
  const refresh = setInterval(() => render(tracker.snapshot()), REFRESH_MS);
  // Subscribing calls render at once, and if start-up is already over, that render clears the
  // timer. So `refresh` has to be assigned before this line.
  const unsubscribe = tracker.subscribe(render);

  function render(snapshot: StartupSnapshot): void {
    const loading = snapshot.status === "loading";
    // Only success hides the overlay; after a failure it stays, with the message in it.
    overlay!.hidden = snapshot.status === "ready";
    overlay!.dataset.status = snapshot.status;
    page.getElementById("workspace")?.setAttribute("aria-busy", String(loading));

    setText("startup-message", messageOf(snapshot));
    const seconds = Math.floor(snapshot.totalMs / 1000);
    showLine("startup-elapsed", loading && seconds >= SHOW_ELAPSED_FROM_S && `${seconds} seconds elapsed`);
    const work = loading ? snapshot.work : undefined;
    showLine("startup-work", work && `${work.completed} of ${work.total} change records checked`);
    showBar(work);
    const isLong = snapshot.totalMs >= SHOW_HINT_FROM_MS;
    // The first words also go once the hint is due, at 15 seconds, even though loading still runs.
    if (!loading || isLong) removeFirstWords();
    page.getElementById("startup-hint")?.toggleAttribute("hidden", !loading || !isLong);
    setText("startup-diagnostics", JSON.stringify(snapshot, null, 2));
    if (!loading) clearInterval(refresh);
  }

  /** Writes only what differs: a live region reads out every write. */
  function setText(id: string, text: string): void {
    const element = page.getElementById(id);
    if (element && element.textContent !== text) element.textContent = text;
  }

  function showLine(id: string, text: string | false | undefined): void {
    setText(id, text || "");
    page.getElementById(id)?.toggleAttribute("hidden", !text);
  }

  function showBar(work: StartupSnapshot["work"]): void {
    const bar = overlay!.querySelector<HTMLElement>(".startup-bar");
    if (!bar) return;
    // A report of 0 of 0 is allowed, and dividing it would give NaN, so the bar then counts as
    // undetermined. 1 of 8 gives "0.125".
    const fraction = work && work.total > 0 ? work.completed / work.total : undefined;
    bar.dataset.determinate = String(fraction !== undefined);
    bar.style.setProperty("--startup-fraction", fraction?.toFixed(3) ?? "0");
  }

  return () => {
    clearInterval(refresh);
    unsubscribe();
  };
}

function messageOf({ status, stage }: StartupSnapshot): string {
  const label = STARTUP_STAGE_LABELS[stage];
  if (status !== "failed") return label;
  // "Loading the vault index…" becomes "loading the vault index" to fit into the sentence.
  return `Quimbel could not start while ${label.replace("…", "").toLowerCase()}. Reload to try again.`;
}
