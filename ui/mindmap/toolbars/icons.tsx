/*
 * Supplies the icons of the map's toolbars from two sources. The map's own are drawn by React from
 * lucide's shape data, inside one shared svg frame. Those of the shared actions come from the
 * application's icon maker as finished DOM nodes, which are put into a span after rendering.
 */
import {
  CornerLeftUp,
  Focus,
  type IconNode,
  Lasso,
  ListPlus,
  ListTree,
  Minus,
  Network,
  Plus,
  Scan,
  SquareArrowOutUpRight,
  TextAlignStart,
  Undo2,
  Workflow,
} from "lucide";
import { createElement, memo, useLayoutEffect, useRef } from "react";
import { createIcon, type IconName } from "../../kit/icons";

/**
 * `satisfies` checks the entries but keeps their exact names, from which the type below is made. A
 * new icon therefore needs only its entry here.
 */
const TOOLBAR_ICONS = {
  addChild: ListTree,
  addSibling: ListPlus,
  arrange: Workflow,
  fit: Scan,
  focus: Focus,
  focusOut: CornerLeftUp,
  lasso: Lasso,
  open: SquareArrowOutUpRight,
  resetPosition: Undo2,
  text: TextAlignStart,
  zoomIn: Plus,
  zoomOut: Minus,
} as const satisfies Record<string, IconNode>;

export type MindmapToolbarIconName = keyof typeof TOOLBAR_ICONS;

interface StrokeIconProps {
  readonly icon: IconNode;
  readonly size?: number;
  readonly className?: string;
}

/**
 * Strokes take the text colour of their surroundings. The shapes have no ids, so their attributes,
 * written as JSON, serve as React keys.
 */
function StrokeIcon({ icon, size = 16, className }: StrokeIconProps) {
  return (
    <svg
      className={className}
      width={size}
      height={size}
      viewBox="0 0 24 24"
      fill="none"
      stroke="currentColor"
      strokeWidth={2}
      strokeLinecap="round"
      strokeLinejoin="round"
      aria-hidden="true"
      focusable="false"
    >
      {icon.map(([tag, shape]) => createElement(tag, { key: JSON.stringify(shape), ...shape }))}
    </svg>
  );
}

/** A mind map, as an icon. */
export function MindmapIcon({ size = 16, className }: { readonly size?: number; readonly className?: string }) {
  return <StrokeIcon icon={Network} size={size} {...(className && { className })} />;
}

/** An icon of the map's own toolbars. */
export const MindmapToolbarIcon = memo(function MindmapToolbarIcon({ name }: { readonly name: string }) {
  // Only own names count, so "constructor" doesn't find an inherited member. An unknown name gives
  // an empty svg of the usual size instead of an error.
  const icon = Object.hasOwn(TOOLBAR_ICONS, name) ? TOOLBAR_ICONS[name as MindmapToolbarIconName] : [];
  return <StrokeIcon icon={icon} className="canvas-mindmap-toolbar-icon" />;
});

/** An icon of the actions that all selections of the application share. */
export const BulkToolbarIcon = memo(function BulkToolbarIcon({ name }: { readonly name: IconName }) {
  const host = useRef<HTMLSpanElement>(null);
  // A layout effect runs before the browser paints, so the span is never seen empty. Replacing the
  // children also removes the icon of the previous name.
  useLayoutEffect(() => host.current?.replaceChildren(createIcon(name)), [name]);
  return <span ref={host} className="canvas-mindmap-toolbar-icon" aria-hidden="true" />;
});
