import type { FilePayloadMeta } from "./file-payload";
import type { ManifestEntry, ManifestStore } from "./manifest";
import type { HandwritingMerger } from "./merge-outcome";
import type { RevisionStore } from "./revision-store";
import type { SyncedVault } from "./synced-vault";

/** A revision of the server, opened and found to belong where it arrived. */
export interface IncomingRevision {
  readonly path: string;
  readonly revId: string;
  readonly parentRevId: string | null;
  readonly meta: FilePayloadMeta;
  /** Null for a deletion. */
  readonly bytes: Uint8Array | null;
  /** It answers a put of this device: then it counts even if it is older than what was accepted. */
  readonly isAnswer?: boolean;
}

/** Remembers which sections of conflict reports were begun, in case their conflicts are never recorded. */
export interface UnfinishedReportStore {
  begin(conflictId: string, report: string): Promise<void>;
  end(conflictId: string): Promise<void>;
}

/**
 * By what the server tells files apart: in a vault by their paths. In a shared folder each has an address of its own, made
 * of its number, where a move is one more revision. Nobody else keeps two of them from having one path there.
 */
export type ServerAddressing = "by-path" | "by-file";

/** What every step of the road of incoming files works with. */
export interface RemoteApplyContext {
  readonly vault: SyncedVault;
  readonly manifest: ManifestStore;
  readonly revisions: RevisionStore;
  readonly unfinishedReports: UnfinishedReportStore;
  readonly handwriting: HandwritingMerger;
  readonly addressing: ServerAddressing;
  now(): number;
  /**
   * Which of two versions of a file came after the other where this device synced it before, if that was elsewhere. Null
   * when nobody can tell.
   */
  newerBefore?(path: string, ours: string, theirs: string): Promise<"ours" | "theirs" | null>;
  /** Whether a shared folder carries what lies at a path. */
  isShared?(path: string): boolean;
  /** Whether a path belongs to this person alone, although its folder is shared. */
  isPersonal?(path: string): boolean;
  /** What the members of a shared folder have of a file that came back from there. */
  sharedContent?(path: string): Promise<Uint8Array | null>;
  /** The revisions before this one, newest first, as their authors sealed them. Asks the server. */
  lineageOf(revision: IncomingRevision): Promise<readonly RevisionAncestor[]>;
}

export interface RevisionAncestor {
  readonly revId: string;
  /** Null for a deletion. */
  readonly contentHash: string | null;
}

export type ApplyResult =
  | { readonly kind: "applied" | "ignored" | "conflicted" }
  /**
   * The files are no longer as this device knows them. Once it has looked at these paths the revision is tried again:
   * nothing was lost, and what was done will be found.
   */
  | { readonly kind: "retry"; readonly look: readonly string[] }
  /** Set aside by name, so that the rest goes on. */
  | { readonly kind: "refused"; readonly problem: string };

/** An entry whose file is here. */
export type PresentEntry = ManifestEntry & { readonly path: string };
