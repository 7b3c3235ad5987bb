import { hasOpenKeyLayer } from "./key-layers";

const FOCUSABLE =
  'a[href], button, input:not([type="hidden"]), select, textarea, summary, [contenteditable="true"], [tabindex]';

/** What Tab can reach inside an element, in document order. */
export function focusableElements(root: ParentNode): HTMLElement[] {
  return [...root.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
    (element) =>
      element.tabIndex >= 0 &&
      !element.matches(":disabled") &&
      !element.closest("[hidden], [inert]") &&
      (element.checkVisibility?.({ visibilityProperty: true }) ?? true),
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

/** Remembers what has the focus now; the answer gives it back, if it is still there. */
export function rememberFocus(): () => void {
  const before = document.activeElement;
  return () => {
    if (before instanceof HTMLElement && before !== document.body && before.isConnected) {
      before.focus({ preventScroll: true });
    }
  };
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
