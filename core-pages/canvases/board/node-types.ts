import type { ComponentType } from "react";
import {
  ARROW_NODE,
  BLOCK_CARD_NODE,
  ITEM_CARD_NODE,
  NOTE_CARD_NODE,
} from "../../../ui/vault/canvas/records/constants";
import { ArrowNode } from "../arrows/arrow-node";
import { BlockCardNode } from "../card-editors/block-card-node";
import { ItemCardNode, NoteCardNode } from "../cards/item-card-node";
import type { CanvasNodeComponentProps } from "../contracts/node-data";

/** What draws each type of node. A type without a line, as of a later version, shows as a plain card. */
export const NODE_COMPONENTS: Readonly<Record<string, ComponentType<CanvasNodeComponentProps>>> = {
  [ARROW_NODE]: ArrowNode,
  [BLOCK_CARD_NODE]: BlockCardNode,
  [ITEM_CARD_NODE]: ItemCardNode,
  [NOTE_CARD_NODE]: NoteCardNode,
};
