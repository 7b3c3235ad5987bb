/** How the server has a content: whether its first part is packed, and how many updates follow that one. */
export type Compression = FirstCompression | `${FirstCompression}+${number}`;
type FirstCompression = "gzip" | "identity";

export function isCompression(value: unknown): value is Compression {
  return typeof value === "string" && /^(?:gzip|identity)(?:\+[1-9]\d{0,3})?$/.test(value);
}

export function updatesIn(compression: Compression): number {
  return Number(compression.split("+")[1] ?? 0);
}

/** The same with one more update. */
export function updated(compression: Compression): Compression {
  const [first] = compression.split("+") as [FirstCompression];
  return `${first}+${updatesIn(compression) + 1}`;
}

/** When a file came into a shared folder, and from whom. */
export interface FileOrigin {
  readonly at: number;
  /** As the members know them, null where nobody has said. Missing for a file that was made here. */
  readonly by?: string | null;
}

/** The sealed metadata of a revision. It opens only in the place for which it was sealed: see `FilePayloadPlace`. */
export interface FilePayloadMeta {
  /** SHA-256 of the plain bytes in lower-case hexadecimal; that of no bytes for a deletion. */
  readonly contentHash: string;
  readonly size: number;
  readonly compression: Compression;
  readonly createdAt: number;
  /** The file's number. */
  readonly file: string;
  /** The digest of the path that the file came from, whose head there is the parent. Paths may be too long for a frame. */
  readonly movedFrom?: string;
  /**
   * Of a move: the revision at the new path whose place it took, null for none. Missing where devices of older versions
   * wrote it. Of all else: the revision that it replaces, where the server was set back and has lost that.
   */
  readonly onto?: string | null;
  /** In the deletion that a move leaves behind: the digest of the new path. */
  readonly movedTo?: string;
  /** In a deletion: the file went into a shared folder, so that no other device deletes it. */
  readonly moved?: "share";
  /** In a deletion: the owner of a shared folder has taken the file back, and whoever has it keeps it. */
  readonly withdrawn?: true;
  /**
   * What the file held in the revision that this one replaces, by the beginning of its hash. A server names revisions as
   * it likes, and could give others the same id for something else. Missing where devices of older versions wrote it.
   */
  readonly after?: string;
  /**
   * What the file held last in a folder that is shared no longer, or out of which it was moved, on the device that sends it, by
   * the beginnings of the hashes and the latest first. The share may have brought other devices more than the vault has so far.
   */
  readonly inShare?: readonly string[];
  /** Nobody but its owner may see the file, whatever notes show it. Older versions leave this out. */
  readonly secret?: true;
  /** The application itself wrote it where it was sent, and no other program. Told of code alone. */
  readonly vouched?: true;
  /** Sections of the file's conflict report that this content settles. */
  readonly settles?: readonly string[];
  /** In shared folders alone. */
  readonly made?: FileOrigin;
}

/** Where a payload belongs. Whoever opens it says where it was found, so that nobody can put it elsewhere. */
export interface FilePayloadPlace {
  readonly vaultId: string;
  readonly path: string;
  readonly parentRevId: string | null;
  readonly deleted: boolean;
}
