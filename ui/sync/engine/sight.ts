import type { FileSight } from "../../records/sync/manifest";

/** A file as it was just seen. */
export interface Sight extends FileSight {
  /** When it was read, if that was a while ago. */
  readonly readAt?: number;
  /** When it was made, where the storage tells. Missing if it is as it was. */
  readonly createdAt?: number | undefined;
  /** Whether a note says that nobody else may see it. Missing if it wasn't read, since it is as it was. */
  readonly isHidden?: boolean;
}
