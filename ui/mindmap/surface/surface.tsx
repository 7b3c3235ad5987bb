/*
 * Draws a note's map with everything that floats over it, and passes pointer, wheel and key events
 * on to the objects that act on them. One session, one set of gestures and one selection are made
 * per surface and shared with the children through a context. The controller's snapshot is read
 * while rendering and handed down, whereas lasso, drag, edit and the like come from the session's
 * own store. Effects then measure the frame, fit the map and keep the node being written in within
 * view. Their order matters, since the first fit needs the frame's size.
 */
import { type KeyboardEvent, useEffect, useLayoutEffect, useRef, useState, useSyncExternalStore } from "react";
import { commandKey } from "../../kit/command-key";
import type { MindmapControllerSnapshot } from "../contracts/controller";
import type { MindmapSurfaceProps } from "../contracts/surface";
import { MindmapMinimap } from "../minimap/minimap";
import { MapDisplayToolbar } from "../toolbars/display-toolbar";
import { MindmapFocusBar } from "../toolbars/focus-bar";
import { ZoomControls } from "../toolbars/zoom-controls";
import { BulkActions } from "./bulk-actions";
import { DropOverlay, LassoOverlay } from "./drop-overlay";
import { FrameGestures } from "./frame-gestures";
import { endHierarchyDrag, moveHierarchyDrag } from "./hierarchy-drag";
import { runLabelAction } from "./label-actions";
import { MapWorld } from "./map-world";
import { NodePalette } from "./node-palette";
import { NodeSelection } from "./node-selection";
import { isSameList, standsTheSame } from "./same-node";
import { SurfaceContext, useSurface, useSurfaceState } from "./surface-context";
import { runSurfaceKey } from "./surface-keys";
import { SurfaceSession } from "./surface-session";
import "./surface.css";

/** A node has its true size so soon after it was written in. */
const MEASURED_MS = 1000;

