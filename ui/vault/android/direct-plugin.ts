import { createMobilePluginGetter, type MobileListener } from "../../platform/mobile/mobile-shell";
import type { DirectEligibility } from "./binding-records";

interface OfRoot {
  readonly rootId: string;
}

interface AtPath extends OfRoot {
  readonly path: string;
}

export interface DirectStat {
  readonly kind: "file" | "dir";
  readonly size: number;
  /** Milliseconds since the epoch. */
  readonly lastModified: number;
}

export interface DirectEntry extends DirectStat {
  /** From the vault's root. */
  readonly path: string;
  readonly symbolicLink?: boolean;
}

export interface DirectWritten {
  readonly sha256: string;
  readonly size: number;
  readonly lastModified: number;
  readonly publishAttempts?: number;
  readonly publishReconciled?: boolean;
}

export interface DirectObservation {
  readonly path: string;
  readonly kind: "absent" | "identity-mismatch" | "file" | "dir";
  readonly size?: number;
  readonly lastModified?: number;
}

export type DirectRootState = "available" | "temporarily-unavailable" | "permission-lost" | "recovery-required";

export interface DirectChange extends OfRoot {
  readonly sessionId: string;
  /** "coverage" tells how well the changes are seen; anything else is a change itself. */
  readonly type: "coverage" | "created" | "modified" | "deleted";
  readonly status?: string;
  readonly path?: string;
}

/**
 * The folders of Android's shared storage, reached without asking for each document, through the bridge of the native
 * shell. Content travels as base64. Failures have a `code`: "not-found", "changed-during-read", "read-limit",
 * "already-exists", "UNIMPLEMENTED", or the state of a storage that can't be used.
 */
export interface DirectStoragePlugin {
  inspectTree(request: {
    readonly treeUri: string;
  }): Promise<{ readonly eligibility: DirectEligibility; readonly rootId?: string }>;
  permissionStatus(): Promise<{ readonly supported: boolean; readonly granted: boolean }>;
  openPermissionSettings(): Promise<unknown>;
  /** Opens a file in another application; see `ui/viewers/external-file-open.ts` for the answer. */
  openVaultFile?(request: Readonly<Record<string, unknown>>): Promise<unknown>;
  beginRootProof(request: OfRoot & { readonly nonce: string }): Promise<{ readonly proofToken: string }>;
  endRootProof(request: { readonly proofToken: string }): Promise<unknown>;
  activateRoot(
    request: OfRoot & { readonly enroll?: boolean; readonly proofToken?: string },
  ): Promise<{ readonly state: DirectRootState }>;
  probeRootHealth(request: OfRoot): Promise<{ readonly state: DirectRootState }>;
  acquireWriterGrant?(
    request: OfRoot & { readonly version: 1 },
  ): Promise<{ readonly version: number; readonly grantId?: string | null }>;
  releaseWriterGrant?(request: OfRoot & { readonly grantId: string }): Promise<unknown>;
  listDir(
    request: AtPath & { readonly includeSymbolicLinks: boolean },
  ): Promise<{ readonly entries: readonly DirectEntry[] }>;
  listDirs(request: OfRoot & { readonly paths: readonly string[] }): Promise<{
    readonly results: readonly { readonly path: string; readonly entries: readonly DirectEntry[] }[];
  }>;
  readFile(request: AtPath & { readonly maxBytes?: number }): Promise<{ readonly data: string }>;
  /** With missing parents. A `createOnly` file appears whole or not at all, and only where nothing is. */
  writeFile(request: AtPath & { readonly data: string; readonly createOnly?: true }): Promise<unknown>;
  /** Replaces the destination in one step, if the content has the hash. */
  commitVerifiedWrite(
    request: OfRoot & { readonly tempPath: string; readonly destinationPath: string; readonly expectedSha256: string },
  ): Promise<DirectWritten>;
  copyVerifiedFile(
    request: OfRoot & {
      readonly sourcePath: string;
      readonly destinationPath: string;
      readonly expectedSha256: string;
    },
  ): Promise<DirectWritten>;
  hashFile(request: AtPath): Promise<DirectWritten>;
  deletePath(request: AtPath & { readonly recursive?: boolean }): Promise<unknown>;
  mkdir(request: AtPath): Promise<unknown>;
  rename(request: OfRoot & { readonly oldPath: string; readonly newPath: string }): Promise<unknown>;
  stat(request: AtPath): Promise<{ readonly entry?: DirectStat }>;
  statManyExact(
    request: OfRoot & { readonly paths: readonly string[] },
  ): Promise<{ readonly observations: readonly DirectObservation[] }>;
  addListener(
    event: "directStorageChanged",
    listener: (change: DirectChange) => void,
  ): MobileListener | Promise<MobileListener>;
  startObserving(
    request: OfRoot & { readonly sessionId: string; readonly excludedDirectories: readonly string[] },
  ): Promise<unknown>;
  stopObserving(request: { readonly sessionId: string }): Promise<unknown>;
}

export const getDirectStoragePlugin = createMobilePluginGetter<DirectStoragePlugin>(
  "DirectStorage",
  "DirectStorage plugin is unavailable",
);

/** The same plug-in, whose calls all carry more fields. They are read at each call. */
export function scopeDirectStoragePlugin(
  plugin: DirectStoragePlugin,
  extra: () => Readonly<Record<string, unknown>>,
): DirectStoragePlugin {
  return new Proxy(plugin, {
    get(target, name) {
      const member = Reflect.get(target, name) as unknown;
      if (typeof member !== "function" || name === "addListener") return member;
      return (request: object = {}) => Reflect.apply(member, target, [{ ...request, ...extra() }]);
    },
  });
}
