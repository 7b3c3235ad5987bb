import type { MergeAncestor } from "./remote-change";

/** The versions that devices agreed on, and those that conflicts are about. A file is named by its number. */
export interface RevisionStore {
  /**
   * Null bytes: there was no file. The same file, revision and bytes give the same ref. Whoever knows the bytes' hash
   * saves working it out again.
   */
  putBaseBytes(file: string, revId: string, bytes: Uint8Array | null, contentHash?: string): Promise<string>;
  getBaseBytes(ref: string): Promise<MergeAncestor>;
  /** Its length without reading it; null when there was no file, undefined when nothing is kept under the ref. */
  describeBaseBytes(ref: string): Promise<number | null | undefined>;
  /** Unavailable unless the ref is that of this file at this revision, and the bytes are unaltered. */
  getMergeBaseBytes(file: string, revId: string, ref: string): Promise<MergeAncestor>;
  /** Lets go of everything else that is kept of the file. */
  retainBaseBytes(file: string, keepRefs: readonly string[]): Promise<void>;
  /** Seals what earlier versions of the application kept readable on the disk. */
  sealKept(): Promise<void>;
}
