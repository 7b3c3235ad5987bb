/*
 * Sums up a stroke as its samples arrive: its extent, its time span and how many samples fall on
 * each ruled row. add takes batches and updates running totals held in the closure; snapshot reads
 * them without resetting, so it can be called between batches once there is a sample.
 */
import { INK_LIMITS } from "../../records/ink/constants";
import { InkCommandError } from "../../records/ink/errors";
import type { InkPointSample } from "../../records/ink/types";
import type { InkBounds } from "../contracts/geometry";

/** Where a stroke went, by the ruled rows that it crossed. */
export interface InkTrajectorySnapshot {
  readonly lineHeight: number;
  readonly count: number;
  /** The row on which most of it lies. */
  readonly medianRow: number;
  readonly bounds: InkBounds;
  /**
   * Sorted by row; a row without samples has no entry.
   */
  readonly rows: readonly (readonly [row: number, samples: number])[];
  /**
   * Both times are absent when no sample had a finite one.
   */
  readonly startMs?: number;
  readonly endMs?: number;
}

export interface InkTrajectory {
  add(samples: readonly InkPointSample[]): void;
  snapshot(): InkTrajectorySnapshot;
}

/** Follows a stroke while it is written. */
export function createInkTrajectory(lineHeight: number): InkTrajectory {
  // Written as a negation so that NaN is refused too.
  if (!(lineHeight >= INK_LIMITS.minLineHeight && lineHeight <= INK_LIMITS.maxLineHeight)) {
    throw new InkCommandError("Invalid trajectory ruling");
  }
  const rows = new Map<number, number>();
  let count = 0;
  let [minX, minY, maxX, maxY] = [Infinity, Infinity, -Infinity, -Infinity];
  let [startMs, endMs] = [Infinity, -Infinity];
  return {
    add(samples) {
      const isWithinLimits =
        Array.isArray(samples) &&
        samples.length <= INK_LIMITS.samplesPerStroke &&
        count + samples.length <= INK_LIMITS.samples;
      if (!isWithinLimits) throw new InkCommandError("Trajectory sample limit");
      const isReal = (sample: InkPointSample | undefined) =>
        sample &&
        !sample.predicted &&
        Math.abs(sample.x) <= INK_LIMITS.coordinate &&
        Math.abs(sample.y) <= INK_LIMITS.coordinate;
      // The whole batch is checked before a total changes, so a refused batch leaves no trace. NaN
      // coordinates fail the comparisons.
      if (!samples.every(isReal)) throw new InkCommandError("Trajectory needs bounded real points");
      for (const { x, y, timeMs } of samples) {
        minX = Math.min(minX, x);
        minY = Math.min(minY, y);
        maxX = Math.max(maxX, x);
        maxY = Math.max(maxY, y);
        if (Number.isFinite(timeMs)) {
          startMs = Math.min(startMs, timeMs);
          endMs = Math.max(endMs, timeMs);
        }
        // Points above the page count for row 0: at a line height of 100, y -20 gives 0 and y 250
        // gives 2.
        const row = Math.max(0, Math.floor(y / lineHeight));
        rows.set(row, (rows.get(row) ?? 0) + 1);
      }
      count += samples.length;
    },
    snapshot() {
      if (count === 0) throw new InkCommandError("Empty trajectory");
      const sorted = [...rows].sort(([a], [b]) => a - b);
      // A tie goes to the upper row: with 3 samples each on rows 0 and 1, middle is 2, and row 0
      // already brings seen to 3.
      const middle = Math.floor((count - 1) / 2);
      let seen = 0;
      const [medianRow] = sorted.find(([, samples]) => {
        seen += samples;
        return seen > middle;
      })!;
      return Object.freeze({
        lineHeight,
        count,
        medianRow,
        bounds: { minX, minY, maxX, maxY },
        rows: sorted,
        ...(endMs >= startMs && { startMs, endMs }),
      });
    },
  };
}
