import { createMobilePluginGetter, type MobileListener } from "../../platform/mobile/mobile-shell";

/** The place of a document: its own address, that of the folder the person granted, and its path below that. */
export interface SafPlace {
  readonly uri: string;
  readonly treeUri: string;
  readonly path: string;
}

export interface SafPath {
  readonly treeUri: string;
  readonly path: string;
}

export interface SafDocument {
  readonly isDirectory: boolean;
  readonly size: number;
  /** Milliseconds since the epoch. */
  readonly lastModified: number;
}

export interface SafChild extends SafDocument {
  readonly name: string;
  readonly uri: string;
}

/** Where a document came to lie, with the name that its provider gave it. */
export interface SafStored {
  readonly uri: string;
  readonly name: string;
}

export interface SafChange {
  /** The application itself made the change. */
  readonly selfChange?: boolean;
  readonly changedUri?: string;
}

/**
 * The folders that a person grants on Android, through the bridge of the native shell. Content travels as base64.
 * The message of a failure says "not found" where nothing is; its `code` is "already-exists" for a `createOnly` write
 * where something is, and "UNIMPLEMENTED" for what this shell can't do.
 */
export interface SafPlugin {
  /** Asks the person for a folder. Without an address when they think better of it. */
  pickTree(): Promise<{ readonly uri?: string }>;
  /** Creates a folder with its parents. */
  ensureDirs(request: SafPath): Promise<{ readonly uri: string; readonly path: string }>;
  /** Without an address when nothing is there. */
  resolvePath(request: SafPath): Promise<{ readonly uri?: string }>;
  listDir(request: SafPlace): Promise<{ readonly entries: readonly SafChild[] }>;
  stat(request: SafPlace): Promise<{ readonly entry?: SafDocument }>;
  readFile(request: { readonly uri: string }): Promise<{ readonly data: string }>;
  readFileBounded?(request: SafPlace & { readonly maxBytes: number }): Promise<{ readonly data: string }>;
  writeFile(request: SafWrite): Promise<SafStored>;
  /** Removes a folder with all it holds. */
  deleteFile(request: SafPlace): Promise<unknown>;
  rename(request: SafPlace & { readonly newName: string }): Promise<SafStored>;
  ensureHealthSentinel?(request: SafPath): Promise<unknown>;
  probeTreeHealth?(request: SafPath): Promise<{ readonly state: SafTreeState }>;
  hasTreeAccess?(request: { readonly treeUri: string }): Promise<{ readonly available: boolean }>;
  addListener(event: "safChanged", listener: (change: SafChange) => void): MobileListener | Promise<MobileListener>;
  startObserving(request: { readonly treeUri: string }): Promise<unknown>;
  stopObserving(request: Readonly<Record<string, never>>): Promise<unknown>;
}

export type SafTreeState = "available" | "temporarily-unavailable" | "permission-lost" | "recovery-required";

export interface SafWrite {
  readonly parentUri: string;
  readonly treeUri: string;
  readonly parentPath: string;
  readonly name: string;
  readonly data: string;
  readonly mimeType: string;
  readonly createOnly?: true;
}

export const getSafPlugin = createMobilePluginGetter<SafPlugin>(
  "Saf",
  "Saf plugin not available: this phone's shell has none.",
);

export function isSafNotFound(error: unknown): boolean {
  return messageText(error).includes("not found");
}

/** Whether the native shell answered that it doesn't have an operation. */
export function isUnimplemented(error: unknown): boolean {
  return hasCode(error, "UNIMPLEMENTED");
}

export function hasCode(error: unknown, code: string): boolean {
  return (error as { code?: unknown } | null)?.code === code;
}

export function messageText(error: unknown): string {
  return error instanceof Error ? error.message.toLowerCase() : "";
}
