import type { Extension } from "@codemirror/state";
import type { EditorView } from "@codemirror/view";
import type { Text as SharedText } from "yjs";
import type { NoteFrontmatter } from "../../note/text/records";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { BacklinkTarget, BlockBacklinks } from "../kit/contracts/block-backlinks";
import type { ColumnsController } from "../kit/contracts/columns-controller";
import type { AskAi } from "../kit/contracts/kit-options";
import type { LinkPolicy } from "../kit/contracts/link-policy";
import type { NotePart } from "../kit/contracts/note-part";
import type { PropertyControlContext, PropertyPort } from "../kit/contracts/property-port";
import type { ContentFilterCriterion, ContentFilterSnapshot, TextRange } from "../kit/contracts/view-modes";
import type { TextAhead } from "../kit/structure/read-ahead";

/** A flag that can change while the editor is open. */
export interface WatchedFlag {
  get(): boolean;
  subscribe(listener: () => void): () => void;
}

export interface PluginExtensionContext {
  readonly noteType: string;
  readonly readOnly?: boolean;
  readonly columnsRegionId?: string;
  readonly columnsColumnId?: string;
}

export interface CreateEditorOptions {
  /** Where the editor is put. */
  readonly el: HTMLElement;
  /** The vault that the text belongs to; null where none is open yet. */
  readonly vault: VaultDataLayer | null;
  /** The first text, unless there is a `ytext`. */
  readonly content?: string;
  /** The shared text of the note, edited directly. */
  readonly ytext?: SharedText;
  /** What was read of the shared text before, with `readAhead`. It serves as long as the text is the same. */
  readonly textAhead?: TextAhead | null;
  readonly noteId?: string;
  /** The text is a part of the note. */
  readonly notePart?: NotePart | null;
  readonly frontmatter?: NoteFrontmatter;
  /** Grows with its text instead of scrolling. */
  readonly autoHeight?: boolean;
  readonly initialReadOnly?: boolean;
  /** Also read-only while the note is in reading mode; the page tells through `readingMode`. */
  readonly followReadingMode?: boolean;
  readonly readingMode?: WatchedFlag;
  readonly initialStatus?: string;
  readonly initialOutline?: boolean;
  /** Blocks of full width above the first line and below the last. */
  readonly topBlockEl?: HTMLElement;
  readonly bottomBlockEl?: HTMLElement;
  /** Hears the whole text after each change that wasn't suppressed. */
  readonly onChange?: (text: string) => void;
  readonly onHoverWikilink?: (element: HTMLElement, event: MouseEvent) => void;
  readonly onAskAi?: AskAi;
  /** Which notes link to the blocks of this one. */
  readonly blockBacklinks?: BlockBacklinks;
  readonly onOpenBlockBacklink?: (target: BacklinkTarget) => void;
  readonly onFocusNode?: (node: { readonly lineStart: number }) => void;
  readonly onFocusPropertyPanelRow?: (key: string) => void;
  readonly linkPolicy?: LinkPolicy | null;
  readonly propertyPort?: PropertyPort | null;
  readonly propertyFieldsReadOnly?: boolean;
  readonly propertyControlContext?: PropertyControlContext;
  readonly pluginExtensionContext?: PluginExtensionContext;
  readonly initialContentFilter?: ContentFilterCriterion | null;
  readonly onContentFilterChange?: (state: ContentFilterSnapshot) => void;
  readonly onContentFilterBlockedEdit?: () => void;
  readonly columnsController?: ColumnsController;
  /** The editor stands inside another view: a column, a journal entry, a card. */
  readonly isolatedContent?: boolean;
  readonly stableMarkdownPresentation?: boolean;
  /** Shows a finished text that nobody edits here. */
  readonly presentationMode?: boolean;
  readonly presentationResultsReadOnly?: boolean;
  readonly presentationSearchConfigurationEditable?: boolean;
  readonly onPresentationSearchConfigurationEditingChange?: (editing: boolean) => void;
}

export interface SetContentOptions {
  readonly preserveHeadingFolds?: boolean;
  /** `onChange` stays silent: the text came from where it would be written to. */
  readonly suppressOnChange?: boolean;
  /** Replaces only the lines that differ. */
  readonly minimalChange?: boolean;
}

export interface SelectionPositions {
  readonly anchor: number;
  readonly head: number;
}

/** An open editor, as pages drive it. Offsets count 16-bit units; lines count from 0. */
export interface NoteEditorView {
  /** What the editor last said about saving; the page sets its text. */
  readonly statusEl: HTMLElement;
  getContent(): string;
  setContent(text: string, options?: SetContentOptions): void;
  setReadOnly(readOnly: boolean): void;
  focus(): void;
  focusAtCoords(x: number, y: number): void;
  getSelectionPositions(): SelectionPositions;
  setSelectionPositions(positions: SelectionPositions): boolean;
  insertAtCursor(text: string): boolean;
  insertBlankLineAtStart(): void;
  getTopVisibleLine(): number;
  scrollToLine(line: number, options?: ScrollToLineOptions): boolean;
  /** Null when nothing is being composed. */
  whenCompositionEnded(signal?: AbortSignal): Promise<void> | null;
  setOutlinePresentation(on: boolean): boolean;
  setContentFilter(filter: ContentFilterCriterion | null): ContentFilterSnapshot;
  clearContentFilter(): ContentFilterSnapshot;
  focusNode(node: { readonly lineStart: number }): void;
  setFindQuery(query: string): void;
  clearFindQuery(): void;
  findBodyMatches(query: string): readonly TextRange[];
  revealBodyFindRange(range: TextRange): void;
  clearFindSelection(): void;
  getSelectedTextForFind(): string;
  setPluginExtensionContext(context: { readonly noteType: string }): void;
  /** True when the command ran. */
  runSlashCommand(id: string): boolean;
  getView(): EditorView;
  destroy(): void;
}

/** What the extensions of a note editor are made from. Editors of embedded notes have no options but these. */
export interface NoteEditorContext {
  /** "local-editor" inside an embed. */
  readonly surface: "note" | "local-editor";
  readonly options: Partial<CreateEditorOptions>;
}

/**
 * The places of what only note editors have, first to last, after the kit's own. Decorations of a place
 * lie outside those of the places after it.
 */
export const NOTE_EDITOR_POSITIONS = [
  "slashMenu",
  "blockMove",
  "columns",
  "clashes",
  "calendarLines",
  "contentFilter",
  "focusMode",
  "structureMode",
  "folding",
  "tables",
  "embeds",
  "propertyFields",
  "livePreview",
  "diagrams",
  "storedBlocks",
  "images",
  "blockAnchors",
  "pasteAndDrop",
  "interactions",
  "linkHover",
  "translate",
  "flashcards",
] as const;

export type NoteEditorPosition = (typeof NOTE_EDITOR_POSITIONS)[number];

export type NoteEditorEntry = Extension | ((context: NoteEditorContext) => Extension);

export type NoteEditorEntries = { readonly [P in NoteEditorPosition]?: NoteEditorEntry };

export interface ScrollToLineOptions {
  readonly highlight?: boolean;
  readonly zoom?: boolean;
  /** False leaves the keyboard where it is. */
  readonly focus?: boolean;
  /** Where the caret was when the line was at the top; the line's beginning by default. */
  readonly caret?: number;
}
