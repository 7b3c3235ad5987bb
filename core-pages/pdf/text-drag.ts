/** One text of a page, and where it stands on that page. */
interface PlacedText {
  readonly node: Text;
  readonly left: number;
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
}

interface TextPosition {
  readonly node: Text;
  readonly offset: number;
}

/** A far end of the same line is nearer than the line below. */
const LINE_WEIGHT = 100;
/** In pixels a frame, for each that the pointer is beyond the edge. */
const SCROLL_SPEED = 0.2;

/**
 * Lets the mouse select text from anywhere on a page. The texts of a page lie apart from each other, and to a browser a
 * press or a release beside them is one at the end of the page.
 */
export function selectTextByDrag(viewer: HTMLElement, signal: AbortSignal): void {
  viewer.addEventListener(
    "mousedown",
    (event) => {
      const layer = event.target instanceof Element ? event.target.closest<HTMLElement>(".pdf-text-layer") : null;
      const page = layer?.closest<HTMLElement>(".pdf-page");
      // Words, lines and what is selected already are the browser's to select and to drag.
      const isOurs = event.button === 0 && event.detail === 1 && !event.shiftKey && !isOnSelection(event);
      if (!layer || !page || !isOurs || isOnItsSide(layer)) return;
      const texts = placeTexts(page, layer);
      const from = textAt(page, texts, event);
      if (!from) return;
      event.preventDefault();
      viewer.focus({ preventScroll: true });
      document.getSelection()?.collapse(from.node, from.offset);
      followPointer(viewer, signal, (pointer) => {
        const to = textAt(page, texts, pointer);
        if (to) document.getSelection()?.setBaseAndExtent(from.node, from.offset, to.node, to.offset);
      });
    },
    { signal },
  );
}

type Place = Pick<MouseEvent, "clientX" | "clientY">;

/** Calls for each place of the pointer until it is let go, and scrolls while it is above or below the viewer. */
function followPointer(viewer: HTMLElement, signal: AbortSignal, select: (pointer: Place) => void): void {
  const drag = new AbortController();
  const listening = { signal: AbortSignal.any([signal, drag.signal]) };
  let pointer: Place | null = null;
  const scroll = () => {
    if (listening.signal.aborted) return;
    const { top, bottom } = viewer.getBoundingClientRect();
    const beyond = pointer ? Math.min(0, pointer.clientY - top) + Math.max(0, pointer.clientY - bottom) : 0;
    if (beyond !== 0) {
      viewer.scrollTop += beyond * SCROLL_SPEED;
      select(pointer!);
    }
    requestAnimationFrame(scroll);
  };
  requestAnimationFrame(scroll);
  window.addEventListener(
    "mousemove",
    (event) => {
      if (event.buttons === 0) {
        drag.abort();
        return;
      }
      pointer = event;
      select(event);
    },
    listening,
  );
  window.addEventListener("mouseup", () => drag.abort(), listening);
}

function isOnSelection({ clientX, clientY }: Place): boolean {
  const selection = document.getSelection();
  if (!selection || selection.isCollapsed) return false;
  return Array.from(selection.getRangeAt(0).getClientRects()).some(
    ({ left, top, right, bottom }) => clientX >= left && clientX <= right && clientY >= top && clientY <= bottom,
  );
}

/** Lines run from top to bottom then. */
function isOnItsSide({ dataset }: HTMLElement): boolean {
  return dataset.mainRotation === "90" || dataset.mainRotation === "270";
}

/** Measured once for each drag: the page may hold thousands. */
function placeTexts(page: HTMLElement, layer: HTMLElement): readonly PlacedText[] {
  const origin = page.getBoundingClientRect();
  return Array.from(layer.querySelectorAll("span")).flatMap((element) => {
    const node = element.firstChild;
    if (!(node instanceof Text) || node.length === 0) return [];
    const { left, top, right, bottom } = element.getBoundingClientRect();
    const { left: x, top: y } = origin;
    return [{ node, left: left - x, top: top - y, right: right - x, bottom: bottom - y }];
  });
}

/** The letter under the pointer, or the end of a text that is nearest to it. */
function textAt(page: HTMLElement, texts: readonly PlacedText[], { clientX, clientY }: Place): TextPosition | null {
  const origin = page.getBoundingClientRect();
  const found = nearestText(texts, clientX - origin.left, clientY - origin.top);
  if (!found || found.offset !== null) return found as TextPosition | null;
  const { node } = found;
  const caret = document.caretPositionFromPoint(clientX, clientY);
  if (caret?.offsetNode === node) return { node, offset: caret.offset };
  return { node, offset: node.length };
}

/** With null for a place that lies on the text itself. */
export function nearestText(
  texts: readonly PlacedText[],
  x: number,
  y: number,
): { readonly node: Text; readonly offset: number | null } | null {
  let nearest: PlacedText | null = null;
  let least = Number.POSITIVE_INFINITY;
  for (const text of texts) {
    const beside = Math.max(text.left - x, 0, x - text.right);
    const away = Math.max(text.top - y, 0, y - text.bottom);
    const distance = beside + away * LINE_WEIGHT;
    if (distance >= least) continue;
    least = distance;
    nearest = text;
  }
  if (!nearest) return null;
  const { node, left, top, right, bottom } = nearest;
  if (y < top || (y <= bottom && x < left)) return { node, offset: 0 };
  if (y > bottom || x > right) return { node, offset: node.length };
  return { node, offset: null };
}
