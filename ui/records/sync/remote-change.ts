import type { SyncConflictKind } from "./conflict";
import type { MemberPath, MergeBackup } from "./merge-outcome";

/** What devices agreed on last, if anybody knows. Null bytes stand for no file. */
export type MergeAncestor =
  { readonly kind: "known"; readonly bytes: Uint8Array | null } | { readonly kind: "unavailable" };

/** One incoming revision and the file as it is here. Null stands for no file. */
export interface RemoteChangeRequest {
  readonly path: string;
  /** Null bytes also when the server never had the file. Unavailable: whatever either side has stays. */
  readonly ancestor: MergeAncestor;
  readonly local: Uint8Array | null;
  readonly incoming: Uint8Array | null;
  /** There is an open conflict already. */
  readonly conflicted: boolean;
  /** Whether the local content is one that the incoming revision came after. Failing counts as no. */
  readonly localPrecedesIncoming?: () => Promise<boolean>;
}

export type RemoteChangeDecision =
  | { readonly kind: "remote"; readonly unchanged: boolean; readonly clashes?: readonly MemberPath[] }
  /** These bytes already hold everything. */
  | { readonly kind: "local"; readonly bytes: Uint8Array | null }
  | {
      readonly kind: "merged";
      readonly bytes: Uint8Array;
      readonly localBackup?: MergeBackup;
      /** As in `MergeOutcome`. */
      readonly clashes?: readonly MemberPath[];
    }
  | {
      readonly kind: "conflict";
      readonly conflictKind: SyncConflictKind;
      readonly reason: string;
      /** As in `SyncConflictRecord`. */
      readonly baseHash?: string;
    };
