/** A surface over the page that takes the keys while it is open: a dialog, a menu, a popover. */
export interface KeyLayer {
  readonly element: HTMLElement;
  handleKey(event: KeyboardEvent): void;
}

/** Open layers in the order in which they were opened; only the last one hears keys. */
const layers: KeyLayer[] = [];
let listening = false;

/** Puts a layer on top; the answer takes it out again, wherever it stands by then. */
export function openKeyLayer(layer: KeyLayer): () => void {
  if (!listening) {
    listening = true;
    document.addEventListener("keydown", passToTopLayer, true);
  }
  layers.push(layer);
  return () => {
    const at = layers.indexOf(layer);
    if (at >= 0) layers.splice(at, 1);
  };
}

/** Whether something over the page takes the keys now. */
export function hasOpenKeyLayer(): boolean {
  return layers.length > 0;
}

function passToTopLayer(event: KeyboardEvent): void {
  const top = layers.at(-1);
  // While an input method composes, its keys belong to the text: Enter accepts a word, not a dialog.
  if (!top || event.isComposing || liesUnderForeignDialog(top.element)) return;
  top.handleKey(event);
}

/** Dialogs that bring their own key handling mark their card and stand later in the document. */
function liesUnderForeignDialog(element: HTMLElement): boolean {
  const last = [...document.querySelectorAll('[data-quimbel-dialog="true"]')].at(-1);
  if (!last || element.contains(last) || last.contains(element)) return false;
  return Boolean(element.compareDocumentPosition(last) & Node.DOCUMENT_POSITION_FOLLOWING);
}
