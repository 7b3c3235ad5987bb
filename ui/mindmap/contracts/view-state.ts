import type { MindmapLayout as MindmapLayoutFields } from "../../records/canvas/mindmap-state";
import type { MindmapPoint } from "./layout";

/** The ways to look at a note. */
export const NOTE_VIEWS = ["text", "outline", "mindmap"] as const;
export type NoteView = (typeof NOTE_VIEWS)[number];

/** The part of a map in view: where its origin lies in the frame, in pixels, and how large it is drawn. */
export interface MindmapViewport extends MindmapPoint {
  readonly zoom: number;
}

/** How large the place is in which a map is looked at, in pixels. */
export interface FrameSize {
  readonly width: number;
  readonly height: number;
}

/**
 * How the map of a note is drawn: all that isn't part of the note itself. The notes page keeps it with the note's view
 * state, a canvas in the props of its node. What is missing has its default.
 */
export interface MindmapViewState {
  /** How the notes page shows the note. Maps neither read nor write it. */
  readonly mode?: NoteView;
  readonly layout?: Partial<MindmapLayoutFields>;
  /** Where people moved headings to, by the ids of their anchors. */
  readonly overrides?: Readonly<Record<string, MindmapPoint>>;
  readonly showBlocks?: boolean;
  readonly viewport?: MindmapViewport;
  /** The frame that the viewport is meant for. In another one, the same part of the map is in the middle. */
  readonly frame?: FrameSize | null;
  readonly collapsed?: readonly string[];
  readonly stacked?: readonly string[];
  readonly focus?: string | null;
}

/** Stands for the value of a field that isn't there. */
export const MISSING_FIELD = Symbol("mindmap.missing-field");

/** One field of the view state before and after a change. */
export interface LayoutFieldChange {
  readonly path: readonly string[];
  /** The path with points between its parts. */
  readonly key: string;
  /** Plain data, or `MISSING_FIELD`. */
  readonly before: unknown;
  readonly after: unknown;
}
