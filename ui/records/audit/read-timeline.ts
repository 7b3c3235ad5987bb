/*
 * Turns untrusted data into frozen timelines, or throws with a label that names the offending
 * place. A timeline is read from the outside in: retention first, then the baseline and events,
 * and at the end the rules that span them. Whatever can be derived or left out gets one form only,
 * so that equal histories compare as identical. The readers for a baseline, an event and a policy
 * also serve callers that hold just that one piece. An allocation budget, where given, is charged
 * along the way and shared by all parts of the timeline.
 */
import { compareText, isPlainObject, type PlainObject } from "../../../shared/json/values";
import { forbidden, invalid, overRecordLimit } from "./audit-error";
import {
  auditMap,
  checkFields,
  checkGeneration,
  checkKeepLatest,
  checkPolicyIds,
  checkText,
  checkTimestamp,
  identical,
  sameTexts,
  sortEvents,
} from "./checks";
import { PROPERTY_AUDIT_LIMITS } from "./limits";
import { buildRetention } from "./summaries";
import {
  type AuditBaseline,
  type AuditRetention,
  type AuditTombstone,
  type PropertyAuditEvent,
  type PropertyTimeline,
  policyIdsOf,
  type RetentionPolicyRecord,
} from "./types";
import { type AllocationBudget, normalizePropertyAuditValue } from "./value";

/**
 * A closed list that stored events are checked against too: taking an entry out would make the
 * records that use it unreadable. The same goes for the origins.
 */
export const AUDIT_ACTORS: readonly string[] = ["local-user", "automation", "assistant", "plugin"];
export const AUDIT_ORIGINS: readonly string[] = [
  "tabular-import",
  "note-type-change",
  "property-edit",
  "assistant",
  "plugin",
];

/** Reads what may be a property's timeline into its one canonical form. */
export function readTimeline(
  data: unknown,
  label: string,
  maxEvents: number,
  budget: AllocationBudget,
): PropertyTimeline {
  const fields = checkFields(data, ["baseline", "events", "retention"], label, `${label} must be a property timeline.`);
  const { events: listed } = fields;
  if (!Array.isArray(listed)) return invalid(`${label}.events must be an array.`);
  // Read before the events, because an empty event list is allowed only if there are tombstones,
  // and `checkHistory` needs them as well.
  const retention = Object.hasOwn(fields, "retention")
    ? readRetention(fields["retention"], `${label}.retention`, budget)
    : undefined;
  const tombstones = retention?.tombstones ?? {};
  // Once every event has been pruned, the tombstones alone justify the timeline. With neither,
  // there would be a baseline and no change after it.
  if (listed.length === 0 && Object.keys(tombstones).length === 0) {
    forbidden(`${label} cannot retain a baseline without a successful distinct event.`);
  }
  // Counted before the loop, so that an oversized list is refused without reading its events.
  if (listed.length > maxEvents) {
    overRecordLimit(`${label} contains too many retained events.`, "events.maxPerProperty");
  }
  const baseline = readAuditBaseline(fields["baseline"], `${label}.baseline`, budget);
  // Labels use the position in the stored array, since sorting comes after reading. `events[3]` in
  // a message is thus the fourth entry of the data, not of the result.
  const events = sortEvents(listed.map((event, index) => readAuditEvent(event, `${label}.events[${index}]`, budget)));
  checkHistory(events, baseline, tombstones, label);
  checkPolicyCount(events, retention, label);
  // Leaves the key out instead of setting it to undefined. Retention data that `buildRetention`
  // reduces to undefined reads the same as none at all.
  return Object.freeze(retention ? { baseline, events, retention } : { baseline, events });
}

export function readAuditBaseline(data: unknown, label: string, budget?: AllocationBudget): AuditBaseline {
  const fields = checkFields(data, ["value", "capturedAt"], label, `${label} must be an audit baseline.`);
  // Null is a value and passes; only a missing key is refused. `checkFields` alone is thus not
  // relied upon to notice the gap.
  if (!Object.hasOwn(fields, "value")) invalid(`${label} must contain its complete value.`);
  const capturedAt = checkTimestamp(fields["capturedAt"], `${label}.capturedAt`);
  budget?.charge(capturedAt, 16);
  return Object.freeze({ value: normalizePropertyAuditValue(fields["value"], budget), capturedAt });
}

