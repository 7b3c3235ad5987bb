/*
 * Shows the first cards of a collapsed pile as a fan of buttons under it, each of which takes its
 * card out of the pile. The layer follows the editor's fannedPileId; the fan reads the pile and
 * the viewport through the board hooks and holds no state itself.
 */
import { PILE_NODE } from "../../../ui/records/canvas/constants";
import { textIds } from "../../../ui/records/canvas/memberships";
import { isCanvasNodeLocked } from "../../../ui/records/canvas/normalize";
import { useBoardNodes, useBoardView } from "../board/use-board";
import type { CanvasLayerProps } from "../contracts/editor";
import { flowNodeToCanvasNode } from "../editor/node-forms";
import { canvasCardLabel } from "./card-label";

/** As many as fit a hand. */
const MAX_FANNED = 12;
const DEGREES_BETWEEN = 5;

/** The cards of a pile held like a hand of cards, to see what is in it without laying them out. */
export function FannedPileLayer({ editor }: CanvasLayerProps) {
  const pileId = useBoardView(editor, (view) => view.fannedPileId);
  return pileId === null ? null : <FannedPile editor={editor} pileId={pileId} />;
}

function FannedPile({ editor, pileId }: CanvasLayerProps & { readonly pileId: string }) {
  const pile = useBoardNodes(editor, (nodes) => nodes.find(({ id }) => id === pileId));
  const { x, y, zoom } = useBoardView(editor, (view) => view.viewport);
  // Only an explicit false counts as laid out; a missing "collapsed" still fans. Hooks have to
  // stay above this return.
  if (pile?.type !== PILE_NODE || pile.hidden || pile.data.props["collapsed"] === false) return null;
  const rect = flowNodeToCanvasNode(pile);
  const memberIds = textIds(pile.data.props["memberIds"]);
  const shown = memberIds.slice(0, MAX_FANNED);
  const isLocked = isCanvasNodeLocked(pile.data);
  const lookUp = (id: string) => editor.data.getFile(id);
  // Turns the middle of the pile's lower edge into view coordinates: x 100, width 200, zoom 2 and
  // an offset of 10 give 200 * 2 + 10 = 410.
  const style = { left: (rect.x + rect.width / 2) * zoom + x, top: (rect.y + rect.height) * zoom + y };
  return (
    <ul className="canvas-pile-fan nodrag nowheel" aria-label="Cards of the pile" style={style}>
      {shown.map((id, index) => {
        const node = editor.node(id);
        // A member whose node isn't found still gets a button, so it can be taken out too.
        const label = (node && canvasCardLabel(flowNodeToCanvasNode(node), lookUp)) || "Untitled card";
        // Spreads the cards evenly around upright: three turn by -5, 0 and 5 degrees, two by -2.5
        // and 2.5.
        const turn = (index - (shown.length - 1) / 2) * DEGREES_BETWEEN;
        return (
          <li key={id} style={{ transform: `rotate(${turn}deg)` }}>
            <button
              type="button"
              disabled={isLocked}
              title={isLocked ? label : `Take ${label} out of the pile`}
              onClick={() => editor.runCanvasPileAction(pileId, "remove-member", id)}
            >
              {label}
            </button>
          </li>
        );
      })}
      {memberIds.length > shown.length && (
        <li className="canvas-pile-fan-rest">{`and ${memberIds.length - shown.length} more`}</li>
      )}
    </ul>
  );
}
