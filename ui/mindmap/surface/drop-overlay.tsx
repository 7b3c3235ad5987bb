/*
 * Draws what floats over the map during a drag or a lasso. Both overlays read their part of the
 * session's state and draw nothing while it is empty. A drag shows a line for a place before or
 * after a node, an outline for other places, and a label beside the pointer.
 */
import { plainLabel } from "./label-text";
import { messageForReason } from "./messages";
import { dropIndicatorStyle, selectionOutlineStyle } from "./place-palette";
import { useSurface, useSurfaceState } from "./surface-context";

/** What is dragged, and where it would go. */
export function DropOverlay() {
  const { session } = useSurface();
  const drag = useSurfaceState(session, "drag");
  if (!drag) return null;
  const { candidate, source, group, point } = drag;
  const { width } = session.state.frame;
  // Turned from window to frame coordinates, to be compared with the frame's width. In a frame
  // 1000 wide, a pointer at 800 has the label end at 790; at 300 the label begins at 314.
  const { x, y } = session.framePoint({ clientX: point.x, clientY: point.y });
  // On the pointer's side where there is room.
  const left = x > width * 0.7 ? `calc(${x - 10}px - 100%)` : `${x + 14}px`;
  const placement = candidate?.placement;
  const isLine = placement === "before" || placement === "after";
  const mark = candidate?.allowed ? "" : " is-refused";
  // A refusal with a known reason takes the place of the label, ahead of the group's count and the
  // node's own text.
  const reason = candidate && !candidate.allowed && candidate.reason ? messageForReason(candidate.reason) : null;
  return (
    <div className="canvas-mindmap-drop-overlay" aria-hidden="true">
      {candidate &&
        (isLine ? (
          <span
            className={`canvas-mindmap-drop-line${mark}`}
            style={dropIndicatorStyle(candidate.rect, session.root, placement, session.outerZoom)}
          />
        ) : (
          <span
            className={`canvas-mindmap-drop-target${mark}`}
            style={selectionOutlineStyle(candidate.rect, session.root, session.outerZoom)}
          />
        ))}
      <span className="canvas-mindmap-drag-ghost" style={{ transform: `translate(${left}, ${y + 10}px)` }}>
        {reason ?? (group ? `${group.length} nodes` : plainLabel(source.label))}
      </span>
    </div>
  );
}

/** The line that is drawn around, or through, nodes. */
export function LassoOverlay() {
  const { session } = useSurface();
  const lasso = useSurfaceState(session, "lasso");
  if (!lasso) return null;
  const view = session.viewport.get();
  // The points are kept in the map's units and moved into the frame here: with the view at 20 and
  // a zoom of 0.5, an x of 100 is drawn at 70.
  const points = lasso.points.map(({ x, y }) => `${view.x + x * view.zoom},${view.y + y * view.zoom}`);
  return (
    <svg className="canvas-mindmap-lasso" aria-hidden="true">
      <polyline points={points.join(" ")} />
    </svg>
  );
}
