import type { NoteFrontmatter } from "../../note/text/records";
import type { NoteSessionLease } from "../../note-session/lease";
import type { NoteFields, NoteRecord } from "../../vault/data-layer/operations/notes";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { BlockBacklinks } from "../kit/contracts/block-backlinks";
import type { ColumnsController } from "../kit/contracts/columns-controller";
import type { AskAi } from "../kit/contracts/kit-options";
import type { LinkPolicy } from "../kit/contracts/link-policy";
import type { PropertyPort } from "../kit/contracts/property-port";
import type { ContentFilterCriterion, ContentFilterSnapshot } from "../kit/contracts/view-modes";
import type {
  CreateEditorOptions,
  NoteEditorView,
  ScrollToLineOptions,
  SelectionPositions,
  WatchedFlag,
} from "../note-editor/contracts";
import type { PropertyDataApi } from "./note-property-write";
import type { TypeChangeResult } from "./note-type-change";
import type { OpenPropertyConfigPanel } from "./property-config";
import type { HeadingMoves } from "./table-of-contents";
import type { JournalFooterSource } from "./today-journal-footer";

export type SideTab = "toc" | "properties" | "backlinks";

export interface PaneFeatures {
  readonly sidePanel?: boolean;
  readonly sidePanelDefaultOpen?: boolean;
  readonly sidePanelDefaultTab?: SideTab;
  readonly sidePanelResizable?: boolean;
  readonly sidePanelTabs?: readonly SideTab[];
  /** In pixels. */
  readonly sidePanelWidth?: number;
  /** Properties in a section above the text, in place of the side panel. */
  readonly inlineProperties?: boolean;
  readonly inlineBacklinks?: boolean;
  /** Tells when the note's file disappears. */
  readonly fileWatch?: boolean;
  /** A new title also renames the note's file. True unless given. */
  readonly renameOnTitleChange?: boolean;
}

export interface NavigationTarget {
  readonly id: string;
  readonly type?: string;
  /** Counted from 0. */
  readonly lineNumber?: number;
  readonly highlightLine?: boolean;
  /** The handwritten link that leads here. */
  readonly linkId?: string;
}

/** A panel that shows what refers to the note. */
export interface BacklinksWidget {
  setActive?(active: boolean): void;
  destroy(): void;
}

/** A strip of days, from which journal entries are opened. */
export interface JournalDateNavigation {
  select(date: string): void;
  destroy(): void;
}

export interface PaneNoteMeta {
  readonly title: string;
  readonly type?: string;
  readonly filename: string;
  readonly subdir: string;
  readonly locked?: boolean;
}

export interface NoteDeletion {
  /** In this window. */
  readonly internal: boolean;
  /** On another device, from which sync has it. */
  readonly isElsewhere?: boolean;
  /** Its owner has only taken it out of a folder that others share. */
  readonly isUnshared?: boolean;
  /** Where a copy lies, if the note has only left a folder that others share. */
  readonly copy?: string | null;
}

/** What a pane needs of the open vault. */
export interface PaneData extends PropertyDataApi {
  get(noteId: string): Promise<NoteRecord | null>;
  /** What is known of a note without reading it. */
  getMeta(noteId: string): PaneNoteMeta | null;
  update(noteId: string, fields: NoteFields, body?: string, source?: string): Promise<unknown>;
  commitNoteTypeChange?(noteId: string, plan: unknown, options: unknown): Promise<TypeChangeResult>;
  /** What was done of a repeating task, the latest first. */
  listTaskOccurrences?(noteId: string): Promise<readonly { readonly due: string; readonly completedAt: string }[]>;
  updateTaskRepeat?(noteId: string, rule: unknown, options: { readonly source: string }): Promise<unknown>;
  /** Lets the person change a habit's schedule; undefined when they changed their mind. */
  editHabitSchedule?(noteId: string): Promise<unknown>;
  /** Lets the note's file be written, which is set to read-only. */
  allowWriting?(noteId: string): Promise<void>;
  /** Writes the note's file in the encoding of all others. */
  saveAsUtf8?(noteId: string): Promise<void>;
  /** What others get of the note once it is private. Null where nobody else has it. */
  whatPrivateMeans?(noteId: string): Promise<string | null>;
  /** Hears when that may be something else: folders are shared, or notes show other files. */
  onAudienceChange?(listener: () => void): () => void;
  getPropertyOrder?(noteId: string): Promise<readonly string[] | null>;
  putPropertyOrder?(noteId: string, keys: readonly string[]): Promise<unknown>;
  /** How many files refer to the note. */
  countBacklinks?(noteId: string): Promise<number>;
  onBacklinksChange?(noteId: string, listener: () => void): () => void;
  /** Hears when the note's file goes. */
  onNoteDeleted?(noteId: string, listener: (event: NoteDeletion) => void): () => void;
}

