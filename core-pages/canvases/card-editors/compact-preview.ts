/**
 * Fits a low card's text to whole lines and reports the full text, with a place near the pointer,
 * when some of it is cut. Measuring happens at the start, on a resize, on changed content and on
 * hovering with no button pressed; its answer, the text or "", decides whether hovering shows
 * anything. The returned function ends the listening and clears the tooltip and the marks on the
 * card.
 */
export interface CompactTooltip {
  readonly text: string;
  readonly left: number;
  /** One of both is given. */
  readonly top?: number;
  readonly bottom?: number;
}

const TOOLTIP_WIDTH = 360;
const MARGIN = 8;
const LINES = "--canvas-block-preview-lines";

/** Keeps a small card's text to whole lines, and shows the rest of it beside the pointer. The answer ends that. */
export function bindCompactBlockPreview(
  card: HTMLElement,
  showTooltip: (tip: CompactTooltip | null) => void,
): () => void {
  const listening = new AbortController();
  const options = { signal: listening.signal } as const;

  const measure = (): string => {
    const preview = card.querySelector(".canvas-block-card-preview");
    const block = [...(preview?.children ?? [])].find((child) => !child.matches(".md-blank-line"));
    const lineHeight = block ? Number.parseFloat(getComputedStyle(block).lineHeight) : 0;
    // A line height of "normal" parses to NaN, which this form of the test also turns away.
    if (!block || !(lineHeight > 0)) return "";
    // A card 50 high with lines of 20 gets 2 lines, and one of 10 still gets 1. This is set before
    // the heights are read, so that they follow the new count.
    card.style.setProperty(LINES, String(Math.max(1, Math.floor(card.clientHeight / lineHeight))));
    const isCut = block.scrollHeight > block.clientHeight + 1;
    card.dataset.compactTruncated = String(isCut);
    if (!isCut) showTooltip(null);
    return isCut ? ((block.querySelector(".canvas-markdown-line") ?? block).textContent ?? "").trim() : "";
  };

  const hover = ({ buttons, clientX, clientY }: MouseEvent) => {
    const text = buttons === 0 ? measure() : "";
    if (!text) return;
    // In a window 1000 wide, a pointer at 900 gives 632 instead of 912.
    const left = Math.max(MARGIN, Math.min(clientX + 12, window.innerWidth - TOOLTIP_WIDTH - MARGIN));
    const isLow = clientY > window.innerHeight / 2;
    showTooltip({ text, left, ...(isLow ? { bottom: window.innerHeight - clientY + 14 } : { top: clientY + 14 }) });
  };
  const leave = ({ relatedTarget }: MouseEvent) => {
    if (!(relatedTarget instanceof Node && card.contains(relatedTarget))) showTooltip(null);
  };
  const hide = () => showTooltip(null);

  const resizing = new ResizeObserver(measure);
  // Attributes are not watched: measure sets some on the card itself and would otherwise set
  // itself off again.
  const changing = new MutationObserver(measure);
  resizing.observe(card);
  changing.observe(card, { childList: true, subtree: true, characterData: true });
  card.addEventListener("mouseover", hover, { ...options, capture: true });
  card.addEventListener("mouseout", leave, options);
  card.addEventListener("pointerdown", hide, options);
  card.addEventListener("wheel", hide, { ...options, passive: true });
  measure();
  return () => {
    listening.abort();
    resizing.disconnect();
    changing.disconnect();
    showTooltip(null);
    card.style.removeProperty(LINES);
    delete card.dataset.compactTruncated;
  };
}
