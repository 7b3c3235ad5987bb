import type { OfficeViewLimits } from "./limits";

/** What of a document has been kept so far, and what had to be left out. */
export class OfficeViewState {
  paragraphs = 0;
  cells = 0;
  rows = 0;
  tables = 0;
  inlines = 0;
  text = 0;
  nodes = 0;
  readonly notices = new Set<string>();

  constructor(readonly limits: OfficeViewLimits) {}

  /** As much of a text as there is still room for. */
  takeText(text: string): string {
    let room = this.limits.maxTextCodeUnits - this.text;
    if (text.length > room) {
      this.notices.add("Text limit reached");
      // Half of a character would show as a question mark.
      if (/[\ud800-\udbff]/.test(text[room - 1] ?? "")) room--;
    }
    const kept = text.slice(0, room);
    this.text += kept.length;
    return kept;
  }

  /** Whether there is room for one paragraph more. */
  paragraph(): boolean {
    if (this.paragraphs >= this.limits.maxParagraphs) {
      this.notices.add("Paragraph limit reached");
      return false;
    }
    this.paragraphs++;
    return true;
  }
}
