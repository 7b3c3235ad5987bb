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

/** The same, with what is in it. */
export interface SafWritten extends SafStored {
  readonly sha256: string;
  readonly size: number;
  readonly lastModified: number;
}

interface SafExpectation {
  readonly treeUri: string;
  readonly expectedSha256: string;
}

export interface SafObservation {
  readonly path: string;
  readonly kind: "absent" | "identity-mismatch" | "file" | "dir";
  readonly size?: number;
  readonly lastModified?: number;
}

/** How much work a native step was, by what it was. */
export type SafBatchDiagnostics = Readonly<Record<string, number>>;

interface SafDiagnosed {
  readonly diagnostics?: SafBatchDiagnostics;
}

/** One file of a batch, with the one beside it that takes its content first. */
export interface SafBatchItem {
  readonly path: string;
  readonly itemId: string;
  readonly tempPath: string;
}

interface SafBatchPlace {
  readonly sessionId: string;
  readonly itemId: string;
}

export interface SafChange {
  /** The application itself made the change. */
  readonly selfChange?: boolean;
  readonly changedUri?: string;
}

/**
 * The folders that a person grants on Android, through the bridge of the native shell. Content travels as base64.
 * The message of a failure names no file. It says "not found" where nothing is, and "permission" or "security" once the
 * person has taken the folder back. Its `code` is "already-exists" for a `createOnly` write where something is, and
 * "UNIMPLEMENTED" for what this shell can't do.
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
  /** Opens a file in another application; see `ui/viewers/external-file-open.ts` for the answer. */
  openVaultFile?(request: Readonly<Record<string, unknown>>): Promise<unknown>;
  hasTreeAccess?(request: { readonly treeUri: string }): Promise<{ readonly available: boolean }>;
  hashFile?(request: SafPlace): Promise<Omit<SafWritten, "uri" | "name">>;
  /**
   * Puts a file in the place of another if it has the hash; the first one is gone then. Neither this nor the copy takes
   * an existing file of nearly the same name for the destination.
   */
  commitVerifiedWrite?(
    request: { readonly tempPath: string; readonly destinationPath: string } & SafExpectation,
  ): Promise<SafWritten>;
  copyVerifiedFile?(
    request: { readonly sourcePath: string; readonly destinationPath: string } & SafExpectation,
  ): Promise<SafWritten>;
  statManyExact?(request: { readonly treeUri: string; readonly paths: readonly string[] }): Promise<{
    readonly observations: readonly SafObservation[];
    readonly diagnostics?: SafBatchDiagnostics;
  }>;
  getVerifiedWriteBatchCapability?(): Promise<{
    readonly version: number;
    readonly maxItems: number;
    readonly maxBytes: number;
  }>;
  beginVerifiedWriteBatch?(request: {
    readonly treeUri: string;
    readonly items: readonly { readonly path: string; readonly expectedSha256: string; readonly byteLength: number }[];
  }): Promise<
    { readonly version: number; readonly sessionId: string; readonly items: readonly SafBatchItem[] } & SafDiagnosed
  >;
  stageVerifiedWriteBatchItem?(request: SafBatchPlace & { readonly data: string }): Promise<SafDiagnosed>;
  commitVerifiedWriteBatchItem?(
    request: SafBatchPlace & { readonly validationKillPoint?: string },
  ): Promise<SafWritten & SafDiagnosed>;
  abortVerifiedWriteBatchItem?(request: SafBatchPlace): Promise<SafDiagnosed>;
  closeVerifiedWriteBatch?(request: { readonly sessionId: string }): Promise<SafDiagnosed>;
  addListener(event: "safChanged", listener: (change: SafChange) => void): MobileListener | Promise<MobileListener>;
  startObserving(request: { readonly treeUri: string }): Promise<unknown>;
  stopObserving(request: Readonly<Record<string, never>>): Promise<unknown>;
}

/** A shell that can write many files as one batch. */
export type SafBatchPlugin = SafPlugin &
  Required<
    Pick<
      SafPlugin,
      | "getVerifiedWriteBatchCapability"
      | "beginVerifiedWriteBatch"
      | "stageVerifiedWriteBatchItem"
      | "commitVerifiedWriteBatchItem"
      | "abortVerifiedWriteBatchItem"
      | "closeVerifiedWriteBatch"
    >
  >;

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

export async function nullIfUnimplemented<T>(call: Promise<T> | undefined): Promise<T | null> {
  try {
    return (await call) ?? null;
  } catch (error) {
    if (isUnimplemented(error)) return null;
    throw error;
  }
}

export function hasCode(error: unknown, code: string): boolean {
  return (error as { code?: unknown } | null)?.code === code;
}

export function messageText(error: unknown): string {
  return error instanceof Error ? error.message.toLowerCase() : "";
}
