/*
 * Draws a toolbar from a list of action descriptions, choosing the control for each by its kind.
 * Falsy entries draw nothing, so a caller can write its conditions straight into the list. The
 * controls hold no values of their own: what they show comes from the action, and presses and new
 * colours go back through its callbacks.
 */
import { type ComponentPropsWithoutRef, type ReactNode, type Ref, useRef } from "react";
import { CardPaletteIcon } from "../../../ui/item-card/action-icons";
import type { Optional, PaletteAction, PaletteButton, PaletteColor } from "../contracts/palette";
import { HiddenColorInput, keepToItself, pressColorInput } from "./color-input";
import { PalettePopoverButton } from "./popover";
import { useToolbarKeys } from "./toolbar-keys";

export interface CanvasPaletteProps extends ComponentPropsWithoutRef<"div"> {
  /**
   * Keys have to be unique within the list, as each becomes the React key of its entry.
   */
  readonly actions: readonly Optional<PaletteAction>[];
  readonly ariaLabel: string;
  readonly paletteRef?: Ref<HTMLDivElement>;
  /** Stands before the actions. */
  readonly children?: ReactNode;
}

/** A small toolbar made from a list of actions. */
export function CanvasPalette(props: CanvasPaletteProps) {
  const { actions, ariaLabel, paletteRef, className = "", children, ...attributes } = props;
  // One ref callback serves both the arrow keys and the caller's paletteRef. An inline function as
  // paletteRef is new at every render, and makes React detach the toolbar and join its tab stops
  // again each time.
  const toolbar = useToolbarKeys(paletteRef);
  // What follows the spread wins, so an onDoubleClick or role from the caller is replaced.
  return (
    <div
      {...attributes}
      ref={toolbar}
      role="toolbar"
      aria-label={ariaLabel}
      className={`canvas-palette nowheel ${className}`.trim()}
      onDoubleClick={keepToItself}
    >
      {children}
      {actions.map((action) => action && <PaletteEntry key={action.key} action={action} />)}
    </div>
  );
}

function PaletteEntry({ action }: { readonly action: PaletteAction }) {
  switch (action.kind) {
    case "separator":
      return <span className="canvas-palette-separator" aria-hidden="true" />;
    case "popover":
      return <PalettePopoverButton action={action} />;
    case "color":
      return <PaletteColorControl action={action} />;
    // An action without a kind is a plain button.
    default:
      return <PaletteActionButton action={action} />;
  }
}

export function PaletteActionButton({ action }: { readonly action: PaletteButton }) {
  // Where pressed is undefined React leaves aria-pressed out, and the button isn't announced as a
  // toggle.
  const { title, ariaLabel = title, className = "", icon, pressed, onClick, onPointerEnter, onPointerLeave } = action;
  return (
    <button
      type="button"
      className={`kit-icon-button kit-icon-button--small canvas-node-palette-btn nodrag ${className}`.trim()}
      data-tooltip={title}
      aria-label={ariaLabel}
      aria-pressed={pressed}
      onClick={(event) => {
        // Stopped first, so the click stays away from the handlers of the node around it even if
        // onClick throws.
        event.stopPropagation();
        onClick(event);
      }}
      onPointerEnter={onPointerEnter}
      onPointerLeave={onPointerLeave}
    >
      {icon}
    </button>
  );
}

/**
 * The visible button opens the hidden input beside it and is also its anchor. The indicator is
 * separate from value, and is drawn only where the action gives one.
 */
export function PaletteColorControl({ action }: { readonly action: PaletteColor }) {
  const { title, ariaLabel = title, value, indicator, onChange, onClear, cleared, clearLabel } = action;
  const button = useRef<HTMLButtonElement>(null);
  return (
    <span className="canvas-node-palette-color-control">
      <button
        ref={button}
        type="button"
        className="kit-icon-button kit-icon-button--small canvas-node-palette-btn nodrag"
        data-tooltip={title}
        aria-label={ariaLabel}
        aria-haspopup="dialog"
        onClick={(event) => {
          event.stopPropagation();
          pressColorInput(event.currentTarget);
        }}
      >
        <CardPaletteIcon />
        {indicator && (
          <span className="canvas-palette-colour-indicator" style={{ background: indicator }} aria-hidden="true" />
        )}
      </button>
      <HiddenColorInput
        className="canvas-node-palette-color-input"
        anchorRef={button}
        {...{ ariaLabel, value, onChange, onClear, cleared, clearLabel }}
      />
    </span>
  );
}
