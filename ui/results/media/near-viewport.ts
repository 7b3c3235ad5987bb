/** How far from what is in view things begin to load, in pixels. */
const LOAD_MARGIN = 240;

/**
 * Mounts something once its element comes near to what is in view. The answer stops the waiting, or ends what was
 * mounted.
 */
export function whenNearViewport(
  element: Element,
  mount: () => (() => void) | undefined,
  margin = LOAD_MARGIN,
): () => void {
  let end: (() => void) | undefined;
  const observer = new IntersectionObserver((entries) => {
    if (!entries.some((entry) => entry.isIntersecting)) return;
    observer.disconnect();
    end = mount();
  }, nearby(margin));
  observer.observe(element);
  return () => {
    observer.disconnect();
    end?.();
  };
}

/** The options of an observer that looks this much further, in lists that scroll by themselves as well. */
export function nearby(margin: number): IntersectionObserverInit {
  return { rootMargin: `${margin}px`, scrollMargin: `${margin}px` } as IntersectionObserverInit;
}
