import type { AssetViewerCandidate } from "../../shared/asset-viewer-registry/types";
import type { FolderAccess } from "../../shared/html-embed/folder-snapshot";
import type { PageId } from "../records/workspace/core-pages";
import type { PageParams } from "../records/workspace/layout";
import type { NewFileDialogOptions } from "../records/workspace/page-context";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";

export interface PreviewReadOptions {
  /** By default the viewer's own limit. */
  readonly maxBytes?: number | null;
  readonly signal?: AbortSignal;
}

/** What the preview page hands to the renderer of a file. */
export interface PreviewRendererInput {
  /** From the root of the vault. */
  readonly path: string;
  /** The viewer that was chosen for the file: its name, its limit and its content types. */
  readonly viewer: AssetViewerCandidate;
  /**
   * The file's bytes. They are the renderer's own: it may transfer or change them. A file over the limit
   * fails with an error whose `code` is "size-limit".
   */
  readBytes(options?: PreviewReadOptions): Promise<Uint8Array>;
  /** To be asked after every wait: false once the reader has called it off, left, or opened something else. */
  isCurrent(): boolean;
  /** Fires when `isCurrent` turns false. */
  readonly signal: AbortSignal;
  /** What else can be done with a file that can't be shown, to stand beside the message. A new element each time. */
  fallbackActions(): HTMLElement | null;
  /** Where a file can be seen that nothing is shown of, to stand below a message that says so. */
  waysOut(): readonly HTMLElement[];
  readonly page: PreviewPagePorts;
}

/** What a renderer may ask of the page around it. */
export interface PreviewPagePorts {
  navigate(pageId: PageId, params?: PageParams): void;
  /** Absent where nothing can be created. */
  readonly openNewFileDialog?: (options: NewFileDialogOptions) => void;
  /** "personal", "shared-workspace", or empty without a workspace. */
  readonly workspaceKind: string;
  /** Names it among all of this device. */
  readonly workspaceKey: string;
  /** Other files of the vault, for pages made of several. */
  readonly folderAccess: FolderAccess;
  /** Where the file lies, for renderers that make notes and files of what it holds. */
  readonly vault: VaultDataLayer;
  /** Shows the file again from the start. */
  reload(): void;
}

/** What a renderer put up. The page destroys it before anything else draws in its place. */
export interface PreviewRendererHandle {
  destroy(): void | Promise<void>;
  getState?(): unknown;
}

/**
 * Draws a file into an element that holds a loading line until then. Null when there is nothing to take down:
 * it only showed a message, or it was no longer wanted.
 */
export type PreviewRenderer = (
  element: HTMLElement,
  input: PreviewRendererInput,
) => Promise<PreviewRendererHandle | null>;
