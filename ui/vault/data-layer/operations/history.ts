import type { IndexChangeBatch } from "../../index/changes";
import type { NoteMeta } from "../../index/records";

/** Versions, the trash and the copies that sync keeps. */
export interface HistoryOperations {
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
