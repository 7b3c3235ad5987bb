import type { InkPointSample, InkSheet, InkStyle } from "../../records/ink/types";
import type { InkTheme } from "./geometry";
import type { InkLayout } from "./layout";
import type { InkViewPlacement } from "./pen-input";

/** "capacity": the picture is too large, or there is no memory left for it. Nothing is drawn then. */
export interface InkRenderStatus {
  readonly status: "ready" | "capacity";
}

interface InkRenderArea {
  readonly transform: InkViewPlacement;
  /** Of the part in view, in layout pixels. */
  readonly width: number;
  readonly height: number;
  /** Device pixels for each layout pixel. */
  readonly dpr?: number;
  readonly theme: InkTheme;
}

export interface InkRenderRequest extends InkRenderArea {
  readonly sheet: InkSheet;
  readonly layout: InkLayout;
}

/** Draws the ink of a sheet into its host element, and afterwards only what changed. */
export interface InkRenderer {
  render(request: InkRenderRequest): InkRenderStatus;
  stats(): { readonly tiles: number; readonly painted: number; readonly bytes: number };
  clear(): void;
  destroy(): void;
}

export interface InkWetRenderRequest extends InkRenderArea {
  /** What the pen wrote so far. */
  readonly samples: readonly InkPointSample[];
  readonly count?: number;
  /** The samples from an index on. */
  since?(index: number): readonly InkPointSample[];
  readonly predictions?: readonly InkPointSample[];
  readonly gestureId: string;
  readonly style: InkStyle;
}

/** Draws the stroke that is being written, above everything else. */
export interface InkWetRenderer {
  render(request: InkWetRenderRequest): InkRenderStatus;
  stats(): { readonly samples: number; readonly bytes: number };
  /** The stroke is over. Its picture goes; the memory stays for the next one. */
  rest(): void;
  /** Gives the memory back, too. */
  clear(): void;
  destroy(): void;
}
