/*
 * Shows the toolbar for several selected nodes: how many there are, what can be done with them,
 * and a button that gives the selection up. The work is left to the parent's callbacks; the
 * toolbar keeps only which menu is open, as one value, so that opening a menu closes the one
 * before. While a destination is being picked, the actions are gone and the last button cancels
 * the move instead. An open menu also closes on a press outside the toolbar and on Escape.
 */
import { type ReactNode, useEffect, useRef, useState } from "react";
import { type ActionItem, editorKitActions } from "../../editor/kit/editor-kit-actions";
import { openKeyLayer } from "../../kit/key-layers";
import { countNodes } from "../contracts/texts";
import { BulkActionButton, BulkActionMenu } from "./bulk-buttons";
import { keepToItself, takeEvent } from "./events";
import "./toolbars.css";

/**
 * Values are texts because a menu hands back the value of its item: Heading 3 reaches `onHeading`
 * as "3".
 */
const HEADINGS: readonly ActionItem[] = [1, 2, 3, 4, 5, 6].map((level) => ({
  value: String(level),
  label: `Heading ${level}`,
}));

export interface MindmapBulkToolbarProps {
  readonly count: number;
  readonly scale?: number;
  /**
   * Left out, this and the next two flags count as false: their menus stay in place, but disabled.
   */
  readonly canTurnInto?: boolean;
  readonly canHeadings?: boolean;
  readonly canFormat?: boolean;
  /** The next node pressed is where the selection moves to. */
  readonly picking?: boolean;
  readonly notice?: string;
  readonly colourControl?: ReactNode;
  /**
   * An optional handler that is left out takes its button or menu away altogether, instead of
   * disabling it.
   */
  readonly onAskAi?: (() => void) | undefined;
  readonly onCopy?: (() => void) | undefined;
  readonly onExtract?: ((mode: string) => void) | undefined;
  readonly onZoomTo?: (() => void) | undefined;
  readonly onTurnInto: (kind: string) => void;
  readonly onHeading: (level: string) => void;
  readonly onPromote: () => void;
  readonly onDemote: () => void;
  /** Begins to pick a destination, or gives it up. */
  readonly onMove: () => void;
  readonly onFormat: (format: string) => void;
  readonly onDelete: () => void;
  readonly onClear: () => void;
}

/**
 * Each name is also a key of the shared actions, from which the menu gets its label and icon.
 */
type Menu = "turnInto" | "headings" | "format" | "extract";

/** What can be done with several nodes at once. */
export function MindmapBulkToolbar(props: MindmapBulkToolbarProps) {
  // At scale 1 no inline transform is set. For another scale the shift by half the toolbar's width
  // is written too, as an inline transform replaces the whole property.
  const { count, scale = 1, picking = false, notice = "" } = props;
  const toolbar = useRef<HTMLDivElement>(null);
  const [openMenu, setOpenMenu] = useState<Menu | null>(null);
  // Worked out while rendering, so the menu is shut at once when picking begins. The effect below
  // then clears the state, or the menu would come back when picking ends.
  const menu = picking ? null : openMenu;

  useEffect(() => {
    if (picking) setOpenMenu(null);
  }, [picking]);
  useEffect(() => {
    if (!menu) return;
    const close = ({ target }: PointerEvent) => {
      // A press inside the toolbar is left to its buttons. Closing here on a press on the trigger
      // would let the click that follows open the menu again.
      if (!toolbar.current?.contains(target as Node)) setOpenMenu(null);
    };
    // Listens in the capture phase, so that a press is noticed even where a control further down
    // stops it.
    window.addEventListener("pointerdown", close, true);
    // A menu that was opened with the mouse leaves the keys with the map, which would give up the selection.
    const leaveKeys = openKeyLayer({
      element: toolbar.current!,
      passive: true,
      handleKey(event) {
        // With the focus inside the toolbar, Escape belongs to the menu's own keys, which also
        // give the focus back to the trigger.
        if (event.key !== "Escape" || toolbar.current?.contains(document.activeElement)) return;
        takeEvent(event);
        setOpenMenu(null);
      },
    });
    // Runs when another menu opens, when the menu closes and when the toolbar goes, so the
    // listeners last no longer than the menu they serve.
    return () => {
      window.removeEventListener("pointerdown", close, true);
      leaveKeys();
    };
  }, [menu]);

  const menuProps = (action: Menu) => ({
    action,
    open: menu === action,
    onOpenChange: (open: boolean) => setOpenMenu(open ? action : null),
  });

  return (
    <div
      ref={toolbar}
      className="canvas-mindmap-bulk-toolbar nodrag nowheel"
      role="toolbar"
      aria-label={`Actions for ${countNodes(count)}`}
      style={scale === 1 ? undefined : { transform: `translateX(-50%) scale(${scale})` }}
      onPointerDown={takeEvent}
      onPointerUp={keepToItself}
      onDoubleClick={keepToItself}
      onWheel={keepToItself}
    >
      <span className="canvas-mindmap-bulk-count">
        {picking ? "Click a heading to move to" : editorKitActions.selectionCount(count)}
      </span>
      {!picking && <Controls {...props} menuProps={menuProps} />}
      <BulkActionButton
        action="clear"
        {...(picking && { label: "Cancel move" })}
        onAction={picking ? props.onMove : props.onClear}
      />
      {notice && (
        <span className="canvas-mindmap-bulk-notice" role="status">
          {notice}
        </span>
      )}
    </div>
  );
}

interface ControlsProps extends MindmapBulkToolbarProps {
  /**
   * Gives a menu its name, whether it is the open one, and the way to open or close it, while the
   * state stays with the toolbar.
   */
  readonly menuProps: (action: Menu) => {
    readonly action: Menu;
    readonly open: boolean;
    readonly onOpenChange: (open: boolean) => void;
  };
}

function Controls({ menuProps, ...props }: ControlsProps) {
  const { onAskAi, onZoomTo, onCopy, onExtract } = props;
  return (
    <>
      {onAskAi && (
        <>
          <BulkActionButton action="askAi" title="Ask AI about the selected nodes" onAction={onAskAi} />
          <Separator />
        </>
      )}
      <BulkActionMenu
        {...menuProps("turnInto")}
        items={editorKitActions.turnInto}
        disabled={!props.canTurnInto}
        onChoose={props.onTurnInto}
      />
      <BulkActionMenu
        {...menuProps("headings")}
        items={HEADINGS}
        disabled={!props.canHeadings}
        onChoose={props.onHeading}
      />
      <BulkActionButton action="promote" title="Promote (Shift+Tab)" onAction={props.onPromote} />
      <BulkActionButton action="demote" title="Demote (Tab)" onAction={props.onDemote} />
      <BulkActionButton action="move" onAction={props.onMove} />
      {onZoomTo && <BulkActionButton action="zoom" title="Zoom to selection (Shift+2)" onAction={onZoomTo} />}
      <Separator />
      <BulkActionMenu
        {...menuProps("format")}
        items={editorKitActions.format}
        disabled={!props.canFormat}
        onChoose={props.onFormat}
      />
      {props.colourControl}
      {onCopy && <BulkActionButton action="clipboard" label="Copy" title="Copy as Markdown" onAction={onCopy} />}
      {onExtract && <BulkActionMenu {...menuProps("extract")} items={editorKitActions.extract} onChoose={onExtract} />}
      <Separator />
      <BulkActionButton action="delete" danger onAction={props.onDelete} />
    </>
  );
}

export function Separator() {
  return <span className="canvas-mindmap-toolbar-separator" aria-hidden="true" />;
}
