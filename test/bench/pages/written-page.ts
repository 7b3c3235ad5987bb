/*
 * Builds ink sheets of a chosen number of strokes from computed pen samples. Strokes are grouped
 * into words and words into rows, with a row break ahead of each row but the first. Words and
 * breaks take their order keys from one list as they are made, so the order of making is the order
 * of reading. The finished sheet goes through `validateInkSheet` before it is returned.
 */
import { createEmptyInkSheet } from "../../../ui/records/ink/ink-document";
import { spreadOrderKeys } from "../../../ui/records/ink/order-keys";
import { encodeInkPoints } from "../../../ui/records/ink/points";
import type { InkItem, InkPlacement, InkSheet, InkStroke } from "../../../ui/records/ink/types";
import { validateInkSheet } from "../../../ui/records/ink/validate";

const SAMPLES = 60;
export const WORDS_PER_ROW = 5;
export const STROKES_PER_WORD = 4;

/** A letter or two, as a pen gives it. */
export function samplesAt(x: number, y: number, timeMs: number) {
  return Array.from({ length: SAMPLES }, (_, at) => ({
    x: x + at / 2 + 4 * Math.sin(at / 3),
    y: y - 20 + 18 * Math.cos(at / 5),
    pressure: 0.4 + 0.2 * Math.sin(at / 7),
    timeMs: timeMs + at * 8,
  }));
}

/** One long text of so many strokes, written in full rows. */
export function writtenPage(strokeCount: number, id = "note"): InkSheet {
  const empty = createEmptyInkSheet({ id, paragraphId: "p", styleId: "pen" });
  const words = Math.ceil(strokeCount / STROKES_PER_WORD);
  // One key for each word and for each row: 40 strokes make 10 words in 2 rows, so 12 keys. Only
  // one break is written, before word 5, which leaves one key over.
  const keys = spreadOrderKeys(words + Math.ceil(words / WORDS_PER_ROW));
  const items: Record<string, InkItem> = {};
  const strokes: Record<string, InkStroke> = {};
  const placements: Record<string, InkPlacement> = {};
  let key = 0;
  for (let word = 0; word < words; word++) {
    if (word > 0 && word % WORDS_PER_ROW === 0) {
      const fields = { kind: "rowBreak", blankRowsAfter: 0, indent: 0, inferred: true, wrap: 900 } as const;
      items[`b${word}`] = { id: `b${word}`, paragraphId: "p", orderKey: keys[key++]!, ...fields };
    }
    const fields = { kind: "word", gapBefore: 20, box: { start: 0, end: 150 }, baselineOffset: 0 } as const;
    items[`w${word}`] = { id: `w${word}`, paragraphId: "p", orderKey: keys[key++]!, ...fields };
    // The last word may be short: 10 strokes make 3 words, and the third gets only strokes 8 and
    // 9.
    for (let at = 0; at < STROKES_PER_WORD && word * STROKES_PER_WORD + at < strokeCount; at++) {
      const id = `${crypto.randomUUID()}:s`;
      const { channels, points } = encodeInkPoints(samplesAt(0, 0, 0));
      // The gesture's id is the stroke's without its ending ":s".
      strokes[id] = { id, channels, points, capture: { sessionId: "old", gestureId: id.slice(0, -2) } };
      const owner = { kind: "word", id: `w${word}` } as const;
      // The strokes of a word start at 0, 38, 76 and 114. A stroke reaches less than 34 to the
      // right, so the last ends within the word's box of 150.
      const translation = { x: at * 38, y: -2 };
      placements[id] = { id, orderKey: `V00${at + 1}`, owner, styleId: "pen", tool: "pen", translation };
    }
  }
  return validateInkSheet({ ...empty, items, strokes, placements });
}
