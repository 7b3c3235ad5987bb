/*
 * Draws the toolbar from the list of actions it is given, and holds no tool state of its own. The
 * active tool, the selection mode and the kind of pointer come in as props, and a click goes out
 * through onRunAction for the owner to act on. Actions marked mobileOnly are dropped unless the
 * pointer is coarse.
 */
import type { Ref } from "react";
import type { CanvasPoint } from "../../../ui/records/canvas/types";
import type { CanvasTool } from "../contracts/view";
import { useToolbarKeys } from "../palettes/toolbar-keys";
import { type CanvasAction, SELECTION_MODE } from "./canvas-actions";
import { PaletteButton } from "./palette-button";

export interface CanvasBottomPaletteProps {
  readonly actions: readonly CanvasAction[];
  readonly activeTool: CanvasTool;
  readonly selectionMode: boolean;
  /** Whether people point with a finger. */
  readonly isCoarse: boolean;
  /** Where something new goes. */
  readonly getPosition: () => CanvasPoint;
  /**
   * The position is asked for at the click, not while drawing, so it fits the view as it is then.
   */
  readonly onRunAction: (action: CanvasAction, position: CanvasPoint, source: "bottom-palette") => void;
  readonly paletteRef?: Ref<HTMLDivElement>;
}

/** The tools of the board, and what can be put on it. */
export function CanvasBottomPalette(props: CanvasBottomPaletteProps) {
  const { actions, activeTool, selectionMode, isCoarse, getPosition, onRunAction, paletteRef } = props;
  const toolbar = useToolbarKeys(paletteRef);
  // An action without a tool has no on or off state, hence undefined. Selection mode is a flag
  // beside the tool, so two buttons can be pressed at once: with "pan" active and selectionMode
  // true, both the hand and the lasso are.
  const isPressed = ({ tool }: CanvasAction) => {
    if (!tool) return undefined;
    return tool === SELECTION_MODE ? selectionMode : tool === activeTool;
  };
  return (
    <div
      ref={toolbar}
      role="toolbar"
      aria-label="Canvas tools"
      className="kit-raised canvas-floating-palette canvas-bottom-palette nodrag nowheel"
    >
      {actions
        .filter((action) => isCoarse || !action.mobileOnly)
        .map((action) => (
          <PaletteButton
            key={action.id}
            label={action.label}
            tooltip={action.title}
            shortcut={action.shortcut}
            icon={action.icon}
            className={action.mobileOnly ? "canvas-mobile-selection-mode" : undefined}
            actionId={action.id}
            pressed={isPressed(action)}
            onClick={() => onRunAction(action, getPosition(), "bottom-palette")}
          />
        ))}
    </div>
  );
}
