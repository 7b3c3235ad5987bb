import { memo } from "react";
import { BRANCH_PERCENTAGE, type BranchRegion } from "./branch-regions";

/** Half of it lies outside the area, and rounds its corners. */
const STROKE_WIDTH = 28;

/** The areas of the coloured branches. */
export const MindmapBranches = memo(function MindmapBranches({
  regions,
}: {
  readonly regions: readonly BranchRegion[];
}) {
  if (regions.length === 0) return null;
  return (
    <svg className="canvas-mindmap-branches" aria-hidden="true">
      {regions.map(({ id, color, paths }) => (
        <g
          key={id}
          opacity={BRANCH_PERCENTAGE / 100}
          fill={color}
          stroke={color}
          strokeWidth={STROKE_WIDTH}
          strokeLinejoin="round"
        >
          {[...new Set(paths)].map((path) => (
            <path key={path} d={path} />
          ))}
        </g>
      ))}
    </svg>
  );
});
