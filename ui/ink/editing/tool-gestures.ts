/*
 * Turns the pointer samples of the eraser, select, space and lines tools into previews and, when
 * the pointer lifts, into an edit or a new selection. createToolGesture picks a gesture object;
 * its move calls gather state and show a preview, which finish and cancel take away again. On
 * finish a gesture reads the sheet afresh through the ports, then either hands a planner's result
 * to apply or passes stroke ids to select, so nothing here changes the sheet itself. Space and
 * lines share one gesture class and differ in a small DragTool object.
 */
import { inkSheetOrder } from "../../records/ink/sheet-order";
import type { InkPointSample, InkSheet } from "../../records/ink/types";
import type { InkGesturePreview, InkSelectionSummary } from "../contracts/edit-controller";
import type { InkBounds, InkPoint } from "../contracts/geometry";
import type { InkLayout } from "../contracts/layout";
import type { InkToolGesture, InkToolGestureStart } from "../contracts/pen-input";
import { growBounds } from "../geometry/bounds";
import { planInsertLinesWithFigures, planRemoveLines } from "../planners/line-planners";
import { planMoveWords } from "../planners/move-planners";
import { type InkEditPlan, type InkPlanIds, planned } from "../planners/plan";
import { planInsertSpace, planRemoveSpace } from "../planners/space-planners";
import { planEraseStrokes, planMoveDrawings } from "../planners/stroke-planners";
import { planWordPositionRestore } from "../planners/word-position";
import { sharedGeometryCache } from "../renderers/pixel-memory";
import { boundsBetween, chooseInLoop, hitTestStrokes, isWithin, middleOf, strokesInRect } from "../selection/hit-tests";

/** In layout pixels of the surface, whatever the size of the page. */
const ERASER_RADIUS = 8;
/**
 * Scaled like the eraser's radius before use, so that its reach on the surface doesn't depend on
 * the zoom.
 */
const TAP_RADIUS = 6;
/** A pointer that moved less only pressed. */
const TAP_SLOP = 5;
/** A way so many times longer than straight goes around something. */
const LOOP_DETOUR = 2.5;

export interface ToolGesturePorts extends InkPlanIds {
  /** The page as it is now. */
  read(): { readonly sheet: InkSheet; readonly layout: InkLayout };
  readonly selection: () => InkSelectionSummary;
  readonly closeGap: () => boolean;
  select(strokeIds: readonly string[]): void;
  show(preview: InkGesturePreview | null): void;
  /** Carries out a plan as part of the gesture. */
  apply(plan: InkEditPlan): boolean;
}

/** What a tool other than the pens does while the pointer is down. */
export function createToolGesture(start: InkToolGestureStart, ports: ToolGesturePorts): InkToolGesture | null {
  // Turns surface pixels into the units of the samples: at a scale of 2 this is 0.5, so the
  // eraser's radius of 8 becomes 4.
  const pixel = 1 / start.transform.scale;
  switch (start.tool) {
    case "eraser":
      return new EraserGesture(ports, ERASER_RADIUS * pixel);
    case "select":
      return new SelectGesture(ports, pixel);
    case "space":
      return new DragGesture(ports, spaceDrag);
    case "lines":
      return new DragGesture(ports, linesDrag);
    default:
      return null;
  }
}

class EraserGesture implements InkToolGesture {
  private readonly points: InkPoint[] = [];
  /**
   * A set, because several stretches of one way can hit the same stroke.
   */
  private readonly hit = new Set<string>();
  private readonly layout: InkLayout;

  constructor(
    private readonly ports: ToolGesturePorts,
    private readonly radius: number,
  ) {
    // Read once, so that all hit tests of the gesture run against the same layout; finish plans on
    // the sheet as it is by then.
    this.layout = ports.read().layout;
  }

  move({ x, y }: InkPointSample): void {
    const to = { x, y };
    const { radius } = this;
    // The first sample tests a stretch of no length. Later ones test the whole stretch since the
    // sample before, so a fast pointer doesn't jump over strokes.
    const from = this.points.at(-1) ?? to;
    for (const id of hitTestStrokes(this.layout, { from, to, radius, cache: sharedGeometryCache })) this.hit.add(id);
    this.points.push(to);
    // The preview gets the gesture's own array, which later moves extend, not a copy.
    this.ports.show({ kind: "erase", points: this.points, radius });
  }

  finish(): void {
    const { ports } = this;
    ports.show(null);
    if (this.hit.size === 0) return;
    const { allocate } = ports;
    // closeGap is asked only now, so its value at the end of the gesture counts.
    ports.apply(planEraseStrokes(ports.read().sheet, [...this.hit], { closeGap: ports.closeGap(), allocate }));
  }

