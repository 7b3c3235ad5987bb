import { isPlainObject } from "../../../shared/json/values";
import { invalid } from "./audit-error";
import { auditMap, checkFields, checkKeepLatest, checkPropertyKey, checkText, identical, sortEvents } from "./checks";
import { PROPERTY_AUDIT_LIMITS } from "./limits";
import { marks, policySetOf, readPolicyRecord } from "./read-timeline";
import { validatePropertyAuditRecord } from "./record";
import { buildRetention } from "./summaries";
import {
  type AuditMap,
  type AuditTombstone,
  type PropertyAuditEvent,
  type PropertyAuditRecord,
  type PropertyTimeline,
  policyIdsOf,
  type RetentionPolicyRecord,
} from "./types";

/** A change of how many events a policy keeps in one property, confirmed by the person. */
export interface ConfirmedRetentionChange extends RetentionPolicyRecord {
  readonly property: string;
}

/** What a person asks for. It reaches every property whose events belong to the policy. */
export interface RequestedRetentionChange {
  readonly property: string;
  readonly policyId: string;
  readonly keepLatest: number;
}

export interface RetentionPreview {
  readonly scannedNotes: number;
  readonly affectedNotes: number;
  readonly affectedProperties: number;
  readonly matchingEvents: number;
  readonly eventsToPrune: number;
  readonly complete: boolean;
}

/** Applies retention changes and clears the events that no policy keeps. Accepts a record that has just grown. */
export function compactPropertyAuditRecord(
  data: PropertyAuditRecord,
  options: { readonly policyChanges?: readonly ConfirmedRetentionChange[] } = {},
): PropertyAuditRecord {
  // The lenient mode is needed because appended events may exceed the limit per property until
  // pruning has run.
  const record = validatePropertyAuditRecord(data, undefined, true);
  const label = "Property audit compaction options";
  const { policyChanges = [] } = checkFields(options, ["policyChanges"], label, `${label} must be an object.`);
  if (!Array.isArray(policyChanges)) return invalid("Property audit policy changes must be an array.");
  const timelines = new Map(Object.entries(record.properties));
  // Changes apply in order, and each sees the result of those before it. For one policy and
  // property, generations 1 and then 2 pass, while 2 and then 1 is refused.
  for (const change of policyChanges) {
    const { property, policy } = parseRetentionChange(change);
    const { policyId } = policy;
    const timeline = timelines.get(property);
    if (!timeline) return invalid(`Retention policy ${policyId} does not own an audited ${property} stream.`);
    if (!policySetOf(timeline).includes(policyId)) {
      invalid(`Retention policy ${policyId} does not own this property stream.`);
    }
    const { policies = {}, tombstones = {} } = timeline.retention ?? {};
    // The fallback `{}` has a prototype, so a plain lookup of an ID such as "constructor" would
    // find an inherited member. The own-key check prevents that.
    const current = Object.hasOwn(policies, policyId) ? policies[policyId] : undefined;
    // A change equal to the stored record is skipped before the generation check, so applying it
    // again is not an error.
    if (identical(current, policy)) continue;
    if (current && policy.generation <= current.generation) {
      invalid(
        `Retention policy ${policyId} must advance beyond generation ${current.generation}.`,
        "retention.generation",
      );
    }
    // The policies are copied into a new map, which leaves the validated record as it was.
    const changed = new Map(Object.entries(policies)).set(policyId, policy);
    timelines.set(property, withRetention(timeline, changed, Object.entries(tombstones)));
  }
  // Pruning waits until every change is in. An event of two policies stays if either keeps it, so
  // both rules must be final first. It also runs when there are no changes, which clears events
  // that were merely appended.
  return pruneAuditRecord({ ...record, properties: auditMap(timelines) });
}

/** Turns every event that none of its policies keeps into a tombstone. */
export function pruneAuditRecord(record: PropertyAuditRecord): PropertyAuditRecord {
  const timelines = Object.entries(record.properties).map(([key, timeline]) => [key, pruneTimeline(timeline)] as const);
  // The strict limits apply again here. This can still throw if several policies together keep
  // more events than one property may hold.
  return validatePropertyAuditRecord({ ...record, properties: auditMap(timelines) }, record.noteId);
}

/**
 * Splits a flat change in two: the property tells where the policy applies, and the other fields
 * form the policy record that is stored there.
 */
