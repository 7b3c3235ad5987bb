import type { Text as SharedText } from "yjs";
import type { NoteBodyHistory, NoteBodyHistoryOptions } from "../../../note-session/lease";
import type { NotePersistenceView, NoteSessionAuthority } from "../../../note-session/records";
import type { VaultDataLayer } from "../../../vault/data-layer/vault-data-layer";
import type { PropertyPort } from "../../kit/contracts/property-port";
import type { NoteProjectionDescriptor, ProjectionResolution } from "../../kit/projection/contracts";

/** What may be changed of a projected part now. */
export interface ProjectionCapabilities {
  readonly replace: boolean;
  readonly replaceContent: boolean;
  /** Titles and markers are changed in the note itself. */
  readonly replaceTitle: false;
  readonly replaceMarker: false;
  readonly readOnly: boolean;
  /** Why it is read-only; null while it can be changed. */
  readonly reason: string | null;
  readonly wholeBodyEdits: boolean;
  readonly scopedEdits: boolean;
}

/** A projected part, as it stands in one revision of its note. */
export interface ProjectionSnapshot {
  /** Missing while the part can't be found. */
  readonly text?: string;
  readonly revision: number;
  readonly origin: unknown;
  readonly local: boolean | null;
  readonly resolution: ProjectionResolution;
  readonly range?: { readonly from: number; readonly to: number };
  readonly authority: NoteSessionAuthority;
  readonly capabilities: ProjectionCapabilities;
  readonly readOnly: boolean;
}

export interface ProjectionStatusEvent {
  readonly type: "lost";
  readonly previousStatus: ProjectionResolution["status"] | null;
  readonly status: ProjectionResolution["status"];
  readonly reason: string | null;
  readonly revision: number;
  readonly resolution: ProjectionResolution;
}

export interface ProjectionOptions {
  /** Releases the projection. */
  readonly signal?: AbortSignal;
  /** Tags the edits, and is given to the histories that are made here. */
  readonly origin?: unknown;
  readonly history?: NoteBodyHistory;
  readonly onLost?: (event: ProjectionStatusEvent) => void;
  /** False leaves the note open after the projection's end. */
  readonly releaseSession?: boolean;
}

export interface ProjectionReplaceOptions {
  /** Given at all, the edit is refused when the part has another revision by now. */
  readonly expectedRevision?: number;
  readonly origin?: unknown;
  readonly intent?: "user" | "programmatic";
  /** The edit moves lines. What others type into them goes with them when it is undone. */
  readonly movesLines?: boolean;
  /** What the caller itself wants to remember of the edit. */
  readonly source?: string;
}

/** A part of an open note that follows the note and can be rewritten where it stands. */
export interface NoteProjection {
  readonly noteId: string;
  readonly descriptor: NoteProjectionDescriptor;
  /** The whole note's shared text; missing without one. */
  readonly ytext?: SharedText;
  getCurrent(): ProjectionSnapshot;
  subscribe(listener: (snapshot: ProjectionSnapshot) => void, options?: { readonly emitCurrent?: boolean }): () => void;
  /** False when the part already reads so. Throws when it can't be written; see `errors.ts`. */
  replace(text: string, options?: ProjectionReplaceOptions): boolean;
  /**
   * Keeps to the text that is the part now, whatever it becomes, until the answer is called. Who types a heading into
   * a section, or renames it, would lose the text under the caret otherwise.
   */
  holdRange(): () => void;
  /**
   * Goes on with the same part once its heading has got another name. False when that names another part. A name that
   * the note doesn't have may be an older one, while somebody writes on in the heading.
   */
  followHeading(heading: string): boolean;
  createBodyHistory(options?: NoteBodyHistoryOptions): NoteBodyHistory;
  createPropertyPort(vault: VaultDataLayer): PropertyPort;
  /** Hears how saving the note goes. */
  subscribePersistence(listener: (view: NotePersistenceView) => void): () => void;
  /** Saves the note now. Rejects when that fails. */
  flushPersistence(): Promise<unknown>;
  /** Makes the file of the note anew that another program has deleted. Rejects when that fails. */
  saveAnew(): Promise<void>;
  release(): Promise<void>;
}
