import type { NoteFrontmatter } from "../note/text/records";
import type { FileKey } from "../vault/index/records";

// What a note session tells its views. Every value is frozen.

/** Names one note in the workspace that was open when its session was asked for. */
export interface NoteSessionIdentity {
  /** A file without an id goes by its key until it gets one, with the first text that is saved. */
  readonly noteId: FileKey;
}

/** `live`: sync saves the text. `file-backed`: the session saves it. */
export type NoteSessionMode = "live" | "file-backed";

export interface NoteSessionCapabilities {
  /** `replaceBody` works. */
  readonly wholeBodyEdits: boolean;
  /** `replaceRange` works. */
  readonly scopedEdits: boolean;
}

export interface NoteBodySnapshot {
  /** Line ends are line feeds, whatever the file has. */
  readonly body: string;
  /** Grows by one with each change. */
  readonly revision: number;
  /** Who made this revision; null when nobody said, and for the text the session began with. */
  readonly origin: unknown;
  /** Whether this window made it; null when unknown. */
  readonly local: boolean | null;
}

export interface NotePropertySnapshot {
  readonly revision: number;
  /** The note's header. */
  readonly values: NoteFrontmatter;
}

export type NoteSessionReadOnlyReason =
  | "starting"
  | "storage-switch"
  | "workspace-changed"
  | "workspace-unavailable"
  | "inactive"
  | "viewer"
  | "edited-elsewhere";

export interface NoteSessionAuthority {
  readonly status: "writable" | "read-only" | "revoked";
  /** True unless the status is "writable". */
  readonly readOnly: boolean;
  /** A `NoteSessionReadOnlyReason`, or what an outer service gave. */
  readonly reason: string | null;
}

export interface NotePersistenceView {
  readonly status: "idle" | "pending" | "saving" | "error";
  /** Some of the text is not in the file yet. */
  readonly dirty: boolean;
  /** The body revision that this was told at. */
  readonly revision: number;
  /** Why the last save failed, while the status is "error". */
  readonly error: Error | null;
  /** The same while more is typed, until a save succeeds. */
  readonly lastSaveFailed: boolean;
}
