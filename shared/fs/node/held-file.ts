import { createHash } from "node:crypto";
import fs from "node:fs";
import { fileChangedError } from "../errors";
import type { VaultBytes, VaultCondition } from "../types";

/**
 * A file held open while another takes its place. A program that opened it before may still write into it, where no
 * path leads any more.
 */
export class HeldFile {
  /** `seen` is what the file was when it was last read. */
  constructor(
    private readonly handle: number,
    private seen: Pick<fs.Stats, "size" | "mtimeMs"> = fs.fstatSync(handle),
  ) {}

  /**
   * Opens a file that still holds what the caller read, and fails for any other. Waits for nothing, and neither may the
   * step after it: in a pause, another program could write.
   */
  static open(path: string, { size, sha256 }: NonNullable<VaultCondition["replaces"]>): HeldFile {
    if (!fs.lstatSync(path, { throwIfNoEntry: false })?.isFile()) throw fileChangedError();
    const file = new HeldFile(fs.openSync(path, fs.constants.O_RDONLY | (fs.constants.O_NOFOLLOW ?? 0)));
    const holds = () => file.seen.size === size && createHash("sha256").update(file.read()).digest("hex") === sha256;
    // A long file may grow while it is compared.
    if (holds() && !file.hasChanged()) return file;
    file.close();
    throw fileChangedError();
  }

  /** Whether somebody has written into it since it was read. */
  hasChanged(): boolean {
    const now = fs.fstatSync(this.handle);
    return now.size !== this.seen.size || now.mtimeMs !== this.seen.mtimeMs;
  }

  read(): VaultBytes {
    this.seen = fs.fstatSync(this.handle);
    const bytes = new Uint8Array(this.seen.size);
    let at = 0;
    for (let read = -1; at < bytes.length && read !== 0; at += read) {
      read = fs.readSync(this.handle, bytes, at, bytes.length - at, at);
    }
    return at < bytes.length ? bytes.slice(0, at) : bytes;
  }

  close(): void {
    fs.closeSync(this.handle);
  }
}
