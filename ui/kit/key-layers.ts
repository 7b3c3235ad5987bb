/** A surface over the page that takes the keys while it is open: a dialog, a menu, a popover. */
export interface KeyLayer {
  readonly element: HTMLElement;
  handleKey(event: KeyboardEvent): void;
  /** For what only shows something: keys that it has no use for go on to what lies under it. */
  readonly passive?: boolean;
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

/** Whether something over the page keeps the keys to itself now. */
export function hasOpenKeyLayer(): boolean {
  return shownLayers().some(({ passive }) => !passive);
}

/** Whether this layer hears the keys, and none that was opened over it. */
export function isTopKeyLayer(element: HTMLElement): boolean {
  return shownLayers().findLast(({ passive }) => !passive)?.element === element;
}

/** A page that is drawn anew may take a menu along without closing it. The keys must not go with it. */
function shownLayers(): KeyLayer[] {
  return layers.filter(({ element }) => element.isConnected);
}

function passToTopLayer(event: KeyboardEvent): void {
  // While an input method composes, its keys belong to the text: Enter accepts a word, not a dialog.
  if (event.isComposing) return;
  for (const layer of shownLayers().reverse()) {
    if (liesUnderForeignDialog(layer.element)) return;
    layer.handleKey(event);
    if (!layer.passive || event.defaultPrevented) return;
  }
}

/** Dialogs that bring their own key handling mark their card and stand later in the document. */
function liesUnderForeignDialog(element: HTMLElement): boolean {
  const last = [...document.querySelectorAll('[data-quimbel-dialog="true"]')].at(-1);
  if (!last || element.contains(last) || last.contains(element)) return false;
  return Boolean(element.compareDocumentPosition(last) & Node.DOCUMENT_POSITION_FOLLOWING);
}
