/** A property's whole value: a JSON tree whose maps list their keys in code-unit order. Null also stands for none. */
export type AuditValue =
  null | boolean | number | string | readonly AuditValue[] | { readonly [key: string]: AuditValue };

/** Maps of a record have no prototype, so that an id such as "constructor" is looked up like any other. */
export type AuditMap<T> = Readonly<Record<string, T>>;

/** What changed in the audited properties of one note. Immutable; every operation gives a new one. */
export interface PropertyAuditRecord {
  readonly version: 1;
  readonly noteId: string;
  readonly properties: AuditMap<PropertyTimeline>;
}

export interface PropertyTimeline {
  readonly baseline: AuditBaseline;
  /** By time, then by id. */
  readonly events: readonly PropertyAuditEvent[];
  readonly retention?: AuditRetention;
}

/** The value that the property had when its history began. */
export interface AuditBaseline {
  readonly value: AuditValue;
  readonly capturedAt: string;
}

export interface PropertyAuditEvent {
  readonly id: string;
  readonly value: AuditValue;
  /** UTC with milliseconds, as everywhere in a record. */
  readonly timestamp: string;
  readonly actor: string;
  readonly origin: string;
  readonly policyId: string;
  /** Only when the event belongs to more policies than the first; use `policyIdsOf`. */
  readonly policyIds?: readonly string[];
  readonly routineId?: string;
  readonly routineLabel?: string;
  readonly runId?: string;
  readonly runLabel?: string;
  readonly rowReference?: string;
  readonly sourceLabel?: string;
}

export interface AuditRetention {
  readonly policies: AuditMap<RetentionPolicyRecord>;
  /** Follows from the tombstones. */
  readonly summaries: AuditMap<PruningSummary>;
  readonly tombstones: AuditMap<AuditTombstone>;
}

export interface RetentionPolicyRecord {
  readonly policyId: string;
  /** Counts the confirmed changes; of two records the higher one holds. */
  readonly generation: number;
  readonly keepLatest: number;
  readonly changeId: string;
  readonly confirmedAt: string;
  readonly confirmed: true;
}

/** What remains of an event that was cleared. */
export interface AuditTombstone {
  readonly eventId: string;
  readonly timestamp: string;
  readonly policyIds: readonly string[];
  readonly policyGenerations: AuditMap<number>;
}

export interface PruningSummary {
  readonly policyId: string;
  readonly prunedCount: number;
  readonly firstTimestamp: string;
  readonly lastTimestamp: string;
  readonly watermark: { readonly timestamp: string; readonly eventId: string };
  readonly generation: number;
}

export function policyIdsOf(event: Pick<PropertyAuditEvent, "policyId" | "policyIds">): readonly string[] {
  return event.policyIds ?? [event.policyId];
}
