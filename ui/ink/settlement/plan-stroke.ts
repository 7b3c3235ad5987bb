/*
 * Turns one finished stroke into the next state of an ink sheet, together with the change and the
 * run to carry to the next stroke. A plan object works on its own sheet value and a layout context
 * derived from it; edits are applied as commands, and each new sheet brings a new context, so
 * later steps measure the page as it then stands. Writing joins a nearby word or settles the word
 * under way and starts another. Highlighting is split between words, and falls back to drawing
 * where it covers none. The result is compared with the sheet that came in.
 */
import { clamp } from "../../../shared/clamp";
import { InkCommandError, InkFormatError } from "../../records/ink/errors";
import { spreadOrderKeys } from "../../records/ink/order-keys";
import { encodeInkPoints, summarizeInkPoints } from "../../records/ink/points";
import { inkSheetOrder } from "../../records/ink/sheet-order";
import { inkRecord } from "../../records/ink/sheet-versions";
import type { InkPlacement, InkSheet, InkStroke, InkTool, InkWord } from "../../records/ink/types";
import { diffInkSheets } from "../changes/changes";
import { applyInkCommands } from "../commands/apply-commands";
import type { InkCommand, InkCommandFields } from "../contracts/command";
import type { InkBounds, InkPoint } from "../contracts/geometry";
import type { InkActiveRun, InkRunState, InkStrokePlan, InkStrokeRequest } from "../contracts/run";
import { boundsHold, uniteBounds } from "../geometry/bounds";
import { INK_BASELINE } from "../layout/flow";
import { layoutInkSheet } from "../layout/layout-cache";
import { detectLassoLoop } from "../selection/lasso-loop";
import { applyInkSettlements } from "./apply-settlements";
import { buildSettlementContext, type InkSettlementContext, type InkSettlementWord } from "./context";
import { keepDrawings } from "./keep-drawings";
import { boundaryAfter, keysBefore, placeNewWord, planNextGap } from "./new-word";
import { planDrawnStroke, planHighlight } from "./plan-drawing";
import { MAX_OBSERVED_GAPS, MAX_WORD_GAP, preferredWordGap, runProjection, settleInkRun, toInkRunRecord } from "./runs";
import { byDistance, findWordAbove, findWordBelow, horizontalDistance, projectRunWords } from "./stroke-targets";
import { createInkTrajectory, type InkTrajectorySnapshot } from "./trajectory";

/**
 * How near letters of one word stand, as a part of the height of its ink: small writing is narrow too. In between the
 * two bounds, which are in line heights.
 */
const LETTER_GAP = 0.4;
/**
 * With a line height of 100, ink 30 high allows a gap of 12. Ink 10 high would give 4 and is
 * raised to 6; ink 60 high would give 24 and is cut to 20.
 */
const MIN_LETTER_GAP = 0.06;
const MAX_LETTER_GAP = 0.2;

/** How far the word under way may be continued on the row below, in line heights. */
const FRESH_REACH = 0.2;

/** Turns a stroke into ink of the page: a part of a word or drawing, or the start of one. */
export function planInkStroke(request: InkStrokeRequest): InkStrokePlan {
  const { sheet, intent, wrapWidth = sheet.page.width } = request;
  let plan = new StrokePlan(request, wrapWidth);
  try {
    // A highlight that finds no word returns before it edits anything, so the same plan can still
    // draw the stroke.
    if (intent === "write") plan.write();
    else if (!(intent === "highlighter" && plan.highlight())) plan.draw();
  } catch (error) {
    // Ink is never lost: where the flow can't take a word, it stands on the page by itself.
    if (intent !== "write" || !(error instanceof InkCommandError || error instanceof InkFormatError)) throw error;
    // A failed write may already have settled a word or moved others. A new plan starts again from
    // the sheet and run state of the request, so none of those half-made edits remain.
    plan = new StrokePlan(request, wrapWidth);
    plan.draw();
  }
  // This has to come before the comparison below, so that whatever it alters is part of the
  // reported change.
  plan.sheet = keepDrawings(sheet, plan.sheet, wrapWidth);
  const change = diffInkSheets(sheet, plan.sheet);
  if (!change) throw new InkCommandError("A stroke must change the sheet");
  // What was written stands where the flow has it by now.
  const active = plan.state?.active;
  // The projections set while planning were taken from earlier layouts. This one is made from the
  // final sheet, after drawings were dealt with, and replaces them.
  const projection = active && layoutInkSheet(plan.sheet, wrapWidth);
  const state =
    plan.state && Object.freeze({ ...plan.state, active: active ? { ...active, projection: projection! } : null });
  return { sheet: plan.sheet, change, run: toInkRunRecord(state), state };
}

