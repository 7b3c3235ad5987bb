/*
 * Handles the part of the map that is kept in the view state: positions, folds and drawing
 * settings. A drag first lives as a preview in the controller's state; commitPosition then secures
 * an anchor for the heading and stores the point under that anchor's id. Positions, resets and
 * display settings all pass through commitLayoutState, which saves by way of the layout port and
 * enters the change in the journal. While a save is under way the pending state is set, and
 * settling clears it.
 */
import { isPlainObject, jsonEqual } from "../../../shared/json/values";
import type { MindmapCommandResult, MindmapPositionOperations } from "../contracts/controller";
import { ANCHOR_PREFIX } from "../contracts/ids";
import type { MindmapControllerInternals, PositionSteps } from "../contracts/internals";
import type { MindmapPoint } from "../contracts/layout";
import type { MindmapViewState } from "../contracts/view-state";
import { resetMindmapOverrides } from "../layout/overrides";
import { ensureAnchorFor } from "./anchors";
import { commandResult, endSession } from "./commands";
import { createFoldSaving, foldOperations } from "./folds";

const NOT_SAVED = "Position could not be saved.";

/** Where headings stand, what is folded, and how the map is drawn. */
export function positionOperations(map: MindmapControllerInternals): MindmapPositionOperations & PositionSteps {
  // Numbers the layout commands of this map, as in "mindmap:1". A command that turns out to change
  // nothing uses up a number too.
  let counter = 0;
  const commit = (label: string, kind: string, patch: MindmapViewState, onCommitted?: () => void) => {
    counter += 1;
    return commitLayoutState(map, patch, {
      id: `mindmap:${counter}`,
      label,
      kind,
      ...(onCommitted && { onCommitted }),
    });
  };

  return {
    ensureAnchorFor: (reference) => ensureAnchorFor(map, reference),
    scheduleFoldSave: createFoldSaving(map),
    ...foldOperations(map),

    previewPosition(id, position) {
      if (id === null || !position) return map.clearPreviewPosition(id);
      const point = { x: Number(position.x), y: Number(position.y) };
      // The map is copied, so a state handed out earlier keeps its own previews.
      map.setState({ previewPositions: new Map(map.state.previewPositions).set(id, point) });
      map.publish();
      return commandResult("applied", { id });
    },
    clearPreviewPosition(id) {
      if (!dropPreview(map, id)) return commandResult("noop", { reason: "no-change" });
      map.publish();
      return commandResult("applied", { id });
    },

    // With no position given, the preview of that heading is what gets saved.
    async commitPosition(id = map.state.selectedId, position = map.state.previewPositions.get(id ?? "")) {
      if (map.state.pending) return commandResult("ignored", { reason: "pending" });
      const isWritable = map.options.layoutPort.isWritable?.() ?? true;
      // A drag that can't be saved must not stay on screen, so a result that is not ok also drops
      // the preview.
      const give = (result: MindmapCommandResult) => {
        if (!result.ok && dropPreview(map, id)) map.publish();
        return result;
      };
      if (!isWritable) return give(commandResult("failed", { reason: "layout-read-only" }));
      if (id === null || !position) return give(commandResult("noop", { reason: "no-change" }));
      // Set before the first wait, so that a second call in the meantime is ignored.
      map.setState({ pending: "position", error: null });
      map.publish();

      // Overrides are keyed by anchor id, so a heading without an anchor needs one before its
      // position can be kept.
      const anchored = await map.ensureAnchorFor(id);
      if (map.isDisposed()) return commandResult("failed", { reason: "released" });
      if ("reason" in anchored) {
        const { reason, error } = anchored;
        map.setState({ error: error ?? new Error(NOT_SAVED) });
        dropPreview(map, id);
        map.publish();
        return commandResult("failed", { reason, ...(error !== undefined && { error }) });
      }
      const { anchorId } = anchored;
      // The heading has another name since it has an anchor.
      const anchoredId = ANCHOR_PREFIX + anchorId;
      // The copy is needed twice over: the port's own object stays unchanged, and the patch
      // replaces overrides as a whole, so the other headings' positions must be in it.
      const overrides = { ...map.options.layoutPort.getCurrent().overrides };
      const point: MindmapPoint = { x: Number(position.x), y: Number(position.y) };
      // Defines an own property whatever the id is; a plain assignment with an id like "__proto__"
      // would set the prototype instead.
      Object.defineProperty(overrides, anchorId, {
        value: point,
        configurable: true,
        enumerable: true,
        writable: true,
      });
      // The callback runs before the final publish, so the preview disappears and the selection
      // changes in the same update that shows the saved position. The preview may be stored under
      // the old id or the anchored one, so both are dropped.
      const result = await commit("Move heading", "position", { overrides }, () => {
        dropPreview(map, id);
        dropPreview(map, anchoredId);
        map.setState({ selectedId: anchoredId });
      });
      if (!result.ok && (dropPreview(map, anchoredId) || dropPreview(map, id))) map.publish();
      return result;
    },
    resetPosition(scope = "subtree", id = map.state.selectedId) {
      const capture = map.capture();
      const resolved = map.resolveHeading(id);
      const heading = resolved?.kind === "heading" ? resolved.heading : null;
      // Below the centre is the whole map.
      const reach = scope === "subtree" && resolved?.kind === "root" ? "all" : scope;
      // Without a capture there is nothing to arrange, and the empty change ends as a noop.
      const change = capture
        ? resetMindmapOverrides(capture.source, map.options.layoutPort.getCurrent(), heading, reach)
        : {};
      if (!change.overrides) return commandResult("noop", { reason: "no-change" });
      return commit(RESET_LABELS[reach], "reset", change);
    },

    setConnector: (connector) => commit("Connector style", "display", { layout: { connector } }),
    setShowAllText: (showAllText) =>
      commit(showAllText ? "Show all text" : "Hide all text", "display", { layout: { showAllText } }),
  };
}

