/*
 * Puts a node's content in a frame and adds a toolbar and arrow handles to it while the palette is
 * visible. The hover hook gives the visible flag along with the ref and event handlers, which have
 * to sit on the frame for it to work. Whether the board is read-only then decides which actions
 * are offered and whether the node can be resized or start arrows. The pile and lock actions are
 * built from the node's data and call back into it with the node's id.
 */
import type { ComponentPropsWithoutRef, CSSProperties } from "react";
import { minimumSizeForType } from "../../../ui/records/canvas/constants";
import { ArrowConnectionHandles } from "../arrows/arrow-connection-handles";
import { useCanvasEditor } from "../board/editor-context";
import { useBoardView } from "../board/use-board";
import type { CanvasNodeData } from "../contracts/node-data";
import type { Optional, PaletteAction } from "../contracts/palette";
import { NodeHoverPalette, useHoverPaletteVisibility } from "./hover-palette";
import { Icon } from "./icon";
import { GenericCanvasNode } from "./node-frame";

export interface CanvasNodeShellProps extends ComponentPropsWithoutRef<"div"> {
  readonly nodeType: string;
  readonly nodeData: CanvasNodeData;
  /** Of this node alone. What every node can do follows them. */
  readonly actions?: readonly Optional<PaletteAction>[];
  /** The node brings the handles that change its size. */
  readonly hasOwnHandles?: boolean;
}

/** The keys of what can also be done on a board that is only to be read. */
const CHANGE_NOTHING: ReadonlySet<string> = new Set(["fit", "open", "edit-note", "connections", "pile-export"]);

/** What every node has around its content: frame, toolbar, and the handles from which arrows start. */
export function CanvasNodeShell(props: CanvasNodeShellProps) {
  const { children, className = "", nodeType, nodeData, actions = [], hasOwnHandles = false, ...attributes } = props;
  const { locked, suppressCanvasHover } = nodeData;
  const { visible, frameRef, eventHandlers } = useHoverPaletteVisibility(suppressCanvasHover);
  const minimum = minimumSizeForType(nodeType);
  const editor = useCanvasEditor();
  const isReadOnly = useBoardView(editor, () => editor.isReadOnly());
  // An editable board never has an empty list, since lockAction always gives an entry. A read-only
  // one can: from "fit" and "remove" it keeps "fit", from "remove" alone nothing, and then no
  // toolbar is drawn.
  const offered = isReadOnly
    ? actions.filter((action) => action && CHANGE_NOTHING.has(action.key))
    : [...actions, pileMembershipAction(nodeData), lockAction(nodeData)];
  // The order of the spreads counts: eventHandlers replace a handler of the same name in
  // attributes, while the caller's style is kept and the zoom added as a CSS variable.
  return (
    <GenericCanvasNode
      {...attributes}
      {...eventHandlers}
      style={{ ...attributes.style, "--canvas-zoom": nodeData.viewportZoom } as CSSProperties}
      frameRef={frameRef}
      className={`${className}${visible ? " is-palette-visible" : ""}`}
      minWidth={minimum.width}
      minHeight={minimum.height}
      locked={locked}
      resizable={!hasOwnHandles && !isReadOnly}
    >
      {visible && offered.length > 0 && <NodeHoverPalette actions={offered} isMovable={!isReadOnly} />}
      {visible && !isReadOnly && (
        <ArrowConnectionHandles
          nodeId={nodeData.canvasNodeId}
          onArrowConnectionStart={nodeData.onArrowConnectionStart}
          zoom={nodeData.viewportZoom}
        />
      )}
      {children}
    </GenericCanvasNode>
  );
}

/**
 * Gives false for a node in no pile, a gap that the list of actions allows.
 */
function pileMembershipAction({ pileId, canvasNodeId, onPileAction }: CanvasNodeData): Optional<PaletteAction> {
  return (
    pileId !== null && {
      key: "pile-member",
      title: "Take out of pile",
      icon: <Icon name="arrow-up" />,
      onClick: () => onPileAction(pileId, "remove-member", canvasNodeId),
    }
  );
}

/**
 * The title names what a press will do, whereas pressed tells the present state.
 */
function lockAction({ locked, canvasNodeId, onToggleLock }: CanvasNodeData): PaletteAction {
  return {
    key: "lock",
    title: locked ? "Unlock" : "Lock in place",
    icon: <Icon name={locked ? "unlock" : "lock"} />,
    pressed: locked,
    onClick: () => onToggleLock([canvasNodeId]),
  };
}
