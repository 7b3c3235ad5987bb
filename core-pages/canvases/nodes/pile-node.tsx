/*
 * Draws a pile of cards either as a stack with its top card or, when expanded, as a small pill.
 * The node changes nothing itself: double click, keyboard and palette all end in `onPileAction`
 * with the pile's id and the name of an action. The new state comes back through the props, which
 * decide on the next render which face and which buttons appear.
 */
import type { KeyboardEvent } from "react";
import { countOf } from "../../../shared/count-of";
import { PILE_NODE } from "../../../ui/records/canvas/constants";
import { textIds } from "../../../ui/records/canvas/memberships";
import { useCanvasEditor } from "../board/editor-context";
import { itemCardApi } from "../cards/card-api";
import type { CanvasNodeComponentProps, PileAction } from "../contracts/node-data";
import type { PaletteAction, PaletteButton, PalettePopover } from "../contracts/palette";
import { CanvasNodeShell } from "../palettes/node-shell";
import { PileFace, PilePill, usePileTopContent } from "../piles/pile-face";
import "./nodes.css";

/**
 * Binds an action to the pile at hand, so the functions that build the palette need not know its
 * id.
 */
type PileButton = (action: PileAction, title: string, icon: string) => PaletteButton;

/** A stack of cards. */
export function PileNode({ id, data }: CanvasNodeComponentProps) {
  const editor = useCanvasEditor();
  const { props, pileTopNoteId, pileTopLabel, loadPileNoteContent, onPileAction } = data;
  // Only an explicit `false` expands the pile; a missing or odd value leaves it collapsed.
  const isCollapsed = props["collapsed"] !== false;
  const count = textIds(props["memberIds"]).length;
  const title = typeof props["title"] === "string" ? props["title"] : "";
  // The pill shows no top card, so an expanded pile asks for no content by passing null.
  const topContent = usePileTopContent(isCollapsed ? pileTopNoteId : null, loadPileNoteContent);
  const button: PileButton = (action, label, icon) => ({
    key: `pile-${action}`,
    title: label,
    icon,
    onClick: () => onPileAction(id, action),
  });
  const toggle = () => onPileAction(id, isCollapsed ? "expand" : "collapse");
  const press = (event: KeyboardEvent) => {
    // Its own buttons hear the same keys.
    if (event.target !== event.currentTarget || (event.key !== "Enter" && event.key !== " ")) return;
    // Space would also scroll the page, and the canvas around the pile would hear the key too.
    event.preventDefault();
    event.stopPropagation();
    toggle();
  };
  const cards = countOf(count, "card");
  return (
    <CanvasNodeShell
      nodeType={PILE_NODE}
      nodeData={data}
      className={`canvas-pile-node${isCollapsed ? "" : " is-expanded"}`}
      role="button"
      tabIndex={0}
      aria-expanded={!isCollapsed}
      aria-label={`${title || "Pile"}, ${cards}. Press Enter to ${isCollapsed ? "expand" : "collapse"}.`}
      onKeyDown={press}
      onDoubleClick={toggle}
      actions={pileActions(isCollapsed, button)}
    >
      {isCollapsed ? (
        <PileFace
          title={title}
          topLabel={pileTopLabel}
          topNoteId={pileTopNoteId}
          topContent={topContent}
          dataApi={itemCardApi(editor, data)}
          count={count}
        />
      ) : (
        <PilePill title={title} count={count} />
      )}
    </CanvasNodeShell>
  );
}

/**
 * Collapsed, the palette has six entries; expanded, three, since spreading the cards or taking the
 * top one makes sense only while they are stacked. Export and dissolve close both lists.
 */
function pileActions(isCollapsed: boolean, button: PileButton): PaletteAction[] {
  const always = [pileExportAction(button), button("dissolve", "Dissolve pile", "✕")];
  if (!isCollapsed) return [button("collapse", "Collapse pile", "⤡"), ...always];
  return [
    button("expand", "Expand in place", "⤢"),
    button("grid", "Expand to grid", "▦"),
    button("fan", "Fan out", "⋰"),
    button("take", "Take top card out", "↥"),
    ...always,
  ];
}

/** Writes the cards of a pile as an outline. */
export function pileExportAction(button: PileButton): PalettePopover {
  // Borrows only the `onClick` of a button, which is why the icon may be empty: the entries of a
  // popover show a label alone.
  const choice = (action: PileAction, label: string) =>
    ({ kind: "action", key: action, label, onClick: button(action, label, "").onClick }) as const;
  return {
    kind: "popover",
    key: "pile-export",
    title: "Export pile",
    icon: "⇪",
    sections: [choice("export-markdown", "Export as Markdown"), choice("export-opml", "Export as OPML")],
  };
}