const RESET_LABELS = {
  all: "Auto-arrange all",
  position: "Reset position",
  subtree: "Auto-arrange subtree",
} as const;

/**
 * Tells whether there was a preview to remove, so that callers publish just when something
 * changed.
 */
function dropPreview(map: MindmapControllerInternals, id: string | null): boolean {
  const { previewPositions } = map.state;
  if (id === null || !previewPositions.has(id)) return false;
  const next = new Map(previewPositions);
  next.delete(id);
  map.setState({ previewPositions: next });
  return true;
}

interface LayoutCommand {
  readonly id: string;
  readonly label: string;
  readonly kind: string;
  readonly onCommitted?: () => void;
}

/** Writes a change of the view state through the host, and records it once it is kept. */
async function commitLayoutState(
  map: MindmapControllerInternals,
  patch: MindmapViewState,
  { id, label, kind, onCommitted }: LayoutCommand,
): Promise<MindmapCommandResult> {
  const { layoutPort, historyPort } = map.options;
  // Ends a command in one place: clears pending, sets or clears the error, and publishes.
  const settle = (result: MindmapCommandResult, error: unknown = null) => {
    map.setState({ pending: null, error });
    map.publish();
    return result;
  };
  // An open editing session is ended first; if that fails, its result is returned and the layout
  // stays as it was.
  const unclosed = endSession(map);
  if (unclosed) return settle(unclosed);
  const before = layoutPort.getCurrent();
  // Fields of the patch replace those of the state, except layout, which is merged one level deep:
  // { connector } leaves showAllText as it was.
  const wanted: MindmapViewState = {
    ...before,
    ...patch,
    ...(patch.layout && { layout: { ...before.layout, ...patch.layout } }),
  };
  if (jsonEqual(wanted, before)) return settle(commandResult("noop", { reason: "no-change" }));
  if (layoutPort.isWritable?.() === false) return settle(commandResult("failed", { reason: "layout-read-only" }));
  map.setState({ pending: "layout", error: null });
  map.publish();
  try {
    const answer = await layoutPort.update(wanted);
    // The host can refuse with false or with an object whose ok is false; any other answer counts
    // as kept, undefined included. Throwing sends a refusal down the same path as a rejected
    // update.
    if (answer === false || (isPlainObject(answer) && answer["ok"] === false)) throw new Error(NOT_SAVED);
    // The layout is saved by now, but a released map records nothing and publishes nothing.
    if (map.isDisposed()) return commandResult("committed", { commandId: id });
    // What the host has kept, in its own form: undo compares with it. Other fields may have changed meanwhile.
    const after = layoutPort.getCurrent();
    // The paths name the top-level fields that the patch touched, such as "overrides" for a
    // position or "layout" for a connector.
    historyPort.journal.recordLayout({ id, label, kind, before, after, paths: Object.keys(patch) });
  } catch (error) {
    return settle(commandResult("failed", { reason: "layout-write-failed", error }), error);
  }
  // Reached only after the change is saved and recorded, and before settle publishes.
  onCommitted?.();
  return settle(commandResult("committed", { commandId: id }));
}
