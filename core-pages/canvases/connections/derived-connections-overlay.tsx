/*
 * Shows the derived lines on the board while the view has them switched on. The layer mounts an
 * inner component that owns a LinkNeighborhoods, tells it which subjects the visible cards have,
 * and derives the lines again whenever nodes or links change, except during a drag. The result
 * goes into an SVG inside the viewport, and the state of loading and of the limit goes back into
 * the editor's view.
 */
import { ViewportPortal } from "@xyflow/react";
import { memo, useEffect, useId, useMemo, useRef, useState, useSyncExternalStore } from "react";
import { showToast } from "../../../ui/kit/toast";
import { useBoardNodes, useBoardView } from "../board/use-board";
import type { CanvasLayerProps } from "../contracts/editor";
import { connectionCurve, connectionLabel } from "./connection-geometry";
import {
  type DerivedConnection,
  type DerivedConnections,
  deriveCanvasLinkConnections,
} from "./derive-link-connections";
import { LinkNeighborhoods } from "./link-neighborhoods";
import { canvasLinkSubject, type LinkableNode, linkableNodeRect } from "./link-subjects";
import "./connections.css";

export interface DerivedConnectionsOverlayProps {
  readonly nodes: readonly LinkableNode[];
  readonly connections: readonly DerivedConnection[];
}

/** Draws the links between cards, under the cards and above frames and arrows. */
export function DerivedConnectionsOverlay({ nodes, connections }: DerivedConnectionsOverlayProps) {
  // useId can contain characters that don't suit a url(#...) reference. The id differs for each
  // overlay, so that two of them on a page don't share a marker.
  const markerId = `${useId().replace(/[^\w-]/g, "")}-wikilink-arrow`;
  if (connections.length === 0) return null;
  const byId = new Map(nodes.map((node) => [node.id, node]));
  return (
    <svg className="canvas-derived-connections" width="1" height="1" aria-hidden="true">
      <defs>
        <marker
          id={markerId}
          markerWidth="12"
          markerHeight="12"
          viewBox="-10 -10 20 20"
          refX="0"
          refY="0"
          orient="auto-start-reverse"
          markerUnits="strokeWidth"
        >
          <polyline points="-5,-4 0,0 -5,4" />
        </marker>
      </defs>
      {connections.map((connection) => {
        const source = byId.get(connection.sourceNodeId);
        const target = byId.get(connection.targetNodeId);
        // Connections are kept during a drag, so one may name a card that has gone in the
        // meantime.
        if (!source || !target) return null;
        return (
          <Connection key={connection.id} connection={connection} source={source} target={target} marker={markerId} />
        );
      })}
    </svg>
  );
}

interface ConnectionProps {
  readonly connection: DerivedConnection;
  readonly source: LinkableNode;
  readonly target: LinkableNode;
  readonly marker: string;
}

/** Drawn again only when one of its two cards changes. */
const Connection = memo(function Connection({ connection, source, target, marker }: ConnectionProps) {
  const { kind, sourceNodeId, targetNodeId, forward, reverse } = connection;
  const { path, midpoint } = connectionCurve(linkableNodeRect(source), linkableNodeRect(target));
  const { text, width } = connectionLabel(connection);
  // One marker does for both ends, because its orient value turns it round at the start of the
  // path.
  const head = `url(#${marker})`;
  return (
    <g
      className={`canvas-derived-connection canvas-derived-connection--${kind}`}
      data-source-node-id={sourceNodeId}
      data-target-node-id={targetNodeId}
    >
      <path
        d={path}
        vectorEffect="non-scaling-stroke"
        markerEnd={forward ? head : undefined}
        markerStart={reverse ? head : undefined}
      />
      <rect x={midpoint.x - width / 2} y={midpoint.y - 9} width={width} height="18" rx="7" />
      <text x={midpoint.x} y={midpoint.y}>
        {text}
      </text>
    </g>
  );
});

/** The links between the cards of the board, while they are switched on. */
export function DerivedConnectionsLayer({ editor }: CanvasLayerProps) {
  const isShown = useBoardView(editor, (view) => view.showLinkConnections);
  // Switching off unmounts the inner component, which ends its subscription and with it the
  // reading.
  return isShown ? <ShownConnections editor={editor} /> : null;
}

function ShownConnections({ editor }: CanvasLayerProps) {
  const nodes = useBoardNodes(editor);
  const isDragging = useBoardView(editor, (view) => view.draggedId !== null);
  // Made once for each mount, so that the links found so far outlive a render.
  const [neighborhoods] = useState(() => new LinkNeighborhoods(editor.data));
  const links = useSyncExternalStore(neighborhoods.subscribe, neighborhoods.current);
  // Hidden cards are left out of everything: no line leads to them and their links aren't asked
  // for.
  const shown = useMemo(() => nodes.filter(({ hidden }) => !hidden), [nodes]);
  // The snapshot from before the first reading. Each finished pass puts another object in its
  // place, so comparing the two tells whether anything has been read.
  const [unread] = useState(links);
  // Keeping the result also keeps the same connection objects, so during a drag memo can skip
  // lines whose cards haven't changed.
  const last = useRef<DerivedConnections | null>(null);
  // While a card is dragged its lines follow it; which cards are the nearest is found out when it rests.
  if (!isDragging || !last.current) last.current = deriveCanvasLinkConnections(shown, links);
  const { connections, total, truncated } = last.current;

  useEffect(() => {
    // Cheap after a mere move: show returns at once when the subjects are the same.
    if (!isDragging) neighborhoods.show(shown.flatMap((node) => canvasLinkSubject(node) ?? []));
  }, [neighborhoods, shown, isDragging]);
  // Without a card that can have links nothing is ever read, and the state would stay at loading.
  const isLoading = links === unread && shown.some(canvasLinkSubject);
  useEffect(() => {
    editor.view.set({ linkConnections: isLoading ? "loading" : truncated ? "limited" : "ready" });
    // Runs on unmount too, so that no loading or limited state is left behind in the view.
    return () => editor.view.set({ linkConnections: "ready" });
  }, [editor, isLoading, truncated]);
  useEffect(() => {
    // Told again only when one of the numbers changes, not on each render.
    if (truncated) showToast({ message: `Showing ${connections.length} of ${total} connections.` });
  }, [truncated, total, connections.length]);

  return (
    <ViewportPortal>
      <DerivedConnectionsOverlay nodes={shown} connections={connections} />
    </ViewportPortal>
  );
}
