import type { MovedFile, NewFile, NoteMovedOut, SeenFile, Underway } from "./apply";
import type { ManifestEntry } from "./manifest";

export const SHARE_ROUTE_STATES = ["moving-in", "shared", "moving-out"] as const;
/**
 * Who sends the files of a shared folder. "moving-in": the share, and each file's personal copy leaves the server once
 * the share has it. "shared": the share alone. "moving-out": the personal vault again, before the share lets go.
 */
export type ShareRouteState = (typeof SHARE_ROUTE_STATES)[number];

/** A folder of the owner's vault that a share carries. */
export interface ShareRoute {
  readonly shareSpaceId: string;
  readonly rootScopeId: string;
  /** The folder in the owner's vault. */
  readonly sourcePath: string;
  readonly state: ShareRouteState;
}

/** By which a file is found again that was moved: its note's id, else what it held. */
export type FileTraits = Pick<ManifestEntry, "noteId" | "baseHash"> & {
  /** Under which the vault may still know it where the folder has it. */
  readonly number?: string;
  /** The same, if it may be a new file, which another one with that number isn't by itself. */
  readonly before?: string;
  /** The storage's number for the file in the folder, if that itself doesn't count. */
  readonly besides?: number | undefined;
  /** The file itself, if another one with its content doesn't count. */
  readonly moved?: Pick<ManifestEntry, "file" | "inode">;
};

/** A note that somebody has moved out of a shared folder. */
export interface LeftShare {
  /** How the hash of what it held there begins. */
  readonly after: string;
  readonly path: string;
  /** What it says by now. */
  readonly bytes: Uint8Array;
}

/** A file that its owner keeps to themselves, as the vault knows it. */
export interface SecretFile {
  readonly file: string;
  readonly contentHash: string;
}

/** What a share tells of the files in its folders, by their paths in the vault. */
export interface ShareHoldings {
  /** The share has whatever lies there, or knows that nothing does. */
  holds(path: string, isHere: boolean): boolean;
  /** Whether a file like this lies somewhere in its folders. */
  hasLike(file: FileTraits): boolean;
  /** Whether somebody has moved a file there from another shared folder. `besides` is a path of a folder that doesn't count. */
  hasMovedHere(file: MovedFile, besides?: string): Promise<boolean>;
  /** The number that a file has there which lies at this path by now, perhaps after a move. */
  numberOf(path: string, noteId: string | null, seen?: SeenFile): Promise<string | null>;
  /** Has a note take up another version, if it lies in its folders by now, but for the one that has the path `besides`. */
  joinMoved(note: NoteMovedOut, besides?: string): Promise<boolean>;
  /**
   * The vault has a note no more that somebody has moved out of the folder here, since another device has moved it as well. As
   * long as the members have it, nobody has deleted it: it comes back.
   */
  bringBackMoved(file: string): void;
  /** Where it has a note, by its id, or at this path if it has none. With a number, it is that file. */
  placeOf(path: string, noteId: string | null, file?: string): string | null;
  /** The share doesn't take the file. */
  refused(path: string): boolean;
  /** Whether it has yet to find out if it takes a file that holds this by now, such as a note that was private. */
  isUndecided(path: string, contentHash: string): boolean;
  /** Whether a file that is no note is marked as its owner's alone. */
  isSecret(path: string): boolean;
  /** The files that may mean a new file of this device by its name, and not one that others have. */
  writtenBeside(file: NewFile): readonly string[];
  /** Whether somebody is asked about two versions there, too, of which this very report tells. */
  asksAbout(conflictId: string, report: string): boolean;
  /**
   * Leaves a path to a file that its owner keeps to themselves. Whatever else lies there gets another name here. Null once
   * the vault's server has none there any more: the name may be free again. Never waits.
   */
  makeWay(path: string, file: SecretFile | null): void;
  /** Whether it wouldn't take a new file with this content, as far as this device can tell. */
  refuses(path: string, bytes: Uint8Array): Promise<boolean>;
  /**
   * What the members have of a file, as far as this device knows and still keeps it. Another one may have its place here by
   * now: its number tells them apart. Without a path, it alone tells which one is meant. Of a note that was moved out, it is
   * what both began with: this device may have gone on with it since.
   */
  sharedContent(path: string | null, file?: string, left?: LeftShare): Promise<Uint8Array | null>;
  /** The hash of what the members have of a file at a path, also where nobody keeps the content. */
  sharedHash(path: string, file: string): Promise<string | null>;
  /**
   * Whether the members had a newer version of a file as its owner took it back, which never came here. With a hash, also
   * whether the version that holds this is still to be taken in here. Undefined if nobody can tell, such as after a start.
   */
  isOutdated(file: string, contentHash?: string): boolean | undefined;
  /**
   * Whether the last thing that the members have heard of the file at a path is that its owner has taken it back. If nothing
   * lies there any more, its number tells which one is meant.
   */
  isTakenBack(path: string, file: string): boolean;
  /**
   * Whether a file is gone from there since somebody took it away on this device, as its members have heard. With a hash, also
   * whether one that held this was taken away just before its owner stopped sharing the folder, so that they never hear of it.
   */
  wasDeletedHere(path: string, file: string, contentHash?: string): boolean;
  /** Whether its owner has published a file again that they had taken back, and did so after this time. */
  wasPublishedSince(file: string, time: number): boolean;
  /** What is on its way of a file between this device and its server, or may have arrived by now. */
  underway(file: string): Underway | null;
  /** Takes back what is ready to leave of a file, and looks at the file anew. */
  holdBack(path: string): void;
  /** Whether something that others did to the file at a path, or null for any, is still to be done here. */
  isChanging(path: string | null): boolean;
}

