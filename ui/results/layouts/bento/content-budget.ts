import type { CardField, ViewRow } from "../../contract/columns";
import { CARD_BUDGET } from "../constants";

const TEXT_BLOCKS = "p, li, h1, h2, h3, h4, h5, h6, pre, td, th, dt, dd";
const MEDIA = ".quimbel-search-property-media, img, video, audio, iframe";
const MORE = ".quimbel-search-card-preview-more";

/** How much the texts of notes take on their cards, as measured: the next drawing starts from that. */
const measured = new Map<string, number>();

export interface BudgetParts {
  readonly fields: readonly CardField[];
  readonly showFieldLabels: boolean;
  readonly previewParagraphs: number;
  readonly hasCover: boolean;
}

/** How much a card shows, in characters. */
export function contentBudget(
  row: ViewRow,
  { fields, showFieldLabels, previewParagraphs, hasCover }: BudgetParts,
): number {
  let budget = CARD_BUDGET.row + (hasCover ? CARD_BUDGET.cover : 0);
  for (const { value, label } of fields) {
    if (value !== "") budget += value.length + 4 + (showFieldLabels ? label.length : 0);
  }
  if (previewParagraphs > 0) {
    budget += measured.get(memoryKey(row, previewParagraphs)) ?? CARD_BUDGET.previewBlock * previewParagraphs;
  }
  return budget;
}

/** Measures a rendered text, and remembers what it takes. Null is a note without text. */
export function measurePreview(row: ViewRow, previewParagraphs: number, rendered: HTMLElement | null): void {
  measured.set(memoryKey(row, previewParagraphs), rendered ? previewSize(rendered) : 0);
}

function previewSize(rendered: HTMLElement): number {
  let size = rendered.querySelector(MORE) ? CARD_BUDGET.minimumBlock : 0;
  for (const block of rendered.querySelectorAll(TEXT_BLOCKS)) {
    // The paragraph of a list item or of a quote is part of it.
    if (block.querySelector(TEXT_BLOCKS)) continue;
    const text = block.textContent?.trim() ?? "";
    const lines = block.tagName === "PRE" ? text.split("\n").length : 1;
    size += Math.max(text.length, lines * CARD_BUDGET.minimumBlock);
  }
  for (const media of rendered.querySelectorAll(MEDIA)) {
    if (!media.parentElement?.closest(".quimbel-search-property-media")) size += CARD_BUDGET.media;
  }
  return size;
}

function memoryKey({ id }: ViewRow, previewParagraphs: number): string {
  return `${previewParagraphs}:${id}`;
}