/** A note as a mind map. Another controller needs another surface: give it a key. */
export function MindmapSurface(props: MindmapSurfaceProps) {
  // The initializer makes these once, so later renders keep the same objects and whatever they
  // remember. That is why new props have to be handed over below.
  const [parts] = useState(() => {
    const session = new SurfaceSession(props, runLabelAction);
    return { session, gestures: new FrameGestures(session), selection: new NodeSelection(session) };
  });
  const { session, gestures, selection } = parts;
  // Set while rendering, before the children render, so that they and later event handlers read
  // the current props through the session.
  session.props = props;
  const root = useRef<HTMLDivElement>(null);
  const snapshot = props.controller.getSnapshot();
  const { innerViewport } = props.transforms;
  const selectMode = useSurfaceState(session, "selectMode");
  const isDragging = useSurfaceState(session, "drag") !== null;
  const isLabelEdited = useSurfaceState(session, "edit") !== null;

  // Layout effects run in the order they are written and before the browser paints. So the root
  // and the frame's size are known when the effect further down asks for the first fit.
  useLayoutEffect(() => {
    const element = root.current!;
    session.root = element;
    const measure = () => session.resize({ width: element.clientWidth, height: element.clientHeight });
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    // React listens to the wheel passively, and couldn't keep the page from scrolling.
    const wheel = (event: WheelEvent) => gestures.wheel(event);
    element.addEventListener("wheel", wheel, { passive: false });
    // Neither dependency changes during the surface's life, so this runs when it goes away and
    // takes the session with it.
    return () => {
      observer.disconnect();
      element.removeEventListener("wheel", wheel);
      session.dispose();
    };
  }, [session, gestures]);

  useLayoutEffect(() => {
    if (innerViewport) session.viewport.adopt(innerViewport);
  }, [session, innerViewport]);

  // Nodes get their true sizes in the first moments.
  const { model, labelEdit } = snapshot;
  // The value is never read. Setting another model only makes React render again, and that render
  // takes a new snapshot.
  const [, drawAgain] = useState<unknown>(model);
  useLayoutEffect(() => {
    // Estimating sizes can leave the controller with another model than the one just drawn. The
    // comparison below then asks for one more render, and the effect runs again with that model
    // until both are the same.
    session.estimateUnseen();
    session.fitFirst({ nodesOnly: true });
    // The host doesn't listen yet while the surface is made. Drawn by its old sizes, all would be measured wrong.
    if (session.snapshot.model !== model) drawAgain(session.snapshot.model);
  }, [session, model]);

  // Without a dependency list this runs after every render of the surface.
  useLayoutEffect(() => session.rememberSelected());

  // A node grows while it is written in, left of the centre away from it.
  const writtenId = snapshot.blockEdit?.id ?? (isLabelEdited ? snapshot.selectedId : null);
  // Outlives the edit: when writtenId goes back to null, the id and time of the last writing stay
  // here.
  const lastWritten = useRef({ id: writtenId, at: 0 });
  // biome-ignore lint/correctness/useExhaustiveDependencies: another layout has other places
  useEffect(() => {
    const now = performance.now();
    if (writtenId !== null) lastWritten.current = { id: writtenId, at: now };
    // Its last words may be measured only once somebody has gone on.
    const { id, at } = lastWritten.current;
    // Whoever has selected another node meanwhile isn't pulled back. Otherwise, with writing last
    // noted at 5000 ms, a new layout at 5600 still brings the node into view, and one at 6200
    // leaves the map where it is.
    const isStillThere = writtenId !== null || snapshot.selectedId === id;
    if (isStillThere && now - at < MEASURED_MS) session.keepInView(session.node(id));
  }, [session, model, writtenId]);

  // Another part of the map is shown, and may lie out of view.
  const { focusId } = model;
  // Starts with the focus of the first render, so mounting doesn't count as a change and the first
  // fit isn't overridden.
  const shownFocus = useRef(focusId);
  useEffect(() => {
    if (shownFocus.current === focusId) return;
    shownFocus.current = focusId;
    session.fit();
  }, [session, focusId]);

  // A heading that was just created, or typed in a text, is written in at once.
  useEffect(() => {
    // An edit that is already open is left alone, or a new snapshot could replace it while
    // somebody types.
    if (labelEdit && !session.state.edit) session.editLabel(labelEdit.id);
  }, [session, labelEdit]);

  const classes = ["canvas-mindmap-surface", "nodrag", "nopan", "nokey"];
  if (props.transforms.outerZoom !== undefined) classes.push("is-card");
  if (selectMode) classes.push("is-selecting");
  if (isDragging) classes.push("is-dragging");
  return (
    <SurfaceContext.Provider value={parts}>
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset would bring a form's look and meaning. */}
      <div
        ref={root}
        className={classes.join(" ")}
        role="group"
        aria-label={`Mind map: ${props.title || "Note"}`}
        tabIndex={-1}
        onKeyDownCapture={() => session.settle()}
        onPointerDownCapture={({ nativeEvent }) => {
          // Heard on the way down, before the nodes' own handlers. A node may stop the press on
          // its way up, and then gestures.press below doesn't hear it, but these two calls have
          // been made by then.
          session.settle();
          selection.press(nativeEvent);
        }}
        onClickCapture={({ nativeEvent }) => selection.click(nativeEvent)}
        onPointerDown={({ nativeEvent }) => gestures.press(nativeEvent)}
        onPointerMove={({ nativeEvent }) => {
          gestures.move(nativeEvent);
          moveHierarchyDrag(session, nativeEvent);
        }}
        onPointerUp={({ nativeEvent }) => {
          gestures.release(nativeEvent);
          // The drag has to be looked up before endHierarchyDrag is called, while it still stands
          // in the state.
          if (session.state.drag) selection.forget();
          endHierarchyDrag(session, nativeEvent);
        }}
        onPointerCancel={({ nativeEvent }) => {
          // The last argument tells both that the browser took the pointer away, so that this
          // isn't handled as an ordinary release.
          gestures.release(nativeEvent, true);
          endHierarchyDrag(session, nativeEvent, true);
        }}
        onContextMenu={(event) => event.preventDefault()}
        onKeyDown={(event) => hearKey(session, gestures, event)}
        onKeyUp={(event) => hearKeyUp(session, gestures, event)}
        onBlur={() => {
          // Once the focus is elsewhere, the release of the space bar may never be heard here, and
          // the map would go on as if it were held. React's blur bubbles, so a change of focus
          // between nodes clears it too.
          gestures.isSpaceHeld = false;
        }}
      >
        <MapWorld snapshot={snapshot} title={props.title} />
        <LassoOverlay />
        <DropOverlay />
        <Overlays snapshot={snapshot} title={props.title} />
      </div>
    </SurfaceContext.Provider>
  );
}

/** Keys are the map's while one of its nodes, or the map itself, has the focus. */
function isMapKey({ target, currentTarget }: KeyboardEvent<HTMLElement>): boolean {
  // The target itself must be the node. A button or a text field inside a node doesn't match and
  // keeps its keys.
  return target === currentTarget || (target instanceof HTMLElement && target.matches("[data-mindmap-node-id]"));
}

