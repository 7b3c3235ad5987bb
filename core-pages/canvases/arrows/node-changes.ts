/*
 * Locks and removes nodes, takes new sizes from mind maps and texts, and resizes selected texts
 * together. Changes go through `editor.edit` as functions from the old list to the new one, and
 * nodes that needn't change are handed back as they are. Only the resizing of texts keeps state
 * between calls: from its start until just after the release, its steps and the heights that texts
 * report are applied without a save, and one save follows for all.
 */
import { countOf } from "../../../shared/count-of";
import { isPlainObject, jsonEqual } from "../../../shared/json/values";
import { showToast } from "../../../ui/kit/toast";
import { ANNOTATION_NODE, ARROW_NODE, MINDMAP_NODE, minimumSizeForType } from "../../../ui/records/canvas/constants";
import { isCanvasNodeLocked } from "../../../ui/records/canvas/normalize";
import type { CanvasRect } from "../../../ui/records/canvas/types";
import type { ArrowOperations, CanvasEditorInternals } from "../contracts/editor";
import type { AnnotationChange, AnnotationResize, CanvasBoardNode } from "../contracts/node-data";
import { detachArrowsFromRemoved } from "../editor/arrow-nodes";
import { flowNodeToCanvasNode, placeFlowNode } from "../editor/node-forms";
import { removeFrameChildren, removePileMembers, withProps } from "../editor/node-operations";
import { keepFocusOnBoard } from "../gestures/keep-focus";
import { type AnnotationControl, resizeAnnotation } from "../palettes/annotation-size";

type OwnOperations = Pick<
  ArrowOperations,
  | "onToggleLock"
  | "onMindmapContainerChange"
  | "onAnnotationChange"
  | "onAnnotationResizeStart"
  | "onAnnotationResize"
  | "removeCanvasNode"
  | "removeCanvasNodes"
>;

/** Locks, sizes and removal of nodes. */
export function nodeChangeOperations(editor: CanvasEditorInternals): OwnOperations {
  // Shared by the annotation operations below, so a reported change knows whether a resize is
  // going on.
  const resizing = new AnnotationResizing(editor);
  const removeCanvasNodes = (ids: readonly string[]) => {
    if (editor.isReadOnly()) return;
    // Ids that are not on the board drop out here.
    const known = ids.flatMap((id) => editor.node(id) ?? []);
    const removed = new Set(known.filter((node) => !isCanvasNodeLocked(node.data)).map(({ id }) => id));
    const locked = known.length - removed.size;
    if (locked > 0) showToast({ message: `${countOf(locked, "locked card was", "locked cards were")} left in place.` });
    // With only locked or unknown nodes there is no edit, though the message about locked ones has
    // been shown.
    if (removed.size === 0) return;
    editor.edit(
      (nodes) => {
        // Arrows are detached while the removed cards are still in the list, so an arrow's end can
        // stay where the card held it. Filtering first would take those cards away before they are
        // looked at.
        const left = detachArrowsFromRemoved(nodes, removed).filter(({ id }) => !removed.has(id));
        return removePileMembers(removeFrameChildren(left, removed), removed);
      },
      { allowEmpty: true },
    );
    keepFocusOnBoard(editor);
  };
  return {
    removeCanvasNodes,
    removeCanvasNode: (id) => removeCanvasNodes([id]),

    onToggleLock(ids) {
      // Arrows can't be locked. A selection of arrows alone changes nothing.
      const nodes = ids.flatMap((id) => editor.node(id) ?? []).filter(({ type }) => type !== ARROW_NODE);
      if (nodes.length === 0) return;
      // One unlocked node is enough to lock them all. They are freed only when each is locked
      // already.
      const locks = nodes.some((node) => !isCanvasNodeLocked(node.data));
      const listed = new Set(nodes.map(({ id }) => id));
      editor.edit((all) =>
        all.map((node) => {
          // Nodes outside the list, and those already in the wanted state, stay the same objects.
          if (!listed.has(node.id) || isCanvasNodeLocked(node.data) === locks) return node;
          // The key is taken out either way and put back only for locking, so a freed node has no
          // `locked` at all instead of a false one.
          const { locked: _, ...props } = node.data.props;
          return withProps(node, locks ? { ...props, locked: true } : props);
        }),
      );
    },

    onMindmapContainerChange(nodeId, { viewport, ...size }) {
      const node = editor.node(nodeId);
      // False tells the caller that nothing was taken over, neither size nor viewport.
      if (!node || !showsMap(node) || isCanvasNodeLocked(node.data) || editor.isReadOnly()) return false;
      const minimum = minimumSizeForType(MINDMAP_NODE);
      // A missing or non-finite size keeps the present one. The minimum is that of a mind map,
      // also for a card that was unfolded to one, which is why `node.type` is passed and not a
      // fixed type.
      editor.edit(
        (nodes) =>
          changeNode(nodes, nodeId, node.type, (now, rect) =>
            placeFlowNode(now, {
              width: Math.max(minimum.width, wholeOr(size.width, rect.width)),
              height: Math.max(minimum.height, wholeOr(size.height, rect.height)),
            }),
          ),
        { smartBindings: true },
      );
      // The viewport isn't part of the edit and goes through the node's own callback.
      if (viewport) node.data.onMindmapViewportChange(nodeId, viewport);
      return true;
    },

    // A text that is being resized tells its height after each step.
    onAnnotationChange: (nodeId, change) => changeAnnotation(editor, nodeId, change, !resizing.isActive()),
    onAnnotationResizeStart: (nodeId, control) => resizing.start(nodeId, control),
    onAnnotationResize: (nodeId, resize) => resizing.resize(nodeId, resize),
  };
}

