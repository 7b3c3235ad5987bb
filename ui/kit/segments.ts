/*
 * Two listeners on the document serve the buttons of every group. The focus listener either hands
 * the focus on to the chosen button or makes the focused one the group's only tab stop. The arrow
 * listener just moves the focus, which sets the stops through the first.
 */
import { canTakeFocus } from "./focus";
import { arrowDirection, neighbourOf } from "./neighbour";
import { followTabKey } from "./tab-key";

const GROUP = ".kit-segmented";
const CHOSEN = '[aria-checked="true"], [aria-selected="true"], [aria-pressed="true"]';

/**
 * Makes one tab stop of each row of choices, wherever one is drawn: Tab comes to the choice that holds, arrows lead to
 * the others.
 */
export function joinSegments(): () => void {
  const listening = new AbortController();
  const { signal } = listening;
  const isTabbing = followTabKey(signal);
  document.addEventListener(
    "focusin",
    ({ target, relatedTarget }) => {
      const group = target instanceof HTMLElement && target.matches("button") && target.closest(GROUP);
      if (!group) return;
      // relatedTarget is what loses the focus. If it lies in the same group, the move began inside
      // and must not be sent back to the chosen button.
      const comesIn = isTabbing() && !(relatedTarget instanceof Node && group.contains(relatedTarget));
      const chosen = group.querySelector<HTMLElement>(CHOSEN);
      // This focus call runs the listener again with the chosen button as target, which sets the
      // stops. Going on here would give the stop back to the button just left.
      if (comesIn && chosen && chosen !== target && canTakeFocus(chosen)) return chosen.focus();
      for (const button of group.querySelectorAll("button")) button.tabIndex = button === target ? 0 : -1;
    },
    { signal },
  );
  document.addEventListener(
    "keydown",
    (event) => {
      const { target } = event;
      const direction = arrowDirection(event);
      const group = direction && target instanceof HTMLElement && target.matches("button") && target.closest(GROUP);
      if (!group || event.defaultPrevented) return;
      const others = [...group.querySelectorAll("button")].filter((other) => other !== target && canTakeFocus(other));
      const next = neighbourOf(target, others, direction);
      if (!next) return;
      // Held back until a neighbour is found, so that an arrow that leads nowhere keeps its usual
      // effect.
      event.preventDefault();
      next.focus();
    },
    { signal },
  );
  return () => listening.abort();
}
