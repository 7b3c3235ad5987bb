import type { TextRange } from "../contracts/view-modes";

/** A line of the editor. `number` counts from 1. */
export interface LineRecord extends TextRange {
  readonly number: number;
  readonly text: string;
}

/** The matches of a global pattern that touch none of the excluded ranges. `offset` is where the text begins. */
export function* matchesOutsideRanges(
  pattern: RegExp,
  text: string,
  offset: number,
  excluded: readonly TextRange[],
): Generator<RegExpExecArray> {
  pattern.lastIndex = 0;
  for (let match = pattern.exec(text); match; match = pattern.exec(text)) {
    const from = offset + match.index;
    const to = from + match[0].length;
    const obstacle = excluded.find((range) => range.from < to && range.to > from);
    if (!obstacle) {
      const next = match[0] === "" ? match.index + 1 : pattern.lastIndex;
      yield match;
      pattern.lastIndex = next;
      continue;
    }
    const skipTo = obstacle.from <= from ? obstacle.to - offset : match.index + 1;
    pattern.lastIndex = Math.max(skipTo, match.index + 1);
  }
}
