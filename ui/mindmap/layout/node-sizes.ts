import { clamp } from "../../../shared/clamp";
import { withPlainLinks } from "../../note/text/plain-links";
import type { MindmapMeasuredSize, MindmapSize } from "../contracts/layout";
import {
  BASE_HEIGHT,
  HEADING_CHARACTER_WIDTHS,
  HEADING_MARGIN,
  HEADING_MAX_LINES,
  HEADING_MAX_WIDTH,
  HEADING_MIN_WIDTH,
  LINE_HEIGHT,
  TEXT_CHARACTER_WIDTH,
  TEXT_MARGIN,
  TEXT_MAX_WIDTH,
  TEXT_MIN_WIDTH,
} from "./constants";

type MeasuredSizes = ReadonlyMap<string, MindmapMeasuredSize>;

/** The first usable size among those that the surface measured under these names. */
export function findMeasuredSize(sizes: MeasuredSizes | undefined, ...names: string[]): MindmapMeasuredSize | null {
  if (!sizes || sizes.size === 0) return null;
  for (const name of names) {
    const size = sizes.get(name);
    if (size && isLength(size.width) && isLength(size.height)) return size;
  }
  return null;
}

/** The box of the title (level 0) or of a heading. */
export function headingNodeSize(text: string, level: number, measured: MindmapMeasuredSize | null): MindmapSize {
  const textWidth = isLength(measured?.textWidth) ? measured.textWidth : estimateHeadingWidth(text, level);
  const width = Math.round(clamp(textWidth, HEADING_MIN_WIDTH, HEADING_MAX_WIDTH));
  const lines = clamp(Math.ceil(textWidth / width), 1, HEADING_MAX_LINES);
  return { width, height: measured?.height ?? BASE_HEIGHT + (lines - 1) * LINE_HEIGHT };
}

/** The box of a block of text before it was measured. */
export function estimateTextNodeSize(text: string): MindmapSize {
  const lengths = (text || " ").split("\n").map((line) => plainLength(line));
  const longest = Math.max(...lengths);
  const width = Math.round(clamp(longest * TEXT_CHARACTER_WIDTH + TEXT_MARGIN, TEXT_MIN_WIDTH, TEXT_MAX_WIDTH));
  const perLine = Math.max(1, Math.floor((width - TEXT_MARGIN) / TEXT_CHARACTER_WIDTH));
  const rows = lengths.reduce((sum, length) => sum + Math.max(1, Math.ceil(length / perLine)), 0);
  return { width, height: BASE_HEIGHT + (rows - 1) * LINE_HEIGHT };
}

function estimateHeadingWidth(text: string, level: number): number {
  const character = HEADING_CHARACTER_WIDTHS[level] ?? HEADING_CHARACTER_WIDTHS.at(-1)!;
  return plainLength(text) * character + HEADING_MARGIN;
}

/** About how many characters of a line are seen once its Markdown is rendered. */
function plainLength(line: string): number {
  return withPlainLinks(line).replace(/[*_~=`]/g, "").length;
}

function isLength(value: number | undefined): value is number {
  return value !== undefined && Number.isFinite(value) && value > 0;
}
