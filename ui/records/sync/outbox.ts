import type { FilePayloadMeta } from "./file-payload";

/** Why an entry is not sent before somebody did something about it. */
export const OUTBOX_BLOCKED_REASONS = ["file-too-large", "wire-limit", "storage-full"] as const;
export type OutboxBlockedReason = (typeof OUTBOX_BLOCKED_REASONS)[number];

interface OutboxEntry {
  /** The number of the file. It has one entry at a time: until the server answers, nothing else of it moves. */
  readonly file: string;
  /** Each version of an entry has a new one. */
  readonly clientSeq: number;
  /** Sealed once: the server knows a repeated entry by it, and gives the first answer again. */
  readonly encryptedMeta: string;
  readonly attempts: number;
  readonly nextAttemptAt: number;
  readonly createdAt: number;
  readonly blockedReason?: OutboxBlockedReason;
}

/** A file's new content, or its deletion. */
export interface OutgoingPut extends OutboxEntry {
  readonly kind: "put";
  readonly path: string;
  /** The head that it replaces, null at a path where the server never had anything. */
  readonly baseRevId: string | null;
  readonly deleted: boolean;
  /** Of a deletion: the file lives on in a shared folder. */
  readonly moved?: "share";
  /** Of a deletion in a shared folder: its owner takes the file back, and it stays here. */
  readonly withdrawn?: true;
  /** Of a deletion in a shared folder: the content goes along, for whoever wants the file back. */
  readonly trashed?: true;
  /** The owner's other devices hear from it that only they may see the file. */
  readonly secret?: true;
  /** Set once the sealed content lies on the server as a blob. The manifest store has it, too, until all is done. */
  readonly blobRef?: string;
  readonly blobSize?: number;
  /** Of the plain bytes; null for a deletion. */
  readonly contentHash: string | null;
  readonly size: number;
  readonly compression: FilePayloadMeta["compression"];
  /** Sections of the conflict report that it settles. */
  readonly settles?: readonly string[];
  /** The plain bytes, which become the base once the server has them. */
  readonly baseBytesRef: string | null;
}

/** A file that goes to another path with the content that the server has. What was edited besides follows as a put. */
export interface OutgoingMove extends OutboxEntry {
  readonly kind: "move";
  readonly fromPath: string;
  readonly toPath: string;
  readonly fromBaseRevId: string;
  readonly toBaseRevId: string | null;
  /** Of the deletion that the old path gets. */
  readonly encryptedMetaDelete: string;
}

/** What waits to reach the server, sealed and ready. */
export type FileOutboxEntry = OutgoingPut | OutgoingMove;

/** Whether an entry only names a file that the server never takes as it is. Nothing sealed is kept of it. */
export function isRefusedForGood({ blockedReason }: FileOutboxEntry): boolean {
  return blockedReason !== undefined && blockedReason !== "storage-full";
}
