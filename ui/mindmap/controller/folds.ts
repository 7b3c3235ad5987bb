/*
 * Folds branches and opens or closes the text under headings, then hands the lasting folds to the
 * fold port. An operation replaces sets in the map's state, publishes, and asks for a save; a
 * refused one returns a noop with its reason and changes nothing. Saving waits for a microtask and
 * reads the state as it is by then. Folds under passing ids are left out of that first save, and
 * are saved once their headings have anchors.
 */
import type { MindmapCommandResult, MindmapPositionOperations } from "../contracts/controller";
import { TRANSIENT_PREFIX } from "../contracts/ids";
import type { MindmapControllerInternals } from "../contracts/internals";
import type { MindmapLayoutNode } from "../contracts/layout";
import { commandResult } from "./commands";
import { withMember } from "./map-state";

type FoldOperations = Pick<MindmapPositionOperations, "toggleCollapse" | "toggleStackText" | "toggleAllText">;

export function foldOperations(map: MindmapControllerInternals): FoldOperations {
  const nodeOf = (id: string | null) => map.getSnapshot().model.nodes.find((node) => node.id === id);
  // Changing the state alone tells nobody: publishing builds the snapshot and calls the listeners.
  const settle = (id: string | null): MindmapCommandResult => {
    map.publish();
    map.scheduleFoldSave();
    return commandResult("applied", { id });
  };

  return {
    toggleCollapse(id = map.state.selectedId) {
      if (id === null) return commandResult("noop", { reason: "no-selection" });
      const node = nodeOf(id);
      if (node?.kind === "block") return map.toggleStackText(id);
      if (!node?.capabilities.collapse || node.kind === "root")
        return commandResult("noop", { reason: "not-collapsible" });
      const isFolded = !map.state.collapsedIds.has(id);
      // A selection inside the branch being folded moves up to the folded node. With B under A and
      // B selected, folding A selects A, and unfolding A later does not bring B back.
      const hidesSelection = isFolded && isBelow(map.getSnapshot().model.nodes, map.state.selectedId, id);
      map.setState({
        collapsedIds: withMember(map.state.collapsedIds, id, isFolded),
        ...(hidesSelection && { selectedId: id }),
      });
      // The result names the selection, which may be another node than the one folded.
      return settle(map.state.selectedId);
    },

    toggleStackText(id = map.state.selectedId) {
      const refusal = refuseText(map, nodeOf(id));
      if (refusal || id === null) return refusal ?? commandResult("noop", { reason: "no-selection" });
      const { expandedTextIds, stackedIds } = map.state;
      // Which blocks are expanded is not among the saved folds, so this publishes without asking
      // for a save.
      if (nodeOf(id)?.kind === "block") {
        map.setState({ expandedTextIds: withMember(expandedTextIds, id, !expandedTextIds.has(id)) });
        map.publish();
        return commandResult("applied", { id });
      }
      map.setState({ stackedIds: withMember(stackedIds, id, !stackedIds.has(id)) });
      return settle(id);
    },

    toggleAllText(id = map.state.selectedId) {
      const node = nodeOf(id);
      const refusal = refuseText(map, node);
      if (refusal) return refusal;
      if (id === null || node?.kind !== "heading") return commandResult("noop", { reason: "no-text" });
      const within = new Set([node.key]);
      const nesting = new Set<string>();
      // One pass is enough only while parents come before their children. Blocks a under the
      // heading, b under a and c under b leave a and b in nesting; c holds nothing and stays out.
      for (const block of map.getTextBlocks()) {
        if (!within.has(block.parentId)) continue;
        within.add(block.id);
        if (block.parentId !== node.key) nesting.add(block.parentId);
      }
      const { stackedIds, expandedTextIds } = map.state;
      // Half open counts as closed: with a expanded and b not, the first call opens both and the
      // next closes both. Where nothing is nested, the heading's own stack decides.
      const isOpen = stackedIds.has(id) && [...nesting].every((one) => expandedTextIds.has(one));
      const expanded = new Set(expandedTextIds);
      for (const one of nesting) {
        if (isOpen) expanded.delete(one);
        else expanded.add(one);
      }
      map.setState({ stackedIds: withMember(stackedIds, id, !isOpen), expandedTextIds: expanded });
      return settle(id);
    },
  };
}

/**
 * Null means that the text may be toggled. A node that was not found is refused as one without
 * text.
 */
function refuseText(map: MindmapControllerInternals, node: MindmapLayoutNode | undefined): MindmapCommandResult | null {
  if (map.getSnapshot().showAllText) return commandResult("noop", { reason: "show-all-text" });
  return node?.capabilities.stackText ? null : commandResult("noop", { reason: "no-text" });
}

/**
 * Climbs from parent to parent until it meets the ancestor or runs out of nodes. A node is not
 * below itself.
 */
function isBelow(nodes: readonly MindmapLayoutNode[], id: string | null, ancestor: string): boolean {
  const byId = new Map(nodes.map((node) => [node.id, node]));
  for (let node = byId.get(id ?? ""); node; node = byId.get(node.parentId ?? "")) {
    if (node.parentId === ancestor) return true;
  }
  return false;
}

/**
 * Saves the folds once the present event is over. Headings are known by their anchors, so those that are folded without
 * one get one, and are saved then.
 */
export function createFoldSaving(map: MindmapControllerInternals): () => void {
  let isQueued = false;
  let isAnchoring = false;

  const save = () => {
    const { collapsedIds, stackedIds, focusId } = map.state;
    // A passing name may mean another heading when the map is next opened.
    const lasting = (ids: ReadonlySet<string>) => [...ids].filter((id) => !isPassing(id));
    map.options.foldPort?.update({
      collapsed: lasting(collapsedIds),
      stacked: lasting(stackedIds),
      focus: focusId && !isPassing(focusId) ? focusId : null,
    });
  };
  const passingFolds = () => {
    const { collapsedIds, stackedIds } = map.state;
    // A heading may be in both sets, and is to be anchored once.
    return [...new Set([...collapsedIds, ...stackedIds])].filter(isPassing);
  };
  const anchorFolds = async () => {
    isAnchoring = true;
    let hasAnchored = false;
    try {
      for (const id of passingFolds()) {
        // Read again in each round, since the person may have begun an edit or unfolded the
        // heading during the wait. What is left after a break waits for the next save that is
        // asked for.
        const { pending, labelEdit, blockEdit, collapsedIds, stackedIds } = map.state;
        if (map.isDisposed() || pending || labelEdit || blockEdit) break;
        if (!collapsedIds.has(id) && !stackedIds.has(id)) continue;
        // The note tells of the anchor while it is written, and the fold takes the heading's new name then.
        if ("anchorId" in (await map.ensureAnchorFor(id))) hasAnchored = true;
      }
    } finally {
      // Reset even after a failure, or no later save could start anchoring again.
      isAnchoring = false;
    }
    if (hasAnchored && !map.isDisposed()) save();
  };

  return () => {
    if (isQueued || !map.options.foldPort) return;
    isQueued = true;
    queueMicrotask(() => {
      // Cleared before saving, so that a fold made from here on queues a save of its own.
      isQueued = false;
      if (map.isDisposed()) return;
      save();
      if (!isAnchoring && passingFolds().length > 0) void anchorFolds();
    });
  };
}

function isPassing(id: string): boolean {
  return id.startsWith(TRANSIENT_PREFIX);
}
