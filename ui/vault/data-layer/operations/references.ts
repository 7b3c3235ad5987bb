import type { FileBackedBodySession } from "../body-sessions";
import type { ScannedFile } from "./lifecycle";
import type { FileMove } from "./moves";

/** What reconciliation asks of the index of references between files. */
export interface ReferenceSources {
  /** Shared while it runs. */
  load(): Promise<void>;
  /** A search for outside changes begins. It ends with one of the two marks below. */
  beginDiscovery(): void;
  /** What is known of the path is out of date. */
  invalidate(path: string): void;
  /** Takes in a file that a scan has seen. Nothing has changed it since. */
  observe(file: ScannedFile): Promise<void>;
  persist(): Promise<void>;
  /** The scan has seen all of these; what else is in its scope is gone. */
  completeObservedScope(paths: ReadonlySet<string>, includes: (path: string) => boolean): Promise<void>;
  ensurePrepared(options?: { readonly signal?: AbortSignal }): Promise<void>;
  flush(options?: { readonly signal?: AbortSignal }): Promise<void>;
  flushPersistedProgress(): Promise<void>;
  markDiscoveryCovered(): void;
  markDiscoveryIncomplete(): void;
  startBackground(): void;
  stopBackground(): void;
  /** Forgets everything, as for another workspace. */
  reset(): void;
}

/** References between files, and their repair after moves. */
export interface ReferenceOperations {
  _referenceSources(): ReferenceSources;
  registerFileBackedReferenceSession(noteId: string, session: FileBackedBodySession): () => void;
  /** The open file-backed session of a note, if there is one. */
  _openBodySession(noteId: string): FileBackedBodySession | null;
  _rewriteReferenceNavigation(moves: readonly FileMove[]): Promise<void>;
}
