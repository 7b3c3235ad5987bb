import type { SyncConflictKind } from "./conflict";
import type { MergeBackup } from "./merge-outcome";

/** One incoming revision and the file as it is here. Null stands for no file. */
export interface RemoteChangeRequest {
  readonly path: string;
  /** What both agreed on; null when the server never had the file. Unavailable: only what either side has counts. */
  readonly ancestor: { readonly kind: "known"; readonly bytes: Uint8Array | null } | { readonly kind: "unavailable" };
  readonly local: Uint8Array | null;
  readonly incoming: Uint8Array | null;
  /** There is an open conflict already. */
  readonly conflicted: boolean;
  /** Whether the local content is one that the incoming revision came after. Failing counts as no. */
  readonly localPrecedesIncoming?: () => Promise<boolean>;
}

export type RemoteChangeDecision =
  | { readonly kind: "remote"; readonly unchanged: boolean }
  /** These bytes already hold everything. */
  | { readonly kind: "local"; readonly bytes: Uint8Array | null }
  | { readonly kind: "merged"; readonly bytes: Uint8Array; readonly localBackup?: MergeBackup }
  | { readonly kind: "conflict"; readonly conflictKind: SyncConflictKind; readonly reason: string };
