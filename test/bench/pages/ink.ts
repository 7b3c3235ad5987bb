import { createInkHistory } from "../../../ui/ink/changes/history";
import type { InkRunState } from "../../../ui/ink/contracts/run";
import { layoutInkSheet } from "../../../ui/ink/layout/layout-cache";
import { mergeInkSheets } from "../../../ui/ink/merge/merge-sheets";
import { createEmptyInkSheet, encodeInkDocument, parseInkDocument } from "../../../ui/ink/records/ink-document";
import { spreadOrderKeys } from "../../../ui/ink/records/order-keys";
import { encodeInkPoints } from "../../../ui/ink/records/points";
import type { InkItem, InkPlacement, InkSheet, InkStroke } from "../../../ui/ink/records/types";
import { validateInkSheet } from "../../../ui/ink/records/validate";
import { planInkStroke } from "../../../ui/ink/settlement/plan-stroke";

const SAMPLES = 60;
const WORDS_PER_ROW = 5;
const STROKES_PER_WORD = 4;

/** A letter or two, as a pen gives it. */
function samplesAt(x: number, y: number, timeMs: number) {
  return Array.from({ length: SAMPLES }, (_, at) => ({
    x: x + at / 2 + 4 * Math.sin(at / 3),
    y: y - 20 + 18 * Math.cos(at / 5),
    pressure: 0.4 + 0.2 * Math.sin(at / 7),
    timeMs: timeMs + at * 8,
  }));
}

/** One long text of so many strokes, written in full rows. */
function writtenPage(strokeCount: number): InkSheet {
  const empty = createEmptyInkSheet({ id: "note", paragraphId: "p", styleId: "pen" });
  const words = Math.ceil(strokeCount / STROKES_PER_WORD);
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
    for (let at = 0; at < STROKES_PER_WORD && word * STROKES_PER_WORD + at < strokeCount; at++) {
      const id = `${crypto.randomUUID()}:s`;
      const { channels, points } = encodeInkPoints(samplesAt(0, 0, 0));
      strokes[id] = { id, channels, points, capture: { sessionId: "old", gestureId: id.slice(0, -2) } };
      const owner = { kind: "word", id: `w${word}` } as const;
      const translation = { x: at * 38, y: -2 };
      placements[id] = { id, orderKey: `V00${at + 1}`, owner, styleId: "pen", tool: "pen", translation };
    }
  }
  return validateInkSheet({ ...empty, items, strokes, placements });
}

/** Writes on below what is there, or over its middle, and gives the time that each stroke took from the pen's lifting to its new layout. */
function timeStrokes(strokeCount: number, written: number, isAmong = false): readonly number[] {
  let sheet = writtenPage(strokeCount);
  const below = strokeCount === 0 ? 0 : layoutInkSheet(sheet).rowCount;
  const first = isAmong ? below >> 1 : below;
  const history = createInkHistory({ sheetId: sheet.id });
  let state: InkRunState | null = null;
  const times: number[] = [];
  for (let ordinal = 0; ordinal < written; ordinal++) {
    const word = Math.floor(ordinal / STROKES_PER_WORD);
    const x = 55 + (word % WORDS_PER_ROW) * 175 + (ordinal % STROKES_PER_WORD) * 38;
    const y = (first + Math.floor(word / WORDS_PER_ROW) + 0.8) * 100;
    const samples = samplesAt(x, y, ordinal * 600);
    const gestureId = crypto.randomUUID();
    const start = performance.now();
    const capture = {
      channels: "xypt",
      styleId: "pen",
      intent: "write",
      sessionId: "new",
      gestureId,
      ordinal,
    } as const;
    const plan = planInkStroke({ sheet, samples, state, ...capture });
    const { recorded } = history.record(plan.change, { source: "local", gestureId });
    layoutInkSheet(plan.sheet);
    times.push(performance.now() - start);
    if (!recorded) throw new Error("A stroke can't be undone.");
    ({ sheet, state } = plan);
  }
  return times;
}

/** Reads a page from its file, and lets the engine parse the same bytes. */
function timeOpening(strokeCount: number): { readonly ours: number; readonly parse: number } {
  const bytes = encodeInkDocument(writtenPage(strokeCount));
  let start = performance.now();
  parseInkDocument(bytes);
  const ours = performance.now() - start;
  start = performance.now();
  JSON.parse(new TextDecoder().decode(bytes));
  return { ours, parse: performance.now() - start };
}

/** Joins two versions of a page that were read from files, each with a word of its own. */
function timeMerge(strokeCount: number): number {
  const base = writtenPage(strokeCount);
  const bytes = [encodeInkDocument(base)];
  for (const ordinal of [0, 1]) {
    const samples = samplesAt(55, (layoutInkSheet(base).rowCount + ordinal + 0.8) * 100, 0);
    const capture = { channels: "xypt", styleId: "pen", intent: "write", sessionId: "new", ordinal } as const;
    const plan = planInkStroke({ sheet: base, samples, state: null, ...capture, gestureId: crypto.randomUUID() });
    bytes.push(encodeInkDocument(plan.sheet));
  }
  const [before, ours, theirs] = bytes.map((file) => parseInkDocument(file));
  const start = performance.now();
  const { status } = mergeInkSheets(before!, ours!, theirs!);
  const time = performance.now() - start;
  if (status !== "clean") throw new Error("Two new words can't be joined.");
  return time;
}

Object.assign(globalThis, { timeStrokes, timeOpening, timeMerge });
