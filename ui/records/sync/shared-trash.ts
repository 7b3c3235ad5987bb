/** A file that somebody deleted from a shared folder, or replaced there, and that can be had back. */
export interface DeletedFile {
  /** Names it to the trash that it came from. */
  readonly ref: string;
  /** Where it was in the vault. */
  readonly path: string;
  readonly deletedAt: number;
  readonly size: number;
  /** The file is still there, or was then, with something else in it. */
  readonly isEarlierVersion?: boolean;
}

/** A deleted file as this device remembers it. */
export interface TrashedFile {
  readonly rootScopeId: string;
  /** Its number, which it has with all members. */
  readonly file: string;
  /** In its folder. */
  readonly path: string;
  readonly deletedAt: number;
  readonly size: number;
  readonly isEarlierVersion?: boolean;
  readonly contentHash?: string;
  /** A private note alone shows it by now. */
  readonly isPrivate?: boolean;
  /** Of a note; null for one without an id. Not known of all. */
  readonly noteId?: string | null;
}

/** What was deleted from shared folders. */
export interface SharedTrash {
  /** The one that was deleted last is the first. */
  listDeleted(): Promise<readonly DeletedFile[]>;
  /** Puts the file back for everybody, an earlier version also in place of the present one. Fails with a `SharedTrashError`. */
  restoreDeleted(ref: string): Promise<void>;
  /** Nobody can have it back afterwards. */
  purgeDeleted(ref: string): Promise<void>;
  /** Tells of each change of what is listed. Gives the way to end that. */
  onChange(listener: () => void): () => void;
}

export type SharedTrashErrorCode = "not-in-trash" | "trash-content-unavailable" | "restore-path-taken";

const MESSAGES: Readonly<Record<SharedTrashErrorCode, string>> = {
  "not-in-trash": "That file is no longer in the trash.",
  "trash-content-unavailable": "The server no longer has what the file held.",
  "restore-path-taken": "Another file now has that name. Rename it, then restore again.",
};

export class SharedTrashError extends Error {
  override readonly name = "SharedTrashError";

  constructor(readonly code: SharedTrashErrorCode) {
    super(MESSAGES[code]);
  }
}
