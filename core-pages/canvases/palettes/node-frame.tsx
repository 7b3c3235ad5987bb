import { NodeResizer } from "@xyflow/react";
import type { ComponentPropsWithoutRef, Ref } from "react";

export interface GenericCanvasNodeProps extends ComponentPropsWithoutRef<"div"> {
  readonly minWidth?: number;
  readonly minHeight?: number;
  readonly locked?: boolean;
  /** False for a node with handles of its own. */
  readonly resizable?: boolean;
  readonly frameRef?: Ref<HTMLDivElement>;
}

/** The frame around a card: it can be dragged anywhere, and has handles while it isn't locked. */
export function GenericCanvasNode(props: GenericCanvasNodeProps) {
  const {
    children,
    className = "",
    minWidth = 160,
    minHeight = 100,
    locked = false,
    resizable = true,
    frameRef,
    ...attributes
  } = props;
  const classes = `generic-canvas-node canvas-node-drag-surface ${className} ${locked ? "is-canvas-locked" : ""}`;
  return (
    <div {...attributes} ref={frameRef} className={classes.replace(/\s+/g, " ").trim()}>
      {!locked && resizable && (
        <NodeResizer
          minWidth={minWidth}
          minHeight={minHeight}
          handleClassName="canvas-resize-handle"
          lineClassName="canvas-resize-line"
        />
      )}
      {children}
    </div>
  );
}
