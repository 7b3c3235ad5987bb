import type { InkEditingSession, InkSessionState } from "./session";

/** A sheet of one vault, as it was when somebody asked for it. */
export interface InkIdentity {
  readonly workspaceKey: string;
  readonly sheetId: string;
  readonly incarnation: string | null;
}

/** The way to editing sessions. There is one in each window. */
export interface InkAcquisition {
  /** Throws when no vault is open or the note can't be found. */
  capture(sheetId: string): InkIdentity;
  acquire(identity: InkIdentity, options?: { readonly signal?: AbortSignal }): Promise<InkEditingSession>;
  /** Null when nobody edits the sheet. */
  peek(identity: InkIdentity): InkSessionState | null;
  /** Whether this device keeps handwriting of the sheet that nobody edits and that isn't in the note's file. */
  hasUnsaved(identity: InkIdentity): Promise<boolean>;
  /** Whether an editor holds the sheet, whose unsaved handwriting is then its own matter. */
  isOpen(storageKey: string, sheetId: string): boolean;
  /** Resolves once the sheets are saved, as far as they can be, that nobody edits any more. */
  whenClosed(): Promise<void>;
  /** The sheets whose handwriting isn't all in their files yet. */
  pending(): readonly InkIdentity[];
  /** Puts everything unsaved where a crash can't reach it. */
  checkpointAll(): Promise<void>;
  /** Saves everything, as before the window closes. */
  suspendAll(): Promise<void>;
}
