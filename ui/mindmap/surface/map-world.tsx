/*
 * Draws the map's content from a controller snapshot, joined with the session's passing state:
 * colour preview, label edit and lasso. Regions and fills are worked out from all nodes, while
 * useDrawnMap supplies the nodes and edges that are rendered. Position and zoom take another path:
 * World writes them straight to its element's style whenever the viewport reports a change,
 * outside React's rendering.
 */
import { memo, useLayoutEffect, useMemo, useRef } from "react";
import type { MindmapControllerSnapshot } from "../contracts/controller";
import { MINDMAP_ROOT_ID } from "../contracts/ids";
import { branchRegions } from "./branch-regions";
import { MindmapBranches } from "./branches";
import { MindmapEdges } from "./edges";
import { HeadingNode } from "./heading-node";
import { resolveHiddenSelection } from "./hidden-selection";
import { collapseSide, textSide } from "./node-sides";
import { useSurface, useSurfaceState } from "./surface-context";
import { TextNode } from "./text-node";
import { useDrawnMap } from "./use-drawn-map";

export interface MapWorldProps {
  readonly snapshot: MindmapControllerSnapshot;
  readonly title: string;
}

/** All that moves and zooms together: areas, connectors and nodes. */
export const MapWorld = memo(function MapWorld({ snapshot, title }: MapWorldProps) {
  const { session } = useSurface();
  const { model, blockEdit, connector } = snapshot;
  const { nodes } = model;
  const colorPreview = useSurfaceState(session, "colorPreview");
  const edit = useSurfaceState(session, "edit");
  const lasso = useSurfaceState(session, "lasso");
  const { regions, fills } = useMemo(() => branchRegions(nodes, colorPreview), [nodes, colorPreview]);
  const byId = useMemo(() => new Map(nodes.map((node) => [node.id, node])), [nodes]);

  const selectedId = resolveHiddenSelection(snapshot)?.id ?? snapshot.selectedId;
  // Exactly one id serves as the tree's entry: the selection, else the model's focus, else the
  // root.
  const entryId = selectedId ?? model.focusId ?? MINDMAP_ROOT_ID;
  // Asks the edit itself instead of comparing ids, since a heading's id changes when it gets its
  // first anchor. Were the match lost, the node would be drawn without its editor.
  const editedId = edit ? (nodes.find((node) => node.kind === "heading" && edit.matches(node))?.id ?? null) : null;
  // Memoized on both ids so that the set stays the same object between renders; it may hold null
  // when nothing is edited.
  const kept = useMemo(() => new Set([entryId, editedId]), [entryId, editedId]);
  const drawn = useDrawnMap(session, model, kept);
  // While a lasso is drawn, its hits stand in for the selection, even if there are none yet.
  const multi = lasso?.hits ?? new Set(snapshot.selectionIds);

  return (
    <World>
      <MindmapBranches regions={regions} />
      <MindmapEdges nodes={nodes} edges={drawn.edges} connector={connector} />
      <div role="tree" aria-label={`Mind map of ${title || "this note"}`} aria-multiselectable>
        {drawn.nodes.map((node) => {
          const shared = {
            selected: node.id === selectedId,
            multiSelected: multi.has(node.id),
            isEntry: node.id === entryId,
          };
          if (node.kind === "block" || node.kind === "more") {
            const isEdited = blockEdit?.id === node.id;
            // A block's renderKey goes before its id, so React keeps the same component as long as
            // that key stays, even if the id changes.
            const key = (node.kind === "block" && node.renderKey) || node.id;
            return <TextNode key={key} node={node} {...shared} blockEdit={isEdited ? blockEdit : null} />;
          }
          const parent = node.parentId === null ? undefined : byId.get(node.parentId);
          return (
            <HeadingNode
              key={node.id}
              heading={node}
              {...shared}
              branchFill={fills.get(node.id)}
              collapseSide={collapseSide(node, parent)}
              textSide={textSide(node, parent)}
              edit={node.id === editedId ? edit : null}
            />
          );
        })}
      </div>
      <Hint snapshot={snapshot} />
    </World>
  );
});

/** What to do with a map that shows nothing but its title. */
function Hint({ snapshot }: { readonly snapshot: MindmapControllerSnapshot }) {
  const { session } = useSurface();
  const { nodes } = snapshot.model;
  const [root] = nodes;
  if (!root || nodes.length > 1) return null;
  const isTooLarge = snapshot.source.status === "too-large";
  // The size notice is shown in read-only maps too; the invitation to press Enter needs a writable
  // one.
  if (!isTooLarge && !session.isWritable) return null;
  // The root's box is in map coordinates, which fit here because the hint is a child of World. A
  // root at (100, 50) sized 200 by 40 puts it at (200, 90).
  return (
    <p
      className="canvas-mindmap-hint"
      style={{ transform: `translate(${root.x + root.width / 2}px, ${root.y + root.height}px)` }}
    >
      {isTooLarge ? "This note is too large to be shown as a map." : "Enter adds the first heading."}
    </p>
  );
}

/** From here on a heading's buttons would cover so much of its name that one hits them in its place. */
const SMALL_ZOOM = 0.7;

/** Follows the viewport by itself, so that moving the map draws nothing anew. */
function World({ children }: { readonly children: React.ReactNode }) {
  const { session } = useSurface();
  const element = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const follow = () => {
      const { x, y, zoom } = session.viewport.get();
      element.current!.style.transform = `translate(${x}px, ${y}px) scale(${zoom})`;
      // What counts is the size on screen, so both zooms are multiplied: 0.8 inside 0.8 gives 0.64
      // and is small, though neither is by itself.
      element.current!.classList.toggle("is-small", zoom * session.outerZoom < SMALL_ZOOM);
    };
    // Places the element before the first paint; the subscription covers later moves. Its returned
    // function ends the listening on unmount, when element.current is null and follow would throw.
    follow();
    return session.viewport.subscribe(follow);
  }, [session]);
  return (
    <div ref={element} className="canvas-mindmap-world">
      {children}
    </div>
  );
}
