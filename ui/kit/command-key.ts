/**
 * The key of a command such as Ctrl+Z, in lower case: its Latin letter where it has one. With another script Ctrl+Z
 * would be "я", and a French keyboard has its Z where others have W.
 */
export function commandKey(event: { readonly key: string; readonly keyCode?: number }): string {
  return latinLetterOf(event)?.toLowerCase() ?? event.key.toLowerCase();
}

/** The Latin letter that a keyboard's layout gives a key, whatever is held with it, or null for a key without one. */
export function latinLetterOf({ keyCode = 0 }: { readonly keyCode?: number }): string | null {
  return keyCode >= 65 && keyCode <= 90 ? String.fromCharCode(keyCode) : null;
}
