/*
 * Opens the kit's menu for a request and renders nothing itself. A new request runs the effect,
 * which picks label, class and entries by the kind of request; clearing or replacing the request
 * runs the cleanup, which closes the menu that was open. Choices go out through the callbacks in
 * the props.
 */
import { useEffect } from "react";
import { type MenuEntry, openMenu } from "../../../ui/kit/menu";
import type { CanvasPoint } from "../../../ui/records/canvas/types";
import type { CanvasMenuRequest } from "../contracts/view";
import { ANNOTATION_ACTIONS, type AnnotationAction, type CanvasAction } from "./canvas-actions";

export interface CanvasContextMenuProps {
  readonly menu: CanvasMenuRequest | null;
  readonly actions: readonly CanvasAction[];
  /** What can be done with the card that the menu was asked for. */
  readonly cardEntries?: (nodeId: string) => readonly MenuEntry[];
  readonly onClose: () => void;
  readonly onRunAction: (action: CanvasAction, position: CanvasPoint) => void;
  readonly onRunAnnotationAction: (action: AnnotationAction, menu: CanvasMenuRequest) => void;
}

/** The menu of the board, of a card or of an annotation, while one is asked for. */
export function CanvasContextMenu(props: CanvasContextMenuProps) {
  const { menu, actions, cardEntries, onClose, onRunAction, onRunAnnotationAction } = props;
  // biome-ignore lint/correctness/useExhaustiveDependencies: an open menu acts as it was when it opened
  useEffect(() => {
    if (!menu) return;
    const { kind, x, y, flowPosition, nodeId = "" } = menu;
    // The last branch takes every other request, including one for a card when no cardEntries were
    // passed.
    const content =
      kind === "annotation"
        ? {
            label: "Annotation actions",
            className: "canvas-annotation-menu",
            entries: ANNOTATION_ACTIONS.map(({ id, label }) => ({
              label,
              onSelect: () => onRunAnnotationAction(id, menu),
            })),
          }
        : kind === "card" && cardEntries
          ? { label: "Card actions", className: "canvas-card-menu", entries: cardEntries(nodeId) }
          : {
              label: "Add to canvas",
              className: "canvas-add-menu",
              entries: actions
                .filter((action) => !action.paletteOnly)
                .map((action) => ({
                  label: action.contextLabel ?? action.label,
                  icon: action.icon,
                  shortcut: action.shortcut,
                  // Two places are in play: flowPosition is the point on the board where something
                  // is added, while x and y below are where the menu stands on the screen.
                  onSelect: () => onRunAction(action, flowPosition),
                })),
            };
    const open = openMenu({ anchor: { x, y }, label: content.label, entries: content.entries, onClose });
    open.element.classList.add(content.className);
    // Without this, a right click on the menu itself would bring up the browser's own menu over
    // it.
    open.element.addEventListener("contextmenu", (event) => event.preventDefault());
    // Closes exactly the menu this run opened, also when the component goes away.
    return () => open.close();
  }, [menu]);
  return null;
}
