const QUERY = "(pointer: coarse)";

/** Whether people point with a finger; false where the platform can't tell. */
export function isPointerCoarse(): boolean {
  return window.matchMedia?.(QUERY).matches ?? false;
}

/** Tells when that changes, until the answer is called. */
export function watchCoarsePointer(listener: () => void): () => void {
  const query = window.matchMedia?.(QUERY);
  query?.addEventListener("change", listener);
  return () => query?.removeEventListener("change", listener);
}
