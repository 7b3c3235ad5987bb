import type { PropertyControl } from "./controls/control";

/** The control that the keyboard is in. There is one in a window. */
let focused: Pick<PropertyControl, "commit"> | null = null;

/** Remembers the control while the focus is inside its element. */
export function noteFocus(element: HTMLElement, control: Pick<PropertyControl, "commit">): void {
  element.addEventListener("focusin", () => {
    focused = control;
  });
  element.addEventListener("focusout", () => {
    if (focused === control) focused = null;
  });
}

/** Hands over what is being typed, for a page that is about to go: an input that is removed can't tell any more. */
export function commitFocusedControl(): void {
  focused?.commit?.();
}

const editors = new Set<() => void>();

/** Adds an editor of values, by what makes it hand over its text. The answer removes it. */
export function followValueEditor(flush: () => void): () => void {
  editors.add(flush);
  return () => editors.delete(flush);
}

/** Hands over every value that is being typed in this window, before it closes or goes to another vault. */
export function commitTypedValues(): void {
  // Titles and the like take their text when the field is left.
  const active = document.activeElement;
  if (active instanceof HTMLInputElement || active instanceof HTMLTextAreaElement) active.blur();
  for (const flush of [...editors]) flush();
}
