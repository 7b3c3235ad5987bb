/*
 * Holds the fixed tables behind the handwriting tools: their labels, icons and letters, the stroke
 * widths, the colour keys, the command labels and the groups of the selection menu. styleLookOf
 * combines the pen settings with these tables into the look of a stroke. The palettes and
 * INK_WIDTHS also decide which remembered values readPen accepts, so taking out a key sends a pen
 * that used it back to the default.
 */
import {
  BetweenHorizontalStart,
  BetweenVerticalStart,
  Eraser,
  Hand,
  Highlighter,
  type IconNode,
  LassoSelect,
  PenLine,
  Shapes,
} from "lucide";
import { DEFAULT_INK_PEN_WIDTH } from "../../records/ink/constants";
import type { InkEditCommandName, InkPenSettings, InkWidthName } from "../contracts/edit-controller";
import type { InkDrawingToolName, InkToolName } from "../contracts/tools";
import { INK_BRUSHES } from "../geometry/brushes";
import type { InkStyleLook } from "../planners/style-planners";

export interface InkToolInfo {
  readonly name: InkToolName;
  readonly label: string;
  readonly icon: IconNode;
  /** A letter, pressed alone. */
  readonly shortcut: string;
}

/**
 * No two tools share a letter, and a new one must not either. The letter needn't begin the label:
 * Write has P.
 */
export const INK_TOOLS: readonly InkToolInfo[] = [
  { name: "write", label: "Write", icon: PenLine, shortcut: "P" },
  { name: "highlighter", label: "Highlight", icon: Highlighter, shortcut: "H" },
  { name: "draw", label: "Draw", icon: Shapes, shortcut: "D" },
  { name: "eraser", label: "Erase", icon: Eraser, shortcut: "E" },
  { name: "select", label: "Select", icon: LassoSelect, shortcut: "S" },
  { name: "space", label: "Insert or remove space", icon: BetweenVerticalStart, shortcut: "I" },
  { name: "lines", label: "Insert or remove lines", icon: BetweenHorizontalStart, shortcut: "L" },
  { name: "hand", label: "Move the page", icon: Hand, shortcut: "M" },
];

/**
 * One width name stands for two measures, as a highlighter is much broader than a pen: medium is 6
 * for one and 45 for the other.
 */
interface InkWidthInfo {
  readonly label: string;
  /** In sheet units, of which a ruled row has about a hundred. */
  readonly pen: number;
  readonly highlighter: number;
}

/**
 * The Record type demands an entry for each InkWidthName, so styleLookOf can look up a width
 * without a check.
 */
export const INK_WIDTHS: Readonly<Record<InkWidthName, InkWidthInfo>> = {
  fine: { label: "Fine", pen: DEFAULT_INK_PEN_WIDTH, highlighter: 30 },
  medium: { label: "Medium", pen: 6, highlighter: 45 },
  bold: { label: "Bold", pen: 10, highlighter: 65 },
};

/** The names of the palette's colours, by the keys that strokes keep. */
export const PEN_PALETTE: ReadonlyMap<string, string> = new Map([
  ["ink", "Ink"],
  ["red", "Red"],
  ["blue", "Blue"],
  ["green", "Green"],
  ["orange", "Orange"],
  ["purple", "Purple"],
]);

/**
 * These keys differ from those of the pens: "green" is a pen colour and "highlight-green" a
 * highlighter colour. Strokes keep the key, so a label can change freely but a key can't.
 */
export const HIGHLIGHTER_PALETTE: ReadonlyMap<string, string> = new Map([
  ["highlight", "Yellow"],
  ["highlight-pink", "Pink"],
  ["highlight-green", "Green"],
  ["highlight-blue", "Blue"],
  ["highlight-orange", "Orange"],
]);

/**
 * Less than 1, so that what lies beneath a highlight shows through.
 */
const HIGHLIGHTER_OPACITY = 0.45;

/** How the next stroke of a tool looks. */
export function styleLookOf(tool: InkDrawingToolName, { color, highlightColor, width }: InkPenSettings): InkStyleLook {
  // Tools other than the highlighter share the look of the pen. With a medium width, the
  // highlighter gets 45 and an opacity of 0.45, the others 6 and 1.
  if (tool === "highlighter") {
    return {
      brush: INK_BRUSHES.highlighter,
      width: INK_WIDTHS[width].highlighter,
      opacity: HIGHLIGHTER_OPACITY,
      color: { kind: "palette", key: highlightColor },
    };
  }
  return { brush: INK_BRUSHES.pen, width: INK_WIDTHS[width].pen, opacity: 1, color: { kind: "palette", key: color } };
}

/**
 * A new command name doesn't compile until it has a label here. Its place in the selection menu is
 * separate: undo has a label but isn't in SELECTION_COMMANDS.
 */
export const INK_EDIT_COMMANDS: Readonly<Record<InkEditCommandName, { readonly label: string }>> = {
  undo: { label: "Undo" },
  redo: { label: "Redo" },
  "select-all": { label: "Select all" },
  "join-words": { label: "Join words" },
  "remove-break": { label: "Join with the row above" },
  "split-word": { label: "Split word" },
  "make-drawing": { label: "Make a drawing" },
  "make-writing": { label: "Make writing" },
  "erase-selection": { label: "Erase" },
  "line-break": { label: "Start a new row" },
  "continue-line": { label: "Continue the row above" },
  "split-paragraph": { label: "Start a new paragraph" },
  "select-next": { label: "Select next word" },
  "select-previous": { label: "Select previous word" },
  "extend-next": { label: "Select next word too" },
  "extend-previous": { label: "Select previous word too" },
  "clear-selection": { label: "Clear selection" },
  link: { label: "Link…" },
  "open-link": { label: "Open link" },
  "remove-link": { label: "Remove link" },
  bookmark: { label: "Add bookmark…" },
};

/** What the menu of a selection offers, with a line between groups. */
export const SELECTION_COMMANDS: readonly (readonly InkEditCommandName[])[] = [
  ["join-words", "split-word"],
  ["line-break", "continue-line", "remove-break", "split-paragraph"],
  ["make-drawing", "make-writing"],
  ["link", "open-link", "remove-link", "bookmark"],
  ["select-all", "clear-selection"],
  ["erase-selection"],
];
