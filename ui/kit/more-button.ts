import { createButton } from "./controls";

/** A file can hold far more values than anybody reads, and than a window draws in a moment. */
export const VALUES_AT_ONCE = 200;

/** Stands behind the values that are shown, and asks for the next ones. Nothing where none is left. */
export function createMoreButton(left: number, onClick: () => void): HTMLButtonElement[] {
  if (left <= 0) return [];
  return [createButton({ label: `${left.toLocaleString()} more`, kind: "quiet", small: true, onClick })];
}
