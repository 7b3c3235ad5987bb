/*
 * Mounts the mind map of a note into a plain div and ties its life to one React effect. The effect
 * loads the map's code on demand, opens it with callbacks into the board and enters it in the
 * editor's maps; the cleanup undoes this. Opening takes several asynchronous steps, so an abort
 * signal tells each of them whether the card has gone meanwhile. A locked note or a failure puts a
 * message in place of the div.
 */
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import { messageOf } from "../../../shared/error-message";
import type { OpenedMap } from "../../../ui/mindmap/host/open-map";
import { MINDMAP_NODE, minimumSizeForType } from "../../../ui/records/canvas/constants";
import type { CanvasProps } from "../../../ui/records/canvas/types";
import { useCanvasEditor } from "../board/editor-context";
import { useSealed } from "../board/use-sealed";
import type { CanvasEditorInternals } from "../contracts/editor";
import type { CanvasNodeData } from "../contracts/node-data";
import type { CanvasBoardView } from "../contracts/view";
import { flowNodeToCanvasNode } from "../editor/node-forms";
import { keepToItself } from "../palettes/color-input";
import { CardMapState } from "./card-map-state";

export interface NoteMapProps {
  readonly nodeId: string;
  readonly noteId: string;
  readonly data: CanvasNodeData;
  /** What the node holds of the map. */
  readonly read: () => unknown;
  readonly write: (change: CanvasProps) => void;
}

/** A note as a live mind map, inside a card. */
export function NoteMap({ nodeId, noteId, data, read, write }: NoteMapProps) {
  const editor = useCanvasEditor();
  const host = useRef<HTMLDivElement>(null);
  const [problem, setProblem] = useState("");
  // True while the focus is inside the map. A blur that moves to another element within the div
  // keeps it true; one that leaves, or goes nowhere, ends it.
  const [hasKeys, setHasKeys] = useState(false);
  // The open map outlives many renders, and the effect does not depend on these props. Its
  // callbacks go through this ref to reach the latest ones, so a new function from the parent does
  // not close and reopen the map.
  const newest = useRef({ data, read, write });
  newest.current = { data, read, write };
  const isSealed = useSealed(editor.data, noteId);

  useEffect(() => {
    // The effect depends on this flag, so unlocking the note runs it again and opens the map.
    if (isSealed) return undefined;
    const closing = new AbortController();
    let map: OpenedMap | null = null;
    const { data: vault, view } = editor;
    const state = new CardMapState({
      read: () => newest.current.read(),
      write: (change) => newest.current.write(change),
      viewport: newest.current.data.mindmapViewport ?? null,
      writeViewport: (viewport) => newest.current.data.onMindmapViewportChange(nodeId, viewport),
    });
    const open = async () => {
      const { openMap } = await import("../../../ui/mindmap/host/open-map");
      // The import may end after the cleanup has run or the div has gone, and then there is no
      // place to draw in.
      if (closing.signal.aborted || !host.current) return;
      map = await openMap({
        noteId,
        data: vault,
        host: host.current,
        state,
        signal: closing.signal,
        getTitle: () => vault.getFile(noteId)?.title ?? "",
        onTitleChange: (listener) => vault.onFileChange(noteId, listener),
        onHoverWikilink: null,
        outerZoom: () => view.get().viewport.zoom,
        container: {
          id: nodeId,
          minSize: minimumSizeForType(MINDMAP_NODE),
          getSize() {
            // This counts on the node being on the board for as long as its map is open.
            const { width, height } = flowNodeToCanvasNode(editor.node(nodeId)!);
            return { width, height };
          },
          resize: (size) => newest.current.data.onMindmapContainerChange(nodeId, size),
        },
        isReading: () => editor.isReadOnly(),
        onReadingChange: (listener) => onViewChange(editor, ({ status }) => status, listener),
        open: (target) => newest.current.data.onOpenToRight(target),
        showText: ({ lineNumber, highlightLine }) =>
          newest.current.data.onOpenToRight({
            kind: "meta",
            id: noteId,
            ...(lineNumber !== undefined && { lineNumber, highlightLine: highlightLine === true }),
          }),
      });
      // A cleanup during openMap still found null in "map" and could dispose nothing, so a map
      // that arrives late is disposed here and never registered.
      if (closing.signal.aborted) return map?.dispose();
      map?.setShown(true);
      if (map) editor.maps.set(nodeId, map);
    };
    // A message left from an earlier run would keep the div from being rendered, and the map needs
    // it as its host.
    setProblem("");
    // This listens before the map exists; until then a change of zoom does nothing.
    const stopZooming = onViewChange(
      editor,
      ({ viewport }) => viewport.zoom,
      () => map?.redraw(),
    );
    // Once the card has closed the map, an error of the opening concerns nobody and is dropped.
    open().catch((error: unknown) => !closing.signal.aborted && setProblem(messageOf(error)));
    return () => {
      stopZooming();
      // The entry goes first, so that nobody finds a disposed map in it.
      editor.maps.delete(nodeId);
      // The signal lets go of the note, which the map listens to until then.
      map?.dispose();
      closing.abort();
    };
  }, [editor, nodeId, noteId, isSealed]);

  if (isSealed) return <p className="canvas-map-problem">This note is locked. Open it to enter its password.</p>;
  if (problem) return <p className="canvas-map-problem">The map can't be shown: {problem}</p>;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the map inside it has the roles
    <div
      ref={host}
      // The wheel is the board's until somebody works in the map.
      className={`canvas-card-map nodrag nopan${hasKeys ? " nowheel" : ""}`}
      onFocus={() => setHasKeys(true)}
      onBlur={({ currentTarget, relatedTarget }) => setHasKeys(currentTarget.contains(relatedTarget))}
      onKeyDown={leaveMap}
      onDoubleClick={keepToItself}
      onContextMenu={keepToItself}
    />
  );
}

/**
 * Calls the listener when the selected part of the view changes, not on every change: panning at
 * zoom 1 leaves the zoom listener quiet. Parts are compared by identity, so "select" has to return
 * a plain value or a stable object; one built anew on each call would always count as changed. The
 * result ends the subscription.
 */
function onViewChange(
  { view }: CanvasEditorInternals,
  select: (view: CanvasBoardView) => unknown,
  listener: () => void,
): () => void {
  let last = select(view.get());
  return view.subscribe(() => {
    const next = select(view.get());
    if (next === last) return;
    last = next;
    listener();
  });
}

/** Escape leads from the map to its card once the map has no use for it. */
function leaveMap(event: KeyboardEvent<HTMLElement>): void {
  // A prevented default counts as the map having used the key itself, and the focus then stays
  // where it is.
  if (event.key !== "Escape" || event.defaultPrevented) return;
  event.preventDefault();
  event.stopPropagation();
  event.currentTarget.closest<HTMLElement>(".react-flow__node")?.focus({ preventScroll: true });
}