/**
 * Builds a new event from checked fields instead of returning the data. With no budget, as when a
 * journal is read, the same checks run and only the charging is skipped.
 */
export function readAuditEvent(data: unknown, label: string, budget?: AllocationBudget): PropertyAuditEvent {
  const fields = checkFields(data, EVENT_FIELDS, label, `${label} must be an audit event.`);
  if (!Object.hasOwn(fields, "value")) invalid(`${label} must contain its complete resulting value.`);
  const { actor, origin } = fields;
  if (typeof actor !== "string" || !AUDIT_ACTORS.includes(actor)) {
    return invalid(`${label}.actor is not an admitted actor class.`);
  }
  if (typeof origin !== "string" || !AUDIT_ORIGINS.includes(origin)) {
    return invalid(`${label}.origin is not an admitted origin class.`);
  }
  const id = checkText(fields["id"], "identifier", `${label}.id`);
  const timestamp = checkTimestamp(fields["timestamp"], `${label}.timestamp`);
  const policyId = checkText(fields["policyId"], "identifier", `${label}.policyId`);
  // A missing list means the single `policyId`. The list is written back further down only if it
  // has more than one entry, so an event with `policyIds` of just `p` and one with `policyId` p
  // alone come out the same.
  const policyIds =
    fields["policyIds"] === undefined
      ? [policyId]
      : checkPolicyIds(fields["policyIds"], `${label}.policyIds`, policyId);
  budget?.charge(id, timestamp, policyId, ...policyIds, actor, origin, 32);
  const value = normalizePropertyAuditValue(fields["value"], budget);
  const optional: Record<string, string> = {};
  for (const [name, contract] of OPTIONAL_EVENT_FIELDS) {
    // An absent optional field stays absent in the result. Adding it as undefined or null would
    // give two forms of one event.
    if (fields[name] === undefined) continue;
    optional[name] = checkText(fields[name], contract, `${label}.${name}`);
    budget?.charge(optional[name]);
  }
  const shared = policyIds.length > 1 ? { policyIds } : {};
  return Object.freeze({ id, value, timestamp, actor, origin, policyId, ...shared, ...optional });
}

/** `fields` may hold others beside those of the record: a caller with a wider format has checked them. */
export function readPolicyRecord(fields: PlainObject, policyId: string, label: string): RetentionPolicyRecord {
  // The record repeats the key it is stored under, and the two must agree; otherwise a lookup by
  // key would return another policy's settings.
  if (fields["policyId"] !== policyId) invalid(`${label} does not match its policy key.`);
  const record = {
    policyId,
    generation: checkGeneration(fields["generation"], 1, `${label}.generation`),
    keepLatest: checkKeepLatest(fields["keepLatest"], `${label}.keepLatest`),
    changeId: checkText(fields["changeId"], "identifier", `${label}.changeId`),
    confirmedAt: checkTimestamp(fields["confirmedAt"], `${label}.confirmedAt`),
  };
  // Needs the literal true: a truthy value such as 1 or "true" fails. The returned record sets the
  // flag itself.
  if (fields["confirmed"] !== true) invalid(`${label} must be a separately confirmed retention change.`);
  return Object.freeze({ ...record, confirmed: true });
}

const OPTIONAL_EVENT_FIELDS = [
  ["routineId", "identifier"],
  ["routineLabel", "label"],
  ["runId", "identifier"],
  ["runLabel", "label"],
  ["rowReference", "reference"],
  ["sourceLabel", "label"],
] as const;
/**
 * Takes the optional names from the list above, so a field added there is both admitted and
 * checked.
 */
const EVENT_FIELDS: readonly string[] = [
  "id",
  "value",
  "timestamp",
  "actor",
  "origin",
  "policyId",
  "policyIds",
  ...OPTIONAL_EVENT_FIELDS.map(([name]) => name),
];
const POLICY_FIELDS = ["policyId", "generation", "keepLatest", "changeId", "confirmedAt", "confirmed"];
const TOMBSTONE_FIELDS = ["eventId", "timestamp", "policyIds", "policyGenerations"];
const SUMMARY_FIELDS = ["policyId", "prunedCount", "firstTimestamp", "lastTimestamp", "watermark", "generation"];

