import type { IVaultFs } from "../../../shared/fs/types";
import type { PathMove } from "../workspace/navigation-paths";

export type SyncedFiles = Pick<
  IVaultFs,
  | "doubledNames"
  | "list"
  | "walk"
  | "mkdir"
  | "read"
  | "stat"
  | "write"
  | "writeNew"
  | "rename"
  | "delete"
  | "deleteDir"
  | "canRepresentPath"
>;

/** All that the engine and the shares see of an open vault. */
export interface SyncedVault {
  readonly fs: SyncedFiles;
  /** Runs while nobody else here writes these files. `open` has the texts of open notes, by path. */
  inTurn<T>(paths: readonly string[], work: (open: ReadonlyMap<string, SharedBodyAccess>) => Promise<T>): Promise<T>;
  /** Notes go into History, all else into the safety trash. */
  keep(file: ReplacedFile): Promise<void>;
  /** Whether a note's file with this time was written here. What such a write replaced has been kept. */
  isOwnWrite(noteId: string, modifiedAt: number): boolean;
  /** When the application itself wrote or deleted at a path last, as far as it remembers; 0 where it doesn't. */
  writtenAt?(path: string): number;
  /** Whether the application itself, and no other program, made this content of a file with code. */
  vouchesFor?(path: string, contentHash: string): boolean;
  /** Where the index has a note of this id. The file may have changed since. */
  placeOf(noteId: string): Promise<string | null>;
  /**
   * Gives a note another title, and its files the name that goes with it. Links to it follow, but for those in the notes
   * of `skipSources`. Not within a turn.
   */
  retitle?(noteId: string, title: string, skipSources?: ReadonlySet<string>): Promise<void>;
  /**
   * For the index, within the turn. Links to what others have renamed can only follow here where `findUnseen` tells that
   * they don't have them.
   */
  changed(changes: readonly SyncedPathChange[], findUnseen?: FindUnseen): Promise<void>;
  /** Another program has given these files other names here. What names them follows, as after a rename in a window. */
  renamedOutside?(moves: readonly PathMove[]): void;
  /**
   * To be called before a file of this device alone gets another name, and in no turn: what `sources` say of it follows
   * with the answer, once the file has moved. What others have written goes on to mean the file that comes to the old name.
   * Of a shared folder, `outside` are more of them that lie elsewhere in the vault, by their paths there. `others` are texts of
   * these files with links by the same name that others have written.
   */
  planMove?(
    move: PathMove,
    sources: readonly string[],
    outside?: readonly string[],
    others?: ReadonlyMap<string, string>,
  ): Promise<() => Promise<void>>;
}

/**
 * Tells whether a file holds what those who made a change don't have. Resolves once all is here that they had sent: of a
 * link that both sides had changed, a merge could make two.
 */
export type FindUnseen = () => Promise<(path: string) => boolean>;

/** An open note, while sync works on its file. */
export interface SharedBodyAccess {
  readonly path: string;
  /** The file with which the open text was joined. Nobody knows what it would be with another one. */
  readonly onDisk: Uint8Array;
  /** The file as it would be saved now. */
  getCurrentBytes(): Uint8Array;
  /** Whether that differs from the bytes with this SHA-256. */
  isDirtySinceBase(hash: string): boolean;
  /** The file holds `bytes` now, made from what `getCurrentBytes` gave last. What was typed since stays. */
  applyMergedBytes(bytes: Uint8Array): void;
}

/** A file that is about to be replaced or removed. */
export interface ReplacedFile {
  readonly path: string;
  readonly bytes: Uint8Array;
  /** Names the version in History, such as "user-delete". */
  readonly source: string;
  readonly reason: string;
  /** Without the trash only what has a History is kept: notes. */
  readonly retention: "safety-trash" | "history-only";
  /** What one operation replaces in several files gets one time, by which the trash shows it as one. Now by default. */
  readonly keptAt?: number;
  /** SHA-256 of what takes its place, where that is known. It tells later whether somebody has written there since. */
  readonly replacedBy?: string;
  /** Of what is replaced over and over, as while somebody types elsewhere, only the first in each run is kept. */
  readonly run?: string;
  /** A file with exactly these bytes, for storages that can copy. */
  readonly copyFromPath?: string;
  /** The revision from elsewhere that takes its place. */
  readonly revId?: string;
  /** Told if it takes room in the trash or in History now. */
  onKept?(): void;
}

/** A file that sync wrote, moved or deleted. What moves stays the same note. */
export type SyncedPathChange =
  | {
      readonly kind: "upsert";
      readonly path: string;
      readonly bytes?: Uint8Array;
      readonly size?: number;
      readonly lastModified?: number;
      /** The application itself wrote it on the device from which it came. */
      readonly isVouched?: true;
      /** Somebody else put it into a shared folder at this time, and it is new here. */
      readonly othersSince?: number;
    }
  | {
      readonly kind: "move";
      readonly from: string;
      readonly to: string;
      /** Somebody else gave it another name in a shared folder at this time. */
      readonly othersSince?: number;
    }
  | {
      readonly kind: "delete";
      readonly path: string;
      /** Where the file lies now, as no note. What an editor still has of it belongs there. */
      readonly copy?: string;
      /** Its owner no longer shares it. Nobody has deleted it. */
      readonly isUnshared?: true;
    };
