import type { Readable } from "node:stream";

/** Sealed bytes that are too many for a frame, by their stream and their SHA-256. */
export interface BlobStore {
  /**
   * Takes in a blob as it comes. It is on the disk once this resolves with "stored". With another size or hash than
   * promised nothing of it stays.
   */
  write(stream: number, hash: string, size: number, source: AsyncIterable<Uint8Array>): Promise<"stored" | "wrong">;
  /** Null when it is gone. */
  read(stream: number, hash: string): Promise<{ readonly size: number; readonly bytes: Readable } | null>;
  /** Takes away what was written before some time and isn't needed, such as uploads that a crash has left. */
  sweep(before: number, isNeeded: (stream: number, hash: string) => boolean): Promise<void>;
}
