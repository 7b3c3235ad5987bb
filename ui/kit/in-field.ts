/**
 * Whether one writes in an element. What is shown within a text, such as a list in a note, is no part of it: its
 * presses and keys are its own.
 */
export function isInField(target: EventTarget | null): boolean {
  if (!(target instanceof Element)) return false;
  return (target as HTMLElement).isContentEditable === true || target.closest("input, textarea, select") !== null;
}