/** A note lies on the board as a map, or as a card that was unfolded to one. */
function showsMap({ type, data }: CanvasBoardNode): boolean {
  return type === MINDMAP_NODE || isPlainObject(data.props["mindmapState"]);
}

function changeAnnotation(editor: CanvasEditorInternals, nodeId: string, change: AnnotationChange, save = true): void {
  const { x, y, width, height, props } = change;
  // A new height alone doesn't count, so a text that only reports its height leaves the arrows'
  // bindings out of it. The comparison with true turns undefined into false.
  const movesArrows = [x, y, width].some((value) => value !== undefined) || (props && "fontSize" in props) === true;
  editor.edit(
    (nodes) =>
      changeNode(nodes, nodeId, ANNOTATION_NODE, (node, rect) => {
        // What is missing from the change keeps its present value. Width and height are rounded, x
        // and y are not.
        const placed = placeFlowNode(node, {
          x: finiteOr(x, rect.x),
          y: finiteOr(y, rect.y),
          width: wholeOr(width, rect.width),
          height: wholeOr(height, rect.height),
        });
        const merged = { ...node.data.props, ...props };
        // Props that come out equal keep the node's data as it is.
        return jsonEqual(merged, node.data.props) ? placed : withProps(placed, merged);
      }),
    { smartBindings: movesArrows, save },
  );
}

interface AnnotationSnapshot extends CanvasRect {
  readonly fontSize: number;
}

/** Selected texts are resized together: each by as much as the one whose handle is dragged. */
class AnnotationResizing {
  /**
   * Null when no resize is going on. The snapshots hold the state at its start and aren't updated
   * by the steps.
   */
  private record: {
    readonly activeId: string;
    readonly control: string;
    readonly snapshots: ReadonlyMap<string, AnnotationSnapshot>;
  } | null = null;

  constructor(private readonly editor: CanvasEditorInternals) {}

