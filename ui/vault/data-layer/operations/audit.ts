import type { LinkBindingRewrite } from "../../../note/links/ports";
import type { FrontmatterValue, NoteFrontmatter } from "../../../note/text/records";
import type { AuditRunSummary, PropertyHistoryPage, PropertyHistoryQuery } from "../../../records/audit/history";
import type { AuditedPropertyMetadata } from "../../../records/audit/mutation-options";
import type { RequestedRetentionChange, RetentionPreview } from "../../../records/audit/retention";
import type { PropertyAuditRecord } from "../../../records/audit/types";
import type { IndexChangeBatch } from "../../index/changes";
import type { NoteMeta } from "../../index/records";

/** Who changed a property, and why, for the property's history. */
export type AuditedProperty = AuditedPropertyMetadata;

export interface PropertyAudit {
  readonly expectedPropertiesRevision: string;
  propertiesRevision(meta: NoteMeta, frontmatter: NoteFrontmatter): string;
  readonly auditedProperties: Readonly<Record<string, AuditedProperty>>;
  readonly changeOrigin: string;
  readonly changeRunId?: string;
}

/** A new body for a note that may be open: whoever asks for it has paused the note's open session. */
export interface AuditedBodyChange {
  /** What the caller has read: the open session's body if there is one. */
  readonly expected: string;
  readonly next: string;
  readonly bindingRewrites?: readonly LinkBindingRewrite[];
  readonly sessionId?: string;
}

export interface AuditedMutationOptions {
  readonly allowTypeMutation?: boolean;
  /** A crash can't leave half of the changes, though nobody records them. */
  readonly recoverAllChanges?: boolean;
  readonly allowPrivate?: boolean;
  /** Asked in the note's turn. False ends the change as "stale". */
  readonly guard?: (meta: NoteMeta, frontmatter: NoteFrontmatter) => boolean | Promise<boolean>;
  /** Whether a note that holds the new values already is as good as changed, whatever its revision. */
  readonly acceptAlreadyApplied?: () => boolean;
}

export interface AuditedMutationResult {
  readonly status: "updated" | "stale" | "unchanged";
  readonly propertiesRevision: string;
  readonly changedProperties: readonly string[];
}

/** The history of a note's properties as it is stored. */
export interface PropertyAuditSnapshot {
  readonly record: PropertyAuditRecord;
  readonly revision: string;
}

export interface RecoveredPropertyMutation {
  readonly noteId: string;
  readonly journalId: string;
  readonly outcome: "discarded" | "already-committed" | "finalized";
}

/** Property changes that are journaled and kept in the properties' history. */
export interface AuditOperations {
  /** Takes the note's turn itself. A property given as undefined is removed. */
  _mutateAuditedProperties(
    noteId: string,
    edits: Readonly<Record<string, FrontmatterValue | undefined>>,
    audit: PropertyAudit,
    batch?: IndexChangeBatch,
    bodyChange?: AuditedBodyChange,
    options?: AuditedMutationOptions,
  ): Promise<AuditedMutationResult>;
  /** Finishes or drops what a crash interrupted. */
  recoverPropertyAuditMutations(): Promise<readonly RecoveredPropertyMutation[]>;

  /** Null for a note without a history. */
  readPropertyAudit(noteId: string): Promise<PropertyAuditSnapshot | null>;
  /** Stores a history that only adds to the present one. With `expectedRevision`, only over that one; null for none. */
  writePropertyAudit(
    noteId: string,
    record: PropertyAuditRecord,
    options?: { readonly expectedRevision?: string | null },
  ): Promise<PropertyAuditSnapshot>;
  /** One page of a property's history, the newest first. */
  getPropertyAuditHistory(noteId: string, query: PropertyHistoryQuery): Promise<PropertyHistoryPage>;
  /** What one import has changed in a note; null when nothing is kept of it. */
  getPropertyAuditRun(noteId: string, runId: string): Promise<AuditRunSummary | null>;
  /** Counts what fewer kept events would clear in the whole vault. */
  previewPropertyAuditRetention(changes: readonly RequestedRetentionChange[]): Promise<RetentionPreview>;
  applyPropertyAuditRetention(
    changes: readonly RequestedRetentionChange[],
    options: { readonly confirmed: true },
  ): Promise<RetentionPreview>;
  _applyPropertyAuditRetentionToNote(
    noteId: string,
    changes: readonly RequestedRetentionChange[],
    snapshot?: PropertyAuditSnapshot | null,
  ): Promise<void>;
  /** The history of these policies as a CSV file, read while it is taken. */
  exportPropertyAuditHistory(policyIds: readonly string[]): ReadableStream<Uint8Array>;

  /** Changes a note's type with the properties that come and go with it. Never rejects. */
  commitNoteTypeChange(noteId: string, plan: unknown, options: unknown): Promise<TypeChangeResult>;
}

export type TypeChangeResult =
  | {
      readonly status: "committed";
      readonly changed: boolean;
      readonly propertiesRevision: string;
      readonly changedProperties: readonly string[];
    }
  /** Note or types have changed since the plan was made. */
  | { readonly status: "conflict"; readonly reason: "note-snapshot" | "definition-revision" | "note-revision" }
  | {
      readonly status: "rejected";
      readonly reason: "invalid-plan" | "forbidden-transition" | "authority" | "preparation-failed";
      readonly message: string;
    }
  /** The change stopped halfway. The next start finishes it or takes it back. */
  | { readonly status: "recovery-required"; readonly stage: string; readonly message: string };
