import { type KeyboardEvent, type RefObject, useEffect, useRef } from "react";

/** What stands over the board and may belong to the text that is being written. */
const PALETTES = ".canvas-palette, .canvas-floating-palette";

/** Ends the writing in a card when somebody presses the board beside it. Menus and panes leave it open. */
export function useLeaveOnPress(host: RefObject<HTMLElement>, onLeave: () => void): void {
  const newest = useRef(onLeave);
  newest.current = onLeave;
  useEffect(() => {
    const board = host.current?.closest(".react-flow");
    const card = host.current?.closest(".react-flow__node");
    const press = ({ target }: Event) => {
      if (!(target instanceof Element) || card?.contains(target) || target.closest(PALETTES)) return;
      newest.current();
    };
    board?.addEventListener("pointerdown", press, true);
    return () => board?.removeEventListener("pointerdown", press, true);
  }, [host]);
}

/** Ends the writing in a card by Escape, where the editor has no use for it, and gives the card the keys. */
export function leaveOnEscape(event: KeyboardEvent<HTMLElement>, onLeave: () => void): void {
  if (event.key !== "Escape" || event.defaultPrevented) return;
  event.stopPropagation();
  event.currentTarget.closest<HTMLElement>(".react-flow__node")?.focus({ preventScroll: true });
  onLeave();
}
