/*
 * Connects the palettes and menus of a board to its editor. The components read the view state
 * through useBoardView, hand plain values to the palettes, and turn clicks into calls on the
 * editor, whose changed view state then draws them anew. The menus work the same way: a request in
 * view.menu opens one, and closing it sets that back to null. Entries for the file and for a card
 * are built when their menu opens, so they show the state of that moment.
 */
import { useLayoutEffect, useRef, useSyncExternalStore } from "react";
import { type MenuEntry, openMenu } from "../../../ui/kit/menu";
import { zoomBy, zoomTo } from "../board/board-keys";
import { useBoardView } from "../board/use-board";
import { canvasLinkSubject } from "../connections/link-subjects";
import type { CanvasEditorInternals, CanvasLayerProps } from "../contracts/editor";
import { openEarlierVersions } from "../history/earlier-versions";
import { runAnnotationAction } from "./annotation-actions";
import { CanvasBottomPalette } from "./bottom-palette";
import { CANVAS_ACTIONS } from "./canvas-actions";
import { chooseAction } from "./choose-action";
import { isPointerCoarse, watchCoarsePointer } from "./coarse-pointer";
import { CanvasContextMenu } from "./context-menu";
import { bindCanvasPaletteLayout } from "./palette-layout";
import { CanvasViewPalette } from "./view-palette";
import { goToViewport, viewportHistoryOf } from "./viewport-history";
import "./palettes.css";

/** The palettes at the lower edge of the board: what one sees to the left, the tools in the middle. */
export function CanvasPalettes({ editor }: CanvasLayerProps) {
  const isFinderOpen = useBoardView(editor, (view) => view.isFinderOpen);
  // Any status but "ready" counts as read-only here, and takes the tools away while the view
  // controls stay.
  const isReadOnly = useBoardView(editor, (view) => view.status !== "ready");
  const hasTools = !isFinderOpen && !isReadOnly;
  const row = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    // Bound again whenever the tools come or go, since that changes what is in the row. What the
    // binding returns is handed to React as the cleanup.
    if (row.current && hasTools) return bindCanvasPaletteLayout(row.current);
  }, [hasTools]);
  return (
    <div ref={row} className="canvas-palettes">
      <ViewControls editor={editor} />
      {hasTools && <Tools editor={editor} />}
    </div>
  );
}

function Tools({ editor }: CanvasLayerProps) {
  const activeTool = useBoardView(editor, (view) => view.tool);
  const selectionMode = useBoardView(editor, (view) => view.selectionMode);
  // Both functions live at module level and so stay the same between renders; a new subscribe
  // function each time would make React subscribe again.
  const isCoarse = useSyncExternalStore(watchCoarsePointer, isPointerCoarse);
  return (
    <CanvasBottomPalette
      actions={CANVAS_ACTIONS}
      {...{ activeTool, selectionMode, isCoarse }}
      getPosition={() => editor.insertionPoint()}
      onRunAction={(action) => chooseAction(editor, action)}
    />
  );
}

/**
 * The zoom buttons multiply by a step and by its inverse, so one press each way cancels out: 1
 * becomes 1.25, and 1.25 times 0.8 is 1 again.
 */
function ViewControls({ editor }: CanvasLayerProps) {
  const zoom = useBoardView(editor, (view) => view.viewport.zoom);
  const canUndo = useBoardView(editor, (view) => view.canUndo);
  const canRedo = useBoardView(editor, (view) => view.canRedo);
  const showConnections = useBoardView(editor, (view) => view.showLinkConnections);
  const connections = useBoardView(editor, (view) => view.linkConnections);
  const snapToGrid = useBoardView(editor, (view) => view.snapToGrid);
  const viewports = viewportHistoryOf(editor);
  // React compares what state returns by identity, so it has to give the same object until
  // something changes, or the component would render without end.
  const { canGoBack, canGoForward } = useSyncExternalStore(viewports.subscribe, viewports.state);
  return (
    <CanvasViewPalette
      {...{ zoom, canUndo, canRedo, showConnections, snapToGrid }}
      onUndo={() => void editor.applyCanvasUndoRedo("undo")}
      onRedo={() => void editor.applyCanvasUndoRedo("redo")}
      {...{ canGoBack, canGoForward }}
      onGoBack={() => goToViewport(editor, "back")}
      onGoForward={() => goToViewport(editor, "forward")}
      onZoomOut={() => zoomBy(editor, 1 / ZOOM_STEP)}
      onResetZoom={() => zoomTo(editor, 1)}
      onZoomIn={() => zoomBy(editor, ZOOM_STEP)}
      onFit={() => editor.fitNodes()}
      connectionsLoading={connections === "loading"}
      connectionsTruncated={connections === "limited"}
      onToggleConnections={() => keepFlag(editor, { showLinkConnections: !showConnections })}
      onToggleSnapToGrid={() => keepFlag(editor, { snapToGrid: !snapToGrid })}
      onOpenFileMenu={({ currentTarget }) =>
        openMenu({ anchor: currentTarget, label: "More actions", entries: fileEntries(editor, currentTarget) })
      }
    />
  );
}

