import { nextTurn } from "../../../shared/fs/next-turn";
import { createInkHistory } from "../../../ui/ink/changes/history";
import type { InkRunState } from "../../../ui/ink/contracts/run";
import { layoutInkSheet } from "../../../ui/ink/layout/layout-cache";
import { mergeInkSheets } from "../../../ui/ink/merge/merge-sheets";
import { planInkStroke } from "../../../ui/ink/settlement/plan-stroke";
import { encodeInkDocument, parseInkDocument } from "../../../ui/records/ink/ink-document";
import { STROKES_PER_WORD, samplesAt, WORDS_PER_ROW, writtenPage } from "./written-page";

/** Writes on below what is there, or over its middle, and gives the time that each stroke took from the pen's lifting to its new layout. */
async function timeStrokes(strokeCount: number, written: number, isAmong = false): Promise<readonly number[]> {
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
    // Versions that nobody needs any more stay in memory until the turn ends, and a pen never writes two in one.
    await nextTurn();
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