export function parseRetentionChange(data: unknown): {
  readonly property: string;
  readonly policy: RetentionPolicyRecord;
} {
  const label = "Property audit retention change";
  const fields = checkFields(data, CHANGE_FIELDS, label, "A retention change must be an object.");
  const property = checkPropertyKey(fields["property"], `${label}.property`);
  const policyId = checkText(fields["policyId"], "identifier", `${label}.policyId`);
  return { property, policy: readPolicyRecord(fields, policyId, label) };
}

/** Checks what a person asks for. Throws a `RangeError` for a malformed request. */
export function normalizeRetentionChanges(changes: unknown): readonly RequestedRetentionChange[] {
  if (!Array.isArray(changes) || changes.length > PROPERTY_AUDIT_LIMITS.note.maxProperties) {
    throw new RangeError("Too many property retention changes were requested.");
  }
  const seen = new Set<string>();
  return changes.map((change) => {
    // An entry that is not a plain object is read as an empty one, so its missing fields fall to
    // the checks below.
    const { property, policyId, keepLatest } = isPlainObject(change) ? change : {};
    const key = checkPropertyKey(property, "Property audit retention change.property");
    if (!isBoundedId(policyId)) throw new RangeError("Retention policy IDs must be bounded identifiers.");
    // A policy may appear only once, even under different properties. The request reaches all of
    // the policy's properties, so keeping 5 for one and 9 for another would give the same policy
    // two numbers.
    if (seen.has(policyId)) throw new RangeError("A retention policy change was repeated.");
    seen.add(policyId);
    return { property: key, policyId, keepLatest: checkKeepLatest(keepLatest, "keepLatest") };
  });
}

/** Counts what the changes would clear, and writes nothing. */
export function previewAuditRetention(
  records: Iterable<PropertyAuditRecord>,
  changes: readonly RequestedRetentionChange[],
  { complete = true }: { readonly complete?: boolean } = {},
): RetentionPreview {
  const requested = normalizeRetentionChanges(changes);
  const counts = { scannedNotes: 0, affectedNotes: 0, affectedProperties: 0, matchingEvents: 0, eventsToPrune: 0 };
  for (const record of records) {
    counts.scannedNotes += 1;
    const { policyChanges, matchingEvents } = previewChanges(record, requested);
    // Counted per request: an event that belongs to two requested policies adds 2 here, although
    // it can be pruned only once.
    counts.matchingEvents += matchingEvents;
    if (policyChanges.length === 0) continue;
    const compacted = compactPropertyAuditRecord(record, { policyChanges });
    let pruned = 0;
    // Two policies may change the same property. The set makes sure that its dropped events are
    // counted once.
    for (const property of new Set(policyChanges.map((change) => change.property))) {
      const before = record.properties[property]?.events.length ?? 0;
      // With 12 events before and 5 after compaction, 7 are dropped. Events that were already
      // surplus before the change are included.
      const dropped = before - (compacted.properties[property]?.events.length ?? 0);
      if (dropped <= 0) continue;
      counts.affectedProperties += 1;
      pruned += dropped;
    }
    if (pruned > 0) counts.affectedNotes += 1;
    counts.eventsToPrune += pruned;
  }
  // `complete` is passed through from the caller; nothing here works out whether all notes were
  // scanned.
  return Object.freeze({ ...counts, complete });
}

/**
 * Checks type and length only, in UTF-16 code units; which characters occur is not examined.
 */
export function isBoundedId(value: unknown): value is string {
  return typeof value === "string" && value !== "" && value.length <= PROPERTY_AUDIT_LIMITS.identifier.maxCodeUnits;
}

/** A timeline with other retention metadata. */
export function withRetention(
  { baseline, events }: PropertyTimeline,
  policies: Iterable<readonly [string, RetentionPolicyRecord]>,
  tombstones: Iterable<readonly [string, AuditTombstone]>,
): PropertyTimeline {
  // Summaries are rebuilt from the given tombstones, so they cannot drift from them. If nothing is
  // left to store, the `retention` key is omitted and not set to undefined.
  const retention = buildRetention(policies, tombstones);
  return retention ? { baseline, events, retention } : { baseline, events };
}

const CHANGE_FIELDS = ["property", "policyId", "generation", "keepLatest", "changeId", "confirmedAt", "confirmed"];

/** How a policy keeps events as long as nobody has confirmed a number for it. */
const UNCONFIRMED = { generation: 0, keepLatest: PROPERTY_AUDIT_LIMITS.keepLatest.default };

