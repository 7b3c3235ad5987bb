/*
 * Covers what can be done with a map without editing it: selecting, focusing, moving between
 * nodes, taking in viewport and sizes, stepping through the history and finding a node's place in
 * the text. Changes go into the state first and are then published, so listeners get a snapshot
 * that has them. Moves go by the nodes of the latest snapshot, whereas text places are checked
 * against a fresh capture, because the note may have changed since it was drawn.
 */
import type {
  MindmapArrow,
  MindmapCommandResult,
  MindmapTextTarget,
  MindmapViewOperations,
} from "../contracts/controller";
import type { MindmapHistoryResult } from "../contracts/history";
import { MINDMAP_ROOT_ID } from "../contracts/ids";
import type { MindmapControllerInternals } from "../contracts/internals";
import type { MindmapLayoutNode, MindmapTextNode } from "../contracts/layout";
import { arrowTarget, verticalTarget } from "../layout/navigation";
import { commandResult, endSession } from "./commands";

/** Looking at the map and moving through it. */
export function viewOperations(map: MindmapControllerInternals): MindmapViewOperations {
  const selectAndTell = (id: string | null) => {
    map.setState({ selectedId: id });
    map.publish();
    return commandResult("applied", { id });
  };

  return {
    getSnapshot: () => map.getLatest(),
    subscribe(listener, { emitCurrent = false } = {}) {
      const stop = map.listen(listener);
      // Only the new listener is called, and only after it is registered.
      if (emitCurrent) listener(map.getLatest());
      return stop;
    },

    select(id) {
      return id === map.state.selectedId ? commandResult("noop", { id, reason: "no-change" }) : selectAndTell(id);
    },
    selectMany(ids) {
      // Repeated ids are dropped and the first order is kept: a, b, a becomes a, b. Unlike a
      // single selection, the same ids again are still published.
      const selectionIds = Object.freeze([...new Set(ids)]);
      map.setState({ selectionIds });
      map.publish();
      return commandResult("applied");
    },

    focus(id = map.state.selectedId) {
      const { focusId } = map.state;
      // Null leaves the focus. This also happens when the id is left out and nothing is selected,
      // as the default is then null.
      const resolved = id === null ? ({ kind: "root" } as const) : map.resolveHeading(id);
      if (!resolved) return commandResult("noop", { reason: "not-heading" });
      if (resolved.kind === "root") {
        if (focusId === null) return commandResult("noop", { reason: "not-focused" });
        map.setState({ focusId: null, selectedId: MINDMAP_ROOT_ID });
      } else {
        // Compared by display id, because a heading may be named in other ways too.
        const displayId = map.displayIdOf(resolved.heading);
        if (displayId === focusId) return commandResult("noop", { reason: "already-focused" });
        map.setState({ focusId: displayId, selectedId: displayId });
      }
      map.publish();
      map.scheduleFoldSave();
      return commandResult("applied", { id: map.state.focusId });
    },
    moveFocus(direction, id = map.state.selectedId) {
      const { nodes } = map.getLatest().model;
      const node = nodes.find((one) => one.id === id);
      // A selected id that isn't drawn, such as one inside a fold, has no neighbours to move to.
      if (!node) return commandResult("noop", { reason: "no-selection" });
      const target = neighbourOf(nodes, node, direction);
      return target ? selectAndTell(target.id) : commandResult("noop", { reason: "no-target" });
    },

    openText(node) {
      const found = findTextTarget(map, node);
      // Refusals are strings and targets are objects. The root's empty target is therefore a
      // success, though it names no line.
      if (typeof found !== "string") return commandResult("applied", { target: found });
      if (found === "stale-preview") {
        map.notify({ level: "info", reason: found, message: "Preview changed; try again." });
      }
      return commandResult("failed", { reason: found });
    },

    updateViewport(viewport) {
      map.setState({ viewport });
      map.publish();
      return commandResult("applied");
    },
    setMeasuredSizes(sizes) {
      const { measuredSizes } = map.state;
      // A new map, because drawing compares sizes by identity and would miss a change made in
      // place.
      const next = new Map(measuredSizes);
      let hasChanged = false;
      for (const [id, size] of sizes) {
        const known = next.get(id);
        const { width, height, textWidth } = size;
        if (known?.width === width && known.height === height && known.textWidth === textWidth) continue;
        next.set(id, size);
        hasChanged = true;
      }
      // Sizes are measured on what was drawn, so publishing equal ones could set off drawing and
      // measuring without end.
      if (!hasChanged) return commandResult("noop", { reason: "no-change" });
      map.setState({ measuredSizes: next });
      map.publish();
      return commandResult("applied");
    },

    undo: () => stepHistory(map, "undo"),
    redo: () => stepHistory(map, "redo"),
    dispose: () => map.end(),
  };
}

