/*
 * Loads a folder's visible files into memory and reduces them to one hash of their relative paths
 * and contents, so that moving the folder as a whole changes nothing. It walks the tree through
 * the caller's listing function, then reads in batches, then hashes. Passing a limit, an abort
 * seen on the way or a failing call rejects the whole, with no partial snapshot.
 */
import { hashOf } from "../json/digest";
import { compareText } from "../json/values";

/** How much of a folder can be trusted at once. */
const MAX_SNAPSHOT_FILES = 1000;
export const MAX_SNAPSHOT_BYTES = 50 * 1024 * 1024;
const READS_AT_ONCE = 8;

export interface FolderEntry {
  readonly name: string;
  /** From the root of the vault. */
  readonly path: string;
}

export interface FolderAccess {
  listChildren(
    folder: string,
  ): Promise<{ readonly children: readonly FolderEntry[]; readonly files: readonly FolderEntry[] }>;
  readBytes(path: string): Promise<Uint8Array>;
}

export interface FolderSnapshot {
  /** By their path within the folder. */
  readonly files: ReadonlyMap<string, Uint8Array>;
  readonly totalBytes: number;
  /** Changes when any file is added, changed, renamed or removed. */
  readonly fingerprint: string;
}

const MESSAGES = {
  aborted: "Reading the folder was cancelled.",
  "too-many-files": `This folder has more than ${MAX_SNAPSHOT_FILES} files.`,
  "too-large": "This folder is larger than 50 MB.",
} as const;

export class FolderSnapshotError extends Error {
  override readonly name = "FolderSnapshotError";

  constructor(readonly code: keyof typeof MESSAGES) {
    super(MESSAGES[code]);
  }
}

/** Reads every file below a folder but the hidden ones, and gives them with their fingerprint. */
export async function fingerprintFolder({
  folder,
  listChildren,
  readBytes,
  signal,
}: FolderAccess & { readonly folder: string; readonly signal?: AbortSignal }): Promise<FolderSnapshot> {
  // Asked before each listing and each batch; calls already under way run to their end.
  const check = () => {
    if (signal?.aborted) throw new FolderSnapshotError("aborted");
  };
  const paths: string[] = [];
  const folders = [folder];
  while (folders.length > 0) {
    check();
    const { children, files } = await listChildren(folders.pop()!);
    for (const { name, path } of children) if (!name.startsWith(".")) folders.push(path);
    for (const { name, path } of files) {
      if (name.startsWith(".")) continue;
      paths.push(path);
      // Thrown at the 1001st visible file, while nothing has been read yet.
      if (paths.length > MAX_SNAPSHOT_FILES) throw new FolderSnapshotError("too-many-files");
    }
  }

  const files = new Map<string, Uint8Array>();
  let totalBytes = 0;
  for (let start = 0; start < paths.length; start += READS_AT_ONCE) {
    check();
    const batch = paths.slice(start, start + READS_AT_ONCE);
    const contents = await Promise.all(batch.map((path) => readBytes(path)));
    batch.forEach((path, index) => {
      const bytes = contents[index]!;
      totalBytes += bytes.byteLength;
      // The root's paths are relative already; below "site", "site/a/z.css" becomes "a/z.css".
      files.set(folder === "" ? path : path.slice(folder.length + 1), bytes);
    });
    // Sizes are known only once the bytes have arrived. A sum of exactly the limit still passes.
    if (totalBytes > MAX_SNAPSHOT_BYTES) throw new FolderSnapshotError("too-large");
  }

  const lines = await Promise.all([...files].map(async ([path, bytes]) => [path, await hashOf(bytes)] as const));
  // Listings may come in any order, so without sorting the same files could give different
  // fingerprints.
  lines.sort(([a], [b]) => compareText(a, b));
  // The path is part of each line, so a rename changes the hash even where the bytes stay the
  // same.
  const text = lines.map(([path, hash]) => `${path}\0${hash}\n`).join("");
  return { files, totalBytes, fingerprint: await hashOf(new TextEncoder().encode(text)) };
}
