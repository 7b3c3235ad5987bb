import { type RefObject, useEffect, useLayoutEffect } from "react";
import type { CanvasEditorInternals } from "../contracts/editor";

/**
 * Gives the keys back to the board when what had them is gone, as a card that was just deleted: who undoes that by key
 * shouldn't have to click first.
 */
export function useKeptFocus(editor: CanvasEditorInternals, host: RefObject<HTMLElement | null>): void {
  // While another canvas takes this one's place, the page has the keys.
  useLayoutEffect(() => {
    const board = host.current;
    const page = board?.closest<HTMLElement>(".canvases-page");
    if (page && page === document.activeElement) board?.focus({ preventScroll: true });
    return () => {
      if (board?.contains(document.activeElement)) page?.focus({ preventScroll: true });
    };
  }, [host]);
  useEffect(() => {
    const listeners = new AbortController();
    const options = { capture: true, signal: listeners.signal };
    let isOurs = false;
    let frame = 0;
    const follow = ({ target }: Event) => {
      isOurs = target instanceof Node && host.current?.contains(target) === true;
    };
    document.addEventListener("focusin", follow, options);
    document.addEventListener("pointerdown", follow, options);
    const stop = editor.subscribeNodes(() => {
      // At once: the next key may come before the nodes are drawn.
      const focused = isOurs && document.activeElement?.closest(".react-flow__node")?.getAttribute("data-id");
      if (focused && !editor.node(focused)) host.current?.focus({ preventScroll: true });
      cancelAnimationFrame(frame);
      // Once the nodes are drawn.
      frame = requestAnimationFrame(() => {
        if (isOurs && document.activeElement === document.body) host.current?.focus({ preventScroll: true });
      });
    });
    return () => {
      listeners.abort();
      cancelAnimationFrame(frame);
      stop();
    };
  }, [editor, host]);
}