function stepHistory(map: MindmapControllerInternals, direction: "undo" | "redo"): MindmapCommandResult {
  if (map.isDisposed()) return commandResult("noop", { reason: "empty" });
  if (map.state.pending) return commandResult("ignored", { reason: "pending" });
  // Must be read before the session is closed, which may take the edit out of the state.
  const isNew = (map.state.labelEdit ?? map.state.blockEdit)?.created ?? false;
  const lengthOf = () => map.capture()?.text.length ?? 0;
  // A shorter text after closing shows that the new, empty item has gone. If 40 characters become
  // 37, the undo is already done, and going on to the journal would take back an earlier step as
  // well.
  const before = lengthOf();
  // A step that is still being written can't be undone, and the history would forget it for good.
  const unclosed = endSession(map);
  if (unclosed) return unclosed;
  // What was made and left empty went with its edit: that is what undo was to take back.
  if (direction === "undo" && isNew && lengthOf() < before) return commandResult("applied");
  const stepped = map.options.historyPort.journal[direction]();
  map.publish();
  const { commandId, reason, error } = stepped;
  // A status missing from the table counts as a failure.
  return commandResult(STEP_STATUS[stepped.status] ?? "failed", {
    ...(commandId && { commandId }),
    ...(reason && { reason }),
    ...(error !== undefined && { error }),
  });
}

const STEP_STATUS: Partial<Record<MindmapHistoryResult["status"], MindmapCommandResult["status"]>> = {
  applied: "applied",
  unavailable: "noop",
};

function neighbourOf(
  nodes: readonly MindmapLayoutNode[],
  node: MindmapLayoutNode,
  direction: MindmapArrow,
): MindmapLayoutNode | null {
  const parent = nodes.find(({ id }) => id === node.parentId) ?? null;
  // A node without a parent gets no siblings, since null never matches here; stepping to the next
  // or previous one then finds nothing.
  const childrenOf = (id: string | null) => nodes.filter(({ parentId }) => parentId !== null && parentId === id);
  switch (direction) {
    case "left":
    case "right": {
      const target = arrowTarget(nodes, node, direction);
      // The answer may be a word instead of a node: "parent" and "child" are looked up here, and a
      // child means the first in the model's order.
      if (target === "parent") return parent;
      return target === "child" ? (childrenOf(node.id)[0] ?? null) : target;
    }
    case "up":
    case "down":
      return verticalTarget(nodes, node, direction);
    default: {
      const siblings = childrenOf(node.parentId);
      // There is no wrapping round: before the first sibling the index is -1, after the last it is
      // the length, and both give null. The search is by identity, so the node must come from this
      // same list.
      return siblings[siblings.indexOf(node) + (direction === "next" ? 1 : -1)] ?? null;
    }
  }
}

type Refusal = "stale-revision" | "stale-heading" | "stale-preview" | "unsupported-navigation";

/** Where a node stands in the text, or why that can't be told. */
function findTextTarget(map: MindmapControllerInternals, node: MindmapLayoutNode | null): MindmapTextTarget | Refusal {
  const capture = map.capture();
  if (!capture || !node) return "stale-revision";
  if (node.kind === "root") return {};
  if (node.kind === "heading") {
    const resolved = map.resolveHeading(node);
    if (resolved?.kind !== "heading") return "stale-heading";
    const { lineStart, anchor } = resolved.heading;
    if (lineStart !== node.lineStart && anchor.id === null) return "stale-heading";
    return { lineNumber: lineStart, highlightLine: true };
  }
  return findBlockTarget(capture.text, node);
}

function findBlockTarget(text: string, node: MindmapTextNode): MindmapTextTarget | Refusal {
  const range = node.displayRange ?? node.sourceRange;
  // Without a range the line to open is all there is to go by, and its text can't be checked.
  if (!range)
    return node.openLine === null ? "unsupported-navigation" : { lineNumber: node.openLine, highlightLine: true };
  const { from, to } = range;
  // Checked before slicing, since a slice would quietly cut a range that is too long and count a
  // negative start from the end.
  if (from < 0 || to < from || to > text.length) return "stale-preview";
  if (node.previewSourceText && node.previewSourceText !== text.slice(from, to)) return "stale-preview";
  return { lineNumber: text.slice(0, from).split("\n").length - 1, highlightLine: true };
}
