/*
 * Small line drawings for the arrow palette, without state and drawn from their props alone.
 * LineSample takes its dashes from the same helper module as the arrow geometry, while the others
 * are fixed paths inside LineIcon.
 */
import { LineIcon } from "../../../ui/item-card/kit-icon";
import { arrowDashArray } from "../../../ui/records/canvas/arrow-geometry";
import type { ArrowEnd, ArrowStyle } from "../../../ui/records/canvas/types";

/** A piece of a line as an arrow would draw it. */
export function LineSample({ strokeStyle, strokeWidth }: Pick<ArrowStyle, "strokeStyle" | "strokeWidth">) {
  // The line runs from 2 to 18 in a box 20 wide, which leaves room for the round caps of a dotted
  // line.
  return (
    <svg width="20" height="12" viewBox="0 0 20 12" fill="none" stroke="currentColor" aria-hidden="true">
      <path
        d="M 2 6 H 18"
        strokeWidth={strokeWidth}
        strokeDasharray={arrowDashArray(strokeStyle, strokeWidth)}
        strokeLinecap={strokeStyle === "dotted" ? "round" : "butt"}
      />
    </svg>
  );
}

export function ArrowIcon({ pathStyle }: Pick<ArrowStyle, "pathStyle">) {
  // Both run from lower left to upper right; the curve leaves and arrives level, which makes an S.
  return <LineIcon>{pathStyle === "curved" ? <path d="M3 19C12 19 12 5 21 5" /> : <path d="M3 19 21 5" />}</LineIcon>;
}

/**
 * The start head points left and the end head right, as for an arrow drawn from left to right.
 */
export function HeadIcon({ end }: { readonly end: ArrowEnd }) {
  return (
    <LineIcon>{end === "start" ? <path d="M21 12H3m6-6-6 6 6 6" /> : <path d="M3 12h18m-6-6 6 6-6 6" />}</LineIcon>
  );
}

export function LabelIcon() {
  return (
    <LineIcon>
      <path d="M5 7V5h14v2M12 5v14m-3 0h6" />
    </LineIcon>
  );
}

export function DeleteIcon() {
  return (
    <LineIcon>
      <path d="M3 6h18M8 6V4h8v2m3 0v14H5V6m5 5v6m4-6v6" />
    </LineIcon>
  );
}
