import type { CSSProperties, MouseEvent } from "react";
import type { ArrowSide } from "../../../ui/records/canvas/types";
import type { CanvasNodeCallbacks } from "../contracts/node-data";
import { useToolbarKeys } from "../palettes/toolbar-keys";
import "./arrows.css";

export interface ArrowConnectionHandlesProps {
  /** The card. Without it there are no handles. */
  readonly nodeId?: string;
  readonly onArrowConnectionStart?: CanvasNodeCallbacks["onArrowConnectionStart"];
  /** Of the board. The handles are as large at every zoom. */
  readonly zoom?: number;
  /** Keep the card's hover palette open while the pointer is on a handle. */
  readonly onMouseEnter?: (event: MouseEvent) => void;
  readonly onMouseLeave?: (event: MouseEvent) => void;
}

const SIDES: readonly (readonly [side: ArrowSide, label: string])[] = [
  ["top", "Draw an arrow from the top"],
  ["right", "Draw an arrow from the right"],
  ["bottom", "Draw an arrow from the bottom"],
  ["left", "Draw an arrow from the left"],
];

/** The knobs on the sides of a card from which arrows are drawn. */
export function ArrowConnectionHandles(props: ArrowConnectionHandlesProps) {
  const { nodeId, onArrowConnectionStart, zoom = 1, onMouseEnter, onMouseLeave } = props;
  const handles = useToolbarKeys();
  if (!nodeId || !onArrowConnectionStart) return null;
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset brings a frame of its own
    <div
      ref={handles}
      className="canvas-connection-handles"
      role="group"
      aria-label="Create arrow connection"
      style={{ "--arrow-handle-scale": 1 / (zoom || 1) } as CSSProperties}
      onMouseEnter={onMouseEnter}
      onMouseLeave={onMouseLeave}
    >
      {SIDES.map(([side, label]) => (
        <button
          key={side}
          type="button"
          className={`canvas-connection-handle canvas-connection-handle--${side} nodrag nowheel`}
          data-side={side}
          aria-label={label}
          title={label}
          onPointerDown={(event) => {
            if (event.button !== 0 || !event.isPrimary) return;
            event.preventDefault();
            event.stopPropagation();
            onArrowConnectionStart(nodeId, side, event);
          }}
          onClick={(event) => {
            event.stopPropagation();
            // A click without a press came from the keyboard.
            if (event.detail === 0) onArrowConnectionStart(nodeId, side, event, { keyboard: true });
          }}
        />
      ))}
    </div>
  );
}