  cancel(): void {
    this.ports.show(null);
  }
}

/** A drag that has begun somewhere and is somewhere now. */
interface Drag {
  readonly from: InkPoint;
  readonly to: InkPoint;
}

/**
 * What sets one drag tool apart from another: DragGesture asks for a preview on each move and for
 * a plan at the end. A null plan means that the drag changes nothing.
 */
interface DragTool {
  preview(drag: Drag, lineHeight: number): InkGesturePreview;
  plan(drag: Drag, sheet: InkSheet, layout: InkLayout, ids: InkPlanIds): InkEditPlan | null;
}

const spaceDrag: DragTool = {
  preview: ({ from, to }, lineHeight) => ({ kind: "space", from, to, lineHeight }),
  plan({ from, to }, sheet, layout, ids) {
    // Only the sideways distance decides: from x 100 to 130 inserts 30 at the start point, from
    // 130 to 100 removes space between the two points.
    if (from.x === to.x) return null;
    return to.x > from.x
      ? planInsertSpace(sheet, layout, from, to.x - from.x, ids)
      : planRemoveSpace(sheet, layout, from, to);
  },
};

/**
 * Gives the row boundary nearest to the start and a signed number of rows. Preview and plan both
 * use it, so what is shown is what will be done. With rows 100 high, a drag from y 320 to 130
 * gives boundary 3 and delta -2.
 */
function linesOf({ from, to }: Drag, lineHeight: number) {
  const boundary = Math.max(0, Math.round(from.y / lineHeight));
  // No more rows can go than lie above the boundary: at boundary 1, a drag three rows upwards
  // gives -1.
  const delta = Math.max(-boundary, Math.round((to.y - from.y) / lineHeight));
  return { boundary, delta };
}

const linesDrag: DragTool = {
  preview: (drag, lineHeight) => ({ kind: "lines", ...linesOf(drag, lineHeight), lineHeight }),
  plan(drag, sheet, layout, ids) {
    const { boundary, delta } = linesOf(drag, sheet.page.lineHeight);
    if (delta > 0) return planInsertLinesWithFigures(sheet, layout, boundary, delta, ids);
    if (delta === 0) return null;
    // The rows to remove end right above the boundary: boundary 3 and delta -2 give rows 1 and 2.
    const rows = Array.from({ length: -delta }, (_, at) => boundary + delta + at);
    return planRemoveLines(layout, rows, sheet);
  },
};

class DragGesture implements InkToolGesture {
  private drag: Drag | null = null;

  constructor(
    private readonly ports: ToolGesturePorts,
    private readonly tool: DragTool,
  ) {}

  move({ x, y }: InkPointSample): void {
    const to = { x, y };
    // The start stays at the first sample; only the end follows the pointer.
    this.drag = { from: this.drag?.from ?? to, to };
    this.ports.show(this.tool.preview(this.drag, this.ports.read().sheet.page.lineHeight));
  }

  finish(): void {
    const { ports, drag } = this;
    ports.show(null);
    const { sheet, layout } = ports.read();
    // Without a single move there is no drag and so no plan. The ports also serve as the ids, as
    // their type extends InkPlanIds.
    const plan = drag && this.tool.plan(drag, sheet, layout, ports);
    if (plan) ports.apply(plan);
  }

  cancel(): void {
    this.ports.show(null);
  }
}

/**
 * Drags what is selected, or draws a rectangle or a loop around what shall be. A press alone chooses one word or
 * drawing.
 */
class SelectGesture implements InkToolGesture {
  private drag: Drag | null = null;
  /**
   * The selection's bounds if the gesture began on it, otherwise null. It settles for the whole
   * gesture whether a drag moves or chooses.
   */
  private held: InkBounds | null = null;
  private isTap = true;
  private readonly way: InkPoint[] = [];
  /**
   * The length of the way as travelled, which isLoop compares with the straight distance.
   */
  private length = 0;

  constructor(
    private readonly ports: ToolGesturePorts,
    private readonly pixel: number,
  ) {}

