import type { ManifestEntry } from "../../records/sync/manifest";

/** A file as it was just seen. */
export interface Sight
  extends Pick<ManifestEntry, "contentHash" | "size" | "mtime" | "changedAt" | "inode" | "noteId"> {
  /** When it was read, if that was a while ago. */
  readonly readAt?: number;
}
