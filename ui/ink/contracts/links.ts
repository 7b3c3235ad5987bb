import type { InkLinkTarget } from "../../records/ink/types";
import type { InkCommand } from "./command";
import type { InkBounds } from "./geometry";

/** What links selected handwriting to a target: nothing when it is linked so already. */
export type InkLinkPlan =
  | { readonly status: "planned"; readonly actions: readonly InkCommand[] }
  /** For the person to read. */
  | { readonly status: "rejected"; readonly reason: string };

/** The linked ink of one row, or one linked drawing. */
export interface InkLinkSegment {
  readonly minX: number;
  readonly maxX: number;
  readonly minY: number;
  /** Where an underline would run. */
  readonly y: number;
  /** Around all the ink. */
  readonly box: InkBounds;
}

/** Where a link is seen on a laid-out sheet. */
export interface InkLinkDecoration {
  readonly id: string;
  readonly target: InkLinkTarget;
  /** The words and drawings that are marked for it. */
  readonly ownerIds: readonly string[];
  /** From top to bottom. At least one. */
  readonly segments: readonly InkLinkSegment[];
}
