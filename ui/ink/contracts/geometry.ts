import type { InkPlacement, InkStroke, InkStyle, InkTool } from "../../records/ink/types";

export interface InkPoint {
  readonly x: number;
  readonly y: number;
}

export interface InkBounds {
  readonly minX: number;
  readonly minY: number;
  readonly maxX: number;
  readonly maxY: number;
}

/** A known way to draw. An unknown one is drawn like its base and can't be edited. */
export interface InkBrush {
  readonly id: InkTool;
  readonly editable: boolean;
}

/** The shape of a stroke, seen from its first sample: the union of the discs and the quadrilaterals, filled. */
export interface InkStrokeGeometry {
  readonly brush: InkBrush;
  /** x, y and radius for each sample. */
  readonly discs: readonly number[];
  /** Four corners, so eight numbers, for each two neighbouring samples at different places. */
  readonly quads: readonly number[];
  readonly bounds: InkBounds;
  readonly samples: number;
  /** What the geometry counts in a cache. */
  readonly reservedBytes: number;
}

/** Where a view shows a sheet. */
export interface InkViewTransform {
  /** View units for one sheet unit. */
  readonly scale: number;
  /** Of the sheet's origin in the view. */
  readonly x: number;
  readonly y: number;
}

export interface InkGeometryCache {
  get(stroke: InkStroke, style: InkStyle): InkStrokeGeometry;
  clear(): void;
  stats(): {
    readonly entries: number;
    readonly reservedBytes: number;
    readonly maxBytes: number;
    readonly maxEntries: number;
  };
}

/** The colours that a surface draws with: CSS colours in hexadecimal, `rgb(…)` or `hsl(…)` form. */
export interface InkTheme {
  readonly background: string;
  readonly ink: string;
  readonly palette: Readonly<Record<string, string>>;
}

export interface InkPaint {
  /** To draw with, at `opacity`. */
  readonly color: string;
  readonly opacity: number;
  /** What the eye sees on the background. */
  readonly compositedColor: string;
  /** Between what is seen and the background. */
  readonly contrast: number;
  /** Between text in the theme's ink and what is seen. */
  readonly contentContrast: number;
  readonly meetsTarget: boolean;
  /** The colour isn't the style's own: that one couldn't be seen here. */
  readonly adjusted: boolean;
  readonly fallback: boolean;
  /** How many colours were tried. */
  readonly attempts: number;
}

/** A stroke at its place on the page. */
export interface InkRenderEntry {
  readonly id: string;
  readonly placement: InkPlacement;
  readonly stroke: InkStroke;
  readonly style: InkStyle;
  /** Where its first sample lies. */
  readonly origin: InkPoint;
  /** Of the samples, seen from the first one. */
  readonly sampleBounds: InkBounds;
  /** Of the ink, seen from the first sample. */
  readonly localBounds: InkBounds;
  readonly bounds: InkBounds;
  /** Neighbours of one group are filled as one shape, so that a translucent stroke doesn't darken where they cross. */
  readonly maskGroup: number;
}

export interface InkRenderIndex {
  /** In the order in which they are drawn. */
  readonly entries: readonly InkRenderEntry[];
}

export interface InkPaintItem {
  readonly id: string;
  readonly origin: InkPoint;
  readonly geometry: InkStrokeGeometry;
  readonly paint: InkPaint;
  readonly editable: boolean;
  readonly composite: "union-mask";
  readonly maskGroup: number;
}
