/** What stood in view before a new drawing: rows by their ids, each with its distance from the scroller's upper end. */
export interface KeptPlace {
  readonly top: number;
  readonly rows: readonly (readonly [id: string, top: number])[];
  /** What rows that are yet to be built take, as style declarations. */
  readonly heights: Readonly<Record<string, string>>;
}

const NEAR = "quimbel-search-rows--near";

export function placeOf(scroller: HTMLElement): KeptPlace {
  const { scrollTop, clientHeight } = scroller;
  if (scrollTop === 0) return { top: 0, rows: [], heights: {} };
  const from = scroller.getBoundingClientRect().top;
  const inView = [...scroller.querySelectorAll<HTMLElement>(`.${NEAR} > [data-id]`)].flatMap((row) => {
    const { top, bottom } = row.getBoundingClientRect();
    return bottom > from && top < from + clientHeight ? [{ row, top: top - from }] : [];
  });
  const row = inView[0]?.row;
  const part = row?.parentElement;
  return {
    top: scrollTop,
    rows: inView.map(({ row, top }) => [row.dataset.id ?? "", top]),
    heights: part
      ? {
          "--row-height": `${part.offsetHeight / part.childElementCount}px`,
          "--card-place-height": `${row.offsetHeight}px`,
        }
      : {},
  };
}

/**
 * Shows the same rows at the same place. How far that is from the beginning says little: most rows above have yet to be
 * built, and are only about as high as they will be.
 */
export function returnToPlace(
  scroller: HTMLElement,
  { top, rows, heights }: KeptPlace,
  built: (place: HTMLElement) => HTMLElement,
): void {
  for (const [name, height] of Object.entries(heights)) scroller.style.setProperty(name, height);
  scroller.scrollTop = top;
  const still = rows.flatMap(([id, before]) => {
    const place = scroller.querySelector<HTMLElement>(`[data-id="${CSS.escape(id)}"]`);
    return place ? [{ row: built(place), before }] : [];
  });
  for (const { row } of still) row.parentElement?.classList.add(NEAR);
  const [first] = still;
  if (!first) return;
  const now = first.row.getBoundingClientRect().top - scroller.getBoundingClientRect().top;
  scroller.scrollTop += now - first.before;
}
