/** Calls when the window goes out of sight: it may never come back. The answer ends that. */
export function watchPageHide(listener: () => void): () => void {
  if (typeof document === "undefined") return () => {};
  const hidden = () => {
    if (document.visibilityState === "hidden") listener();
  };
  window.addEventListener("pagehide", listener);
  document.addEventListener("visibilitychange", hidden);
  return () => {
    window.removeEventListener("pagehide", listener);
    document.removeEventListener("visibilitychange", hidden);
  };
}

/** Tells whether the window is out of sight, at once and whenever that changes. */
export function followVisibility(listener: (isHidden: boolean) => void): void {
  const tell = () => listener(document.visibilityState === "hidden");
  document.addEventListener("visibilitychange", tell);
  tell();
}
