import type { PropertyControl } from "./controls/control";

/** The control that the keyboard is in. There is one in a window. */
let focused: PropertyControl | null = null;

/** Remembers the control while the focus is inside its element. */
export function noteFocus(element: HTMLElement, control: PropertyControl): void {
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
