import { clamp } from "../../shared/clamp";

const MARGIN = 4;
/** Above and below the list. */
const MARGINS = 16;
const LEAST = 72;
/** As high as a list gets there. */
export const MOST_IN_DIALOG = 256;

/**
 * Has a list that hangs below a field of a dialog end above the dialog's buttons. The dialog grows for it, and scrolls where
 * the window is too low. It keeps that room: the buttons would otherwise move away under the press that closes the list.
 * Gives the height that the list may have, and nothing outside of dialogs. A list that isn't filled yet tells its height.
 */
export function makeRoomInDialog(field: HTMLElement, list: HTMLElement, height?: number): number | null {
  const body = field.closest<HTMLElement>(".auth-modal-body");
  const footer = body?.parentElement?.querySelector<HTMLElement>(":scope > .auth-modal-footer");
  if (!body?.parentElement || !footer) return null;
  list.style.maxHeight = "";
  const needed = height ?? list.scrollHeight + list.offsetHeight - list.clientHeight;
  const wanted = Math.min(MOST_IN_DIALOG, needed) + MARGINS;
  const missing = () => wanted - (footer.getBoundingClientRect().top - field.getBoundingClientRect().bottom);
  const unseen = body.scrollHeight - body.clientHeight - body.scrollTop;
  if (missing() > unseen) {
    holdTop(body.parentElement, missing() - unseen);
    const { paddingBottom } = getComputedStyle(body);
    body.style.paddingBottom = `${Math.ceil((Number.parseFloat(paddingBottom) || 0) + missing() - unseen)}px`;
  }
  const above = field.getBoundingClientRect().top - body.getBoundingClientRect().top - MARGIN;
  body.scrollTop += clamp(missing(), 0, Math.max(0, above));
  const most = Math.max(LEAST, wanted - Math.max(0, missing()) - MARGINS);
  list.style.maxHeight = `${most}px`;
  return most;
}

/** A card in the middle of the window grows downwards, as far as there is room, so that its field stays where it is. */
function holdTop(card: HTMLElement, growth: number): void {
  if (card.classList.contains("auth-modal-card--growing")) return;
  const { offsetTop, offsetHeight } = card;
  const around = card.parentElement ? Number.parseFloat(getComputedStyle(card.parentElement).paddingTop) || 0 : 0;
  card.style.alignSelf = "start";
  const lowest = `100dvh - ${2 * around + offsetHeight + Math.ceil(growth)}px`;
  card.style.marginTop = `clamp(0px, ${lowest}, ${Math.max(0, offsetTop - around)}px)`;
}