/**
 * Holds the sheet, run state and layout context while one stroke is planned. Sheet and context
 * belong together: change the sheet through edit or adopt, or positions will be read from an
 * outdated layout.
 */
class StrokePlan {
  sheet: InkSheet;
  state: InkRunState | null;
  private readonly stroke: InkStroke;
  private readonly origin: { readonly x: number; readonly y: number };
  private readonly startMs: number;
  private readonly trajectory: InkTrajectorySnapshot;
  private context: InkSettlementContext;
  private ids = 0;

  constructor(
    private readonly request: InkStrokeRequest,
    private readonly wrapWidth: number,
  ) {
    const { sheet, state, samples, sessionId, gestureId, ordinal } = request;
    this.sheet = sheet;
    // A run on another sheet is dropped, since its word ids and positions mean nothing here.
    this.state = state?.sheetId === sheet.id ? state : null;
    const { channels, points, origin, startMs } = encodeInkPoints(samples, request.channels);
    this.stroke = { id: `${gestureId}:s`, channels, points, capture: { sessionId, gestureId, ordinal, startMs } };
    this.origin = origin;
    this.startMs = startMs;
    const trajectory = createInkTrajectory(sheet.page.lineHeight);
    trajectory.add(samples);
    this.trajectory = trajectory.snapshot();
    this.context = buildSettlementContext(sheet, wrapWidth);
  }

  write(): void {
    const word = this.findWord();
    if (word) this.joinWord(word);
    else this.startWord();
  }

  /**
   * Adds one stroke for each part of the highlight, all in a single command. Returns false, with
   * the sheet untouched, when no word is covered.
   */
  highlight(): boolean {
    const { channels, samples } = this.request;
    const parts = planHighlight(this.context, this.trajectory.bounds, samples);
    if (parts.length === 0) return false;
    const words = [...new Set(parts.map(({ word }) => word.id))];
    // Keys are picked below by the part's place in the whole highlight, so each word gets as many
    // as there are parts. If the pen goes over A, B and A again, A uses keys 0 and 2 and B uses
    // key 1; the others stay unused.
    const keys = new Map(words.map((id) => [id, this.allocateKeys(id, parts.length)]));
    const strokes: InkStroke[] = [];
    const placements = parts.map(({ word, samples: part }, at) => {
      // Each part is encoded by itself, so it has its own origin and start time. The first keeps
      // the stroke's id, and the later ones append 1, 2 and so on.
      const { points, origin, startMs } = encodeInkPoints(part, channels);
      const id = at === 0 ? this.stroke.id : `${this.stroke.id}${at}`;
      strokes.push({ ...this.stroke, id, points, capture: { ...this.stroke.capture, startMs } });
      return this.place(id, keys.get(word.id)![at]!, { kind: "word", id: word.id }, origin, word.origin);
    });
    this.edit([{ kind: "addInk", strokes, placements }]);
    return true;
  }

  draw(): void {
    const { figure, id, origin } = planDrawnStroke(this.context, this.trajectory, this.allocateId);
    // A figure comes back only for a new drawing. Otherwise the last argument is undefined and the
    // default of addInk applies. The run state is left alone, so a word under way stays open.
    this.edit([this.addInk({ kind: "figure", id }, origin, figure && { figures: [figure] })]);
  }

