/*
 * Carries out an arrange command in the open editor. It first asks the user what it needs to know,
 * a confirmation or a property name, and reads the notes for their sort keys. Then it has the new
 * places worked out from the current nodes and applies them, with any frame growth, as one patch.
 * All waiting comes before the nodes are read, so no await lies between computing the moves and
 * applying them.
 */
import { runWithConcurrency } from "../../../shared/run-with-concurrency";
import { showConfirmDialog, showPromptDialog } from "../../../ui/kit/dialogs";
import { showToast } from "../../../ui/kit/toast";
import type { ArrangeOperations, CanvasArrangeRequest, CanvasEditorInternals } from "../contracts/editor";
import type { CanvasNodeChange } from "../contracts/patch";
import { bringIntoView } from "../editor/bring-into-view";
import { ARRANGE_REASONS } from "./arrange-commands";
import { arrangeCanvasSelection } from "./arrange-selection";
import { MAX_SORTED_CARDS } from "./limits";
import { growFramesForMoves } from "./make-room";
import { arrangeableSelection } from "./selection";
import { canvasSortKeyOf, cardNoteId, type KeyOf, notePropertySortKey, type SortKey } from "./sort-keys";

/** Puts the selected cards in order. */
export function createArrangeOperations(
  editor: CanvasEditorInternals,
): Pick<ArrangeOperations, "arrangeCanvasSelection"> {
  return {
    async arrangeCanvasSelection({ command, sort }) {
      const selection = editor.selectedIds();
      if (command === "shuffle" && !(await confirmShuffle())) return;
      // Undefined means that the command doesn't sort, null that the user cancelled the prompt;
      // only null ends the command.
      const keyOf = sort ? await sortKeys(editor, selection, sort) : undefined;
      // The canvas may have been closed while a dialog was open or notes were being read.
      if (keyOf === null || !editor.isLoaded()) return;

      const nodes = editor.canvasNodes();
      const result = arrangeCanvasSelection(nodes, selection, command, {
        seed: Date.now(),
        ...(sort && { direction: sort.direction }),
        ...(keyOf && { keyOf }),
      });
      if (result.status === "blocked") {
        showToast({ message: ARRANGE_REASONS[result.reason] });
        return;
      }
      const { moves, skippedLocked, isAside } = result;
      // Comes before the check for moves, so the user hears of locked cards even if the others
      // already stand in place.
      if (skippedLocked > 0) {
        const cards = skippedLocked === 1 ? "card was" : "cards were";
        showToast({ message: `${skippedLocked} locked ${cards} left in place.` });
      }
      // Cards already in place yield no moves, and then no empty patch is applied.
      if (moves.length === 0) return;
      const set: Record<string, CanvasNodeChange> = {};
      // Frames come first and cards second, so for an id in both lists the card's own move would
      // win.
      for (const { id, ...place } of [...growFramesForMoves(nodes, moves), ...moves]) set[id] = place;
      editor.applyPatch({ add: [], set, remove: [] }, { smartBindings: true });
      if (isAside) bringIntoView(editor, selection);
    },
  };
}

/** Notes that are read at once for their properties. */
const NOTE_READS = 8;

function confirmShuffle(): Promise<boolean> {
  return showConfirmDialog({
    heading: "Shuffle cards?",
    message: "The selected cards swap places at random. You can undo this.",
    confirmText: "Shuffle",
  });
}

/** What the cards are sorted by, or null when the user thought better of it. */
async function sortKeys(
  editor: CanvasEditorInternals,
  selection: readonly string[],
  { field }: NonNullable<CanvasArrangeRequest["sort"]>,
): Promise<KeyOf | null> {
  if (field !== "property") return canvasSortKeyOf(field, (noteId) => editor.data.getFile(noteId));
  const name = await showPromptDialog({
    heading: "Sort by property",
    message: "Enter the property name, such as status, due or a custom frontmatter key.",
    placeholder: "Property name",
    confirmText: "Sort",
    validate: (value) => (value.trim() === "" ? "Enter a property name." : null),
  });
  if (name === null) return null;
  // Caps how many notes are read, however large the selection is.
  const cards = arrangeableSelection(editor.canvasNodes(), selection).slice(0, MAX_SORTED_CARDS);
  const keys = new Map<string, SortKey>();
  await runWithConcurrency(cards, NOTE_READS, async (card) => {
    const noteId = cardNoteId(card);
    // A card without a note gets no entry, which the lookup below turns into null, the same as
    // having no value.
    if (noteId === null) return;
    // A note that can't be read has no value: its card comes last.
    const note = await editor.data.get(noteId).catch(() => null);
    keys.set(card.id, notePropertySortKey(note, name));
  });
  return ({ id }) => keys.get(id) ?? null;
}
