/*
 * Places the resize handles around free text and turns their drags into results for the caller.
 * Taking a handle stores a snapshot in a ref that the caller owns; each step of the drag is then
 * worked out from that snapshot.
 */
import { NodeResizeControl } from "@xyflow/react";
import type { MutableRefObject } from "react";
import { ANNOTATION_NODE, minimumSizeForType } from "../../../ui/records/canvas/constants";
import {
  type AnnotationControl,
  type AnnotationResizeResult,
  type AnnotationResizeSnapshot,
  resizeAnnotation,
  startAnnotationResize,
} from "./annotation-size";

/**
 * No handle stands for the upper or lower edge alone, since a result carries no height to set.
 */
const CONTROLS: readonly AnnotationControl[] = [
  "top-left",
  "top-right",
  "bottom-left",
  "bottom-right",
  "left",
  "right",
];

export interface AnnotationResizeControlsProps {
  readonly id: string;
  readonly snapshot: MutableRefObject<AnnotationResizeSnapshot>;
  readonly onResize: (result: AnnotationResizeResult) => void;
  readonly onResizeStart: (nodeId: string, control: string, snapshot: AnnotationResizeSnapshot) => void;
}

/** The handles of free text. The text changes through `onResize` alone. */
export function AnnotationResizeControls({ id, snapshot, onResize, onResizeStart }: AnnotationResizeControlsProps) {
  return CONTROLS.map((control) => (
    <NodeResizeControl
      key={control}
      nodeId={id}
      position={control}
      className={`canvas-annotation-resize-control canvas-annotation-resize-control--${control}`}
      minWidth={minimumSizeForType(ANNOTATION_NODE).width}
      minHeight={1}
      {...((control === "left" || control === "right") && { resizeDirection: "horizontal" as const })}
      onResizeStart={(_, start) => {
        // The old snapshot fills in what the start of the drag lacks, and is the only source of
        // the font size, so the caller must keep that current.
        snapshot.current = startAnnotationResize(control, start, snapshot.current);
        onResizeStart(id, control, snapshot.current);
      }}
      shouldResize={(_, proposed) => {
        // Reckoned from the start of the drag and not from the last step, so rounding and limits
        // do not add up. Returning false keeps the control from applying its own size.
        onResize(resizeAnnotation(snapshot.current, control, proposed));
        return false;
      }}
    />
  ));
}
