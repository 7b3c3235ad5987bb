import type { ComponentType } from "react";
import {
  AGGREGATE_WIDGET_NODE,
  ANNOTATION_NODE,
  ARROW_NODE,
  BLOCK_CARD_NODE,
  FRAME_NODE,
  ITEM_CARD_NODE,
  LINK_CARD_NODE,
  MINDMAP_NODE,
  NOTE_CARD_NODE,
  PILE_NODE,
  SEARCH_WIDGET_NODE,
} from "../../../ui/records/canvas/constants";
import { ArrowNode } from "../arrows/arrow-node";
import { BlockCardNode } from "../card-editors/block-card-node";
import { AnnotationNode } from "../cards/annotation-node";
import { ItemCardNode, NoteCardNode } from "../cards/item-card-node";
import { MindmapNode } from "../cards/mindmap-node";
import type { CanvasNodeComponentProps } from "../contracts/node-data";
import { FrameNode } from "../nodes/frame-node";
import { LinkCardNode } from "../nodes/link-card-node";
import { PileNode } from "../nodes/pile-node";
import { AggregateWidgetNode, SearchWidgetNode } from "../nodes/widget-nodes";

/** What draws each type of node. A type without a line, as of a later version, shows as a plain card. */
export const NODE_COMPONENTS: Readonly<Record<string, ComponentType<CanvasNodeComponentProps>>> = {
  [AGGREGATE_WIDGET_NODE]: AggregateWidgetNode,
  [ANNOTATION_NODE]: AnnotationNode,
  [ARROW_NODE]: ArrowNode,
  [BLOCK_CARD_NODE]: BlockCardNode,
  [FRAME_NODE]: FrameNode,
  [ITEM_CARD_NODE]: ItemCardNode,
  [LINK_CARD_NODE]: LinkCardNode,
  [MINDMAP_NODE]: MindmapNode,
  [NOTE_CARD_NODE]: NoteCardNode,
  [PILE_NODE]: PileNode,
  [SEARCH_WIDGET_NODE]: SearchWidgetNode,
};
