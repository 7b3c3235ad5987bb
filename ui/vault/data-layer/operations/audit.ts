import type { LinkBindingRewrite } from "../../../note/links/ports";
import type { FrontmatterValue, NoteFrontmatter } from "../../../note/text/records";
import type { IndexChangeBatch } from "../../index/changes";
import type { NoteMeta } from "../../index/records";

/** Who changed a property, and why, for the property's history. */
export interface AuditedProperty {
  readonly eventId: string;
  readonly actor: string;
  readonly origin: string;
  readonly policyId?: string;
  readonly policyIds?: readonly string[];
  readonly routineId?: string;
  readonly routineLabel?: string;
  readonly runId?: string;
  readonly runLabel?: string;
  readonly rowReference?: string;
  readonly sourceLabel?: string;
}

export interface PropertyAudit {
  readonly expectedPropertiesRevision: string;
  propertiesRevision(meta: NoteMeta, frontmatter: NoteFrontmatter): string;
  readonly auditedProperties: Readonly<Record<string, AuditedProperty>>;
  readonly changeOrigin: string;
  readonly changeRunId?: string;
}

export interface AuditedBodyChange {
  readonly expected: string;
  readonly next: string;
  readonly bindingRewrites?: readonly LinkBindingRewrite[];
  readonly sessionId?: string;
}

export interface AuditedMutationOptions {
  readonly allowTypeMutation?: boolean;
  readonly recoverAllChanges?: boolean;
  readonly allowPrivate?: boolean;
  readonly guard?: (meta: NoteMeta, frontmatter: NoteFrontmatter) => boolean;
  readonly acceptAlreadyApplied?: () => boolean;
}

export interface AuditedMutationResult {
  readonly status: "updated" | "stale" | "unchanged";
  readonly propertiesRevision: string;
  readonly changedProperties: readonly string[];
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
  recoverPropertyAuditMutations(): Promise<
    readonly {
      readonly noteId: string;
      readonly journalId: string;
      readonly outcome: "discarded" | "already-committed" | "finalized";
    }[]
  >;
}