  start(nodeId: string, control: string): void {
    const { editor } = this;
    const selected = editor.selectedIds();
    // A text outside the selection is resized alone, and the selection stays as it is.
    const ids = selected.includes(nodeId) ? selected : [nodeId];
    const snapshots = new Map(
      ids.flatMap((id) => {
        const node = editor.node(id);
        // Cards, arrows and locked texts in the selection are passed over.
        if (node?.type !== ANNOTATION_NODE || isCanvasNodeLocked(node.data)) return [];
        const { x, y, width, height } = flowNodeToCanvasNode(node);
        return [[id, { x, y, width, height, fontSize: Number(node.data.props["fontSize"]) }] as const];
      }),
    );
    const record = { activeId: nodeId, control, snapshots };
    // Kept to compare by identity at the end: if the list is still the same, nothing was resized
    // and nothing needs saving.
    const nodes = editor.nodes();
    this.record = record;
    const listening = new AbortController();
    // Aborting removes both listeners, whichever of the two events came.
    const end = () => {
      listening.abort();
      // The last step of the drag may come after the release. All of them are one change.
      setTimeout(() => {
        // Another resize may have begun before this runs. Its record is a different object and
        // must not be cleared.
        if (this.record === record) this.record = null;
        if (editor.nodes() !== nodes) editor.scheduleSave();
      });
    };
    // Heard on the window in the capture phase, so an element that stops the event can't hide the
    // release.
    window.addEventListener("pointerup", end, { capture: true, signal: listening.signal });
    window.addEventListener("pointercancel", end, { capture: true, signal: listening.signal });
  }

  isActive(): boolean {
    return this.record !== null;
  }

  resize(nodeId: string, { x, y, width, fontSize }: AnnotationResize): void {
    const { record, editor } = this;
    const active = record?.snapshots.get(record.activeId);
    // Without a running resize, or when the held text was locked or isn't an annotation, only this
    // node is changed, and saved as usual.
    if (!record || !active) {
      changeAnnotation(editor, nodeId, { x, y, width, props: { fontSize } });
      return;
    }
    // Measured from the width at the start, not from the last step, so rounding doesn't add up
    // over a long drag.
    const delta = width - active.width;
    editor.edit(
      (nodes) =>
        [...record.snapshots].reduce<readonly CanvasBoardNode[]>(
          (list, [id, snapshot]) =>
            changeNode(list, id, ANNOTATION_NODE, (node) => {
              const { fontSize: size, height, ...rect } = resizedWith(snapshot, record.control, delta);
              // The one that is held measures itself.
              const placed = placeFlowNode(node, id === record.activeId ? rect : { ...rect, height });
              const { props } = node.data;
              return props["fontSize"] === size ? placed : withProps(placed, { ...props, fontSize: size });
            }),
          nodes,
        ),
      { smartBindings: true, save: false },
    );
  }
}

/** An annotation made wider by as much as another one, whose handle is dragged. */
function resizedWith(snapshot: AnnotationSnapshot, control: string, delta: number): AnnotationSnapshot {
  // The width is only proposed: `resizeAnnotation` answers with the place, width and font size for
  // the handle that is held. From 200 with a delta of 30 it is asked for 230.
  const proposed = { width: Math.round(snapshot.width + delta) };
  const { x, y, width, fontSize } = resizeAnnotation(snapshot, control as AnnotationControl, proposed);
  // The height grows with the font: 60 high at size 20 becomes 75 at size 25. With an unchanged
  // font it keeps its rounded value.
  return { x, y, width, height: Math.round((snapshot.height * fontSize) / snapshot.fontSize), fontSize };
}

function changeNode(
  nodes: readonly CanvasBoardNode[],
  id: string,
  type: string,
  change: (node: CanvasBoardNode, rect: CanvasRect) => CanvasBoardNode,
): readonly CanvasBoardNode[] {
  // Id and type must both match. Otherwise the index is -1, `change` isn't called and the same
  // list is returned.
  const index = nodes.findIndex((node) => node.id === id && node.type === type);
  const node = nodes[index];
  const changed = node && change(node, flowNodeToCanvasNode(node));
  return changed && changed !== node ? nodes.with(index, changed) : nodes;
}

function finiteOr(value: number | undefined, fallback: number): number {
  // Keeps fractions, unlike `wholeOr`. A value of 0 is finite and counts as given.
  return typeof value === "number" && Number.isFinite(value) ? value : fallback;
}

function wholeOr(value: number | undefined, fallback: number): number {
  return typeof value === "number" && Number.isFinite(value) ? Math.round(value) : fallback;
}
