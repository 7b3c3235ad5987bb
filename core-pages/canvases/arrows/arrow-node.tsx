/*
 * Renders one arrow on the board: its path, its label and, when it is selected and the board can
 * be edited, a knob at each end and a palette. Stored props are normalized first, and the geometry
 * and all parts work from that result. Changes leave through the callbacks in data and come back
 * as new props; the arrow keeps no copy of its own. Which arrow is being edited is the board's
 * state, so label editor and palette never show together.
 */
import { useInternalNode } from "@xyflow/react";
import { type CSSProperties, memo, useLayoutEffect, useMemo, useRef } from "react";
import { arrowGeometry } from "../../../ui/records/canvas/arrow-geometry";
import { normalizeArrowProps } from "../../../ui/records/canvas/arrows";
import type { ArrowProps, CanvasPoint } from "../../../ui/records/canvas/types";
import { useCanvasEditor } from "../board/editor-context";
import { useBoardNodes, useBoardView } from "../board/use-board";
import type { CanvasNodeList } from "../contracts/editor";
import type { CanvasNodeComponentProps } from "../contracts/node-data";
import { selectedNodes } from "../editor/node-index";
import { keepInView } from "../palettes/hover-palette";
import { CanvasPalette } from "../palettes/palette";
import { ArrowEndpointHandle } from "./arrow-endpoint-handle";
import { ArrowLabel } from "./arrow-label";
import { type ArrowMenuPorts, arrowMenuActions } from "./arrow-menu-actions";
import { ArrowPath } from "./arrow-path";
import "./arrows.css";

/** An arrow on the board. A selected one shows its ends and what can be done with it. */
export const ArrowNode = memo(function ArrowNode({ id, data, selected, width, height }: CanvasNodeComponentProps) {
  // Memoized on the stored props, so that the geometry below, which depends on the identity of
  // this object, isn't worked out again when only the selection or size changes.
  const props = useMemo(() => normalizeArrowProps(data.props), [data.props]);
  const geometry = useMemo(() => arrowGeometry(props), [props]);
  const editor = useCanvasEditor();
  const isReadOnly = useBoardView(editor, () => editor.isReadOnly());
  // Read-only wins: the editor stays closed even if the board still names this arrow as the one
  // being edited.
  const isEditing = useBoardView(editor, (view) => view.editingId === id) && !isReadOnly;
  const hasControls = selected && !isReadOnly;

  // The event is optional because the palette asks for editing without one. A double click on path
  // or label brings one, which is stopped here so that handlers further out don't act on it too.
  const edit = (event?: { stopPropagation(): void }) => {
    event?.stopPropagation();
    data.onCardEdit(id);
  };
  // Editing ends in either case, but only a real change is written: " Yes " on an arrow labelled
  // "Yes" sends nothing. Text of blanks alone becomes an empty label.
  const commit = (text: string) => {
    data.onCardEditEnd(id);
    const label = text.trim();
    if (label !== props.label) data.onArrowStyleChange(id, { label });
  };
  // A missing zoom or one of 0 counts as 1, since the scale divides by it. At zoom 2 the handles
  // get a scale of 0.5 and so keep their size on screen.
  const zoom = data.viewportZoom || 1;
  const handle = {
    arrowId: id,
    onArrowEndpointDrag: data.onArrowEndpointDrag,
    onArrowEndpointNudge: data.onArrowEndpointNudge,
  };
  return (
    <div className="canvas-arrow-node" style={{ "--arrow-handle-scale": 1 / zoom } as CSSProperties}>
      <svg
        className="canvas-arrow-svg"
        width={Math.max(1, width ?? 1)}
        height={Math.max(1, height ?? 1)}
        aria-hidden="true"
        focusable="false"
      >
        <ArrowPath props={props} geometry={geometry} zoom={zoom} onDoubleClick={edit} />
      </svg>
      <ArrowLabel
        arrowId={id}
        props={props}
        midpoint={geometry.midpoint}
        isEditing={isEditing}
        onEdit={edit}
        onCommit={commit}
      />
      {hasControls && (
        <>
          <ArrowEndpointHandle {...handle} endpoint="start" point={props.points[0]!} />
          <ArrowEndpointHandle {...handle} endpoint="end" point={props.points.at(-1)!} />
        </>
      )}
      {hasControls && !isEditing && (
        <ArrowMenuOfOne
          id={id}
          props={props}
          midpoint={geometry.midpoint}
          onChange={(patch) => data.onArrowStyleChange(id, patch)}
          onEditLabel={edit}
          onRemove={() => data.onArrowRemove(id)}
        />
      )}
    </div>
  );
});

interface ArrowMenuProps extends ArrowMenuPorts {
  readonly id: string;
  readonly props: ArrowProps;
  /**
   * In the arrow's own coordinates, like its points.
   */
  readonly midpoint: CanvasPoint;
}

/** Several selected arrows would hide the board under their menus. */
function ArrowMenuOfOne(props: ArrowMenuProps) {
  // This look at the node list sits in a component of its own, which is mounted only for a
  // selected arrow; the others don't follow the list for it.
  const isAlone = useBoardNodes(useCanvasEditor(), hasOneSelected);
  return isAlone && <ArrowMenu {...props} />;
}

/**
 * Looks at the whole node list, not just at arrows.
 */
function hasOneSelected(nodes: CanvasNodeList): boolean {
  return selectedNodes(nodes).length === 1;
}

/** The palette of a selected arrow, as large at every zoom. */
export function ArrowMenu({ id, props, midpoint, ...ports }: ArrowMenuProps) {
  const palette = useRef<HTMLDivElement>(null);
  // Viewport and arrow are read to run the effect below again: after panning, zooming or a change
  // of the arrow, the palette is brought back into view before the browser paints.
  const viewport = useBoardView(useCanvasEditor(), (view) => view.viewport);
  const arrow = useInternalNode(id);
  // biome-ignore lint/correctness/useExhaustiveDependencies: where the arrow runs, its palette stands
  useLayoutEffect(() => keepInView(palette.current, viewport.zoom), [viewport, arrow]);
  // The smallest y is the highest place, so the palette starts from the top of the arrow. Ends at
  // y 40 and 0 with the midpoint at 20 give 0. The midpoint counts too, as a curve needn't stay
  // between its ends.
  const top = Math.min(...props.points.map(({ y }) => y), midpoint.y);
  const style = { left: midpoint.x, top };
  // Keeps clicks and presses in the palette from reaching the handlers of the board around it.
  const stop = (event: { stopPropagation(): void }) => event.stopPropagation();
  return (
    <CanvasPalette
      paletteRef={palette}
      className="canvas-arrow-menu nodrag"
      ariaLabel="Arrow actions"
      actions={arrowMenuActions(props, ports)}
      style={style}
      onClick={stop}
      onPointerDown={stop}
      onKeyDown={(event) => {
        // Escape leads out, and commands such as undo are meant for the board.
        if (event.key !== "Escape" && !event.ctrlKey && !event.metaKey) event.stopPropagation();
      }}
    />
  );
}
