/** What the sealed metadata of a revision says. All of it is checked against where and how the revision arrives. */
export interface FilePayloadMeta {
  /** SHA-256 of the plain bytes in lower-case hexadecimal; that of no bytes for a deletion. */
  readonly contentHash: string;
  readonly size: number;
  readonly compression: "gzip" | "identity";
  readonly createdAt: number;
  /** The file's number. */
  readonly file: string;
  readonly path: string;
  readonly parentRevId: string | null;
  readonly deleted: boolean;
  /** Where the file came from, whose head there is the parent. */
  readonly movedFrom?: string;
  /** In the deletion that a move leaves behind. */
  readonly movedTo?: string;
  /** In a deletion: the file went into a shared folder, so that no other device deletes it. */
  readonly moved?: "share";
  /** Sections of the file's conflict report that this content settles. */
  readonly settles?: readonly string[];
}

/** Where a payload belongs: whoever opens it says where it was found. */
export interface FilePayloadPlace {
  readonly vaultId: string;
  readonly path: string;
  readonly parentRevId: string | null;
  readonly deleted: boolean;
}
