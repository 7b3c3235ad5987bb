/*
 * Decides whether one version of an audit record may follow another, and joins two versions that
 * grew apart. The append-only check walks the current record and looks for a successor to each
 * baseline, event, tombstone and policy, then limits how many events are new. The merge compacts
 * both sides, unites them property by property and prunes the result. Its tie-breaks depend on
 * content and not on argument order, so two devices that merge the same pair choose the same
 * entries.
 */
import { canonicalJson } from "../../../shared/json/canonical-json";
import { compareText } from "../../../shared/json/values";
import { invalid, overRecordLimit } from "./audit-error";
import { auditMap, identical, sameTexts, sortEvents } from "./checks";
import { PROPERTY_AUDIT_LIMITS } from "./limits";
import { marks } from "./read-timeline";
import { compactPropertyAuditRecord, pruneAuditRecord, withRetention } from "./retention";
import type {
  AuditMap,
  AuditTombstone,
  AuditValue,
  PropertyAuditEvent,
  PropertyAuditRecord,
  PropertyTimeline,
  RetentionPolicyRecord,
} from "./types";

/** Throws unless the next version of a record only adds to the current one. */
export function assertAuditRecordAppendOnly(current: PropertyAuditRecord | null, next: PropertyAuditRecord): void {
  if (current && current.noteId !== next.noteId) invalid("A property audit record cannot change note identity.");
  // Collects retained events only, across all properties. Without a current record it stays empty,
  // and every event of the next one counts as added.
  const known = new Set<string>();
  for (const [key, timeline] of Object.entries(current?.properties ?? {})) {
    const successor = own(next.properties, key);
    if (!successor) invalid(`The immutable baseline for ${key} cannot be removed.`);
    if (!identical(timeline.baseline, successor.baseline)) invalid(`The original baseline for ${key} is immutable.`);
    checkEvents(timeline, successor);
    checkRetention(timeline, successor);
    for (const event of timeline.events) known.add(event.id);
  }
  const added = Object.values(next.properties).flatMap(({ events }) => events.filter((event) => !known.has(event.id)));
  // The limit is for the whole record, not for each property: 100 new events on one property and
  // 29 on another make 129, which is over 128.
  if (added.length > PROPERTY_AUDIT_LIMITS.events.maxPerMutation) {
    overRecordLimit("One audited mutation cannot append this many property events.", "events.maxPerMutation");
  }
}

/** One record with the histories of both. Throws when they contradict each other; neither is ever cut to fit. */
export function mergePropertyAuditRecords(a: PropertyAuditRecord, b: PropertyAuditRecord): PropertyAuditRecord {
  // Both sides are compacted first, so the comparisons below don't meet one compacted and one
  // uncompacted history.
  const left = compactPropertyAuditRecord(a);
  const right = compactPropertyAuditRecord(b);
  if (left.noteId !== right.noteId) invalid("Property audit merge cannot change note identity.");
  const timelines = unionKeys(left.properties, right.properties).map((key) => {
    const ours = own(left.properties, key);
    const theirs = own(right.properties, key);
    // A history that only one side knows is taken over as it stands; there is nothing to
    // contradict it.
    return [key, ours && theirs ? mergeTimelines(key, ours, theirs) : ((ours ?? theirs) as PropertyTimeline)] as const;
  });
  return pruneAuditRecord({ ...left, properties: auditMap(timelines) });
}

/** Of two records of one policy, the one that holds. */
export function mergeRetentionPolicies(
  a: RetentionPolicyRecord | undefined,
  b: RetentionPolicyRecord | undefined,
): RetentionPolicyRecord | undefined {
  if (!a || !b) return a ?? b;
  // The higher generation wins. Within one generation the greater change ID does: with generation
  // 3 on both sides, `b2` beats `a1` whichever is passed first. Only the same change with
  // different content is an error.
  if (a.generation !== b.generation) return a.generation > b.generation ? a : b;
  if (a.changeId !== b.changeId) return compareText(a.changeId, b.changeId) > 0 ? a : b;
  return identical(a, b) ? a : invalid(`Retention change ${a.changeId} has conflicting immutable content.`);
}

export function mergeAuditTombstones(
  a: AuditTombstone | undefined,
  b: AuditTombstone | undefined,
): AuditTombstone | undefined {
  if (!a || !b) return a ?? b;
  if (!sameIdentity(a, b)) invalid(`Audit tombstone ${a.eventId} has conflicting immutable identity.`);
  // `sameIdentity` has shown that both have the same policies, so going through those of `a` is
  // enough. The higher generation wins for each one: {p: 2, q: 5} and {p: 4, q: 1} give {p: 4, q:
  // 5}.
  const policyGenerations = auditMap(
    a.policyIds.map((id) => [id, Math.max(a.policyGenerations[id] ?? 0, b.policyGenerations[id] ?? 0)]),
  );
  return Object.freeze({ ...a, policyGenerations });
}