export interface EditorPaneOptions {
  readonly el: HTMLElement;
  readonly noteId: string;
  /** What the caller has read already. */
  readonly initialNote?: NoteRecord;
  readonly vault: VaultDataLayer;
  readonly data: PaneData;
  /** Renames the note and lets links follow. */
  readonly renameNote: (noteId: string, title: string) => Promise<void>;
  readonly acquireSession?: (noteId: string, options: { signal: AbortSignal }) => Promise<NoteSessionLease>;
  readonly readOnly?: boolean;
  readonly features?: PaneFeatures;
  readonly linkPolicy?: LinkPolicy | null;
  readonly blockBacklinks?: BlockBacklinks;
  readonly readingMode?: WatchedFlag;
  readonly mountBacklinks?: (
    el: HTMLElement,
    noteId: string,
    onOpen: (target: NavigationTarget) => void,
  ) => BacklinksWidget;
  /** Shows the column regions of the note. */
  readonly createColumnsController?: (parts: {
    readonly vault: VaultDataLayer;
    readonly noteId: string;
    readonly session: NoteSessionLease;
    readonly propertyPort: PropertyPort;
    readonly readingMode?: WatchedFlag;
    readonly initialContentFilter?: ContentFilterCriterion | null;
    readonly onContentFilterBlockedEdit?: () => void;
    /** What the editors of columns have in common with the note's own. */
    readonly childEditorOptions: (state: { readonly readOnly: boolean }) => Partial<CreateEditorOptions>;
    readonly onError: (error: { readonly reason?: string; readonly status?: string }) => void;
  }) => PaneColumnsController;
  /** Shows the days above a journal entry; choosing one opens its entry. */
  readonly createJournalNavigation?: (el: HTMLElement, date: string) => JournalDateNavigation;
  /** Where the template under today's journal entry comes from. */
  readonly journalFooter?: JournalFooterSource;
  /** Those who edit the note now. */
  readonly presence?: { list(): readonly string[]; subscribe(listener: () => void): () => void };

  readonly onHoverWikilink?: (element: HTMLElement, event: MouseEvent) => void;
  readonly onNavigate?: (target: NavigationTarget) => void;
  readonly onAskAi?: AskAi;
  readonly onPropertyChange?: (key: string, value: unknown) => void;
  readonly onTypeChange?: (type: string) => void;
  readonly onTitleChange?: (title: string) => void;
  readonly onContentChange?: () => void;
  /** A text that was typed here is in the file. */
  readonly onSaved?: (body: string) => void;
  readonly onExternalDelete?: (actions: {
    readonly isElsewhere: boolean;
    readonly isUnshared: boolean;
    readonly copy: string | null;
    readonly reSave: () => Promise<void>;
    /** Calls what takes the notice away once the file is there again. */
    readonly whenBack: (removeNotice: () => void) => void;
  }) => void;
  readonly onLocalDelete?: () => void;
  /** This pane will never write the note again, as after its shared folder got another key. A new one may. */
  readonly onSessionOver?: () => void;
  readonly onExternalChange?: (
    content: string | null,
    where: { readonly editor: NoteEditorView; readonly noteId: string },
  ) => void;

  /** Asked before a place in the text is shown. A page that shows something else there brings the text back. */
  readonly showText?: () => Promise<unknown> | null;
  readonly tocActions?: HeadingMoves;
  /** Takes the status line, in place of the pane's own bar. */
  readonly topbarEl?: HTMLElement;
  /** Makes a new property, or changes what one is, in place of the usual panel. */
  readonly openPropertyConfigPanel?: OpenPropertyConfigPanel;
  readonly addPropertyAction?: PropertyListAction;
  readonly removePropertyAction?: PropertyRemoveAction;
  readonly editPropertyAction?: PropertyEditAction;

