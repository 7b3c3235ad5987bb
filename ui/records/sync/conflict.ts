import type { FilePayloadMeta } from "./file-payload";

export const SYNC_CONFLICT_KINDS = ["merge-failed", "delete-conflict"] as const;
/** Both sides changed the content, or one changed what the other deleted. */
export type SyncConflictKind = (typeof SYNC_CONFLICT_KINDS)[number];

export const EVIDENCE_PROBLEMS = ["source-unavailable", "item-limit-exceeded", "aggregate-limit-exceeded"] as const;
/** Why a version of a conflict could not be kept. */
export type EvidenceProblem = (typeof EVIDENCE_PROBLEMS)[number];

/** The three versions that a conflict is about. */
export const EVIDENCE_SIDES = ["ancestor", "local", "incoming"] as const;
export type EvidenceSide = (typeof EVIDENCE_SIDES)[number];

export type EvidenceAvailability =
  | { readonly availability: "available" }
  | { readonly availability: "absent" }
  | { readonly availability: "unavailable"; readonly reason: EvidenceProblem };

export type ConflictEvidenceStatus = Readonly<Record<EvidenceSide, EvidenceAvailability>>;

/** Where the versions lie among the kept bases. An available side has one, the others have none. */
export interface ConflictEvidenceRefs {
  readonly ancestorBytesRef?: string;
  readonly localBytesRef?: string;
  readonly incomingBytesRef?: string;
}

type RemoteContent = Pick<FilePayloadMeta, "contentHash" | "size" | "compression"> &
  Partial<Pick<FilePayloadMeta, "createdAt">>;

/** An open conflict. While there is one, nothing of the file is sent. */
export interface SyncConflictRecord {
  /** Made from both versions, so that it is the same after a crash and on every device. */
  readonly conflictId: string;
  readonly kind: SyncConflictKind;
  /** In a word or a few, for diagnostics and tests. */
  readonly reason: string;
  readonly remoteRevId: string;
  /** What that revision holds; null for a deletion. */
  readonly remote: RemoteContent | null;
  /** What the file held here when the conflict came; null for no file. */
  readonly localHash: string | null;
  /** What the file held before one side deleted it, if the other side has changed that. */
  readonly baseHash?: string;
  /** Conflicts of the same file that this one goes on from. Their sections go with its own. */
  readonly earlier?: readonly string[];
  /** The report beside the file. */
  readonly createdPath: string;
  readonly createdAt: number;
  readonly evidenceRefs?: ConflictEvidenceRefs;
  readonly evidenceStatus?: ConflictEvidenceStatus;
}

// The report beside a file is Markdown, and syncs: sections of several devices are told apart by these lines. They
// stand in people's vaults.

/** What a section begins with; its time follows. */
export const REPORT_SECTION_START = "\n---\n\n## Conflict ";
/** The line with the conflict's id, in backticks. */
export const REPORT_ID_LINE = "- Conflict generation: ";

/** The sections of the report that are about an open conflict. */
export function sectionsOf({ conflictId, earlier = [] }: SyncConflictRecord): readonly string[] {
  return [...earlier, conflictId];
}
