/*
 * Turns simple shapes into samples and runs them through the planner, so that tests can write on a
 * sheet. Each stroke is planned against the sheet and state that the last one left, and the
 * results replace both, so calls must come in the order of writing. settle closes the open run and
 * applies its boundary to the sheet. The start points kept on the way let moved compare the layout
 * with what was written.
 */
import { createEmptyInkSheet } from "../../records/ink/ink-document";
import type { InkSheet } from "../../records/ink/types";
import type { InkRunState, InkStrokePlan } from "../contracts/run";
import { layoutInkSheet } from "../layout/layout-cache";
import { applyInkSettlements } from "./apply-settlements";
import { buildSettlementContext } from "./context";
import { planInkStroke } from "./plan-stroke";
import { runProjection, settleInkRun } from "./runs";

/** Writes on a page as a hand does, stroke by stroke, and remembers where. */
export class TestPen {
  /**
   * Null before the first stroke. A test may set it to null to write on without the earlier run,
   * cursor and gaps.
   */
  state: InkRunState | null = null;
  plan: InkStrokePlan | null = null;
  /** Where each stroke began. */
  readonly written = new Map<string, { readonly x: number; readonly y: number }>();
  /**
   * Goes up with each stroke and is part of the gesture ids: the first stroke of a pen named g is
   * g0.
   */
  private ordinal = 0;
  private timeMs = 0;

  constructor(
    public sheet: InkSheet = createEmptyInkSheet({ id: "note", paragraphId: "p", styleId: "pen" }),
    readonly wrapWidth: number = sheet.page.width,
    private readonly name = "g",
  ) {}

  /** A wave from left to right, or a loop, 40 units high unless told otherwise. Gives the id of its word or drawing. */
  stroke(
    x: number,
    y: number,
    width: number,
    options: { height?: number; intent?: string; pauseMs?: number; isLoop?: boolean } = {},
  ): string {
    const { height = 40, intent = "write", pauseMs = 200, isLoop = false } = options;
    this.timeMs += pauseMs;
    const last = isLoop ? 32 : 8;
    // A wave has 9 samples, with the odd ones raised. A loop has 33 and ends where it began, at
    // the middle of its top. Since y grows downwards, height is subtracted: a wave at y 80 and 40
    // high peaks at 40.
    const samples = Array.from({ length: last + 1 }, (_, at) => {
      const angle = (2 * Math.PI * at) / last;
      const [right, up] = isLoop ? [(1 + Math.sin(angle)) / 2, (1 + Math.cos(angle)) / 2] : [at / last, at % 2];
      return { x: x + width * right, y: y - height * up, pressure: 0.5, timeMs: this.timeMs + (at * 64) / last };
    });
    this.timeMs += 64;
    const gestureId = `${this.name}${this.ordinal}`;
    const plan = planInkStroke({
      sheet: this.sheet,
      samples,
      channels: "xypt",
      styleId: "pen",
      intent,
      sessionId: "session",
      gestureId,
      ordinal: this.ordinal++,
      state: this.state,
      wrapWidth: this.wrapWidth,
    });
    this.plan = plan;
    this.sheet = plan.sheet;
    this.state = plan.state;
    this.written.set(`${gestureId}:s`, samples[0]!);
    return plan.sheet.placements[`${gestureId}:s`]!.owner.id;
  }

  /** A word of three strokes on a ruled row. */
  word(row: number, x: number, width = 150): string {
    // Writes at 0.8 of the row's height: row 1 at a line height of 100 gives 180.
    const y = (row + 0.8) * this.sheet.page.lineHeight;
    // A width of 150 gives strokes of 46, 46 and 50, with gaps of 4 between them, ending exactly
    // at x + 150.
    this.stroke(x, y, width / 3 - 4);
    this.stroke(x + width / 3, y, width / 3 - 4);
    return this.stroke(x + (2 * width) / 3, y, width / 3);
  }

  /** The person pauses. */
  settle(): void {
    if (!this.state) return;
    const context = buildSettlementContext(this.sheet, this.wrapWidth);
    const { state, settlements } = settleInkRun(context, this.state, "finish");
    // Taken from the state that still has the active run, so the expected origins include the open
    // word where the pen put it.
    const { origins: expected } = runProjection(context, this.state);
    let ids = 0;
    const allocateId = () => `${this.name}-settled${this.ordinal}:${ids++}`;
    this.sheet = applyInkSettlements(this.sheet, settlements, allocateId, {
      wrapWidth: this.wrapWidth,
      expected,
    }).sheet;
    this.state = state;
  }

  /** The strokes that no longer lie where they were written. */
  moved(): readonly string[] {
    return layoutInkSheet(this.sheet, this.wrapWidth).renderIndex.entries.flatMap(({ id, origin }) => {
      const at = this.written.get(id)!;
      // Rounding hides shifts of less than half a unit.
      const [x, y] = [Math.round(origin.x - at.x), Math.round(origin.y - at.y)];
      return x === 0 && y === 0 ? [] : [`${id} by ${x}, ${y}`];
    });
  }

  /** The words of each row at some width. */
  rows(wrapWidth = this.wrapWidth): readonly string[] {
    // Drawings and breaks are left out, so a row without words gives an empty string.
    const isWord = (id: string) => this.sheet.items[id]!.kind === "word";
    return layoutInkSheet(this.sheet, wrapWidth).rows.map(({ itemIds }) => itemIds.filter(isWord).join(" "));
  }
}
