import {
  Calculator,
  Frame,
  Hand,
  type IconNode,
  LassoSelect,
  MousePointer2,
  MoveUpRight,
  ScanSearch,
  Type,
} from "lucide";
import type { IconName } from "../../../ui/kit/icons";
import { AGGREGATE_WIDGET_NODE, SEARCH_WIDGET_NODE } from "../../../ui/records/canvas/constants";
import type { CanvasTool } from "../contracts/view";

/** The tool that makes a finger select in place of panning. */
export const SELECTION_MODE = "selection";

/** Something that a canvas offers in its palette and its menus. */
export interface CanvasAction {
  readonly id: string;
  readonly label: string;
  /** In the context menu, when it is called otherwise there. */
  readonly contextLabel?: string;
  /** The tooltip, when it says more than the label. */
  readonly title?: string;
  readonly icon: IconName | IconNode;
  /** A single letter, pressed while nothing is being typed. */
  readonly shortcut?: string;
  readonly tool?: CanvasTool | typeof SELECTION_MODE;
  /** The type of what it adds, where that isn't as large as a card. */
  readonly adds?: string;
  /** Shown where people point with a finger. */
  readonly mobileOnly?: boolean;
  /** It only changes how the pointer works, so there is nothing to add at a place. */
  readonly paletteOnly?: boolean;
}

export const CANVAS_ACTIONS: readonly CanvasAction[] = [
  { id: "select", label: "Select", icon: MousePointer2, shortcut: "V", tool: "select", paletteOnly: true },
  {
    id: "selection-mode",
    label: "Select several",
    title: "Select several cards with a finger",
    icon: LassoSelect,
    tool: SELECTION_MODE,
    mobileOnly: true,
    paletteOnly: true,
  },
  { id: "pan", label: "Move the view", icon: Hand, shortcut: "H", tool: "pan", paletteOnly: true },
  { id: "note", label: "New note", icon: "new-file", shortcut: "N" },
  { id: "find", label: "Find items", contextLabel: "Existing item…", icon: "search", shortcut: "/" },
  { id: "link", label: "Web link", contextLabel: "Web link…", icon: "link", shortcut: "L" },
  { id: "annotation", label: "Text", icon: Type, shortcut: "T", tool: "annotation" },
  { id: "arrow", label: "Arrow", icon: MoveUpRight, shortcut: "A", tool: "arrow" },
  { id: "frame", label: "Frame", icon: Frame, shortcut: "F", tool: "frame" },
  {
    id: "search",
    label: "Live search",
    contextLabel: "Live search…",
    title: "Add a card that shows what a search finds",
    icon: ScanSearch,
    adds: SEARCH_WIDGET_NODE,
  },
  {
    id: "aggregate",
    label: "Aggregate",
    title: "Add a card with figures about notes",
    icon: Calculator,
    adds: AGGREGATE_WIDGET_NODE,
  },
];

export type AnnotationAction = "ask-ai" | "extract-new" | "extract-existing";

export const ANNOTATION_ACTIONS: readonly { readonly id: AnnotationAction; readonly label: string }[] = [
  { id: "ask-ai", label: "Ask AI about this annotation" },
  { id: "extract-new", label: "Extract to new file" },
  { id: "extract-existing", label: "Extract to existing file" },
];