/** Which paths go to a share instead of the personal vault. */
export interface ShareRouteTable {
  isShareRouted(path: string): boolean;
  /** The governing share has whatever lies there, or knows that nothing does. */
  holds(path: string, isHere: boolean): boolean;
  /** Whether the governing share has a file like this, which may have moved. */
  hasLike(path: string, file: FileTraits): boolean;
  /** Whether somebody has moved a file from its shared folder into another one. */
  hasMovedOn(file: MovedFile): Promise<boolean>;
  routeFor(path: string): ShareRoute | null;
  routes(): readonly ShareRoute[];
  readonly hasRoutes: boolean;
  /** The same in all shares that are open. Undefined if the one of this path isn't. */
  placeOf(path: string, noteId: string | null, file?: string): string | null | undefined;
  /** The number that a share has for a file which lies at this path by now, perhaps after a move. */
  numberOf(path: string, noteId: string | null, seen?: SeenFile): Promise<string | null>;
  /** Has a note take up another version, if a share has it by now. Undefined if one that may isn't open. */
  joinMoved(note: NoteMovedOut): Promise<boolean | undefined>;
  /** The same in the share that had the note. */
  bringBackMoved(file: string): void;
  /** What the members of the governing share have of a file. Null if that isn't known. Its number and version as above. */
  sharedContent(path: string | null, file?: string, left?: LeftShare): Promise<Uint8Array | null>;
  sharedHash(path: string, file: string): Promise<string | null>;
  /** The same as in the share that had the file. */
  isOutdated(file: string, contentHash?: string): boolean | undefined;
  isTakenBack(path: string, file: string): boolean;
  wasDeletedHere(path: string, file: string, contentHash?: string): boolean;
  wasPublishedSince(file: string, time: number): boolean;
  underway(file: string): Underway | null;
  /** Whether the governing share wouldn't take a new file with this content. */
  refuses(path: string, bytes: Uint8Array): Promise<boolean>;
  /** Whether the governing share has yet to find out if it takes a file that holds this by now. */
  isUndecided(path: string, contentHash: string): boolean;
  /** Whether the governing share has a file marked as its owner's alone. */
  isSecret(path: string): boolean;
  /** The same in all shares that are open. */
  writtenBeside(file: NewFile): readonly string[];
  asksAbout(conflictId: string, report: string): boolean;
  makeWay(path: string, file: SecretFile | null): void;
  /** The same in the governing share, as soon as that is open. */
  holdBack(path: string): void;
  /**
   * Whether a share that lets go of its folder may still change the file at a path. Null for any file of any share, also of
   * one that isn't open yet.
   */
  isChanging(path: string | null): boolean;
  /** Whether the governing share has taken in all that its server has. */
  hasCaughtUp(path: string): boolean;
  /** Whether a share isn't open yet, and nobody can tell what it has. */
  isOpening(): boolean;
  /** The folders of such shares. */
  closedFolders(): readonly string[];
  /** Null takes them away. */
  setHoldings(shareSpaceId: string, holdings: ShareHoldings | null): void;
  /** Tells whether the routes changed. */
  replace(document: unknown): boolean;
  /** All files that shares don't take, which stay with the vault. Tells whether they are others than before. */
  setRefused(paths: readonly string[]): boolean;
  /** Hears which folders and files the vault may carry from now on. */
  onChange(listener: (places: readonly string[]) => void): () => void;
}
