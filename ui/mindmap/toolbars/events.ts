import type { SyntheticEvent } from "react";

/** The press belongs to a control, not to the map below it. */
export function keepToItself(event: SyntheticEvent): void {
  event.stopPropagation();
}

export function takeEvent(event: SyntheticEvent | Event): void {
  event.preventDefault();
  event.stopPropagation();
}
