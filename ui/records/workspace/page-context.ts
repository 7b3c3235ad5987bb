import type { PageId } from "./core-pages";
import type { PageParams } from "./layout";

/** A thing of the vault to open: an item by its id, or a file by its path. */
export type OpenTarget =
  | {
      readonly kind: "meta";
      readonly id: string;
      readonly lineNumber?: number;
      readonly highlightLine?: boolean;
      readonly zoomLine?: boolean;
      readonly bookmarkId?: string;
    }
  | {
      readonly kind: "asset";
      readonly path: string;
      /** A file viewer to prefer. */
      readonly viewerId?: string;
    };

/** The element a hover preview stands beside, in pixels of the window. */
export interface AnchorRect {
  readonly top: number;
  readonly left: number;
  readonly bottom: number;
  readonly right: number;
  readonly width: number;
  readonly height: number;
}

export interface OpenOptions {
  /** For somebody who looks through a list: the keys stay there. */
  readonly keepsFocus?: boolean;
}

/** What a hover preview shows. Without any of these, the title is looked up. */
export interface HoverFloatOptions {
  readonly noteId?: string;
  readonly lineNumber?: number;
  readonly highlightLine?: boolean;
  readonly blockId?: string;
  readonly heading?: string;
  /** The note whose text holds the link; relative links start at its folder. */
  readonly sourceNoteId?: string;
  readonly pdfPath?: string;
  readonly annotationId?: string;
  readonly filePath?: string;
}

/** What a page says it shows, for the assistant. */
export interface PageSubject {
  readonly docId: string | null;
  readonly docType?: "note" | "canvas" | "drawing" | "ink" | "habit" | "task" | "meal" | (string & {});
  readonly selectedText?: string;
}

/** Where the reader stands: kept in the history, so that going back returns there. */
export interface NavSnapshot {
  readonly noteId: string;
  readonly lineNumber: number;
  /** Where the writer stands, counted from the text's beginning. */
  readonly caret?: number;
}

/** Options of the new-file dialog. The dialog's module reads more of them. */
export interface NewFileDialogOptions {
  readonly defaultType?: string;
  readonly defaultTitle?: string;
  readonly subdir?: string;
  readonly openProperties?: boolean;
  readonly excludeTypes?: readonly string[];
  readonly showInsertLinkOption?: boolean;
  /** Stands above everything else in the new note, such as a link to what it was made from. */
  readonly firstLine?: string;
  /** Whether the note is made of something private, or inside it. Then it is private, too, unless the person shares it. */
  readonly isPrivate?: boolean | Promise<boolean> | undefined;
  /** The file to which the first line links. If it is private, it goes to whoever gets the note. */
  readonly linkedFile?: string;
  readonly onCreated?: (created: { readonly id: string }) => void;
  /** The page that asks shows new notes of this type itself: they aren't opened. */
  readonly typeShownHere?: string;
  /** Hears of which type the note is to be. */
  readonly onTypeChosen?: (type: string) => void;
  readonly [option: string]: unknown;
}

/** An action that a plug-in offers on a note. */
export interface PluginNoteAction {
  readonly id: string;
  readonly title: string;
  readonly icon?: string;
  readonly pluginId: string;
}

/** What a page in a floating pane gets besides its context. */
export interface FloatingPaneHandle {
  /** It came with the pointer and goes with it. */
  readonly isPreview: boolean;
  /**
   * Puts the page's own bar in place of the pane's title. A click on `titleEl` while it is read-only starts
   * `beginTitleEdit`.
   */
  mountTopbar(element: HTMLElement, title: { titleEl?: HTMLElement | null; beginTitleEdit?: () => void }): void;
  /** Keeps a hover preview and those below it open until the answer is called. */
  holdOpen(): () => void;
}

/**
 * What the workspace offers to a mounted page. A page may count on `navigate`, `setTitle`, `setContext` and
 * `onNavigate`; for every other member it has a fallback.
 */
export interface PageContext {
  /** What the pane was opened with. The page asked to show something else later hears `onNavigate`. */
  readonly initialParams?: PageParams;
  /** Shows a page in this pane's place: an open tab of the same item is focused instead. */
  navigate(pageId: PageId, params?: PageParams): void;
  /** Names the pane: its tab, and the window while the pane is active. */
  setTitle(title: string): void;
  setContext(subject: PageSubject): void;
  /** Hears the params of every later request to this page in this pane. The answer removes the listener. */
  onNavigate(listener: (params: PageParams) => void): () => void;

  openInNewTab?(pageId: PageId, params?: PageParams): void;
  openItemToRight?(item: OpenTarget): void;
  openItemInFloatingPane?(item: OpenTarget, options?: { readonly maximized?: boolean }): void;
  openFloat?(pageId: PageId, params?: PageParams, title?: string): void;
  openHoverFloat?(title: string, anchorRect: AnchorRect, options?: HoverFloatOptions): void;
  scheduleTopHoverDismiss?(): void;
  openNewFileDialog?(options: NewFileDialogOptions): void;
  /** Records a step inside the page, so that Back returns to where the user was. */
  pushNav?(params: PageParams): void;
  /** Notes what the page shows by now, without a step of its own: Back returns to that, and so does a restart. */
  keepNav?(params: PageParams): void;
  /** Asked for the reading position before a new step is recorded. */
  setNavSnapshotProvider?(provider: () => NavSnapshot | null | undefined): void;
  /** Closes the pane, for example when its document was deleted. */
  closeSelf?(): void;
  /** Takes the page down because it can't go on, and offers to try it again. */
  fail?(error: unknown): void;
  getPluginNoteActions?(noteId: string, options: { readonly surface: string }): readonly PluginNoteAction[];
  invokePluginNoteAction?(
    actionId: string,
    noteId: string,
    options: { readonly surface: string; readonly userGesture?: boolean; readonly signal?: AbortSignal },
  ): Promise<unknown>;
  isVoiceCaptureAvailable?(): Promise<boolean>;
  startVoiceCapture?(): void;
  /** Which workspace is open; pages test `kind`. */
  readonly workspaceContext?: { readonly kind: string; readonly [field: string]: unknown };
  /** The page stands in a tab of the settings, whose pane isn't its own. */
  readonly settingsSection?: boolean;
  /** Present only in a floating pane. */
  readonly floatingPane?: FloatingPaneHandle;

  /** The workspace's own way in; pages use `onNavigate`. */
  _dispatchNavigate?(params: PageParams): void;
}

/** A mounted page. */
export interface PageInstance {
  destroy?(): void;
  /** Puts the caret where the user wants to go on. A page that needs time for that says so by `data-caret-due`. */
  focus?(): void;
}

/** What `core-pages/<id>/index.ts` exports. */
export interface PageModule {
  // biome-ignore lint/suspicious/noConfusingVoidType: a page without anything to clean up returns nothing
  mount(container: HTMLElement, ctx: PageContext): PageInstance | void | Promise<PageInstance | void>;
  /** Used when `mount` gave no object with `destroy`. */
  unmount?(): void;
}

/** Operations on the workspace for code outside the pages; absent until the workspace has started. */
export interface WorkspaceActions {
  openPageToRight?(pageId: PageId, params?: PageParams): void;
  openItemToRight?(item: OpenTarget): void;
}

export const workspaceActions: WorkspaceActions = {};
