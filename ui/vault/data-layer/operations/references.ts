import type { FileBackedBodySession } from "../body-sessions";
import type { ScannedFile } from "./lifecycle";
import type { FileMove } from "./moves";

/** What reconciliation asks of the index of references between files. */
export interface ReferenceSources {
  /** Shared while it runs. */
  load(): Promise<void>;
  beginDiscovery(): void;
  /** Moves whenever somebody says that the path changed. */
  observationVersion(path: string): number;
  invalidate(path: string): void;
  observe(file: ScannedFile): Promise<void>;
  persist(): Promise<void>;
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
