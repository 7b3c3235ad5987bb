import type { PluginPermission, PluginRuntime } from "../../records/plugin-api/constants";
import type { PluginManifestV2 } from "../../records/plugin-api/manifest";

/**
 * - `admitted`: approved on this device exactly as it is; it runs.
 * - `approval-required`: valid, and waits for somebody to approve these very bytes.
 * - `off`: turned off; of its files only the manifest was read.
 * - `failed`: it failed when it ran last, and waits to be tried again.
 * - `invalid`: damaged, incomplete, or in another package's way.
 * - `incompatible`: made for another version or another system.
 */
export type PluginCandidateStatus = "admitted" | "approval-required" | "off" | "failed" | "invalid" | "incompatible";

export interface PluginInventoryDiagnostic {
  readonly code: string;
  readonly message: string;
  readonly details?: Readonly<Record<string, unknown>>;
}

/** A copy of a package's bytes from which approved code runs, whatever lies in its folder meanwhile. */
export interface ActiveSnapshot {
  readonly digest: string;
  readonly handle: string;
  readonly version: string;
  readonly runtime: string;
  readonly permissions: readonly string[];
}

/** One folder of a package, as it was found. */
export interface PluginCandidate {
  readonly directoryName: string;
  /** Absent when the manifest could not be read so far. */
  readonly id?: string;
  readonly name?: string;
  readonly description?: string;
  readonly version?: string;
  readonly runtime?: PluginRuntime;
  readonly permissions?: readonly PluginPermission[];
  /** There when the whole package was read. */
  readonly digest?: string;
  readonly snapshotHandle?: string;
  readonly status: PluginCandidateStatus;
  /** Whether it may run now. Runtimes ask nothing else. */
  readonly executable: boolean;
  readonly enabled: boolean;
  readonly activeSnapshot?: ActiveSnapshot;
  /** What the plug-in failed at when it ran last, also when another version waits by now. */
  readonly failedAt?: "start" | "work";
  readonly diagnostics: readonly PluginInventoryDiagnostic[];
}

/** Everything that is installed, at one moment. */
export interface PluginInventory {
  readonly workspace: "personal" | "shared-workspace" | "unavailable";
  /** The vault in which it was found, in a personal workspace. */
  readonly vaultIdentity: string | null;
  readonly candidates: readonly PluginCandidate[];
  readonly diagnostics: readonly PluginInventoryDiagnostic[];
  /** Nobody knows yet what is installed. */
  readonly isBeingRead?: true;
}

/** Holds on to the bytes of a package, so that they stay while somebody reads them. */
export interface PluginSnapshotLease {
  readonly handle: string;
  readonly digest: string;
  readonly pluginId: string;
  readonly sizeBytes: number;
  readonly manifest: PluginManifestV2;
  readonly paths: readonly string[];
  /** A copy of a file's bytes, or null for a path that the package lacks. */
  getFile(path: string): Uint8Array<ArrayBuffer> | null;
  /** The same, of a file so large that its copy takes a while. Nothing waits for it but the caller. */
  readFile(path: string): Promise<Uint8Array<ArrayBuffer> | null>;
  release(): void;
}

/** What was shown to somebody who approves a package. If it changed meanwhile, the answer is no. */
export interface PluginReview {
  readonly digest: string;
  readonly version: string;
  readonly runtime: string;
  readonly permissions: readonly string[];
}
