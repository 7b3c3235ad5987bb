const FIELD = "data-field";

/**
 * Fills a container anew. Controls are known by their `data-field`, and among several of one name by their place:
 * the one that had the focus has it again.
 */
export function redraw(container: HTMLElement, ...children: readonly HTMLElement[]): void {
  const focused = container.contains(document.activeElement) ? document.activeElement : null;
  const field = focused?.closest(`[${FIELD}]`);
  const sameFields = () => [...container.querySelectorAll<HTMLElement>(`[${FIELD}="${CSS.escape(name)}"]`)];
  const name = field?.getAttribute(FIELD) ?? "";
  const place = field ? sameFields().indexOf(field as HTMLElement) : -1;
  container.replaceChildren(...children);
  if (field) sameFields()[place]?.focus({ preventScroll: true });
}
