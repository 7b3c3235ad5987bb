import { hasOpenKeyLayer } from "./key-layers";

const FOCUSABLE =
  'a[href], button, input:not([type="hidden"]), select, textarea, summary, [contenteditable="true"], [tabindex]';

/** What Tab can reach inside an element, in document order. */
export function focusableElements(root: ParentNode): HTMLElement[] {
  return [...root.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
    (element) => element.tabIndex >= 0 && canTakeFocus(element),
  );
}

/** Whether an element is there to be focused, be it with Tab or by the arrows of its list. */
export function canTakeFocus(element: Element): boolean {
  return element.matches(FOCUSABLE) && !element.matches(":disabled") && isShown(element);
}

export function isShown(element: Element): boolean {
  return (
    element.isConnected &&
    !element.closest("[hidden], [inert]") &&
    (element.checkVisibility?.({ visibilityProperty: true }) ?? true)
  );
}

/**
 * Keeps Tab inside an element: from its last control to the first and back. Steps in between are left to
 * the platform, and so is Tab when there is nothing to focus.
 */
export function trapTab(event: KeyboardEvent, root: HTMLElement): void {
  const elements = focusableElements(root);
  const first = elements[0];
  const last = elements.at(-1);
  if (!first || !last) return;
  const active = document.activeElement;
  const outside = !root.contains(active);
  const target = event.shiftKey ? (outside || active === first) && last : (outside || active === last) && first;
  if (!target) return;
  event.preventDefault();
  target.focus();
}

let lastClaim = 0;

/**
 * For what is to get the focus once it has loaded. The answer tells whether it may still take it: not after a later
 * claim, nor from a dialog or a text that somebody has gone on to, whose keys would end up in the wrong place.
 */
export function claimFocus(): () => boolean {
  const claim = ++lastClaim;
  const before = document.activeElement;
  return () => {
    const now = document.activeElement;
    const isTypingElsewhere = now !== before && now?.matches('input, textarea, [contenteditable="true"]');
    return claim === lastClaim && !isTypingElsewhere && !hasOpenKeyLayer();
  };
}