/**
 * Policies and tombstones are the source; summaries are derived from them. The stored summaries
 * are only compared, and the ones that `buildRetention` computes are returned.
 */
function readRetention(data: unknown, label: string, budget: AllocationBudget): AuditRetention | undefined {
  const parts = checkFields(
    data,
    ["policies", "summaries", "tombstones"],
    label,
    `${label} must be retention metadata.`,
  );
  const { policies, summaries, tombstones } = parts;
  if (!isPlainObject(policies) || !isPlainObject(summaries) || !isPlainObject(tombstones)) {
    return invalid(`${label} must contain policy, summary, and tombstone maps.`);
  }
  const { maxPolicyRecordsPerProperty, maxTombstonesPerProperty } = PROPERTY_AUDIT_LIMITS.retention;
  // Sorting the keys makes the result, and the first error reported, independent of the order in
  // the stored object.
  const policyIds = sortedKeys(policies);
  if (policyIds.length > maxPolicyRecordsPerProperty) {
    overRecordLimit(`${label} contains too many retention policy records.`, "retention.maxPolicyRecordsPerProperty");
  }
  const policyRecords = policyIds.map((id) => {
    const place = `${label}.policies.${id}`;
    checkText(id, "identifier", place);
    const fields = checkFields(policies[id], POLICY_FIELDS, place, `${place} must be a retention policy record.`);
    const record = readPolicyRecord(fields, id, place);
    budget.charge(record.policyId, record.changeId, record.confirmedAt, 32);
    return [id, record] as const;
  });
  const eventIds = sortedKeys(tombstones);
  if (eventIds.length > maxTombstonesPerProperty) {
    overRecordLimit(
      `${label} contains too many exact event tombstones.`,
      "retention.maxTombstonesPerProperty",
      "free-audit-capacity",
    );
  }
  const markers = eventIds.map(
    (id) => [id, readTombstone(tombstones[id], id, `${label}.tombstones.${id}`, budget)] as const,
  );
  // Checks the shape of each summary first, so that a malformed one is reported by its own place
  // and not just by the general mismatch below.
  for (const id of sortedKeys(summaries)) checkSummary(summaries[id], id, `${label}.summaries.${id}`);
  const retention = buildRetention(policyRecords, markers);
  // If nothing is built, the stored summaries must be empty. A summary for a policy without pruned
  // events can't slip through, nor can a wrong count.
  if (!identical(summaries, retention?.summaries ?? {})) {
    invalid(`${label}.summaries must exactly describe its monotonic tombstones.`);
  }
  return retention;
}

function readTombstone(data: unknown, id: string, label: string, budget: AllocationBudget): AuditTombstone {
  checkText(id, "identifier", label);
  const fields = checkFields(data, TOMBSTONE_FIELDS, label, `${label} must be an event tombstone.`);
  // Tombstones are looked up by key elsewhere, so the key and the ID inside must name the same
  // event.
  if (fields["eventId"] !== id) invalid(`${label} does not match its event key.`);
  const timestamp = checkTimestamp(fields["timestamp"], `${label}.timestamp`);
  const policyIds = checkPolicyIds(fields["policyIds"], `${label}.policyIds`);
  const generations = fields["policyGenerations"];
  if (!isPlainObject(generations)) return invalid(`${label}.policyGenerations must cover every policy membership.`);
  // Demands a generation for each policy and none besides: `policyIds` of a and b with generations
  // for a alone is refused. After this, the lookups below find an entry for every ID.
  if (!sameTexts(sortedKeys(generations), policyIds)) {
    invalid(`${label}.policyGenerations must exactly match its policy IDs.`);
  }
  budget.charge(id, timestamp, ...policyIds, 32);
  const policyGenerations = auditMap(
    policyIds.map((policyId) => {
      const place = `${label}.policyGenerations.${policyId}`;
      return [policyId, checkGeneration(generations[policyId], 0, place)];
    }),
  );
  return Object.freeze({ eventId: id, timestamp, policyIds, policyGenerations });
}

/**
 * Looks at the form only and returns nothing. Whether the numbers are right shows in the
 * comparison with the rebuilt summaries.
 */
