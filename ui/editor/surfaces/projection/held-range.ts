import {
  createAbsolutePositionFromRelativePosition,
  createRelativePositionFromTypeIndex,
  type RelativePosition,
  type Text,
} from "yjs";
import type { ProjectionResolution, ResolvedProjection } from "../../kit/projection/contracts";

/** A stretch of a shared text that moves with what others write before it. */
export class HeldRange {
  private start!: RelativePosition;
  /** Behind the last letter before the range. */
  private edge!: RelativePosition;
  private end!: RelativePosition;

  constructor(
    private readonly ytext: Text,
    private part: ResolvedProjection,
  ) {
    this.moveTo(part.sourceRange.from, part.sourceRange.to);
  }

  /** Holds another stretch from now on. */
  take(part: ResolvedProjection): void {
    this.part = part;
    this.moveTo(part.sourceRange.from, part.sourceRange.to);
  }

  /** To be called in the transaction that rewrites the range: its first words are others by then. */
  moveTo(from: number, to: number): void {
    this.start = createRelativePositionFromTypeIndex(this.ytext, from);
    this.edge = createRelativePositionFromTypeIndex(this.ytext, from, -1);
    this.end = createRelativePositionFromTypeIndex(this.ytext, to);
  }

  /**
   * The part as the range has it now; null when its ends or its anchor are gone. Undo of what was written there puts the
   * first words in front of those that stood in their place: without `isUndone`, they would belong to what stands above.
   */
  resolve(body: string, isUndone: boolean): ProjectionResolution | null {
    const { doc } = this.ytext;
    const from = doc && createAbsolutePositionFromRelativePosition(isUndone ? this.edge : this.start, doc)?.index;
    const to = doc && createAbsolutePositionFromRelativePosition(this.end, doc)?.index;
    if (from == null || to == null || from > to) return null;
    this.moveTo(from, to);
    const text = body.slice(from, to);
    const { replacementRules: rules } = this.part;
    let visibleText = text;
    if (rules.kind === "preserve-anchor") {
      const parts = text.split(rules.token);
      if (parts.length !== 2) return null;
      visibleText = parts.join("");
    }
    const sourceRange = Object.freeze({ from, to });
    return Object.freeze({ ...this.part, sourceRange, visibleText, protectedSpans: [], hiddenSpans: [] });
  }
}
