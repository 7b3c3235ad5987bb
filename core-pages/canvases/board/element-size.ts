/*
 * Measures an element once it is mounted and again whenever it is resized, keeping the result as
 * state.
 */
import { type RefObject, useLayoutEffect, useState } from "react";

export interface ElementSize {
  readonly width: number;
  readonly height: number;
}

/** Follows the size of an element. */
export function useElementSize(element: RefObject<HTMLElement | null>): ElementSize {
  // Zero by zero until the layout effect measures, which happens before the browser paints.
  const [size, setSize] = useState<ElementSize>({ width: 0, height: 0 });
  useLayoutEffect(() => {
    const measured = element.current;
    if (!measured) return;
    const measure = () => setSize({ width: measured.clientWidth, height: measured.clientHeight });
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(measured);
    return () => observer.disconnect();
  }, [element]);
  return size;
}