  /**
   * Candidates are tried in a fixed order: a word that findWordBelow claims, then the words of the
   * stroke's own row, then findWordAbove. Null means that a new word has to start.
   */
  private findWord(): InkSettlementWord | null {
    const { layout, page } = this.context;
    const { bounds, medianRow: row } = this.trajectory;
    const { lineHeight } = page;
    // Rows outside the layout, such as -1 above the first, simply add no words.
    const nearby = [row - 1, row, row + 1].flatMap((at) => layout.rows[at]?.itemIds ?? []);
    const words = projectRunWords(
      nearby.flatMap((id) => this.context.word(id) ?? []),
      this.state,
    );
    const current = this.state?.active ?? this.state?.cursor ?? null;
    const query = {
      words,
      bounds,
      row,
      lineHeight,
      freshReach: FRESH_REACH * lineHeight,
      current,
      sincePreviousMs: this.sincePrevious(current?.wordId),
    };
    const dotted = findWordBelow(query);
    if (dotted) return dotted;
    const heightOf = ({ minY, maxY }: InkBounds) => maxY - minY;
    const letterGap = (word: InkBounds) => {
      // The taller of the two counts, so a dot or a dash beside tall letters is measured by the
      // letters and not by its own small height.
      const height = Math.max(heightOf(word), heightOf(bounds));
      return clamp(LETTER_GAP * height, MIN_LETTER_GAP * lineHeight, MAX_LETTER_GAP * lineHeight);
    };
    // A locked word takes the stroke only if the two touch or overlap sideways; the others also
    // reach across a letter gap.
    const onRow = words
      .filter((word) => word.row === row && word.editable)
      .filter((word) => horizontalDistance(word.bounds, bounds) <= (word.locked ? 0 : letterGap(word.bounds)))
      .sort(byDistance(bounds));
    // A stroke between two words belongs to the one that is being written.
    return onRow.find(({ id }) => id === current?.wordId) ?? onRow[0] ?? findWordAbove(query);
  }

  /** The time since the stroke before this one, if it belongs to the word. */
  private sincePrevious(wordId: string | undefined): number | null {
    if (wordId === undefined) return null;
    const { sessionId, ordinal } = this.request;
    // Goes from the latest placement back, and accepts just the stroke with the preceding ordinal
    // of the same session. The result is the pause with the pen up: a stroke that began at 1000
    // and took 300, followed by one at 1500, gives 200.
    for (const { id } of inkSheetOrder(this.sheet).placements(wordId).toReversed()) {
      const { capture, points, channels } = this.sheet.strokes[id]!;
      const startMs = capture["startMs"];
      if (capture.sessionId !== sessionId || capture["ordinal"] !== ordinal - 1 || typeof startMs !== "number")
        continue;
      return this.startMs - startMs - summarizeInkPoints(points, channels).duration;
    }
    return null;
  }

