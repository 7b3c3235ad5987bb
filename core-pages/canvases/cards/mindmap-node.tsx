/*
 * Draws a board node whose target is a note as a live mind map inside the common node shell. The
 * target names the note, and the note's file together with the card's size at the current zoom
 * decides between the full map and a bare title. The map reads the node's props from the editor
 * when it asks for them and sends its changes back through the callbacks in the node's data.
 */
import { MINDMAP_NODE } from "../../../ui/records/canvas/constants";
import { normalizeItemCardTarget } from "../../../ui/records/item-card/targets";
import { useCanvasEditor } from "../board/editor-context";
import { canvasCardPresentationForViewport } from "../board/presentation";
import { useNoteTitle } from "../board/use-note-title";
import type { CanvasNodeComponentProps } from "../contracts/node-data";
import { Icon } from "../palettes/icon";
import { CanvasNodeShell } from "../palettes/node-shell";
import { NoteMap } from "./note-map";

/** A note that lies on the board as a mind map. */
export function MindmapNode({ id, data, width = 0, height = 0 }: CanvasNodeComponentProps) {
  const editor = useCanvasEditor();
  const target = normalizeItemCardTarget(data.props["target"]);
  // A target of another kind, or none, gives null. The card then has no "open" action and no map,
  // but can still be fitted and removed.
  const noteId = target?.kind === "meta" ? target.id : null;
  const meta = noteId === null ? null : editor.data.getFile(noteId);
  // The operators are || so that an empty title also falls through, first to the text last kept in
  // the props and then to the fixed words.
  const title = useNoteTitle(data, noteId) || String(data.props["lastKnownText"] ?? "") || "Missing note";
  const presentation = canvasCardPresentationForViewport({ width, height, zoom: data.viewportZoom });
  // With no file behind the id there is nothing to map, so the title stands alone at every zoom.
  const titleOnly = presentation.titleOnly || !meta;
  return (
    <CanvasNodeShell
      nodeType={MINDMAP_NODE}
      nodeData={data}
      className={`canvas-map-node${titleOnly ? " is-card-title-only" : ""}`}
      onContextMenu={(event) => data.onCanvasFileContextMenu(id, event)}
      actions={[
        { key: "fit", title: "Centre and fit", icon: <Icon name="maximize" />, onClick: () => data.onFitNode(id) },
        noteId !== null && {
          key: "open",
          title: "Open to the right",
          icon: <Icon name="panel-right" />,
          onClick: () => data.onOpenToRight({ kind: "meta", id: noteId }),
        },
        {
          key: "remove",
          title: "Remove from canvas",
          icon: <Icon name="close" />,
          onClick: () => data.onRemoveFromCanvas(id),
        },
      ]}
    >
      {titleOnly || noteId === null ? (
        <div className="canvas-item-card-title">{title}</div>
      ) : (
        <>
          <header className="canvas-map-title">{title}</header>
          <NoteMap
            nodeId={id}
            noteId={noteId}
            data={data}
            read={() => editor.node(id)?.data.props}
            write={(change) => data.onNodePropsChange(id, change)}
          />
        </>
      )}
    </CanvasNodeShell>
  );
}
