/*
 * Gives the layout writable forms of the readonly node records: the fields can be set, and
 * `children` and `stackItems` become lists of drafts that can be filled in place.
 */
import type {
  MindmapBlockNode,
  MindmapHeadingNode,
  MindmapLayoutNode,
  MindmapMoreNode,
  MindmapRootNode,
} from "../contracts/layout";

type Draft<Node extends MindmapLayoutNode> = {
  -readonly [Field in keyof Node]: Field extends "children"
    ? DraftNode[]
    : Field extends "stackItems"
      ? DraftTextNode[]
      : Node[Field];
};

export type DraftRoot = Draft<MindmapRootNode>;
export type DraftHeading = Draft<MindmapHeadingNode>;
export type DraftTextNode = Draft<MindmapBlockNode> | Draft<MindmapMoreNode>;

/** A node while the layout is at work on it. */
export type DraftNode = DraftRoot | DraftHeading | DraftTextNode;
