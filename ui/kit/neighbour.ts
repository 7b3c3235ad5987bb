export type Direction = "up" | "down" | "left" | "right";

const DIRECTIONS: Readonly<Record<string, Direction>> = {
  ArrowUp: "up",
  ArrowDown: "down",
  ArrowLeft: "left",
  ArrowRight: "right",
};

/** Where an arrow leads. With another key held down it means something else. */
export function arrowDirection(event: KeyboardEvent): Direction | null {
  const isPlain = !event.altKey && !event.ctrlKey && !event.metaKey && !event.shiftKey;
  return (isPlain && DIRECTIONS[event.key]) || null;
}

/** A box as seen in a direction: what lies further there has higher numbers in `ahead`. */
interface Sight {
  readonly ahead: readonly [start: number, end: number];
  readonly aside: readonly [start: number, end: number];
}

interface Seen<T> {
  readonly element: T;
  readonly sight: Sight;
}

/**
 * The element beside another on the screen. In rows, as words stand, left and right stay in the row. In columns side by
 * side, as on a board, up and down stay in the column, and left and right go to the next one, however short it is.
 */
export function neighbourOf<T extends Element>(
  from: Element,
  others: Iterable<T>,
  direction: Direction,
  lines: "rows" | "columns" = "rows",
): T | null {
  const here = lookAt(from, direction);
  // Boxes may overlap a little.
  const edge = (middleOf(here.ahead) + here.ahead[1]) / 2;
  const beyond: Seen<T>[] = [];
  for (const element of others) {
    const sight = lookAt(element, direction);
    const isDrawn = sight.ahead[1] > sight.ahead[0] && sight.aside[1] > sight.aside[0];
    if (isDrawn && sight.ahead[0] >= edge) beyond.push({ element, sight });
  }
  const straight = beyond.filter(({ sight }) => isBeside(here.aside, sight.aside));
  const isUpOrDown = direction === "up" || direction === "down";
  if (lines === "columns") return closestOf(isUpOrDown ? straight : beyond, here);
  return closestOf(straight.length > 0 || !isUpOrDown ? straight : beyond, here);
}

/** In the nearest line, what is least aside. */
function closestOf<T extends Element>(found: readonly Seen<T>[], here: Sight): T | null {
  let nearest: Sight | null = null;
  for (const { sight } of found) if (!nearest || sight.ahead[0] < nearest.ahead[0]) nearest = sight;
  let closest: T | null = null;
  let least = Number.POSITIVE_INFINITY;
  for (const { element, sight } of found) {
    const offset = Math.abs(sight.aside[0] - here.aside[0]);
    if (sight.ahead[0] > middleOf(nearest!.ahead) || offset >= least) continue;
    [closest, least] = [element, offset];
  }
  return closest;
}

/** Whether one element stands in the same row as another and before it, or after it. */
export function isInRow(element: Element, from: Element, side: "left" | "right"): boolean {
  const [here, there] = [lookAt(from, side), lookAt(element, side)];
  return there.ahead[0] >= middleOf(here.ahead) && isBeside(here.aside, there.aside);
}

function lookAt(element: Element, direction: Direction): Sight {
  const { left, right, top, bottom } = element.getBoundingClientRect();
  switch (direction) {
    case "up":
      return { ahead: [-bottom, -top], aside: [left, right] };
    case "down":
      return { ahead: [top, bottom], aside: [left, right] };
    case "left":
      return { ahead: [-right, -left], aside: [top, bottom] };
    case "right":
      return { ahead: [left, right], aside: [top, bottom] };
  }
}

function middleOf([start, end]: readonly [number, number]): number {
  return (start + end) / 2;
}

/** Edges that touch can differ by a fraction. */
function isBeside(one: readonly [number, number], other: readonly [number, number]): boolean {
  return other[0] < one[1] - 1 && other[1] > one[0] + 1;
}