/** One press of a zoom button. */
const ZOOM_STEP = 1.25;

/** Stays as it is when the canvas is opened again. */
function keepFlag(
  editor: CanvasEditorInternals,
  flag: { readonly showLinkConnections: boolean } | { readonly snapToGrid: boolean },
): void {
  // The view state is what the controls and the board listen to, so it changes first; the second
  // call hands the same flag over to be kept.
  editor.view.set(flag);
  editor.saveViewState(flag);
}

function fileEntries(editor: CanvasEditorInternals, anchor: Element): readonly MenuEntry[] {
  // Both lists are functions, so they are read when an entry is chosen and not when the menu
  // opens. This one doesn't sort out hidden nodes, so an export isn't limited to what is shown.
  const all = () => editor.canvasNodes().map(({ id }) => id);
  // Hidden nodes are left out, so that nobody moves or deletes something selected that they can't
  // see.
  const shown = () => editor.nodes().flatMap(({ id, hidden }) => (hidden ? [] : id));
  // Undefined when the vault has no file for this canvas; the exports are then called without a
  // title.
  const title = editor.data.getFile(editor.canvasId)?.title;
  return [
    { label: "Find items", icon: "search", onSelect: () => editor.view.set({ isFinderOpen: true }) },
    { label: "Select everything", onSelect: () => editor.select(shown()) },
    { label: "History…", icon: "history", onSelect: () => void openEarlierVersions(editor, anchor) },
    "separator",
    {
      label: "Export as Markdown",
      icon: "upload",
      onSelect: () => void editor.exportCanvasCards(all(), "markdown", title),
    },
    { label: "Export as OPML", icon: "upload", onSelect: () => void editor.exportCanvasCards(all(), "opml", title) },
  ];
}

/** The menus that a right click opens. */
export function CanvasMenus({ editor }: CanvasLayerProps) {
  const menu = useBoardView(editor, (view) => view.menu);
  return (
    <CanvasContextMenu
      menu={menu}
      actions={CANVAS_ACTIONS}
      cardEntries={(nodeId) => cardEntries(editor, nodeId)}
      onClose={() => editor.view.set({ menu: null })}
      onRunAction={({ id }, position) => editor.runCanvasAction(id, position)}
      onRunAnnotationAction={(action, { nodeId = "" }) => void runAnnotationAction(editor, action, nodeId)}
    />
  );
}

/**
 * Puts together what the menu of one card offers. Entries that only look at the card are there for
 * everyone, those in changes only where the canvas may be edited.
 */
function cardEntries(editor: CanvasEditorInternals, nodeId: string): readonly MenuEntry[] {
  const node = editor.node(nodeId);
  // The card may be gone by the time its menu is built.
  if (!node) return [];
  const isReadOnly = editor.isReadOnly();
  // Only a real true locks; a missing or other value counts as unlocked.
  const isLocked = node.data.props["locked"] === true;
  // Fitting the container is a change of the card, so a locked card or a reader gets no map here
  // and the entry below drops out.
  const map = isLocked || isReadOnly ? undefined : editor.maps.get(nodeId);
  const changes: readonly MenuEntry[] = [
    {
      label: isLocked ? "Unlock" : "Lock in place",
      icon: isLocked ? "unlock" : "lock",
      // Offered on a locked card too, as it is the entry that unlocks it.
      onSelect: () => editor.onToggleLock([nodeId]),
    },
    "separator",
    { label: "Remove from canvas", icon: "delete", danger: true, onSelect: () => editor.removeCanvasNode(nodeId) },
  ];
  return [
    { label: "Centre and fit", icon: "maximize", onSelect: () => editor.fitNodes([nodeId]) },
    ...(map ? [{ label: "Fit container to map", onSelect: () => map.fitContainer() }] : []),
    ...(canvasLinkSubject(node)
      ? [{ label: "Connections", icon: "link" as const, onSelect: () => editor.view.set({ connectionsOf: nodeId }) }]
      : []),
    ...(isReadOnly ? [] : changes),
  ];
}
