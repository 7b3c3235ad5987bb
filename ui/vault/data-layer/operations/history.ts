import type { IndexChangeBatch } from "../../index/changes";
import type { NoteMeta } from "../../index/records";

/** A file that is about to be replaced or removed. */
export interface ReplacedFile {
  readonly path: string;
  readonly bytes: Uint8Array;
  /** Names the version in History, such as "user-delete". */
  readonly source: string;
  readonly reason: string;
  /** Without the trash only what has a History is kept: notes. */
  readonly retention: "safety-trash" | "history-only";
  /** A file with exactly these bytes, for storages that can copy. */
  readonly copyFromPath?: string;
}

/** Versions, the trash and the copies that sync keeps. */
export interface HistoryOperations {
  /** Once this returns, nobody loses the file. */
  preserveSyncPreimage(file: ReplacedFile): Promise<void>;
  /** The name under which a note lies in the trash. */
  _noteTrashFilename(meta: NoteMeta, path: string): string;
  /** Writes a note back, at its old path or a free one, and gives the path. */
  _restoreNoteBytes(
    noteId: string,
    bytes: Uint8Array,
    batch?: IndexChangeBatch,
    originalPath?: string,
    sidecars?: ReadonlyMap<string, Uint8Array>,
  ): Promise<string>;
}
