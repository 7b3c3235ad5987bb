import { nextTurn } from "../../shared/fs/next-turn";
import { canTakeFocus } from "./focus";
import { arrowDirection, isInRow, neighbourOf } from "./neighbour";

/**
 * Makes one tab stop of many controls, so that a list of hundred rows is passed with one press of Tab. Arrows go to the
 * neighbour on that side, Home and End to the ends of the line and from there of the whole. Where the lines are
 * `entries`, each with controls beside it, they go to the first and the last entry. What is drawn later belongs to it as
 * well. The answer ends it.
 */
export function joinTabStops(root: HTMLElement, selector: string, entries?: string): () => void {
  const listening = new AbortController();
  const { signal } = listening;
  let current: HTMLElement | null = null;
  /** Where the last one stood, should it be drawn anew while the focus is elsewhere. */
  let place = 0;
  /** The one may have gone or be hidden by now. */
  let isInDoubt = false;

  const controls = () => [...root.querySelectorAll<HTMLElement>(selector)];
  const controlOf = (target: EventTarget | null) => {
    const control = target instanceof Element ? target.closest<HTMLElement>(selector) : null;
    return control && root.contains(control) ? control : null;
  };
  const keepOne = () => {
    if (current && root.contains(current) && canTakeFocus(current)) return;
    const all = controls();
    if (current) setStop(current, false);
    // A list that is drawn before it is shown needs its stop all the same.
    const isEnabled = (control: HTMLElement) => !control.matches(":disabled");
    current = all.slice(place).find(canTakeFocus) ?? all.find(canTakeFocus) ?? all.find(isEnabled) ?? null;
    if (current) setStop(current, true);
  };
  const settle = () => {
    if (!isInDoubt) return;
    isInDoubt = false;
    root.ownerDocument.removeEventListener("keydown", settle, true);
    keepOne();
  };
  /** Lists that scroll draw with every frame, and have many rows: only what is new is looked at. */
  const takeIn = (added: Element) => {
    const holder = controlOf(added);
    const found = holder ? [holder] : added.querySelectorAll<HTMLElement>(selector);
    for (const control of found) setStop(control, control === current);
  };
  const drawn = new MutationObserver((records) => {
    for (const { addedNodes } of records) {
      for (const node of addedNodes) if (node instanceof Element && root.contains(node)) takeIn(node);
    }
    const isGone = !root.contains(current);
    if (!isGone && !records.some(({ type, target }) => type === "attributes" && target.contains(current))) return;
    if (isInDoubt) return;
    isInDoubt = true;
    // Tab may be pressed sooner. Whoever listened there for good would keep the page from being forgotten.
    root.ownerDocument.addEventListener("keydown", settle, { capture: true, signal });
    // To see what is visible the window must lay out anew, which whoever draws a page does in a later task anyway.
    void nextTurn().then(() => signal.aborted || settle());
  });
  drawn.observe(root, { childList: true, subtree: true, attributeFilter: ["disabled", "hidden"] });
  // One of them may have the focus already.
  current = controlOf(root.ownerDocument.activeElement);
  for (const control of controls()) setStop(control, control === current);
  keepOne();

  root.addEventListener(
    "focusin",
    ({ target }) => {
      const control = controlOf(target);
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
      const direction = arrowDirection(event);
      if (!direction && key !== "Home" && key !== "End") return;
      // It goes through its own choices.
      if (target.matches("select") && direction !== "left" && direction !== "right") return;
      // What the controls stand on may have a use for arrows as well, such as a card that they move.
      event.stopPropagation();
      const all = controls().filter(canTakeFocus);
      const others = all.filter((control) => control !== target);
      const listed = entries ? all.filter((control) => control.matches(entries)) : [];
      const next = direction
        ? neighbourOf(target, others, direction)
        : listed.length > 0
          ? listed.at(key === "Home" ? 0 : -1)
          : endOf(target, others, key === "Home");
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

function endOf(from: HTMLElement, others: readonly HTMLElement[], isStart: boolean): HTMLElement | undefined {
  const inRow = others.filter((other) => isInRow(other, from, isStart ? "left" : "right"));
  const ends = inRow.length > 0 ? inRow : others;
  return isStart ? ends[0] : ends.at(-1);
}
