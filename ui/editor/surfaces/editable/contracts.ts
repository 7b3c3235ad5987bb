import type { Text as SharedText } from "yjs";
import type { VaultDataLayer } from "../../../vault/data-layer/vault-data-layer";
import type { ColumnsController } from "../../kit/contracts/columns-controller";
import type { PropertyPort } from "../../kit/contracts/property-port";
import type { NoteEditorView } from "../../note-editor/contracts";
import type { MarkdownPreviewOptions } from "../preview/markdown-preview-surface";
import type { SavedSource } from "./save-notice";

/** What a surface shows and edits: an open note, or a part of one. */
export interface EditableSource extends Partial<Omit<SavedSource, "getCurrent" | "replaceBody">> {
  /** The text stands in `body`, `text` or `content`. */
  getCurrent(): unknown;
  subscribe(listener: () => void, options?: { readonly emitCurrent?: boolean }): () => void;
  getAuthority?(): { readonly readOnly: boolean };
  subscribeAuthority?(listener: (authority: { readonly readOnly: boolean }) => void): () => void;
  replace?(text: string): unknown;
  replaceBody?(text: string): unknown;
  release(): unknown;
  readonly ytext?: SharedText | null;
  /** Only parts of notes have one. */
  readonly descriptor?: { readonly kind: string };
  createPropertyPort?(vault: VaultDataLayer): PropertyPort;
}

export type SurfaceEditor = Pick<
  NoteEditorView,
  | "destroy"
  | "setReadOnly"
  | "getContent"
  | "setContent"
  | "focus"
  | "focusAtCoords"
  | "getSelectionPositions"
  | "setSelectionPositions"
>;

export interface SurfaceEditorRequest<Target> {
  readonly container: HTMLElement;
  readonly target: Target;
  readonly source: EditableSource;
  readonly propertyPort: PropertyPort | null;
  readonly columnsController: ColumnsController | null;
  readonly content: string;
  /** Given when the editor is to edit the shared text itself. */
  readonly ytext?: SharedText;
  readonly readOnly: boolean;
  readonly continuous: boolean;
  /** To be called with the whole text after each edit. */
  readonly onChange: (text: string) => void;
}

export interface Point {
  readonly clientX: number;
  readonly clientY: number;
}

type PreviewOptions = Omit<MarkdownPreviewOptions, "data" | "readOnly">;

export interface EditableSurfaceOptions<Target> {
  readonly acquire: (target: Target, options: { readonly signal: AbortSignal }) => Promise<EditableSource>;
  readonly createEditor: (request: SurfaceEditorRequest<Target>) => SurfaceEditor;
  readonly target: Target;
  /** The vault for what the preview shows and ticks. */
  readonly data: VaultDataLayer | null;
  /** Shown until the source is there. */
  readonly content?: string;
  readonly readOnly?: boolean;
  /** Whoever shows the surface says by itself that another program has deleted the note. */
  readonly showsDeletion?: boolean;
  /** Keeps an editor in place, which activation only makes writable. */
  readonly continuousEditor?: boolean;
  readonly bindYText?: (source: EditableSource, target: Target) => boolean;
  readonly createPreviewElement?: (target: Target) => HTMLElement;
  readonly mountPreview?: (element: HTMLElement, options: MarkdownPreviewOptions) => { destroy(): void } | null;
  readonly previewOptions?: PreviewOptions | ((target: Target, source: EditableSource | null) => PreviewOptions);
  readonly createColumnsController?: (context: {
    readonly source: EditableSource;
    readonly target: Target;
    readonly propertyPort: PropertyPort | null;
  }) => (ColumnsController & { destroy?(): void }) | null;
  readonly onPreviewContent?: (element: HTMLElement, text: string, target: Target) => void;
  /** True: the page itself answers the press. */
  readonly onPreviewActivate?: (target: Target, point: Point) => unknown;
  readonly onAcquireError?: (error: unknown, target: Target) => void;
  readonly onEditorMounted?: (editor: SurfaceEditor, target: Target) => void;
  readonly onEditorActivated?: (editor: SurfaceEditor, target: Target) => void;
  readonly onEditorDestroyed?: (editor: SurfaceEditor, target: Target) => void;
}

/** For an editor that may come late: what somebody has gone on to meanwhile keeps its place. */
export interface LateActivation {
  /** Whether the editor may still take the focus. */
  readonly mayFocus?: () => boolean;
  /** Whether it is still to come at all. */
  readonly isWanted?: () => boolean;
}

/** A Markdown text that is a finished page until somebody wants to write in it. */
export interface EditableMarkdownSurface<Target> {
  /**
   * Without a point the editor takes the focus where the caret was. Null when there is nothing to edit, or writing was
   * called off meanwhile.
   */
  activate(point?: Point, late?: LateActivation): Promise<SurfaceEditor | null>;
  deactivate(): void;
  setTarget(target: Target, options?: { readonly content?: string }): Promise<EditableSource | null>;
  setReadOnly(readOnly: boolean): void;
  setContent(text: string): void;
  getCurrent(): unknown;
  getEditor(): SurfaceEditor | null;
  isEditing(): boolean;
  getSource(): EditableSource | null;
  destroy(): Promise<void>;
}