  /**
   * Adds the stroke to a word and widens its box to hold it. The box is measured from the word's
   * origin, while stroke bounds are on the page, hence the conversions with origin.x.
   */
  private joinWord({ id, origin, row, bounds: inkBefore }: InkSettlementWord): void {
    const { layout, page, wrapWidth } = this.context;
    const { bounds } = this.trajectory;
    const word = this.sheet.items[id] as InkWord;
    const gap = preferredWordGap(this.state?.gaps ?? [], page.lineHeight);
    const itemIds = layout.rows[row]!.itemIds;
    const at = itemIds.indexOf(id);
    let { start, end } = word.box;
    const actions: InkCommand[] = [];
    // A loop around a word selects it, and must leave the row as it is.
    const isAround = boundsHold(bounds, inkBefore) && detectLassoLoop(this.request.samples, page) !== null;
    // To the left a word may only take what lies between it and the one before it, or it would move.
    const added = at > 0 && !isAround ? Math.min(word.gapBefore, Math.max(0, origin.x + start - bounds.minX)) : 0;
    // The gap shrinks by as much as the box grows, which keeps the origin in place. With the box
    // starting at page x 200, a gap of 30 and ink from 190, the start moves by -10 and the gap
    // becomes 20. Ink from 150 takes the whole 30 and sticks out by the rest.
    if (added > 0) {
      start -= added;
      actions.push({ kind: "setGap", id, gapBefore: word.gapBefore - added });
    }
    const next = itemIds[at + 1];
    const nextBounds = next === undefined ? null : layout.items.get(next)!.bounds;
    // What runs over the next word, such as a line below both or a loop around them, doesn't ask for room.
    const nextWord = itemIds.slice(at + 1).find((itemId) => this.sheet.items[itemId]!.kind === "word");
    const wordBounds = nextWord === undefined ? null : layout.items.get(nextWord)!.bounds;
    // Past the middle of the next word counts as running over it; ink that ends sooner still
    // widens the box.
    const isAcross = wordBounds !== null && bounds.maxX > (wordBounds.minX + wordBounds.maxX) / 2;
    const right = isAcross || isAround ? end : Math.min(bounds.maxX, wrapWidth - page.marginRight) - origin.x;
    const after: readonly InkCommand[] =
      right > end && next !== undefined
        ? planNextGap(this.sheet.items[next]!, nextBounds!.minX - origin.x - right, gap)
        : [];
    // The box never shrinks here, so ink inside it leaves the end as it was.
    end = Math.max(end, right);
    const isGrown = start !== word.box.start || end !== word.box.end;
    const grown = isGrown ? { wordBoxes: [{ id, box: { start, end } }] } : {};
    this.edit([...actions, this.addInk({ kind: "word", id }, origin, grown), ...after]);
    // Without an active word, the one at the cursor is opened again. If a different word is
    // active, the stroke is added but the run stays as it is.
    const active = this.state?.active ?? (this.state?.cursor?.wordId === id ? this.reopen(id) : null);
    if (active?.wordId !== id) return;
    this.state = { ...this.state!, active: { ...active, bounds: uniteBounds(inkBefore, bounds) } };
  }

  /** A word goes on that seemed complete. How it stands to the one before it is open again. */
  private reopen(wordId: string): InkActiveRun {
    // Read after the stroke was added, so row and origin come from the layout that includes it.
    // The caller replaces the bounds.
    const { layout, page, sheet } = this.context;
    const { paragraphId, row, origin } = layout.items.get(wordId)!;
    const items = inkSheetOrder(sheet).items(paragraphId);
    const previous = items
      .slice(
        0,
        items.findIndex(({ id }) => id === wordId),
      )
      .findLast(({ kind }) => kind === "word");
    const lineStart = layout.rows[row]!.itemIds[0] === wordId;
    return {
      wordId,
      paragraphId,
      row,
      paragraphLeft: page.marginLeft + sheet.paragraphs[paragraphId]!.indent,
      origin,
      bounds: this.context.word(wordId)!.bounds,
      firstInParagraph: previous === undefined,
      lineStart,
      pending: lineStart && previous ? boundaryAfter(this.context, previous.id, row) : null,
      projection: layout,
    };
  }

  /**
   * Settling comes first because it can change the sheet and the state; the gaps and the place of
   * the new word must be taken from what it leaves.
   */
  private startWord(): void {
    this.settle();
    const { bounds, medianRow: row } = this.trajectory;
    const { lineHeight, marginLeft } = this.context.page;
    const gaps = this.state?.gaps ?? [];
    const usualGap = preferredWordGap(gaps, lineHeight);
    const place = placeNewWord(this.context, { row, ink: bounds, usualGap, allocateId: this.allocateId });
    // Set without a new context, which the edit below builds. Don't read positions from the
    // context in between.
    this.sheet = place.sheet;
    const { word, beforeId, after, gap, lineStart, firstInParagraph, pending } = place;
    // The stroke is added to where the word will stand.
    const origin = { x: place.left, y: (row + INK_BASELINE) * lineHeight };
    const words = place.isAdded ? {} : { words: [{ word, beforeId }] };
    this.edit([this.addInk({ kind: "word", id: word.id }, origin, words), ...after]);
    // Only a positive gap of ordinary width is remembered as a sample of the writer's spacing, and
    // the oldest drop out once the list is full.
    const isGap = gap !== null && gap > 0 && gap <= MAX_WORD_GAP * lineHeight;
    const { paragraphId } = word;
    const active: Omit<InkActiveRun, "projection"> = {
      wordId: word.id,
      paragraphId,
      row,
      paragraphLeft: marginLeft + this.sheet.paragraphs[paragraphId]!.indent,
      origin,
      bounds,
      firstInParagraph,
      lineStart,
      pending,
    };
    this.state = {
      sheetId: this.sheet.id,
      active: { ...active, projection: this.context.layout },
      cursor: { wordId: word.id, paragraphId },
      gaps: isGap ? [...gaps, gap].slice(-MAX_OBSERVED_GAPS) : gaps,
    };
  }

