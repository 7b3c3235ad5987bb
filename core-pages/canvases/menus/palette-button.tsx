import type { IconNode } from "lucide";
import type { MouseEvent, ReactNode } from "react";
import type { IconName } from "../../../ui/kit/icons";
import { formatCombo } from "../../../ui/shell/shortcuts/combos";
import { Icon } from "../palettes/icon";

export interface PaletteButtonProps {
  /** Its name for a screen reader. */
  readonly label: string;
  /** The label by default. */
  readonly tooltip?: string | undefined;
  /** The keys that do the same, such as "Mod+Z". Of several the first is shown. */
  readonly shortcut?: string | undefined;
  readonly icon?: IconName | IconNode;
  readonly className?: string | undefined;
  readonly actionId?: string;
  readonly disabled?: boolean;
  /** Given, the button is a switch that shows its state. */
  readonly pressed?: boolean | undefined;
  readonly busy?: boolean;
  readonly onClick: (event: MouseEvent<HTMLButtonElement>) => void;
  /** In place of the icon. */
  readonly children?: ReactNode;
}

/** A button of the palettes that lie over the board. */
export function PaletteButton(props: PaletteButtonProps) {
  const { label, tooltip = label, shortcut, icon, className = "", disabled = false, pressed, busy, children } = props;
  return (
    <button
      type="button"
      className={`kit-icon-button ${className}`.trim()}
      aria-label={label}
      aria-keyshortcuts={shortcut && ariaKeys(shortcut)}
      aria-pressed={pressed}
      aria-busy={busy || undefined}
      // It keeps the focus: who took back the last step by key goes on from here.
      aria-disabled={disabled || undefined}
      data-action-id={props.actionId}
      data-tooltip={tooltip}
      data-tooltip-keys={shortcut && formatCombo(shortcut.split(" ")[0]!)}
      onClick={(event) => {
        if (!disabled) props.onClick(event);
      }}
    >
      {icon && <Icon name={icon} />}
      {children}
    </button>
  );
}

/** Screen readers know the keys by their own names. */
function ariaKeys(shortcut: string): string {
  const modifier = formatCombo("Mod+A").startsWith("Ctrl") ? "Control" : "Meta";
  return shortcut.replaceAll("Mod", modifier);
}