/**
 * Works in three steps: drop events that already have a tombstone, collect what each policy keeps,
 * and turn the rest into tombstones. The policies themselves pass through unchanged.
 */
function pruneTimeline(timeline: PropertyTimeline): PropertyTimeline {
  const { policies = {}, tombstones = {} } = timeline.retention ?? {};
  const ruleOf = (policyId: string) => (Object.hasOwn(policies, policyId) ? policies[policyId] : null) ?? UNCONFIRMED;
  // Events with a tombstone go first, because otherwise they would take up places among the latest
  // ones. The sort puts the newest last, which the slice below relies on.
  const remaining = sortEvents(timeline.events.filter((event) => !isPruned(event, tombstones)));

  const kept = new Set<PropertyAuditEvent>();
  for (const policyId of policySetOf(timeline)) {
    const own = remaining.filter((event) => policyIdsOf(event).includes(policyId));
    // With `keepLatest` 3 and five events of its own, a policy keeps the last three; with two
    // events it keeps both. The set is the union over all policies.
    for (const event of own.slice(-ruleOf(policyId).keepLatest)) kept.add(event);
  }
  // A generation can only rise: stored 2 under a rule of 3 becomes 3, while stored 4 stays 4. A
  // policy without a confirmed record counts as 0.
  const generationsOf = (policyIds: readonly string[], stored?: AuditMap<number>) =>
    auditMap(policyIds.map((id) => [id, Math.max(stored?.[id] ?? 0, ruleOf(id).generation)]));
  const markers = new Map<string, AuditTombstone>();
  // Existing tombstones are carried over too, with their generations raised to those of the
  // current policies.
  for (const [id, tombstone] of Object.entries(tombstones)) {
    const policyGenerations = generationsOf(tombstone.policyIds, tombstone.policyGenerations);
    markers.set(id, { ...tombstone, policyGenerations });
  }
  for (const event of remaining) {
    if (kept.has(event)) continue;
    const { id: eventId, timestamp } = event;
    const policyIds = policyIdsOf(event);
    // Only the ID, time and policies outlive the event; its value, actor and labels are gone after
    // this.
    markers.set(eventId, { eventId, timestamp, policyIds, policyGenerations: generationsOf(policyIds) });
  }
  const events = remaining.filter((event) => kept.has(event));
  return withRetention({ ...timeline, events }, Object.entries(policies), markers);
}

/**
 * A matching ID alone does not make an event pruned. A tombstone that does not fit the event is an
 * error, so that a different event under a reused ID is not silently dropped.
 */
function isPruned(event: PropertyAuditEvent, tombstones: AuditMap<AuditTombstone>): boolean {
  const tombstone = Object.hasOwn(tombstones, event.id) ? tombstones[event.id] : undefined;
  if (tombstone && !marks(tombstone, event)) {
    invalid(`Audit event ${event.id} conflicts with its immutable tombstone.`);
  }
  return tombstone !== undefined;
}

function previewChanges(
  record: PropertyAuditRecord,
  requested: readonly RequestedRetentionChange[],
): { readonly policyChanges: readonly ConfirmedRetentionChange[]; readonly matchingEvents: number } {
  const policyChanges: ConfirmedRetentionChange[] = [];
  let matchingEvents = 0;
  // The requested `property` is not read here, since a request covers each property that has
  // events of the policy.
  for (const { policyId, keepLatest } of requested) {
    for (const [property, { events, retention }] of Object.entries(record.properties)) {
      const matching = events.filter((event) => policyIdsOf(event).includes(policyId)).length;
      if (matching === 0) continue;
      matchingEvents += matching;
      const policies = retention?.policies ?? {};
      const current = Object.hasOwn(policies, policyId) ? policies[policyId] : undefined;
      // One step beyond the stored generation satisfies the advance check in compaction: stored 4
      // gives 5, and no record gives 1.
      const generation = (current?.generation ?? 0) + 1;
      // The change ID and date only fill required fields. The compacted record is used for
      // counting and then discarded.
      policyChanges.push({
        property,
        policyId,
        generation,
        keepLatest,
        changeId: `preview-${generation}-${policyChanges.length}`,
        confirmedAt: "2000-01-01T00:00:00.000Z",
        confirmed: true,
      });
    }
  }
  return { policyChanges, matchingEvents };
}
