/*
 * Turns the controller's state, the tracked note and the stored view state into one frozen
 * snapshot. A build finds the path to the focused heading, draws the map or reuses the last
 * drawing, and may then correct the selection before it reads the state for the snapshot. The last
 * drawing is kept between builds, both to be reused and to give the next layout its predecessor. A
 * change of selection or viewport alone thus gives a new snapshot around the same model.
 */
import { jsonEqual } from "../../../shared/json/values";
import { normalizeMindmapLayout } from "../../records/canvas/mindmap-state";
import type { MindmapControllerOptions, MindmapControllerSnapshot, MindmapFocus } from "../contracts/controller";
import { MINDMAP_ROOT_ID, PREVIEW_PREFIX } from "../contracts/ids";
import type { MindmapControllerInternals, MindmapControllerState } from "../contracts/internals";
import type { MindmapDisplayModel, MindmapLayout, MindmapLayoutNode } from "../contracts/layout";
import type { MindmapHeadingRecord } from "../contracts/source";
import type { MindmapTextBlock } from "../contracts/text-blocks";
import type { MindmapViewState } from "../contracts/view-state";
import { layoutMindmap } from "../layout/layout-mindmap";
import { buildDisplay } from "./display";
import type { TrackedNote } from "./tracked-note";

/** A note without headings shows its text, unless it is longer than this: thousands of paragraphs are no map. */
const MAX_SHOWN_TEXT = 20_000;

/** What a drawing of the map depends on. Many changes, such as another selection, leave it as it was. */
interface Drawing {
  /**
   * Compared one by one, by identity and position. A set or map in the state must therefore be
   * replaced, not changed in place, or the map keeps its old drawing.
   */
  readonly inputs: readonly unknown[];
  readonly viewState: MindmapViewState;
  readonly display: MindmapDisplayModel;
  readonly model: MindmapLayout;
}

/** Makes the snapshots of a map, and draws it anew only when something on it has changed. */
export class SnapshotBuilder {
  private drawing: Drawing | null = null;

  constructor(private readonly options: MindmapControllerOptions) {}

  build(map: MindmapControllerInternals, note: TrackedNote): MindmapControllerSnapshot {
    const { projection, historyPort, layoutPort } = this.options;
    const viewState = layoutPort.getCurrent();
    const { connector = "curved", showAllText = false } = normalizeMindmapLayout(viewState.layout);
    const path = focusPath(map, note);
    const { display, model } = this.draw(map, note, viewState, path, showAllText);
    const { focusId, selectedId } = map.state;
    // While a heading is in focus, a selected node that the model doesn't show gives way to that
    // heading. Preview ids are left alone, since a block of text may be selected without being
    // drawn.
    if (focusId && selectedId && !selectedId.startsWith(PREVIEW_PREFIX) && !model.nodes.some(isNode(selectedId))) {
      map.setState({ selectedId: focusId });
    }
    // Read again after the correction above, so that the snapshot carries the new selection.
    const { state } = map;
    return Object.freeze({
      source: note.source,
      identity: note.identity,
      display,
      model,
      selectedId: state.selectedId,
      selectionIds: state.selectionIds,
      focus: path.length > 0 ? focusOf(map, path) : null,
      showBlocks: viewState.showBlocks === true,
      showAllText,
      connector,
      collapsedIds: state.collapsedIds,
      stackedIds: state.stackedIds,
      expandedTextIds: state.expandedTextIds,
      measuredSizes: state.measuredSizes,
      previewPositions: state.previewPositions,
      labelEdit: state.labelEdit,
      blockEdit: state.blockEdit && blockEditView(state.blockEdit),
      pending: state.pending,
      error: state.error,
      persistence: historyPort.bodyHistory.getAvailability().persistence,
      capabilities: Object.freeze({
        noteWritable: projection.getCurrent().capabilities.replace,
        layoutWritable: layoutPort.isWritable?.() ?? true,
      }),
      history: historyPort.journal.getAvailability(),
      viewport: state.viewport,
    });
  }

