/*
 * Carries out what a pile, its menu or the current selection asks for. Each command reads the
 * nodes as they are at that moment and has a plan worked out, which changes nothing yet. A blocked
 * plan ends in a toast with its reason; any other has its patch applied first, and then comes the
 * announcement and the new selection. Fanning out and exporting change no nodes, so they return
 * before the planning. The reason why a selection can't be piled comes from the same planning as
 * the piling itself, so the two agree for the same nodes and selection.
 */
import { showToast } from "../../../ui/kit/toast";
import { PILE_NODE } from "../../../ui/records/canvas/constants";
import { textIds } from "../../../ui/records/canvas/memberships";
import { isCanvasNodeLocked } from "../../../ui/records/canvas/normalize";
import type { CanvasNode } from "../../../ui/records/canvas/types";
import type { CanvasEditorInternals, PileOperations } from "../contracts/editor";
import type { PileAction } from "../contracts/node-data";
import type { CanvasPlan, PileReason } from "../contracts/patch";
import { bringIntoView } from "../editor/bring-into-view";
import { collapsePile, createPile, dissolvePile, expandPile, removeFromPile } from "./pile-operations";
import { PILE_REASONS, pileAnnouncement } from "./pile-texts";

/** What the pile and its menu ask the board to do. */
export function createPileOperations(editor: CanvasEditorInternals): PileOperations {
  return {
    runCanvasPileAction(pileId, action, memberId) {
      const nodes = editor.canvasNodes();
      const pile = nodes.find(({ id }) => id === pileId);
      if (pile?.type !== PILE_NODE) return;
      // Read before the patch is applied, so the count in the announcement is the one from before
      // the action: a dissolved pile of three still says three.
      const memberIds = textIds(pile.props["memberIds"]);
      if (action === "fan") {
        // The view holds a single id, so fanning out one pile folds another that was open.
        const { fannedPileId } = editor.view.get();
        editor.view.set({ fannedPileId: fannedPileId === pileId ? null : pileId });
        editor.announce(`Pile fanned out, ${memberIds.length} cards`);
        return;
      }
      if (action === "export-markdown" || action === "export-opml") {
        // A title of spaces alone counts as none and is exported as "Pile".
        const title = String(pile.props["title"] ?? "").trim() || "Pile";
        void editor.exportCanvasCards(memberIds, action === "export-opml" ? "opml" : "markdown", title);
        return;
      }
      const plan = planPileAction(nodes, pile, action, memberId);
      // Null means that there is nothing to do and nothing to tell, as when the pile has no top
      // card to take.
      if (!plan) return;
      if (plan.status === "blocked") {
        showToast({ message: PILE_REASONS[plan.reason] });
        return;
      }
      editor.applyPatch(plan.patch, { smartBindings: true });
      editor.announce(pileAnnouncement(action, memberIds.length));
      // Taking out a chosen member leaves the fan open. The other actions that get here close it,
      // but only if it belongs to this pile.
      if (editor.view.get().fannedPileId === pileId && action !== "remove-member")
        editor.view.set({ fannedPileId: null });
      // After these the pile may be gone, since taking its last card removes it too, so its id
      // must not be selected.
      const isOver = action === "dissolve" || action === "take" || action === "remove-member";
      editor.select(isOver ? [] : [pileId]);
      // There may have been room only far from the pile.
      if (action === "grid") bringIntoView(editor, [pileId, ...memberIds]);
    },

    pileCanvasSelection() {
      const plan = createPile(editor.canvasNodes(), editor.selectedIds());
      if (plan.status === "blocked") {
        showToast({ message: PILE_REASONS[plan.reason] });
        return;
      }
      editor.applyPatch(plan.patch, { smartBindings: true });
      if (plan.skippedLocked > 0) {
        const cards = plan.skippedLocked === 1 ? "card was" : "cards were";
        showToast({ message: `${plan.skippedLocked} locked ${cards} left outside the pile.` });
      }
      editor.announce("Cards piled");
      editor.select([plan.pileId]);
    },
  };
}

/** Why the selection can't be piled, or null when it can. */
export function pileBlockedReason(nodes: readonly CanvasNode[], selectedIds: readonly string[]): string | null {
  const plan = createPile(nodes, selectedIds);
  return plan.status === "blocked" ? PILE_REASONS[plan.reason] : null;
}

function planPileAction(
  nodes: readonly CanvasNode[],
  pile: CanvasNode,
  action: Exclude<PileAction, "fan" | "export-markdown" | "export-opml">,
  memberId: string | undefined,
): CanvasPlan<PileReason> | null {
  const isLocked = isCanvasNodeLocked(pile);
  switch (action) {
    case "expand":
      return expandPile(nodes, pile.id);
    case "grid":
      return expandPile(nodes, pile.id, "grid");
    case "collapse":
      return collapsePile(nodes, pile.id);
    case "dissolve":
      return dissolvePile(nodes, pile.id);
    case "remove-member":
      // The lock is checked here because removeFromPile does not look at it.
      return memberId && !isLocked ? removeFromPile(nodes, pile.id, [memberId]) : null;
    case "take": {
      if (isLocked) return { status: "blocked", reason: "locked-pile" };
      // The first member is the top card: addToPile puts joining cards in front.
      const [top] = textIds(pile.props["memberIds"]);
      return top === undefined ? null : removeFromPile(nodes, pile.id, [top]);
    }
  }
}
