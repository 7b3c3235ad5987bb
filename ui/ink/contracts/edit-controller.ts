import type { InkBookmark, InkLinkTarget, InkPage, InkSheet } from "../../records/ink/types";
import type { InkBounds, InkPoint } from "./geometry";
import type { InkLayout } from "./layout";
import type { InkCompletedStroke, InkInputSession, InkToolGesture, InkToolGestureStart } from "./pen-input";
import type { InkDrawingToolName, InkToolName } from "./tools";

/** What a set of selected strokes amounts to. Lists follow the order of the page. */
export interface InkSelectionSummary {
  readonly strokeIds: readonly string[];
  readonly bounds: InkBounds | null;
  readonly wordIds: readonly string[];
  readonly figureIds: readonly string[];
  /** Those whose every stroke is selected. */
  readonly wholeWordIds: readonly string[];
  readonly wholeFigureIds: readonly string[];
  /** There is ink, and this version knows the brush of all of it. */
  readonly editable: boolean;
}

/** What the gesture of a tool would do if it ended now. Positions are in sheet units. */
export type InkGesturePreview =
  | { readonly kind: "rect"; readonly bounds: InkBounds }
  | { readonly kind: "loop"; readonly points: readonly InkPoint[] }
  | { readonly kind: "move"; readonly bounds: InkBounds; readonly dx: number; readonly dy: number }
  | { readonly kind: "erase"; readonly points: readonly InkPoint[]; readonly radius: number }
  | { readonly kind: "space"; readonly from: InkPoint; readonly to: InkPoint; readonly lineHeight: number }
  | { readonly kind: "lines"; readonly boundary: number; readonly delta: number; readonly lineHeight: number };

export type InkWidthName = "fine" | "medium" | "bold";

/** What the person chose to write with. */
export interface InkPenSettings {
  /** Keys of the pen's and the highlighter's palette. */
  readonly color: string;
  readonly highlightColor: string;
  readonly width: InkWidthName;
}

export interface InkEditState extends InkPenSettings {
  readonly tool: InkToolName;
  /** What follows erased writing moves up to close the gap. */
  readonly closeGap: boolean;
  readonly selection: InkSelectionSummary;
  readonly preview: InkGesturePreview | null;
}

export type InkEditCommandName =
  | "undo"
  | "redo"
  | "select-all"
  | "join-words"
  | "remove-break"
  | "split-word"
  | "make-drawing"
  | "make-writing"
  | "erase-selection"
  | "line-break"
  | "continue-line"
  | "split-paragraph"
  | "select-next"
  | "select-previous"
  | "extend-next"
  | "extend-previous"
  | "clear-selection"
  | "link"
  | "open-link"
  | "remove-link"
  | "bookmark";

export interface InkLinkRequest {
  readonly current: InkLinkTarget | null;
  readonly bookmarks: readonly Pick<InkBookmark, "id" | "name">[];
}

export interface InkLinkPorts {
  pick(request: InkLinkRequest): Promise<{ readonly target: InkLinkTarget } | null>;
  openUrl?(url: string): void;
}

export interface InkNameRequest {
  readonly heading: string;
  readonly defaultValue: string;
  readonly confirmText: string;
}

export interface InkEditControllerOptions {
  canEdit(): boolean;
  getSheet(): InkSheet | null;
  getLayout(): InkLayout | null;
  getWrapWidth(): number | null | undefined;
  getSession(): InkInputSession | null;
  /** An identity that nothing else has. */
  allocateId(): string;
  /** Tells the person something in one line. */
  notify(message: string): void;
  /** The tool, the settings, the selection or the preview is another: whoever shows them draws again. */
  onChange(): void;
  links?: InkLinkPorts | undefined;
  /** Follows a link of the sheet. */
  openLink?(linkId: string): void;
  askName?(request: InkNameRequest): Promise<string | null>;
}

/** Turns what the person wants into planned edits of the sheet, and keeps their tool, pen and selection. */
export interface InkEditController {
  state(): InkEditState;
  readonly commands: Readonly<Record<InkEditCommandName, { readonly label: string }>>;
  available(name: InkEditCommandName): boolean;
  /** Tells whether the command ran. */
  run(name: InkEditCommandName): boolean;

  /** Selects just these, as a command does. */
  selectStrokes(strokeIds: readonly string[]): void;

  setTool(tool: InkToolName): void;
  setPen(change: Partial<InkPenSettings>): void;
  setCloseGap(on: boolean): void;
  /** The style for the next stroke of a tool, put into the sheet if it isn't there yet. */
  getStyleId(tool: InkDrawingToolName): string;

  /** The palette colour that all selected strokes share. */
  selectionColor(): string | null;
  applyColor(choice: { readonly highlighter?: boolean; readonly color: string }): boolean;
  setRuling(ruling: InkPage["ruling"]): boolean;
  renameBookmark(id: string): Promise<boolean>;
  moveBookmark(id: string, delta: number): boolean;
  removeBookmark(id: string): boolean;

  /** Tells whether the key was for the handwriting. */
  handleKey(event: KeyboardEvent): boolean;
  /** Tells whether the stroke was a loop around writing, which is selected now. */
  handleStrokeComplete(stroke: Pick<InkCompletedStroke, "points" | "tool">): boolean;
  createToolGesture(start: InkToolGestureStart): InkToolGesture | null;
}
