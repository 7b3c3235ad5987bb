import { SharedMap } from "../../records/ink/shared-map";
import { inkSheetOrder } from "../../records/ink/sheet-order";
import type { InkSheet } from "../../records/ink/types";
import type { InkPoint } from "../contracts/geometry";
import type { InkLayout } from "../contracts/layout";
import type { InkActiveRun } from "../contracts/run";
import { buildInkRenderIndex } from "../geometry/render-index";
import { layoutInkSheet } from "../layout/layout-cache";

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

  /** The last layout, also when the sheet has changed since. */
  latest(): InkLayout | null {
    return this.current?.layout ?? null;
  }

  wrapWidth(): number | null {
    return this.current?.wrap ?? null;
  }

  /** `isHeld`: a pen is on the page, whose rows must not wrap anew under it. */
  refresh(sheet: InkSheet, wrapWidth: number, isHeld: boolean): InkLayout {
    const { current } = this;
    const wrap = isHeld && current ? current.wrap : wrapWidth;
    if (current?.sheet === sheet && current.wrap === wrap) return current.layout;
    const layout = layoutInkSheet(sheet, wrap, current?.layout);
    this.current = { sheet, wrap, layout };
    return layout;
  }

  /** The layout as it is drawn: the writing in progress stands where the pen put it, and the rest makes room. */
  drawnLayout(run: InkActiveRun | null): InkLayout | null {
    const { current, drawn } = this;
    if (!current) return null;
    if (drawn?.source === current && drawn.run === run) return drawn.layout;
    const { sheet, layout } = current;
    const origins = run ? placeRun(sheet, layout, run) : layout.origins;
    const renderIndex =
      origins === layout.origins
        ? layout.renderIndex
        : buildInkRenderIndex(sheet, origins, drawn?.layout.renderIndex ?? layout.renderIndex);
    const next = renderIndex === layout.renderIndex ? layout : { ...layout, renderIndex };
    this.drawn = { source: current, run, layout: next };
    return next;
  }

  clear(): void {
    this.current = null;
    this.drawn = null;
  }
}

/** The very origins of the layout when the flow has everything where it was written. */
function placeRun(sheet: InkSheet, { origins: flow }: InkLayout, run: InkActiveRun): ReadonlyMap<string, InkPoint> {
  const { projection, wordId, origin } = run;
  const moved = new Map<string, InkPoint>();
  const place = (id: string, to: InkPoint) => {
    const from = flow.get(id);
    if (from?.x !== to.x || from.y !== to.y) moved.set(id, to);
  };
  if (projection.origins !== flow) for (const [id, written] of projection.origins) place(id, written);
  moved.delete(wordId);
  place(wordId, origin);
  if (moved.size === 0) return flow;
  for (const { id, anchor } of inkSheetOrder(sheet).figures) {
    const target = anchor.kind === "flow" ? (moved.get(anchor.target.id) ?? flow.get(anchor.target.id)) : undefined;
    if (target && anchor.kind === "flow") moved.set(id, { x: target.x + anchor.dx, y: target.y + anchor.dy });
  }
  return SharedMap.of(flow).with(moved);
}
