import fs from "node:fs";
import { promisify } from "node:util";

const open = promisify(fs.open);
const fsync = promisify(fs.fsync);
const realpath = promisify(fs.realpath.native);

/** Linux leads from an open file back to its path, and from an open folder on to its entries. */
const HANDLES = process.platform === "linux" && fs.existsSync("/proc/self/fd") ? "/proc/self/fd" : null;

/**
 * A folder held open, so that what is done in it happens in this very folder, even when its path leads
 * somewhere else by then. Systems without a way into an open folder go by its path.
 */
export class HeldFolder {
  private constructor(
    private readonly way: string,
    private readonly handle: number | null,
  ) {}

  static async open(path: string, options: { readonly followLink?: boolean } = {}): Promise<HeldFolder> {
    if (!HANDLES) return new HeldFolder(await realpath(path), null);
    const { O_RDONLY, O_DIRECTORY, O_NOFOLLOW } = fs.constants;
    const handle = await open(path, O_RDONLY | O_DIRECTORY | (options.followLink === false ? O_NOFOLLOW : 0));
    return new HeldFolder(`${HANDLES}/${handle}`, handle);
  }

  /** How to reach an entry, or the folder itself, until `close`. */
  entry(name?: string): string {
    return name === undefined ? this.way : `${this.way}/${name}`;
  }

  /** Where the folder is now, with every link resolved. Fails when it is gone. */
  async realPath(): Promise<string> {
    if (this.handle === null) return realpath(this.way);
    const path = fs.readlinkSync(this.way);
    if (path.endsWith(DELETED) && fs.fstatSync(this.handle).nlink === 0) {
      throw missingError(path);
    }
    return path;
  }

  /** Brings new, renamed and removed entries to stable storage, where the file system can do that for folders. */
  async flush(): Promise<void> {
    const handle = this.handle ?? (await open(this.way, "r").catch(() => null));
    if (handle === null) return;
    await fsync(handle).catch(() => {});
    if (this.handle === null) fs.closeSync(handle);
  }

  close(): void {
    if (this.handle !== null) fs.closeSync(this.handle);
  }
}

/** The real path of an open file, as it was when the file was opened by `path`. */
export async function realPathOfFile(handle: number, path: string): Promise<string> {
  if (!HANDLES) return realpath(path);
  const real = fs.readlinkSync(`${HANDLES}/${handle}`);
  // Replaced or removed since: what is read is still the file that was there.
  return real.endsWith(DELETED) && fs.fstatSync(handle).nlink === 0 ? real.slice(0, -DELETED.length) : real;
}

/** What Linux appends to the path of an open file that has none any more. */
const DELETED = " (deleted)";

/** The system's own error for a path that leads to nothing. */
export function missingError(path: string): Error {
  return Object.assign(new Error(`ENOENT: no such file or directory, '${path}'`), { code: "ENOENT" });
}
