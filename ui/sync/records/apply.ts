import type { ManifestEntry, ManifestStore } from "./manifest";
import type { RemoteChangeDecision } from "./remote-change";
import type { RevisionStore } from "./revision-store";
import type { SyncedVault } from "./synced-vault";

/** A revision of the server, opened and found to belong where it arrived. */
export interface IncomingRevision {
  readonly path: string;
  readonly revId: string;
  readonly parentRevId: string | null;
  readonly file: string;
  /** Null for a deletion. */
  readonly bytes: Uint8Array | null;
  readonly contentHash: string | null;
  /** Of a deletion: the file lives on at another path, or in a shared folder. */
  readonly goesOn?: "elsewhere" | "share";
  readonly settles?: readonly string[];
  /** It answers a put of this device: then it counts even if it is older than what was accepted. */
  readonly isAnswer?: boolean;
}

/** What every step of the road of incoming files works with. */
export interface RemoteApplyContext {
  readonly vault: SyncedVault;
  readonly manifest: ManifestStore;
  readonly revisions: RevisionStore;
  now(): number;
}

/** What a revision does to its file, decided in the file's turn. Place and content are decided apart. */
export interface ApplyPlan {
  readonly revision: IncomingRevision;
  /** Where the file lies now and where it goes; null for nowhere. */
  readonly from: string | null;
  readonly to: string | null;
  /** What the file held when this was decided: it is written only if it still does. */
  readonly seen: Uint8Array | null;
  readonly content: RemoteChangeDecision;
  /** The entry once all is done. */
  readonly next: ManifestEntry | null;
}

export type ApplyResult =
  | { readonly kind: "applied" | "deleted" | "merged" | "unchanged" | "ignored" | "conflicted" }
  /** The file changed meanwhile, or its editor was saving: the road starts over. */
  | { readonly kind: "retry" }
  /** Set aside by name, so that the rest goes on. */
  | { readonly kind: "refused"; readonly path: string; readonly revId: string; readonly problem: string };
