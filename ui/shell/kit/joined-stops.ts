import { canTakeFocus } from "./focus";

type Side = "left" | "right" | "up" | "down";

const SIDES: Readonly<Record<string, Side>> = {
  ArrowLeft: "left",
  ArrowRight: "right",
  ArrowUp: "up",
  ArrowDown: "down",
};

/**
 * Makes one tab stop of many controls, so that a list of hundred rows is passed with one press of Tab. Arrows go to the
 * neighbour on that side, Home and End to the ends of the line and from there of the whole. What is drawn later
 * belongs to it as well. The answer ends it.
 */
export function joinTabStops(root: HTMLElement, selector: string): () => void {
  const listening = new AbortController();
  const { signal } = listening;
  let current: HTMLElement | null = null;
  /** Where the last one stood, should it be drawn anew while the focus is elsewhere. */
  let place = 0;

  const controls = () => [...root.querySelectorAll<HTMLElement>(selector)];
  const leaveOne = () => {
    const all = controls();
    if (!current || !all.includes(current) || !canTakeFocus(current)) {
      current = all.slice(place).find(canTakeFocus) ?? all.find(canTakeFocus) ?? null;
    }
    for (const control of all) setStop(control, control === current);
  };
  const drawn = new MutationObserver(leaveOne);
  drawn.observe(root, { childList: true, subtree: true, attributeFilter: ["disabled", "hidden"] });
  leaveOne();

  root.addEventListener(
    "focusin",
    ({ target }) => {
      const control = target instanceof Element ? target.closest<HTMLElement>(selector) : null;
      if (!control || control === current) return;
      if (current) setStop(current, false);
      setStop(control, true);
      current = control;
      place = controls().indexOf(control);
    },
    { signal },
  );
  root.addEventListener(
    "keydown",
    (event) => {
      const { target, key } = event;
      if (!(target instanceof HTMLElement) || !target.matches(selector) || event.defaultPrevented) return;
      if (event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return;
      const side = SIDES[key];
      if (!side && key !== "Home" && key !== "End") return;
      // What the controls stand on may have a use for arrows as well, such as a card that they move.
      event.stopPropagation();
      const others = controls().filter((control) => control !== target && canTakeFocus(control));
      const next = side ? neighbourOf(target, others, side) : endOf(target, others, key === "Home");
      if (!next) return;
      event.preventDefault();
      next.focus();
    },
    { signal },
  );
  return () => {
    drawn.disconnect();
    listening.abort();
  };
}

/** What a control holds, such as the buttons of a card, can be reached while it is the one. */
function setStop(control: HTMLElement, isStop: boolean): void {
  const tabIndex = isStop ? "0" : "-1";
  const inner = control.matches("button") ? [] : control.querySelectorAll("a[href], button, input, select");
  for (const element of [control, ...inner]) {
    if (element.getAttribute("tabindex") !== tabIndex) element.setAttribute("tabindex", tabIndex);
  }
}

/** The next one in the same line, or the one in the next line that stands closest. */
function neighbourOf(from: HTMLElement, others: readonly HTMLElement[], side: Side): HTMLElement | null {
  const box = from.getBoundingClientRect();
  let nearest: HTMLElement | null = null;
  let least = Number.POSITIVE_INFINITY;
  for (const other of others) {
    const { along, aside } = distance(box, other.getBoundingClientRect(), side);
    if (along <= 0) continue;
    // A line further away is no neighbour, however straight the way to it.
    const cost = along * 4 + aside;
    if (cost < least) [nearest, least] = [other, cost];
  }
  return nearest;
}

function distance(from: DOMRect, to: DOMRect, side: Side): { readonly along: number; readonly aside: number } {
  if (side === "left" || side === "right") {
    const inLine = to.top < from.bottom && to.bottom > from.top;
    const along = side === "right" ? to.left - from.left : from.left - to.left;
    return { along: inLine ? along : 0, aside: 0 };
  }
  const isBeyond = side === "down" ? to.top >= middleOf(from) : to.bottom <= middleOf(from);
  const along = side === "down" ? to.top - from.top : from.bottom - to.bottom;
  return { along: isBeyond ? along : 0, aside: Math.abs(to.left - from.left) };
}

function middleOf({ top, height }: DOMRect): number {
  return top + height / 2;
}

function endOf(from: HTMLElement, others: readonly HTMLElement[], isStart: boolean): HTMLElement | undefined {
  const box = from.getBoundingClientRect();
  const inLine = others.filter(
    (other) => distance(box, other.getBoundingClientRect(), isStart ? "left" : "right").along > 0,
  );
  const ends = inLine.length > 0 ? inLine : others;
  return isStart ? ends[0] : ends.at(-1);
}
