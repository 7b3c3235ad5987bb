import type { VaultFsStat } from "../../../../shared/fs/types";
import type { DrawingScene } from "../../../records/drawing/scene";
import type { AssetMeta, FileKey, NoteMeta } from "../../index/records";
import type { PdfAnnotationOperations } from "./pdf-annotations";

export interface DrawingInput {
  readonly title: string;
  /** Without it the drawing goes where drawings go. */
  readonly subdir?: string;
  readonly scene?: unknown;
  readonly tags?: readonly string[];
  readonly private?: boolean;
}

export interface PluginBlockEdit {
  readonly blockId: string;
  readonly type: string;
  /** What the plug-in has read. */
  readonly expectedConfig: unknown;
  readonly config: Readonly<Record<string, unknown>>;
}

type WriteSource = { readonly source?: string };

export interface DrawingWriteOptions extends WriteSource {
  /** Whether the scene file is what the caller has read. Anything else stays, and the write is a "FileChangedError". */
  readonly isStill?: (present: VaultFsStat | null) => boolean;
}

/** Files beside notes: blocks, canvases, drawings; how a note was last looked at; and what is marked in PDFs. */
export interface SidecarOperations extends PdfAnnotationOperations {
  /** The scene file of a drawing note, also when the note doesn't name it. */
  _drawingPathOf(meta: NoteMeta): string;
  /** The same, but where the file that the note names is gone, the one beside the note counts. */
  _findDrawingPath(meta: NoteMeta): Promise<string>;

  /** The JSON of the file beside a note with this ending; the fallback where there is none. Not for a note's turn. */
  getSidecar<T>(noteId: string, suffix: string, fallback: T): Promise<T>;
  /** Takes the note's turn. `kind` is a word for the file, such as "canvas": it names the version in History. */
  putSidecar(noteId: string, suffix: string, kind: string, value: unknown, options?: WriteSource): Promise<void>;
  /** `putSidecar` for a caller that has the note's turn. */
  _putSidecar(noteId: string, suffix: string, kind: string, value: unknown, source: string): Promise<void>;
  /** What the note's blocks file holds, or null without one. `normalizeNoteBlocks` reads it. */
  getNoteBlocks(noteId: string): Promise<unknown>;
  putNoteBlocks(noteId: string, blocks: unknown, options?: WriteSource): Promise<void>;
  /**
   * Changes a note's blocks from what their file holds at that moment, null without one. Give null to leave it, and
   * throw to call the change off. It is called again when another program writes in between.
   */
  reviseNoteBlocks(noteId: string, revise: (stored: unknown) => unknown, options?: WriteSource): Promise<void>;
  /** Calls after each write of the note's blocks file, also by other programs, until the answer is called. */
  onNoteBlocksChange(noteId: string, listener: () => void): () => void;
  /** As stored, or null without one. `normalizeCanvas` reads it. */
  getCanvas(noteId: string): Promise<unknown>;
  putCanvas(noteId: string, canvas: unknown, options?: WriteSource): Promise<void>;
  /**
   * Changes a canvas from what is stored, null without one. What was there becomes a version of its own, an empty canvas
   * where there was none. Throw to call the change off.
   */
  reviseCanvas(noteId: string, revise: (stored: unknown) => unknown, options?: WriteSource): Promise<void>;
  /**
   * One save of an open canvas. `merge` gets what the file holds, null when it is missing or blank, and gives what it
   * shall hold, or null to leave it. It is called again when another program writes in between.
   */
  saveCanvas(noteId: string, merge: (stored: unknown) => unknown, options?: WriteSource): Promise<void>;
  /** Keeps a canvas that no file holds as a version of its note. */
  keepCanvasVersion(noteId: string, canvas: unknown, options?: WriteSource): Promise<void>;
  /** "stale": the block isn't what the plug-in has read. */
  updatePluginBlockConfig(
    noteId: string,
    edit: PluginBlockEdit,
    options?: WriteSource,
  ): Promise<{ readonly status: "updated" | "not-found" | "stale" }>;

  createDrawing(input: DrawingInput): Promise<string>;
  /** Makes a note for a scene file that has none. The file stays where it is. */
  ingestExcalidraw(path: string, options?: { readonly isPrivate: boolean }): Promise<string>;
  /**
   * The note that stands for a file with a drawing or a canvas; one is made where there is none. It is private like the file, and
   * like the canvas `shownOn` for which it is made. Whoever only looks at a file gives nobody what they didn't have.
   */
  openBoardFile(path: string, shownOn?: FileKey): Promise<string>;
  /** The files with drawings and canvases that no note stands for, as other programs leave them. */
  listUnclaimedBoardFiles(): Promise<readonly AssetMeta[]>;
  resolveDrawingPath(noteId: string): Promise<string>;
  /** An empty scene when the file is gone. */
  getDrawing(noteId: string): Promise<DrawingScene>;
  /** Gives what the scene file is after this write. */
  saveDrawingScene(noteId: string, scene: unknown, options?: DrawingWriteOptions): Promise<VaultFsStat | null>;

  /** Null when nothing was stored, or nothing that can be read. */
  getViewState(noteId: string): Promise<ViewState | null>;
  putViewState(noteId: string, state: ViewState): Promise<void>;
  /** Changes the state in the note's turn, so that two views never undo each other's part of it. */
  updateViewState(noteId: string, updater: (state: Record<string, unknown>) => unknown): Promise<ViewState>;
}

export type ViewState = Readonly<Record<string, unknown>>;
