const TITLE = '[role="link"]';

/** The id of the row whose card or item has the focus. A new drawing of the view gives it back. */
export function focusedRowId(root: HTMLElement): string | null {
  const { activeElement } = document;
  const holder = activeElement && root.contains(activeElement) ? activeElement.closest<HTMLElement>("[data-id]") : null;
  return holder?.dataset.id ?? null;
}

export function focusRow(root: HTMLElement, id: string | null, built: (place: HTMLElement) => HTMLElement): void {
  if (id === null || root.contains(document.activeElement)) return;
  const place = root.querySelector<HTMLElement>(`[data-id="${CSS.escape(id)}"]`);
  if (!place) return;
  const element = built(place);
  element.scrollIntoView({ block: "nearest", inline: "nearest" });
  element.querySelector<HTMLElement>(TITLE)?.focus({ preventScroll: true });
}