  readonly initialOutline?: boolean;
  readonly autoHeight?: boolean;
  readonly initialContentFilter?: ContentFilterCriterion | null;
  readonly onContentFilterChange?: (state: ContentFilterSnapshot) => void;
  readonly onContentFilterBlockedEdit?: () => void;
}

/** Text that was dropped on a column region, or dragged out of one. */
export interface ColumnsDrop {
  readonly sourceKind: "column" | "parent" | "foreign";
  readonly sourceText: string;
  readonly targetColumnId?: string;
  readonly targetInsertAt?: number;
  readonly targetBoundary?: "before" | "after";
}

export interface ColumnsMoveOutcome {
  readonly ok: boolean;
  readonly status?: string;
  readonly reason?: string;
}

export interface PaneColumnsController extends ColumnsController {
  moveTextIntoColumn?(drop: ColumnsDrop): ColumnsMoveOutcome;
  moveTextToParent?(drop: ColumnsDrop): ColumnsMoveOutcome;
  moveColumnTextToParent?(drop: ColumnsDrop): ColumnsMoveOutcome;
  /** True when the line stands in a column, which shows it. */
  scrollToSourceLine?(line: number, options?: ScrollToLineOptions): boolean;
  destroy(): void;
}

type Values = { [key: string]: unknown };
export type PropertyListAction = (noteId: string, values: Values, custom: Values, refresh: () => void) => unknown;
export type PropertyRemoveAction = (
  noteId: string,
  key: string,
  values: Values,
  custom: Values,
  refresh: () => void,
) => unknown;
export type PropertyEditAction = (noteId: string, key: string, values: Values, refresh: () => void) => unknown;

/** One note, open for editing. Until its session is there, what concerns the text does nothing. */
export interface EditorPane {
  /** Saves what is being edited, then takes the pane away. */
  destroy(): void;
  /** The line counts from 0. True when it scrolled. */
  scrollToLine(line: number, options?: ScrollToLineOptions): boolean;
  getEditor(): NoteEditorView | null;
  /** Draws anew what is derived from text and types. */
  refresh(): void;
  refreshProperties(): void;
  /** Unfolds the properties and brings them into view. */
  showProperties(): void;
  /** The working copy itself: what a caller adds stays. */
  getFrontmatter(): NoteFrontmatter;
  isReadOnly(): boolean;
  onReadOnlyChange(listener: (readOnly: boolean) => void): () => void;
  /** Above the text, for what a page adds. */
  getTopBlockEl(): HTMLElement;
  /** Below the text. */
  getBottomBlockEl(): HTMLElement;
  getPaneEl(): HTMLElement;
  /** The bar above the page, where there is room for a page's own buttons. */
  getContextEl(): HTMLElement;
  getMainEl(): HTMLElement;
  getEditorAreaEl(): HTMLElement;
  getSidePanelWidth(): number;
  /** What the side panel shows beside the text; null while it is closed or lies over the text. */
  getSidePanelTab(): SideTab | null;
  getTopVisibleLine(): number;
  focus(): void;
  getSelectionPositions(): SelectionPositions | null;
  /** True when the note has the block. */
  revealBlock(blockId: string): boolean;
  /** Settles once an input method has finished; null when nothing is being composed. */
  whenCompositionEnded(signal?: AbortSignal): Promise<void> | null;

  getContentFilterState(): ContentFilterSnapshot | null;
  setContentFilter(filter: ContentFilterCriterion | null): ContentFilterSnapshot | null;
  clearContentFilter(): ContentFilterSnapshot | null;
  /** Whether headings above what the filter shows are shown, too. */
  setContentFilterHeadingContext(isShown: boolean): void;
  onContentFilterChange(listener: (state: ContentFilterSnapshot) => void): () => void;
  setOutlinePresentation(on: boolean): boolean;
  canPresentOutline(): boolean;
  /** Takes over a value that somebody else has written already. */
  updateProperty(key: string, value: unknown): void;
}