function hearKey(session: SurfaceSession, gestures: FrameGestures, event: KeyboardEvent<HTMLElement>): void {
  // Keys that a child has dealt with, or that belong to a character still being composed, are not
  // commands.
  if (event.defaultPrevented || event.nativeEvent.isComposing) return;
  if (!isMapKey(event)) {
    // True for anything outside a text editor. From there undo, redo and Escape still reach the
    // map, while an editor keeps these keys to itself.
    const isInToolbar = event.target instanceof Element && !event.target.closest(".cm-editor");
    const isUndo = (event.ctrlKey || event.metaKey) && /^[zy]$/.test(commandKey(event));
    if (!isInToolbar || !(isUndo || event.key === "Escape")) return;
    event.preventDefault();
    event.stopPropagation();
    if (isUndo) runSurfaceKey(session, gestures, event.nativeEvent);
    else session.focusNode();
    return;
  }
  const isSpace = event.key === " ";
  // A held key sends repeated events. If those reset hasPannedWithSpace too, a pan would be
  // forgotten and the release would fold the node.
  if (isSpace && !event.repeat) {
    gestures.isSpaceHeld = true;
    gestures.hasPannedWithSpace = false;
  }
  // Space is kept from scrolling the page, repeats included. Other keys are stopped only if
  // runSurfaceKey made use of them; the rest go on to whatever surrounds the surface.
  if (isSpace || runSurfaceKey(session, gestures, event.nativeEvent)) {
    event.preventDefault();
    event.stopPropagation();
  }
}

/** The space bar alone folds; together with a drag it moved the map. */
function hearKeyUp(session: SurfaceSession, gestures: FrameGestures, event: KeyboardEvent<HTMLElement>): void {
  // If the focus left in between, the flag is already cleared and the release folds nothing.
  if (event.key !== " " || !gestures.isSpaceHeld) return;
  gestures.isSpaceHeld = false;
  if (gestures.hasPannedWithSpace || !isMapKey(event)) return;
  session.controller.toggleCollapse();
}

interface OverlaysProps {
  readonly snapshot: MindmapControllerSnapshot;
  readonly title: string;
}

/** What floats over the map. */
function Overlays({ snapshot, title }: OverlaysProps) {
  const { session } = useSurface();
  const { controller, props } = session;
  const selectMode = useSurfaceState(session, "selectMode");
  const lasso = useSurfaceState(session, "lasso");
  const drag = useSurfaceState(session, "drag");
  const edit = useSurfaceState(session, "edit");
  const notice = useSurfaceState(session, "notice");
  const frame = useSurfaceState(session, "frame");
  // The palette below is keyed by this node's id, so selecting another node mounts a new palette
  // and no state is carried over.
  const selected = session.selected;
  const isSeveral = snapshot.selectionIds.length > 1;
  // Neither the palette nor the bulk actions show during a lasso, a drag or an edit.
  const isBusy = Boolean(lasso || drag || edit || snapshot.blockEdit);
  const { focus } = snapshot;
  // For a path of A, B and C this is B's id, one step out. A path with a single entry gives null.
  const parent = focus?.path.at(-2)?.id ?? null;
  const showBranch = (id: string | null) => {
    controller.focus(id);
    session.focusSoon();
  };
  return (
    <>
      {selected && !isSeveral && !isBusy && <NodePalette key={selected.id} node={selected} />}
      {isSeveral && !isBusy && <BulkActions snapshot={snapshot} />}
      {focus && (
        <MindmapFocusBar
          focus={focus}
          title={title}
          onFocus={showBranch}
          onFocusOut={() => showBranch(parent)}
          onPointerDown={(event) => event.stopPropagation()}
        />
      )}
      <div className="canvas-mindmap-corner">
        <MapDisplayToolbar
          showAllText={snapshot.showAllText}
          connector={snapshot.connector}
          disabled={!props.capabilities.layoutWritable}
          selectMode={selectMode}
          onSelectMode={(on) => session.store.set({ selectMode: on })}
          onShowAllText={(on) => session.report(controller.setShowAllText(on))}
          onConnector={(connector) => session.report(controller.setConnector(connector))}
        />
      </div>
      <ZoomControls
        viewport={session.viewport}
        onZoom={(factor) => session.viewport.zoomAt({ x: frame.width / 2, y: frame.height / 2 }, factor)}
        onFit={() => session.fit()}
      />
      <Overview snapshot={snapshot} />
      <div className="canvas-mindmap-notice" role="status">
        {notice || (snapshot.source.status === "too-large" && "This note is too long for a mind map.")}
      </div>
    </>
  );
}

function Overview({ snapshot }: { readonly snapshot: MindmapControllerSnapshot }) {
  const { session } = useSurface();
  // Subscribed to here and not in Overlays, so panning and zooming redraw the minimap without the
  // toolbars.
  const viewport = useSyncExternalStore(session.viewport.subscribe, session.viewport.get);
  const frame = useSurfaceState(session, "frame");
  const { nodes } = snapshot.model;
  // Holds the last list whose places differed. While nodes stand the same, the minimap gets the
  // identical array, even if their labels have changed.
  const placed = useRef(nodes);
  // Typing seldom moves anything, and a thousand small rectangles take their time.
  if (!isSameList(placed.current, nodes, standsTheSame)) placed.current = nodes;
  return (
    <MindmapMinimap
      nodes={placed.current}
      viewport={viewport}
      frameSize={frame}
      outerZoom={session.outerZoom}
      onViewportChange={(next) => session.viewport.move(next)}
    />
  );
}