  move({ x, y }: InkPointSample): void {
    const to = { x, y };
    const last = this.way.at(-1) ?? to;
    this.length += Math.hypot(to.x - last.x, to.y - last.y);
    this.way.push(to);
    // Only the first sample may take hold of the selection; a drag that crosses it later still
    // chooses.
    if (!this.drag) {
      const { bounds } = this.ports.selection();
      const isHeld = bounds && isWithin(to, growBounds(bounds, TAP_RADIUS * this.pixel));
      this.held = isHeld ? bounds : null;
    }
    const from = this.drag?.from ?? to;
    this.drag = { from, to };
    // Once false this stays false, so a pointer that wanders off and returns to its start isn't
    // taken for a press.
    this.isTap &&= Math.hypot(to.x - from.x, to.y - from.y) < TAP_SLOP * this.pixel;
    if (this.isTap) return;
    const { held: bounds } = this;
    if (bounds) this.ports.show({ kind: "move", bounds, dx: to.x - from.x, dy: to.y - from.y });
    else if (this.isLoop(this.drag)) this.ports.show({ kind: "loop", points: this.way });
    else this.ports.show({ kind: "rect", bounds: boundsBetween(from, to) });
  }

  finish(): void {
    const { ports, drag } = this;
    ports.show(null);
    if (!drag) return;
    const { sheet, layout } = ports.read();
    // The press is checked first, so pressing on a selection chooses what lies under the pointer
    // instead of moving everything by a pixel or two.
    if (this.isTap) ports.select(this.ownerAt(sheet, layout, drag.to));
    else if (this.held) this.dropSelection(sheet, layout, drag);
    else if (this.isLoop(drag)) ports.select(chooseInLoop(sheet, layout, this.way));
    else ports.select(strokesInRect(layout, boundsBetween(drag.from, drag.to)));
  }

  cancel(): void {
    this.ports.show(null);
  }

  /**
   * A straight drag of 100 is no loop, as 100 is less than 250. A way of 400 that ends 20 from its
   * start is one, as 400 is more than 50. The answer can change from move to move, and the preview
   * with it.
   */
  private isLoop({ from, to }: Drag): boolean {
    return this.length > LOOP_DETOUR * Math.hypot(to.x - from.x, to.y - from.y);
  }

  private ownerAt(sheet: InkSheet, layout: InkLayout, at: InkPoint): readonly string[] {
    const hit = hitTestStrokes(layout, { from: at, radius: TAP_RADIUS * this.pixel, cache: sharedGeometryCache }).at(
      -1,
    );
    // A word is a handy target although most of it is paper.
    const ownerId =
      hit === undefined
        ? [...layout.ownerBounds].find(([id, bounds]) => sheet.items[id] && isWithin(at, bounds))?.[0]
        : sheet.placements[hit]?.owner.id;
    if (ownerId === undefined) return [];
    // One hit stroke stands for its whole owner, so all strokes placed in that word or drawing are
    // chosen.
    return inkSheetOrder(sheet)
      .placements(ownerId)
      .map(({ id }) => id);
  }

  /**
   * Needs at least one word id, which dropSelection makes sure of before it calls this.
   */
  private dropWords(sheet: InkSheet, layout: InkLayout, wordIds: readonly string[], { from, to }: Drag): void {
    const { ports } = this;
    const plan = planMoveWords(sheet, layout, wordIds, to, ports);
    // A rejected plan has no actions to build on, so it goes to apply as it is, with its reason.
    if (plan.status === "rejected") {
      ports.apply(plan);
      return;
    }
    const anchorId = wordIds[0]!;
    // The first word is the anchor: a middle at x 200, dragged by 50, is to end at 250.
    const x = middleOf(layout.ownerBounds.get(anchorId)!).x + to.x - from.x;
    const position = planWordPositionRestore(sheet, layout, plan.actions, { wordIds, anchorId, x }, ports.allocate);
    // Both groups of actions go into one plan, so a single apply carries out the whole move.
    ports.apply(planned([...plan.actions, ...position]));
  }

  /**
   * Drawings move by the exact distance of the drag, while whole words go through the word
   * planner. A mixture of both, or a word chosen in part, is turned down with PARTIAL.
   */
  private dropSelection(sheet: InkSheet, layout: InkLayout, { from, to }: Drag): void {
    const { strokeIds, wordIds, wholeWordIds, figureIds } = this.ports.selection();
    const [dx, dy] = [to.x - from.x, to.y - from.y];
    if (wordIds.length === 0) this.ports.apply(planMoveDrawings(sheet, layout, strokeIds, { dx, dy }));
    else if (figureIds.length > 0 || wholeWordIds.length !== wordIds.length) this.ports.apply(PARTIAL);
    else this.dropWords(sheet, layout, wordIds, { from, to });
  }
}

/**
 * It stands below the class that uses it, which works because it is read only when a gesture
 * finishes, after the module has run.
 */
const PARTIAL: InkEditPlan = { status: "rejected", reason: "Select whole words, or whole drawings, to move them" };
