/*
 * Draws the button at one side of a node that shows or hides its text, reading the present state
 * from the node and leaving the change to the parent.
 */
import type { PointerEvent } from "react";
import type { MindmapBlockNode, MindmapHeadingNode } from "../contracts/layout";
import type { BoxSide } from "../routing/geometry";
import { keepToItself, takeEvent } from "./events";
import { MindmapToolbarIcon } from "./icons";

/**
 * The type parameter keeps the kind of node, so `onToggle` receives the same type that was passed
 * in.
 */
export interface TextToggleButtonProps<Node extends MindmapHeadingNode | MindmapBlockNode> {
  readonly node: Node;
  readonly side: BoxSide;
  readonly onToggle: (node: Node) => void;
  readonly onSelect: (id: string) => void;
}

/** Shows and hides the text below a node. */
export function TextToggleButton<Node extends MindmapHeadingNode | MindmapBlockNode>({
  node,
  side,
  onToggle,
  onSelect,
}: TextToggleButtonProps<Node>) {
  // Headings and blocks keep this state in different fields. The label then names what a press
  // will do, not how things stand.
  const active = node.kind === "heading" ? node.stacked : node.textExpanded;
  const label = active ? "Hide text" : "Show text below";
  return (
    <button
      type="button"
      className={`canvas-mindmap-text-toggle is-${side}${active ? " is-active" : ""}`}
      aria-label={label}
      data-tooltip={label}
      aria-expanded={active}
      tabIndex={-1}
      onPointerDown={(event: PointerEvent) => takeEvent(event)}
      onPointerUp={keepToItself}
      onDoubleClick={keepToItself}
      onClick={(event) => {
        // Keeps the click from the map's own handlers; the node is then selected here, before its
        // text is toggled.
        event.stopPropagation();
        onSelect(node.id);
        onToggle(node);
      }}
    >
      <MindmapToolbarIcon name="text" />
    </button>
  );
}
