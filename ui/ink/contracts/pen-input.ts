import type { InkPointSample } from "../../records/ink/types";
import type { InkPoint, InkViewTransform } from "./geometry";
import type { InkEditingSession, InkInputToken } from "./session";
import type { InkDrawingToolName, InkToolName } from "./tools";

export type InkPointerType = "pen" | "touch" | "mouse";

/** A point of the view is a point of the sheet times `scale`, moved by `x` and `y`. */
export type InkViewPlacement = Pick<InkViewTransform, "scale" | "x" | "y">;

/** What pen input and the edit controller need of an editing session. */
export type InkInputSession = Pick<
  InkEditingSession,
  | "takeInput"
  | "state"
  | "beginStroke"
  | "appendStroke"
  | "beginGesture"
  | "endGesture"
  | "settleRun"
  | "apply"
  | "undo"
  | "redo"
>;

/** What a tool does between the pointer's going down and its lifting. */
export interface InkToolGesture {
  move(sample: InkPointSample): void;
  finish(): void;
  cancel(): void;
}

export interface InkToolGestureStart {
  readonly tool: InkToolName;
  readonly session: InkInputSession;
  readonly token: InkInputToken;
  readonly transform: InkViewPlacement;
}

/** How fingers or the hand tool moved the page since the last time. Lengths are in layout pixels of the input element. */
export interface InkPan {
  readonly dx: number;
  readonly dy: number;
  /** How much larger the page becomes, around `center`; 1 for a plain pan. */
  readonly zoom: number;
  readonly center: InkPoint;
}

export interface InkInputOptions {
  /** The session that takes the next gesture. Without one, nothing starts. */
  getSession(): InkInputSession | null;
  getViewTransform(): InkViewPlacement;
  getWrapWidth(): number | null | undefined;
  getTool(): InkToolName;
  /** The style of the stroke that begins. It must be in the sheet by then. */
  getStyleId(tool: InkDrawingToolName): string;
  createToolGesture?(start: InkToolGestureStart): InkToolGesture | null;
  /** The page is moved by fingers or by the hand tool. */
  onPan?(pan: InkPan): void;
  /** Where a committed stroke ended, in sheet units. */
  onStrokeEnd?(point: InkPoint): void;
  onStrokeComplete?(stroke: InkCompletedStroke): void;
  /** The samples that the system expects next. An empty list takes them back. */
  onPredictions?(samples: readonly InkPointSample[]): void;
  onError?(error: unknown): void;
}

export interface InkCompletedStroke {
  readonly points: readonly InkPoint[];
  readonly tool: InkDrawingToolName;
  readonly pointerType: InkPointerType;
}

/** Turns pointer events on the input element of an ink surface into strokes, gestures of tools, and pans. */
export interface InkInputController {
  /** The pointer that writes or gestures now. The page must not scroll by itself meanwhile. */
  state(): { readonly activePointer: number | null };
  setEnabled(on: boolean): void;
  /** Ends what goes on, at once. What a stroke holds by then stays. */
  suspend(): void;
  setFingerDrawing(on: boolean): void;
  destroy(): void;
}
