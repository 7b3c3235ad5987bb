/** What is kept under a ref: bytes, or that there was no file. */
export type BaseBytesDescriptor =
  { readonly kind: "bytes"; readonly byteLength: number } | { readonly kind: "absent"; readonly byteLength: 0 };

/** The versions that devices agreed on, and those that conflicts are about. A file is named by its number. */
export interface RevisionStore {
  /** The same file, revision and bytes give the same ref. */
  putBaseBytes(file: string, revId: string, bytes: Uint8Array): Promise<string>;
  putBaseAbsence(file: string, revId: string): Promise<string>;
  /** Null when nothing is kept under the ref. A recorded absence has empty bytes: ask `describeBaseBytes`. */
  getBaseBytes(ref: string): Promise<Uint8Array | null>;
  describeBaseBytes(ref: string): Promise<BaseBytesDescriptor | null>;
  /** The bytes only if they are those of this file at this revision, unaltered. */
  getMergeBaseBytes(file: string, revId: string, ref: string): Promise<Uint8Array | null>;
  /** Lets go of everything else that is kept of the file. */
  retainBaseBytes(file: string, keepRefs: readonly string[]): Promise<void>;
  deleteBaseBytes(ref: string): Promise<void>;
}
