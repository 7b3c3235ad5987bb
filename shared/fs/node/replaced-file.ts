import { createHash } from "node:crypto";
import fs from "node:fs";
import { fileChangedError } from "../errors";
import type { VaultBytes, VaultCondition } from "../types";

export type FileContent = NonNullable<VaultCondition["replaces"]>;

export function contentOf(bytes: Uint8Array): FileContent {
  return { size: bytes.length, sha256: createHash("sha256").update(bytes).digest("hex") };
}

/**
 * Where a file can take the place of an open one: the system's numbers for ext4, XFS, Btrfs, F2FS, ZFS, tmpfs and
 * overlayfs. On a disk of a Windows server many a Linux fails at that, and removes the file that was to be replaced.
 */
export const DISKS_THAT_REPLACE_OPEN_FILES: ReadonlySet<number> = new Set([
  0xef53, 0x58465342, 0x9123683e, 0xf2f52010, 0x2fc12fc1, 0x1021994, 0x794c7630,
]);

/** Whether a file of this folder may stay open while another takes its place. */
export function mayHoldReplaced(folder: string): boolean {
  if (process.platform === "win32") return false;
  try {
    const { type } = fs.statfsSync(folder);
    // macOS has another number for its own kind of disk in each version.
    return process.platform === "linux" ? DISKS_THAT_REPLACE_OPEN_FILES.has(type) : type === fs.statfsSync("/").type;
  } catch {
    return false;
  }
}

/**
 * A file held open while another takes its place. A program that opened it before may still write into it, where no
 * path leads any more.
 */
export class ReplacedFile {
  /** The time of its last change when it was read last. */
  private changedAt: number | null = null;

  /** `content` is what it held then. */
  constructor(
    private readonly handle: number,
    private content: FileContent,
  ) {}

  /**
   * Opens a file that still holds what the caller read, and fails for any other. Waits for nothing, and neither may the
   * step after it: in a pause, another program could write.
   */
  static open(path: string, content: FileContent): ReplacedFile {
    const stats = fs.lstatSync(path, { throwIfNoEntry: false });
    if (!stats?.isFile() || stats.size !== content.size) throw fileChangedError();
    const file = new ReplacedFile(fs.openSync(path, fs.constants.O_RDONLY | (fs.constants.O_NOFOLLOW ?? 0)), content);
    try {
      // A long file may grow while it is compared.
      if (file.holds() && fs.fstatSync(file.handle).size === content.size) return file;
      throw fileChangedError();
    } catch (error) {
      file.close();
      throw error;
    }
  }

  /** Whether somebody has written into it since it was read. Some disks of a network no longer know it by now. */
  hasChanged(): boolean {
    try {
      return !this.holds();
    } catch {
      return false;
    }
  }

  read(): VaultBytes {
    const { mtimeMs } = fs.fstatSync(this.handle);
    const bytes = this.bytes();
    this.content = contentOf(bytes);
    this.changedAt = mtimeMs;
    return bytes;
  }

  close(): void {
    fs.closeSync(this.handle);
  }

  private holds(): boolean {
    const { size, mtimeMs } = fs.fstatSync(this.handle);
    if (size !== this.content.size) return false;
    // Some disks tell another time at each look.
    if (mtimeMs === this.changedAt) return true;
    if (contentOf(this.bytes()).sha256 !== this.content.sha256) return false;
    this.changedAt = mtimeMs;
    return true;
  }

  private bytes(): VaultBytes {
    const bytes = new Uint8Array(fs.fstatSync(this.handle).size);
    let at = 0;
    for (let read = -1; at < bytes.length && read !== 0; at += read) {
      read = fs.readSync(this.handle, bytes, at, bytes.length - at, at);
    }
    return at < bytes.length ? bytes.slice(0, at) : bytes;
  }
}