  private draw(
    map: MindmapControllerInternals,
    note: TrackedNote,
    viewState: MindmapViewState,
    path: readonly MindmapHeadingRecord[],
    showAllText: boolean,
  ): Drawing {
    const { state } = map;
    const title = this.options.metadataPort.getTitle();
    const inputs = [
      note.source,
      title,
      state.focusId,
      state.collapsedIds,
      state.stackedIds,
      state.expandedTextIds,
      state.measuredSizes,
      state.previewPositions,
      state.blockEdit?.id,
      state.blockEdit?.session,
    ];
    const last = this.drawing;
    // Layout and overrides are compared by content, so a new view state object with equal values
    // still reuses the drawing. The path and showAllText need no input of their own: they follow
    // from the source, the focus and the layout. Of a block edit only id and session count, so a
    // change of its text or caret alone draws nothing anew.
    const isSame =
      last?.inputs.every((input, index) => input === inputs[index]) &&
      jsonEqual(last.viewState.layout, viewState.layout) &&
      jsonEqual(last.viewState.overrides, viewState.overrides);
    if (last && isSame) return last;

    const { displayIds } = note.identity;
    // Showing all text opens the headings for this drawing only; the state keeps its own set for
    // when the option is turned off.
    const stackedIds = showAllText ? new Set(displayIds.values()) : state.stackedIds;
    // A copy, because folds on the way to the focused heading, its own included, are opened just
    // for this drawing. They stay in the state and apply again once the focus is gone.
    const collapsedIds = new Set(state.collapsedIds);
    for (const heading of path) collapsedIds.delete(map.displayIdOf(heading));
    const blocks = visibleBlocks(map, note, stackedIds, showAllText);
    const display = buildDisplay({ source: note.source, blocks, collapsedIds, state, showAllText });
    const model = layoutMindmap(note.source, viewState, {
      previous: last?.model ?? null,
      title,
      measuredSizes: state.measuredSizes,
      collapsedIds,
      stackedIds,
      showsAllText: showAllText,
      focusId: state.focusId,
      displayIds,
      // Without text there is nothing to choose from: all headings are shown that no fold hides.
      ...(display.previews.length > 0 && { displayRecords: display.records }),
      temporaryOverrides: state.previewPositions,
    });
    // Stored after the layout is done, so an error on the way leaves the former drawing in place.
    this.drawing = { inputs, viewState, display, model };
    return this.drawing;
  }
}

/** From the topmost heading down to the one in focus; empty without one. */
function focusPath(map: MindmapControllerInternals, note: TrackedNote): readonly MindmapHeadingRecord[] {
  const focused = map.resolveHeading(map.state.focusId);
  const path: MindmapHeadingRecord[] = [];
  let heading = focused?.kind === "heading" ? focused.heading : undefined;
  while (heading) {
    path.unshift(heading);
    // Parents are found by their index in the same source. With A at index 0, B below it at 1 and
    // C below B at 2, a focus on C collects C, B, A and gives the path A, B, C.
    heading = heading.parentIndex === null ? undefined : note.source.headings[heading.parentIndex];
  }
  return path;
}

/**
 * The path must not be empty, as its last step is taken for the focused heading; the caller checks
 * this.
 */
function focusOf(map: MindmapControllerInternals, path: readonly MindmapHeadingRecord[]): MindmapFocus {
  const steps = path.map((heading) =>
    Object.freeze({ id: map.displayIdOf(heading), label: heading.text || "Untitled heading" }),
  );
  return Object.freeze({ id: steps.at(-1)!.id, path: Object.freeze(steps) });
}

/** The blocks of the headings that show their text, as far as they are unfolded. */
function visibleBlocks(
  map: MindmapControllerInternals,
  note: TrackedNote,
  stackedIds: ReadonlySet<string>,
  showAllText: boolean,
): readonly MindmapTextBlock[] {
  const { displayIds } = note.identity;
  const shown = new Set<string>();
  if (stackedIds.size > 0) {
    // The state names headings by display id, while blocks name them by key, so the ids are
    // translated here.
    for (const { key } of note.source.headings) if (stackedIds.has(displayIds.get(key) ?? key)) shown.add(key);
  }
  const { headings, content } = note.source;
  // A note without headings and with exactly 20,000 characters still shows its text; with one more
  // it does so only if all text is shown.
  if (showAllText || (headings.length === 0 && content.length <= MAX_SHOWN_TEXT)) shown.add(MINDMAP_ROOT_ID);
  if (shown.size === 0) return [];
  const { expandedTextIds } = map.state;
  // Starts with heading keys and grows while the filter runs. A folded block is shown but not
  // added, so its children are dropped, and theirs in turn. Blocks of headings that were read
  // earlier but aren't shown now drop out the same way.
  const visible = new Set(shown);
  // Each block comes before those that are nested in it.
  return map.withNewBlock(note.getTextBlocks(shown)).filter(({ id, parentId }) => {
    if (!visible.has(parentId)) return false;
    if (showAllText || expandedTextIds.has(id)) visible.add(id);
    return true;
  });
}

/** What others see of an edit. */
export function blockEditView({
  id,
  text,
  created,
  session,
  caret,
  multiline,
}: NonNullable<MindmapControllerState["blockEdit"]>) {
  // A frozen copy of these fields; whatever else the edit holds stays inside the controller.
  return Object.freeze({ id, text, created, session, caret, multiline });
}

function isNode(id: string): (node: MindmapLayoutNode) => boolean {
  return (node) => node.id === id;
}
