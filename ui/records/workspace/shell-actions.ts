import type { PageId } from "./core-pages";
import type { FloatingPaneRecord, PageParams, PageRequest, WorkspaceLayout } from "./layout";
import type { AnchorRect, HoverFloatOptions, NewFileDialogOptions, OpenOptions, OpenTarget } from "./page-context";

/** What the assistant is asked about. */
export interface AssistantScope {
  readonly type: string;
  readonly fileId?: string;
  readonly [field: string]: unknown;
}

export interface AssistantQuestion {
  readonly question: string;
  readonly scope?: AssistantScope;
  readonly origin?: unknown;
}

/** Handed to the page in the active pane. */
export interface PageMessage {
  readonly type: string;
  readonly [field: string]: unknown;
}

/**
 * The shell's operations for everything that may not import it. The shell fills the table as it starts, so a
 * caller treats every member as possibly absent: `shellActions.navigateToNote?.(id)`.
 */
export interface ShellActions {
  shellNavigate?(pageId: PageId, params?: PageParams, options?: OpenOptions & { readonly closeDrawer?: boolean }): void;
  closeDrawer?(): void;
  sendToPage?(message: PageMessage): void;
  renderNavTree?(): void;
  navigateToNote?(noteId: string): void;
  navigateToCanvas?(canvasId: string): void;
  navigateToTask?(taskId: string): void;
  navigateToDrawing?(drawingId: string): void;
  navigateToPdf?(pdfPath: string, annotationId?: string): void;
  newNoteFromShell?(options?: NewFileDialogOptions): void;
  /** For who asks for a new note while the vault is still being opened. False when it is open. */
  newNoteAhead?(): boolean;
  newCanvasFromShell?(): void;
  newTaskFromShell?(): void;
  navigateToJournalToday?(): void;
  navigateToTasks?(): void;
  openAiForScope?(scope: AssistantScope): void;
  openAiForQuestion?(request: AssistantQuestion, paneId?: string): void;
  navigateToSearch?(query: string): void;
  openQuickOpen?(): void;
  isVoiceCaptureAvailable?(): Promise<boolean>;
  startVoiceCapture?(): void;
  initVaultData?(): Promise<void>;
  /** Lists the vaults of this device, to go on with another one. */
  switchVault?(): void;
  handleGlobalKeydown?(event: KeyboardEvent): void;
  /** The shortcut registry; its module has the type. */
  shortcutRegistry?: unknown;
  editFavouriteShortcut?(favourite: unknown): void;
  shortcutsApi?: unknown;
  navigationLayoutApi?: unknown;
  editShortcut?(actionId: string): void;
  pushNavEntry?(context: unknown, entry: PageRequest): void;
  /** The workspace calls it whenever another page came to the front. */
  onPageChanged?(): void;
  onWorkspaceChanged?(): void;
  openPage?(page: { readonly id: PageId }): void;
  getActivePageId?(): PageId | null;
  openInFloatingWindow?(pageId: PageId, params?: PageParams, title?: string): void;
  openInNewTab?(pageId: PageId, params?: PageParams): void;
  openItemToRight?(item: OpenTarget): void;
  openFloat?(pageId: PageId, params?: PageParams, title?: string, options?: { readonly maximized?: boolean }): void;
  openItemInFloatingPane?(item: OpenTarget, options?: { readonly maximized?: boolean }): void;
  restoreWorkspace?(layout: WorkspaceLayout): void;
  openHoverFloat?(
    title: string,
    anchorRect: AnchorRect,
    parentFloatId?: FloatingPaneRecord["id"] | null,
    options?: HoverFloatOptions,
  ): void;
  scheduleTopHoverDismiss?(floatId?: string | null): void;
  captureFileBrowserSessionState?(): unknown;
  restoreFileBrowserSessionState?(state: unknown): void;
  toggleTheme?(): void;
  invokePluginCommand?(commandId: string, input?: unknown): Promise<void>;
}

export const shellActions: ShellActions = {};
