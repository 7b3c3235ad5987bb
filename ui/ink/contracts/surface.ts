import type { MenuEntry } from "../../kit/menu";
import type { InkSheet } from "../../records/ink/types";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { InkLinkPorts, InkNameRequest } from "./edit-controller";
import type { InkPreviewHandle } from "./previews";
import type { InkEditingSession, InkSessionState } from "./session";

export type InkSurfaceMode = "preview" | "loading" | "editing" | "leaving";

/** What a surface tells whoever holds it after each change. */
export interface InkSurfaceReport {
  readonly mode: InkSurfaceMode;
  /** Null outside editing. */
  readonly session: InkSessionState | null;
  readonly sheet: InkSheet | null;
  /** So many ruled rows hold all that is on the page, drawings too. Null while the sheet isn't laid out. */
  readonly rowCount: number | null;
}

export interface InkConfirmRequest {
  readonly heading: string;
  readonly confirmText: string;
  readonly message: string;
}

/** Whether a note is only read for now. */
export interface InkReadingFlag {
  get(): boolean;
  set(on: boolean): void;
  /** The answer removes the listener. */
  subscribe(listener: () => void): () => void;
}

/** What a page asks of its vault: where links lead, and whether this device writes ink. */
export type InkSurfaceVault = Pick<VaultDataLayer, "getFile" | "ensureMetaById" | "titleOfDeleted" | "canWriteInk">;

/** How a page of handwriting is shown, and who helps it. */
export interface InkSurfaceOptions {
  readonly vault: InkSurfaceVault;
  /** The saved sheet, for looking at it. */
  acquirePreview(): InkPreviewHandle;
  /** Rejects when the note can't be edited. The signal ends an acquisition that nobody waits for any more. */
  acquireSession(request: { readonly signal: AbortSignal }): Promise<InkEditingSession>;
  /** Whether writing waits to be saved that an earlier session has left. */
  hasUnsaved?(): Promise<boolean>;
  /** False: the sheet is only ever shown. */
  readonly editable?: boolean;
  /** Ruled rows that are shown outside editing. */
  readonly rows?: number;
  /** Layout pixels of the page while it is edited: 160 to 4096. */
  readonly editHeight?: number;
  /** "edit": editing begins by itself, and the page goes on being edited. */
  readonly mode?: "edit" | "preview";
  /** A pen or mouse over the page begins editing, so that the first stroke counts. */
  readonly hoverToEdit?: boolean;
  /** Outside editing a tap on a link follows it; otherwise it belongs to whatever holds the surface. */
  readonly openLinksOnTap?: boolean;
  readonly reading?: InkReadingFlag;
  /** Opens the note's menu under a button. Its first entries are those that the surface has no room for. */
  openMenu?(button: HTMLElement, entries: readonly MenuEntry[]): void;
  /** Shows the note's earlier handwriting. Offered on a page whose own is missing or damaged. */
  openHistory?(): void;
  onState?(report: InkSurfaceReport): void;
  confirm?(request: InkConfirmRequest): Promise<boolean>;
  askName?(request: InkNameRequest): Promise<string | null>;
  readonly links?: InkLinkPorts;
}

/** The one widget that shows handwriting and lets people write it. */
export interface InkSurface {
  readonly element: HTMLElement;
  /** Lets go of the session, which saves what is open before it closes. */
  destroy(): void;
  /** Scrolls to a link of the sheet and lights it up. */
  reveal(linkId: string): void;
  revealBookmark(bookmarkId: string): void;
  setRows(rows: number): void;
  setEditHeight(height: number): void;
  /** Which row comes first, and how large the page is drawn, outside editing. */
  setView(view: { readonly firstRow: number; readonly zoom: number }): void;
  session(): InkEditingSession | null;
}
