import { canTakeFocus, focusableElements, isShown } from "../kit/focus";

/** The icons, the lists beside them, each visible page, floating panes, and what a toast offers. */
const PARTS = "#icon-sidebar, .app-frame > aside, .ws-leaf, .floating-page, .quimbel-toast";

/**
 * Takes the keyboard from one part of the window to the next, to where it was in there before. The answer goes as many
 * parts on as it is told.
 */
export function followWindowParts(): (step: 1 | -1) => void {
  const visited = new WeakMap<Element, HTMLElement>();
  document.addEventListener("focusin", ({ target }) => {
    // On the way out of a list, Tab passes the line that sets its width. Nobody comes back for that.
    const part = target instanceof HTMLElement && !target.matches('[role="separator"]') && target.closest(PARTS);
    if (part) visited.set(part, target as HTMLElement);
  });
  return (step) => {
    const parts = [...document.querySelectorAll(PARTS)].filter(isShown);
    const here = document.activeElement?.closest(PARTS);
    const at = here ? parts.indexOf(here) : -1;
    for (let tried = 1; tried <= parts.length; tried++) {
      const part = parts.at((Math.max(at, step > 0 ? -1 : 0) + step * tried) % parts.length);
      const target = part && (placeIn(part, visited.get(part)) ?? focusableElements(part)[0]);
      if (!target) continue;
      target.focus();
      return;
    }
  };
}

function placeIn(part: Element, known: HTMLElement | undefined): HTMLElement | undefined {
  const current = part.querySelectorAll<HTMLElement>(
    '[role="tree"][tabindex="0"], [role="treeitem"][tabindex="0"], [aria-current="page"]',
  );
  return [known, ...current].find((element) => element && part.contains(element) && canTakeFocus(element));
}
