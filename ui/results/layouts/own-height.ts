const OWN_HEIGHT = "quimbel-search-results--own-height";

/**
 * Where long results scroll by themselves, their height need not come from what they hold: then nobody lays out
 * thousands of rows to find it.
 */
export function holdHeight(layout: HTMLElement, scrollers: readonly HTMLElement[] = [layout]): void {
  const results = layout.parentElement;
  const before = layout.clientHeight;
  if (!results || !scrollers.some((scroller) => scroller.scrollHeight > 2 * scroller.clientHeight)) return;
  results.classList.add(OWN_HEIGHT);
  // Some hosts have no height but that of their results.
  if (Math.abs(layout.clientHeight - before) > 1) results.classList.remove(OWN_HEIGHT);
}
