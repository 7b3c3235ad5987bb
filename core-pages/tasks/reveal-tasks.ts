const SHOWN_MS = 2600;
const PATIENCE_MS = 8000;

/** Tries something now and whenever a list has changed, until it succeeds or takes too long. The answer gives up. */
export function tryUntilListed(list: HTMLElement, attempt: () => boolean, missed: () => void = () => {}): () => void {
  if (attempt()) return () => {};
  const observer = new MutationObserver(() => {
    if (attempt()) stop();
  });
  observer.observe(list, { childList: true, subtree: true });
  const timer = setTimeout(() => {
    stop();
    missed();
  }, PATIENCE_MS);
  const stop = () => {
    observer.disconnect();
    clearTimeout(timer);
  };
  return stop;
}

/**
 * Brings rows of a list into view and marks them for a moment, also when they are drawn anew meanwhile. False while none
 * of them is there.
 */
export function revealRows(list: HTMLElement, ids: readonly string[]): boolean {
  const find = () =>
    [...list.querySelectorAll<HTMLElement>("[data-id]")].filter((row) => ids.includes(row.dataset["id"]!));
  const mark = (isMarked: boolean) => {
    for (const row of find()) row.classList.toggle("tasks-row-revealed", isMarked);
  };
  const [first] = find();
  if (!first) return false;
  first.scrollIntoView({ block: "center", behavior: "smooth" });
  mark(true);
  const drawn = new MutationObserver(() => mark(true));
  drawn.observe(list, { childList: true, subtree: true });
  setTimeout(() => {
    drawn.disconnect();
    mark(false);
  }, SHOWN_MS);
  return true;
}
