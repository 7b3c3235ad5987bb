import { type RefObject, useCallback, useLayoutEffect, useRef } from "react";
import { keepTyping } from "../../../ui/kit/keep-typing";

/** A new node is hidden until it has been measured. */
const FRAMES_TO_WAIT = 30;

/** Gives the keys to a field that has just opened on a node. What is typed before it can take them comes into it too. */
export function useWrittenField(
  field: RefObject<HTMLInputElement | HTMLTextAreaElement | null>,
  selected: "all" | "end",
): void {
  useLayoutEffect(() => {
    const focus = () => {
      const element = field.current;
      element?.focus({ preventScroll: true });
      if (!element || document.activeElement !== element) return false;
      element.setSelectionRange(selected === "all" ? 0 : element.value.length, element.value.length);
      return true;
    };
    if (focus()) return;
    const handOverTyping = keepTyping();
    let left = FRAMES_TO_WAIT;
    let frame = requestAnimationFrame(function look() {
      const hasFocus = focus();
      left -= 1;
      if (hasFocus || left === 0) handOverTyping(hasFocus);
      else frame = requestAnimationFrame(look);
    });
    return () => {
      cancelAnimationFrame(frame);
      handOverTyping(false);
    };
  }, [field, selected]);
}

/**
 * Ends an edit once, with what was typed: when the answer is called, or else when the field goes. A node that is scrolled
 * out of view takes its field along without telling that this has lost the keys.
 */
export function useWrittenEnd(
  field: RefObject<HTMLInputElement | HTMLTextAreaElement | null>,
  onEnd: (typed: string) => void,
): (typed: string) => void {
  const newest = useRef(onEnd);
  newest.current = onEnd;
  const isOver = useRef(false);
  const end = useCallback((typed: string) => {
    if (isOver.current) return;
    isOver.current = true;
    newest.current(typed);
  }, []);
  useLayoutEffect(() => {
    const element = field.current;
    return () => {
      if (element) end(element.value);
    };
  }, [field, end]);
  return end;
}
