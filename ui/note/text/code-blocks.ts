const OPENING = /^([\s>]*)(?:(?:[-*+]|\d{1,9}[.)])\s+)*(`{3,}(?=[^`]*$)|~{3,})/;
const CLOSING = /^[\s>]*(`{3,}|~{3,})\s*$/;

/**
 * Tells, line after line, what is fenced code, at any depth of lists and quotes. `openFence` is for the
 * structure of a body, where only fences of the outer level count.
 */
export class FencedCodeTracker {
  private fence: { run: string; quoted: boolean } | null = null;

  /** Whether the next line is fenced code or one of its fences. */
  isCode(line: string): boolean {
    if (this.fence) {
      // Code in a quote ends with the quote.
      if (!this.fence.quoted || /^\s*>/.test(line)) {
        const run = CLOSING.exec(line)?.[1];
        if (run !== undefined && run[0] === this.fence.run[0] && run.length >= this.fence.run.length) this.fence = null;
        return true;
      }
      this.fence = null;
    }
    if (!line.includes("```") && !line.includes("~~~")) return false;
    const opening = OPENING.exec(line);
    if (!opening) return false;
    this.fence = { run: opening[2]!, quoted: opening[1]!.includes(">") };
    return true;
  }
}
