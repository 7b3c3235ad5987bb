/**
 * Does the work at once for an element that is shown, and for one in a hidden tab when that comes back: until then nobody
 * sees it, and somebody types elsewhere. The answer ends the waiting.
 */
export function whenShown(element: Element, work: () => void): () => void {
  if (element.checkVisibility()) {
    work();
    return () => {};
  }
  const observer = new IntersectionObserver((entries) => {
    if (!entries.some(({ isIntersecting }) => isIntersecting)) return;
    observer.disconnect();
    work();
  });
  observer.observe(element);
  return () => observer.disconnect();
}
