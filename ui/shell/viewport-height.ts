/**
 * Keeps an element as high as what can be seen of the window, so that a keyboard on the screen covers nothing of it.
 * The answer ends that.
 */
export function trackVisualViewportHeight(element: HTMLElement, scope: Window = window): () => void {
  const viewport = scope.visualViewport;
  if (!viewport) return () => {};
  const follow = () => {
    // Zooming in with two fingers shows less of the window, but changes nothing in its size.
    element.style.height = `${Math.round(viewport.height * viewport.scale)}px`;
  };
  viewport.addEventListener("resize", follow);
  return () => viewport.removeEventListener("resize", follow);
}
