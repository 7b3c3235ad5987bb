/** What a page or an editor does wrong must not keep the surface from going on. */
export function guarded(act: () => void): void {
  try {
    act();
  } catch (error) {
    console.warn("The page around a text failed to follow it:", error);
  }
}