function checkSummary(data: unknown, id: string, label: string): void {
  checkText(id, "identifier", label);
  const fields = checkFields(data, SUMMARY_FIELDS, label, `${label} must be a pruning summary.`);
  const { policyId, prunedCount, firstTimestamp, lastTimestamp, watermark, generation } = fields;
  if (policyId !== id) invalid(`${label} does not match its policy key.`);
  if (!Number.isSafeInteger(prunedCount) || (prunedCount as number) < 1) {
    invalid(`${label}.prunedCount must be positive.`);
  }
  checkTimestamp(firstTimestamp, `${label}.firstTimestamp`);
  checkTimestamp(lastTimestamp, `${label}.lastTimestamp`);
  const place = `${label}.watermark`;
  checkFields(watermark, ["timestamp", "eventId"], place, `${place} must be an event cursor.`);
  checkGeneration(generation, 0, `${label}.generation`);
}

/** Each event once, none beside its own tombstone, and at least one real change. */
function checkHistory(
  events: readonly PropertyAuditEvent[],
  baseline: AuditBaseline,
  tombstones: AuditRetention["tombstones"],
  label: string,
): void {
  // Finds a repeated ID even if the two events differ in time or value and so don't stand next to
  // each other after sorting.
  const seen = new Set<string>();
  for (const event of events) {
    if (seen.has(event.id)) invalid(`${label} repeats event ID ${event.id}.`);
    seen.add(event.id);
    const tombstone = Object.hasOwn(tombstones, event.id) ? tombstones[event.id] : undefined;
    if (!tombstone) continue;
    // Both branches throw, since an event must not stand beside its tombstone. The difference is
    // in the message: here the two disagree, below they match and the event should have been gone.
    if (!marks(tombstone, event)) invalid(`${label} has conflicting event deletion metadata.`);
    invalid(`${label} retains event ${event.id} after its compaction tombstone.`);
  }
  // Two events in a row may well bring the same value: the person can have changed it by hand in between, and two
  // devices can have made the same change. Only a history in which nothing ever changed says nothing.
  const changed = Object.keys(tombstones).length > 0 || events.some((event) => !identical(event.value, baseline.value));
  // A tombstone counts as a change because the value of its event is no longer there to compare.
  // Without one, at least one event must differ from the baseline.
  if (!changed) forbidden(`${label} contains an unchanged property copy.`);
}

function checkPolicyCount(
  events: readonly PropertyAuditEvent[],
  retention: AuditRetention | undefined,
  label: string,
): void {
  // Counts distinct policies over records, events and tombstones together. With 64 policy records,
  // one event that names a further policy makes 65 and fails, although the record limit itself is
  // kept.
  if (policySetOf({ events, retention }).length > PROPERTY_AUDIT_LIMITS.events.maxPoliciesPerProperty) {
    overRecordLimit(`${label} contains too many independent audit policies.`, "events.maxPoliciesPerProperty");
  }
}

/** Every policy that a timeline knows of, in code-unit order. */
export function policySetOf({
  events,
  retention,
}: {
  readonly events: readonly PropertyAuditEvent[];
  readonly retention?: AuditRetention | undefined;
}): readonly string[] {
  // A set, because one policy usually turns up in several of the three sources. Policies without a
  // record count as well.
  const ids = new Set(Object.keys(retention?.policies ?? {}));
  for (const event of events) for (const id of policyIdsOf(event)) ids.add(id);
  for (const tombstone of Object.values(retention?.tombstones ?? {})) for (const id of tombstone.policyIds) ids.add(id);
  return [...ids].sort(compareText);
}

/** Whether a tombstone is the one of this very event. */
export function marks(tombstone: AuditTombstone, event: PropertyAuditEvent): boolean {
  // A tombstone has no value, so this can't tell whether the event's value was altered.
  // `policyIdsOf` supplies the event's policies, so callers needn't care whether it stores a list.
  return (
    tombstone.eventId === event.id &&
    tombstone.timestamp === event.timestamp &&
    sameTexts(tombstone.policyIds, policyIdsOf(event))
  );
}

/**
 * Uses `compareText`, the same comparison that `policySetOf` sorts by, so lists from both can be
 * compared entry by entry.
 */
function sortedKeys(map: object): string[] {
  return Object.keys(map).sort(compareText);
}
