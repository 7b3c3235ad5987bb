import type { InkBounds, InkPoint } from "../contracts/geometry";
import type { InkLayout } from "../contracts/layout";
import type { InkActiveRun } from "../contracts/run";
import { buildInkRenderIndex, inkRenderDirtyBounds } from "../geometry/render-index";
import { buildInkLayout } from "../layout/layout-sheet";
import type { InkSheet } from "../records/types";

interface LaidOut {
  readonly sheet: InkSheet;
  readonly wrap: number;
  readonly layout: InkLayout;
}

/** The layout of the sheet that a surface shows, made anew only for another sheet or width. */
export class LayoutCache {
  private current: LaidOut | null = null;
  private drawn: { readonly source: LaidOut; readonly run: InkActiveRun | null; readonly layout: InkLayout } | null =
    null;

  layoutOf(sheet: InkSheet | null): InkLayout | null {
    return sheet && this.current?.sheet === sheet ? this.current.layout : null;
  }

  wrapWidth(): number | null {
    return this.current?.wrap ?? null;
  }

  /** `isHeld`: a pen is on the page, whose rows must not wrap anew under it. */
  refresh(sheet: InkSheet, wrapWidth: number, isHeld: boolean): InkLayout {
    const { current } = this;
    const wrap = isHeld && current ? current.wrap : wrapWidth;
    if (current?.sheet === sheet && current.wrap === wrap) return current.layout;
    const layout = buildInkLayout(sheet, wrap, current?.layout);
    this.current = { sheet, wrap, layout };
    return layout;
  }

  /** The layout as it is drawn: the writing in progress stands where the pen put it, and the rest makes room. */
  drawnLayout(run: InkActiveRun | null): InkLayout | null {
    const { current, drawn } = this;
    if (!current) return null;
    if (drawn?.source === current && drawn.run === run) return drawn.layout;
    const { sheet, layout } = current;
    const before = drawn?.layout.renderIndex;
    const renderIndex = run ? buildInkRenderIndex(sheet, placeRun(sheet, layout, run), before) : layout.renderIndex;
    const dirtyBounds: readonly InkBounds[] = before ? inkRenderDirtyBounds(before, renderIndex) : [layout.bounds];
    const next = { ...layout, renderIndex, dirtyBounds };
    this.drawn = { source: current, run, layout: next };
    return next;
  }

  clear(): void {
    this.current = null;
    this.drawn = null;
  }
}

function placeRun(sheet: InkSheet, layout: InkLayout, run: InkActiveRun): ReadonlyMap<string, InkPoint> {
  const origins = new Map([...layout.origins, ...run.projection.origins, [run.wordId, run.origin]]);
  for (const { id, anchor } of Object.values(sheet.figures)) {
    const target = anchor.kind === "flow" ? origins.get(anchor.target.id) : undefined;
    if (target && anchor.kind === "flow") origins.set(id, { x: target.x + anchor.dx, y: target.y + anchor.dy });
  }
  return origins;
}
