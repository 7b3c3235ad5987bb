export interface ModelFileStat {
  readonly size: number;
  readonly mtimeMs: number;
}

export interface ModelFileWriter {
  write(chunk: Uint8Array): Promise<void>;
  /** What was written is on the disk afterwards. */
  close(): Promise<void>;
}

/** All that is done with the files of models. Paths are absolute. */
export interface ModelFs {
  mkdirp(path: string): Promise<void>;
  /** Null for anything but a file that can be looked at. */
  stat(path: string): Promise<ModelFileStat | null>;
  /** Writes at a file's end, or with `truncate` anew. */
  openAppend(path: string, options: { readonly truncate: boolean }): Promise<ModelFileWriter>;
  rename(from: string, to: string): Promise<void>;
  /** A file that isn't there is no error. */
  remove(path: string): Promise<void>;
  /** The SHA-256 of a whole file, in lower-case hexadecimal digits. */
  hashFile(path: string, signal?: AbortSignal): Promise<string>;
  /** Null when the file can't be read. */
  readText(path: string): Promise<string | null>;
  writeTextAtomic(path: string, text: string): Promise<void>;
  /** What the user may still fill of the disk that holds a path. */
  freeBytes(path: string): Promise<number>;
}