/**
 * An event must either stay exactly as it was or give way to a tombstone that matches it.
 */
function checkEvents(timeline: PropertyTimeline, successor: PropertyTimeline): void {
  const retained = new Map(successor.events.map((event) => [event.id, event]));
  for (const event of timeline.events) {
    const same = retained.get(event.id);
    if (same) {
      if (!identical(same, event)) invalid(`Audit event ${event.id} is immutable.`);
      continue;
    }
    const tombstone = own(successor.retention?.tombstones, event.id);
    if (!tombstone || !marks(tombstone, event)) {
      invalid(`Audit event ${event.id} cannot be removed without its exact durable tombstone.`);
    }
  }
}

function checkRetention(timeline: PropertyTimeline, successor: PropertyTimeline): void {
  for (const [id, tombstone] of Object.entries(timeline.retention?.tombstones ?? {})) {
    const next = own(successor.retention?.tombstones, id);
    // A generation missing from the successor counts as -1 and one missing from the current
    // tombstone as 0, so a lost entry fails even where the old generation was 0.
    const advanced =
      next &&
      sameIdentity(next, tombstone) &&
      tombstone.policyIds.every(
        (policyId) => (next.policyGenerations[policyId] ?? -1) >= (tombstone.policyGenerations[policyId] ?? 0),
      );
    if (!advanced) invalid(`Audit tombstone ${id} cannot be removed or moved backward.`);
  }
  for (const [id, policy] of Object.entries(timeline.retention?.policies ?? {})) {
    const next = own(successor.retention?.policies, id);
    // A higher generation may bring any content. Within the same generation the policy must be
    // identical, which the next check sees to.
    if (!next || next.generation < policy.generation) {
      invalid(`Retention policy ${id} cannot be removed or move to an older generation.`);
    }
    if (next.generation === policy.generation && !identical(next, policy)) {
      invalid(`Retention policy ${id} cannot change within one generation.`);
    }
  }
}

/** Of two records of one thing that two devices have written for themselves, the same on both of them. */
function earlierOf<Entry extends { readonly value: AuditValue }>(a: Entry, b: Entry, timeOf: (entry: Entry) => string) {
  // The time stands first, so the canonical JSON matters only between equal times. It makes the
  // choice independent of which entry is `a`.
  const textOf = (entry: Entry) => `${timeOf(entry)} ${canonicalJson(entry)}`;
  return compareText(textOf(a), textOf(b)) <= 0 ? a : b;
}

function mergeTimelines(key: string, ours: PropertyTimeline, theirs: PropertyTimeline): PropertyTimeline {
  if (!identical(ours.baseline.value, theirs.baseline.value)) {
    invalid(`Property audit baseline for ${key} conflicts across replicas.`);
  }
  const baseline = earlierOf(ours.baseline, theirs.baseline, ({ capturedAt }) => capturedAt);
  const events = new Map<string, PropertyAuditEvent>(ours.events.map((event) => [event.id, event]));
  for (const event of theirs.events) {
    // Only the value must agree; where other fields differ, the earlier event is kept whole.
    // Recovery from a journal is stricter and compares the complete event.
    const same = events.get(event.id);
    if (same && !identical(same.value, event.value)) {
      invalid(`Audit event ${event.id} has conflicting immutable content.`);
    }
    events.set(event.id, same ? earlierOf(same, event, ({ timestamp }) => timestamp) : event);
  }
  // An event that one side retains and the other has pruned is still in `events` here, together
  // with its tombstone in the last argument.
  return withRetention(
    { baseline, events: sortEvents([...events.values()]) },
    mergeMaps(ours.retention?.policies, theirs.retention?.policies, mergeRetentionPolicies),
    mergeMaps(ours.retention?.tombstones, theirs.retention?.tombstones, mergeAuditTombstones),
  );
}

function mergeMaps<T>(
  a: AuditMap<T> = {},
  b: AuditMap<T> = {},
  merge: (a: T | undefined, b: T | undefined) => T | undefined,
): [string, T][] {
  return unionKeys(a, b).flatMap((key) => {
    const merged = merge(own(a, key), own(b, key));
    return merged === undefined ? [] : [[key, merged] as [string, T]];
  });
}

/**
 * Sorted, so that the order of keys doesn't depend on which record came first.
 */
function unionKeys(a: object, b: object): string[] {
  return [...new Set([...Object.keys(a), ...Object.keys(b)])].sort(compareText);
}

function own<T>(map: AuditMap<T> | undefined, key: string): T | undefined {
  return map && Object.hasOwn(map, key) ? map[key] : undefined;
}

/**
 * Leaves out the generations, because they may advance while the tombstone still stands for the
 * same event.
 */
function sameIdentity(a: AuditTombstone, b: AuditTombstone): boolean {
  return a.eventId === b.eventId && a.timestamp === b.timestamp && sameTexts(a.policyIds, b.policyIds);
}
