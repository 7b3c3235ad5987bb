import type { ComponentType } from "react";
import { ITEM_CARD_NODE, NOTE_CARD_NODE } from "../../../ui/vault/canvas/records/constants";
import { ItemCardNode, NoteCardNode } from "../cards/item-card-node";
import type { CanvasNodeComponentProps } from "../contracts/node-data";

/** What draws each type of node. A type without a line, as of a later version, shows as a plain card. */
export const NODE_COMPONENTS: Readonly<Record<string, ComponentType<CanvasNodeComponentProps>>> = {
  [ITEM_CARD_NODE]: ItemCardNode,
  [NOTE_CARD_NODE]: NoteCardNode,
};
