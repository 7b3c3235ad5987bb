import type { CanvasPoint } from "../../../ui/records/canvas/types";

const MARGIN = 8;

interface Box {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
}

type Size = Pick<Box, "width" | "height">;

/** Where a popover stands: centred below its button, or above it where it has no room below. */
export function palettePopoverPlace(button: Box, popover: Size, view: Size): CanvasPoint {
  const centred = Math.max(MARGIN, button.left + button.width / 2 - popover.width / 2);
  const below = button.top + button.height + MARGIN;
  const fits = below + popover.height <= view.height - MARGIN;
  return {
    x: Math.round(Math.min(centred, Math.max(MARGIN, view.width - popover.width - MARGIN))),
    y: Math.round(fits ? below : Math.max(MARGIN, button.top - popover.height - MARGIN)),
  };
}
