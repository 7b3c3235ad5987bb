/** A folder of the device in which the application may keep files. */
export type MobileDirectory = "documents";

export interface MobileFilePlace {
  readonly path: string;
  readonly directory: MobileDirectory;
}

export interface MobileFileInfo {
  readonly type: "file" | "directory";
  readonly size: number;
  /** Milliseconds since the epoch. */
  readonly mtime: number;
}

/**
 * The files of a phone, through the bridge of its native shell. Content travels as base64. A failure has the `code`
 * "not-found" where nothing is, and "already-exists" for a folder that is there already.
 */
export interface MobileFilesPlugin {
  readdir(place: MobileFilePlace): Promise<{ readonly files: readonly (MobileFileInfo & { readonly name: string })[] }>;
  readFile(place: MobileFilePlace): Promise<{ readonly data: string }>;
  /** Creates missing folders. */
  writeFile(request: MobileFilePlace & { readonly data: string }): Promise<unknown>;
  deleteFile(place: MobileFilePlace): Promise<unknown>;
  /** With its parents. */
  mkdir(place: MobileFilePlace): Promise<unknown>;
  rmdir(request: MobileFilePlace & { readonly recursive: boolean }): Promise<unknown>;
  rename(request: MobileFileMove): Promise<unknown>;
  copy?(request: MobileFileMove): Promise<unknown>;
  stat(place: MobileFilePlace): Promise<MobileFileInfo>;
}

export interface MobileFileMove {
  readonly from: string;
  readonly to: string;
  readonly directory: MobileDirectory;
}

export function hasMobileFilesCode(error: unknown, code: "not-found" | "already-exists"): boolean {
  return (error as { code?: unknown } | null)?.code === code;
}
