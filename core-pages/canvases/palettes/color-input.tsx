import type { RefObject, SyntheticEvent } from "react";
import { CardColorInput } from "../../../ui/item-card/action-icons";

/** Events of what lies over the board must not reach the board or the card below. */
export const keepToItself = (event: SyntheticEvent) => event.stopPropagation();

/** Opens the picker of a hidden colour input, at the element that was pressed. */
export function pressColorInput(element: HTMLElement): void {
  element.parentElement?.querySelector<HTMLInputElement>("input[type=color]")?.click();
}

interface HiddenColorInputProps {
  readonly className: string;
  readonly anchorRef: RefObject<HTMLElement | null>;
  readonly ariaLabel: string;
  readonly value: string;
  readonly onChange: (color: string) => void;
  readonly onClear?: (() => void) | undefined;
  readonly cleared?: boolean | undefined;
  readonly clearLabel?: string | undefined;
}

/** The input behind a colour button. It brings the picker, and is reached through the button only. */
export function HiddenColorInput(props: HiddenColorInputProps) {
  const { className, anchorRef, ariaLabel, value, onChange, onClear, cleared, clearLabel } = props;
  return (
    <CardColorInput
      className={`${className} nodrag`}
      anchorRef={anchorRef}
      aria-label={ariaLabel}
      aria-hidden="true"
      tabIndex={-1}
      value={value}
      onChange={(event) => onChange(event.currentTarget.value)}
      onClick={keepToItself}
      {...(onClear && { onClear })}
      {...(cleared !== undefined && { isCleared: cleared })}
      {...(clearLabel !== undefined && { clearLabel })}
    />
  );
}
