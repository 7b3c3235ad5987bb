const SHOWN_MS = 2600;
const PATIENCE_MS = 4000;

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

/** Brings rows of a list into view and marks them for a moment. False while none of them is there. */
export function revealRows(list: HTMLElement, ids: readonly string[]): boolean {
  const rows = [...list.querySelectorAll<HTMLElement>("[data-id]")].filter((row) => ids.includes(row.dataset["id"]!));
  rows[0]?.scrollIntoView({ block: "center", behavior: "smooth" });
  for (const row of rows) {
    row.classList.add("tasks-row-revealed");
    setTimeout(() => row.classList.remove("tasks-row-revealed"), SHOWN_MS);
  }
  return rows.length > 0;
}
