/** Whether fingers are all that there is to point with. */
export function isTouchPlatform(): boolean {
  return globalThis.matchMedia?.("(hover: none) and (pointer: coarse)").matches ?? false;
}
