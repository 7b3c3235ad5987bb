import type { ColumnsRegion } from "../../note/structure/columns-document";

type LayoutRegion = Pick<ColumnsRegion, "layoutMode" | "manualFill" | "maximumAutoWidth" | "minimumColumnWidth"> & {
  readonly columns: readonly { readonly width: number }[];
};

export interface ColumnsLayout {
  /** One below the other, because side by side they would be too narrow. */
  readonly stacked: boolean;
  /** In pixels. */
  readonly widths: readonly number[];
}

/** Shares the available width among the columns. `contentWidths` is what their text would like in "auto" mode. */
export function computeColumnsLayout(
  region: LayoutRegion,
  available: number,
  gap: number,
  contentWidths: readonly (number | undefined)[] = [],
): ColumnsLayout {
  const { columns, layoutMode, maximumAutoWidth, minimumColumnWidth: minimum } = region;
  const space = columnSpace(columns.length, available, gap);
  const least = columns.length * minimum;
  if (space < least) return { stacked: true, widths: columns.map(() => available) };
  if (layoutMode === "auto") {
    const desired = columns.map((_, index) => clamp(contentWidths[index] ?? minimum, minimum, maximumAutoWidth));
    const total = sum(desired);
    const extra = total - least;
    const scale = total > space && extra > 0 ? (space - least) / extra : 1;
    return { stacked: false, widths: desired.map((width) => minimum + (width - minimum) * scale) };
  }
  const isManual = layoutMode === "manual";
  const weights = columns.map(({ width }) => (isManual ? width : 1));
  const total = Math.max(least, space * (isManual ? region.manualFill : 1));
  return { stacked: false, widths: shareWidth(total, weights, minimum) };
}

/** The weights and the fill from which the layout gives these widths again. */
export function manualLayoutFor(
  widths: readonly number[],
  available: number,
  gap: number,
): { readonly widths: readonly number[]; readonly manualFill: number } {
  const total = sum(widths);
  const space = columnSpace(widths.length, available, gap);
  // Browsers round widths, and four places are exact to less than a tenth of a pixel.
  const round = (value: number) => Math.max(1e-4, Math.round(value * 1e4) / 1e4);
  return {
    widths: widths.map((width) => round((width * widths.length) / total)),
    manualFill: space - total > 1 ? round(total / space) : 1,
  };
}

/** Moves the border between two neighbours, as far as both keep the least width. */
export function resizePair(pair: readonly [number, number], by: number, minimum: number): [number, number] {
  const total = pair[0] + pair[1];
  const left = clamp(pair[0] + by, Math.min(minimum, total / 2), Math.max(total - minimum, total / 2));
  return [left, total - left];
}

/** Where the border of a pair of columns may stand, in percent of their width. */
export function resizeRange(pairWidth: number, minimum: number): { readonly min: number; readonly max: number } {
  if (!(pairWidth > 0 && Number.isFinite(pairWidth))) return { min: 10, max: 90 };
  const share = Math.min(0.5, minimum / pairWidth);
  return { min: Math.round(100 * share), max: Math.round(100 * (1 - share)) };
}

/** A length of a style sheet in pixels. */
export function cssLengthToPixels(length: string, element: Element): number {
  const [, number, unit] = /^\s*([+-]?(?:\d+\.?\d*|\.\d+))\s*([a-z%]*)/i.exec(length) ?? [];
  if (number === undefined) return DEFAULT_LENGTH;
  if (unit === "rem") return Number(number) * fontSizeOf(element.ownerDocument.documentElement);
  if (unit === "em") return Number(number) * fontSizeOf(element);
  return Number(number);
}

const DEFAULT_LENGTH = 16;

function fontSizeOf(element: Element): number {
  return Number.parseFloat(getComputedStyle(element).fontSize) || DEFAULT_LENGTH;
}

function columnSpace(count: number, available: number, gap: number): number {
  return Math.max(0, available - gap * (count - 1));
}

/** Shares by weight, but gives nobody less than the minimum. */
function shareWidth(total: number, weights: readonly number[], minimum: number): number[] {
  const widths = weights.map(() => minimum);
  let open = weights.map((_, index) => index);
  let rest = total;
  while (open.length > 0) {
    const weight = sum(open.map((index) => weights[index]!));
    const share = (index: number) => (rest * weights[index]!) / weight;
    const wide = open.filter((index) => share(index) >= minimum);
    if (wide.length === open.length) {
      for (const index of open) widths[index] = share(index);
      break;
    }
    rest -= minimum * (open.length - wide.length);
    open = wide;
  }
  return widths;
}

function sum(numbers: readonly number[]): number {
  return numbers.reduce((total, number) => total + number, 0);
}

function clamp(value: number, least: number, most: number): number {
  return Math.max(least, Math.min(value, most));
}
