import type { FileSight } from "../../records/sync/manifest";

/** A file as it was just seen. */
export interface Sight extends FileSight {
  /** When it was read, if that was a while ago. */
  readonly readAt?: number;
}