  /** Ends the word before this one, now that it is clear how far it goes. */
  private settle(): void {
    if (!this.state?.active) return;
    const { state, settlements } = settleInkRun(this.context, this.state, "row");
    // The expected origins must be taken before adopt replaces the context and before the state is
    // overwritten.
    const { origins: expected } = runProjection(this.context, this.state);
    const { wrapWidth } = this;
    this.adopt(applyInkSettlements(this.sheet, settlements, this.allocateId, { wrapWidth, expected }).sheet);
    this.state = state;
  }

  private addInk(
    owner: InkPlacement["owner"],
    ownerOrigin: InkPoint,
    more: Partial<InkCommandFields["addInk"]> = {},
  ): InkCommand {
    // Allocating a key can itself edit the sheet, so this happens before the command is built.
    const [orderKey] = this.allocateKeys(owner.id, 1);
    const placement = this.place(this.stroke.id, orderKey!, owner, this.origin, ownerOrigin);
    return { kind: "addInk", ...more, strokes: [this.stroke], placements: [placement] };
  }

  private place(
    id: string,
    orderKey: string,
    owner: InkPlacement["owner"],
    origin: InkPoint,
    ownerOrigin: InkPoint,
  ): InkPlacement {
    const { styleId } = this.request;
    const tool: InkTool = inkRecord(this.sheet.styles, styleId)?.brush.base ?? "pen";
    // The offset from the owner is stored, so ink moves along with it. Ink at (230, 80) in a word
    // at (200, 100) gets (30, -20).
    const translation = { x: origin.x - ownerOrigin.x, y: origin.y - ownerOrigin.y };
    return { id, orderKey, owner, styleId, tool, translation };
  }

  /**
   * Finds keys behind the owner's last placement. If there is no room, its placements are rekeyed
   * in their present order and the search is repeated. The siblings are a function because that
   * edit replaces the sheet, and the second search needs the new keys.
   */
  private allocateKeys(ownerId: string, count: number): readonly string[] {
    const siblings = () => inkSheetOrder(this.sheet).placements(ownerId);
    const keys = keysBefore(siblings(), null, count);
    if (keys) return keys;
    const spread = spreadOrderKeys(siblings().length);
    const rekeys = siblings().map(({ id }, at) => ({ id, orderKey: spread[at]! }));
    this.edit([{ kind: "rekey", scope: { kind: "placements", ownerId }, keys: rekeys }]);
    return keysBefore(siblings(), null, count)!;
  }

  /**
   * An arrow function, since it is handed to other functions as a callback and must keep its plan.
   * The counter is shared by all labels, so ids differ within a plan.
   */
  private readonly allocateId = (label = "i"): string => `${this.request.gestureId}:${label}${this.ids++}`;

  private edit(actions: readonly InkCommand[]): void {
    this.adopt(applyInkCommands(this.sheet, { expected: this.sheet, actions, wrapWidth: this.wrapWidth }).sheet);
  }

  private adopt(sheet: InkSheet): void {
    // An unchanged sheet keeps its context, which saves building the same one again.
    if (sheet === this.sheet) return;
    this.sheet = sheet;
    this.context = buildSettlementContext(sheet, this.wrapWidth);
  }
}
