/*
 * Draws the toolbar for a selection of several nodes and passes each press on to a callback,
 * without changing a node itself. Two of its buttons open menus, whose entries call back with a
 * command or a format. Where it stands, what is locked and why something is blocked all come from
 * the props.
 */
import { Frame, LayoutGrid, Scan, SquareStack } from "lucide";
import { openMenu } from "../../../ui/kit/menu";
import { ARRANGE_MENU, type ArrangeMenuEntry } from "../arrange/arrange-commands";
import { useToolbarKeys } from "../palettes/toolbar-keys";
import { PaletteButton } from "./palette-button";

export interface CanvasSelectionPaletteProps {
  /** The selected nodes, and the middle of their upper edge in pixels of the board. */
  readonly selection: { readonly ids: readonly string[]; readonly screenX: number; readonly screenY: number };
  /**
   * Picks the label, the icon and the pressed state of the lock button together.
   */
  readonly locked: boolean;
  /** Why the selection can't be piled. */
  readonly pileBlockedReason: string | null;
  readonly onFit: () => void;
  readonly onFrame: () => void;
  readonly onArrange: (command: ArrangeMenuEntry) => void;
  readonly onPile: () => void;
  /**
   * Receives the ids of the selection, not the new lock state.
   */
  readonly onToggleLock: (ids: readonly string[]) => void;
  readonly onExport: (format: "markdown" | "opml") => void;
  /**
   * Null means that the command can run; a text is shown as the reason why it can't.
   */
  readonly getBlockedReason: (command: ArrangeMenuEntry) => string | null;
}

/** What can be done with several nodes at once. */
export function CanvasSelectionPalette(props: CanvasSelectionPaletteProps) {
  const { selection, locked, pileBlockedReason } = props;
  const toolbar = useToolbarKeys();
  // Stands after the hook, which React needs to be called in each render.
  if (selection.ids.length < 2) return null;
  // A null pile reason is turned into undefined below, because the button falls back to its label
  // as tooltip for undefined alone. With a reason the button is disabled and the tooltip tells
  // why.
  return (
    <div
      ref={toolbar}
      role="toolbar"
      aria-label="Selection"
      className="kit-raised canvas-floating-palette canvas-selection-palette nodrag nowheel"
      style={{ left: selection.screenX, top: selection.screenY }}
    >
      <PaletteButton label="Create frame" icon={Frame} onClick={props.onFrame} />
      <ArrangeSelectionMenu getBlockedReason={props.getBlockedReason} onArrange={props.onArrange} />
      <PaletteButton
        label="Pile selected cards"
        tooltip={pileBlockedReason ?? undefined}
        icon={SquareStack}
        disabled={pileBlockedReason !== null}
        onClick={props.onPile}
      />
      <PaletteButton
        label={locked ? "Unlock selection" : "Lock selection in place"}
        icon={locked ? "unlock" : "lock"}
        pressed={locked}
        onClick={() => props.onToggleLock(selection.ids)}
      />
      <ExportSelectionMenu onExport={props.onExport} />
      <PaletteButton label="Centre and fit selection" icon={Scan} onClick={props.onFit} />
    </div>
  );
}

/** The button that opens the arrange commands. */
export function ArrangeSelectionMenu({
  getBlockedReason,
  onArrange,
}: Pick<CanvasSelectionPaletteProps, "getBlockedReason" | "onArrange">) {
  return (
    <PaletteButton
      label="Arrange selection"
      icon={LayoutGrid}
      onClick={({ currentTarget }) => {
        // Built at the press and not in render, so the reasons fit the board at the moment the
        // menu opens.
        const entries = ARRANGE_MENU.map((command) => {
          // Null adds nothing to the entry, as spreading false has no effect. Any text disables it
          // and becomes its hint.
          const reason = getBlockedReason(command);
          const { label, icon } = command;
          return {
            label,
            icon,
            ...(reason !== null && { disabled: true, hint: reason }),
            onSelect: () => onArrange(command),
          };
        });
        const menu = openMenu({ anchor: currentTarget, label: "Arrange selection", entries });
        // The menu's element exists once openMenu has returned, so its class is added afterwards.
        menu.element.classList.add("canvas-arrange-menu");
      }}
    />
  );
}

/** The button that opens the formats in which cards are saved. */
export function ExportSelectionMenu({ onExport }: Pick<CanvasSelectionPaletteProps, "onExport">) {
  // The entries hand over just the format; which cards are meant is for the owner of onExport to
  // add.
  return (
    <PaletteButton
      label="Export selection"
      icon="upload"
      onClick={({ currentTarget }) =>
        openMenu({
          anchor: currentTarget,
          label: "Export selection",
          entries: [
            { label: "Export as Markdown", onSelect: () => onExport("markdown") },
            { label: "Export as OPML", onSelect: () => onExport("opml") },
          ],
        })
      }
    />
  );
}
