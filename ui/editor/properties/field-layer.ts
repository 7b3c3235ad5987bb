import { trapTab } from "../../kit/focus";
import { openKeyLayer } from "../../kit/key-layers";

/**
 * While a field has something open, keys belong to that and not to the dialog around the field. The answer gives
 * them back. Without `onEscape` the field hears Escape itself.
 */
export function openFieldLayer(element: HTMLElement, field: HTMLElement, onEscape?: () => void): () => void {
  return openKeyLayer({
    element,
    handleKey(event) {
      if (event.key === "Escape" && onEscape) {
        event.preventDefault();
        event.stopPropagation();
        onEscape();
      }
      const dialog = event.key === "Tab" ? field.closest<HTMLElement>('[role="dialog"]') : null;
      if (dialog?.contains(document.activeElement)) trapTab(event, dialog);
    },
  });
}
