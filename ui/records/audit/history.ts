/*
 * Reads a property's stored timeline back as pages of baseline, event and gap items, and sums up
 * single import runs. A history query checks its arguments, lists the policies behind the
 * property, builds the whole filtered list and then cuts one page out of it. Previous values are
 * worked out while walking the events forward, so the code relies on `events` being stored oldest
 * first; the list is turned newest first afterwards. Records are not changed, and the results
 * handed out are frozen.
 */
import { compareText } from "../../../shared/json/values";
import { checkPropertyKey, compareMoments } from "./checks";
import { PROPERTY_AUDIT_LIMITS } from "./limits";
import { isBoundedId } from "./retention";
import {
  type AuditValue,
  type PropertyAuditEvent,
  type PropertyAuditRecord,
  type PropertyTimeline,
  policyIdsOf,
} from "./types";

export interface PropertyHistoryQuery {
  readonly property: string;
  readonly pageSize?: number;
  /**
   * Counts items of the filtered list from the newest, not pages.
   */
  readonly offset?: number;
  /** A day such as "2024-03-05", or a UTC time with milliseconds. Both bounds are included. */
  readonly from?: string | null;
  readonly to?: string | null;
  /**
   * Null or left out means no filter by policy. The baseline belongs to no policy and stays in the
   * list under a known one.
   */
  readonly policyId?: string | null;
  /** The import routines that still exist. */
  readonly activeRoutineIds?: readonly string[];
}

export interface PropertyHistorySource {
  readonly policyId: string;
  readonly label: string;
  readonly routineId: string | null;
  /** The routine is gone. */
  readonly unavailable: boolean;
}

export type PropertyHistoryItem =
  | { readonly kind: "baseline"; readonly timestamp: string; readonly value: AuditValue }
  | {
      readonly kind: "event";
      readonly id: string;
      readonly timestamp: string;
      readonly value: AuditValue;
      /**
       * False when events were cleared directly before this one. It tells an unknown previous
       * value from a previous value of null.
       */
      readonly hasPreviousValue: boolean;
      readonly previousValue?: AuditValue;
      readonly policyIds: readonly string[];
      readonly actor: string;
      readonly origin: string;
      readonly routineId: string | null;
      readonly routineLabel: string | null;
      readonly routineUnavailable: boolean;
      readonly runId: string | null;
      readonly runLabel: string | null;
      readonly rowReference: string | null;
      readonly sourceLabel: string | null;
    }
  /** Events were cleared here. */
  | {
      readonly kind: "gap";
      readonly policyId: string;
      readonly label: string;
      /**
       * Equal to `lastTimestamp`, which places the gap in the list by its newest cleared event.
       */
      readonly timestamp: string;
      readonly firstTimestamp: string;
      readonly lastTimestamp: string;
      readonly prunedCount: number;
    };

export interface PropertyHistoryPage {
  readonly property: string;
  /**
   * Covers the whole timeline, whatever dates or policy the query asks for, so a filter menu can
   * keep offering the other policies.
   */
  readonly sources: readonly PropertyHistorySource[];
  readonly items: readonly PropertyHistoryItem[];
  readonly offset: number;
  readonly nextOffset: number | null;
  /**
   * Counts the items after filtering and before paging.
   */
  readonly total: number;
}

/** One page of a property's history, the newest first. Throws a `RangeError` for a malformed query. */
export function queryPropertyAuditHistory(
  record: Pick<PropertyAuditRecord, "properties">,
  query: PropertyHistoryQuery,
): PropertyHistoryPage {
  const property = checkPropertyKey(query.property, "property");
  const { defaultEvents, maxEvents } = PROPERTY_AUDIT_LIMITS.pages;
  const { pageSize = defaultEvents, offset = 0 } = query;
  if (!Number.isInteger(pageSize) || pageSize < 1 || pageSize > maxEvents) {
    throw new RangeError(`A page of property history holds 1 to ${maxEvents} entries.`);
  }
  if (!Number.isSafeInteger(offset) || offset < 0) throw new RangeError("The property history offset is invalid.");
  const from = readBound(query.from, "T00:00:00.000Z");
  const to = readBound(query.to, "T23:59:59.999Z");
  // Both bounds are in the form `toISOString` gives, so for four-digit years comparing them as
  // text compares them in time.
  if (from !== null && to !== null && from > to) {
    throw new RangeError("Property history start date must not follow its end date.");
  }
  // The own-property test keeps a key such as "constructor" from finding something inherited from
  // the prototype.
  const timeline = Object.hasOwn(record.properties, property) ? record.properties[property] : undefined;
  const active = new Set(query.activeRoutineIds ?? []);
  const sources = timeline ? listSources(timeline, active) : [];
  const policyId = query.policyId ?? null;
  // A policy the property has never seen gives an empty page, without even the baseline, and not
  // an error.
  const known = policyId === null || sources.some((source) => source.policyId === policyId);
  const items = timeline && known ? listItems(timeline, sources, active, { from, to, policyId }) : [];
  // With 25 items and a page size of 10, offset 10 gives a next offset of 20, and offset 20 gives
  // null because 30 is past the end. An offset beyond the list yields an empty page that still
  // carries the total.
  const end = offset + pageSize;
  return Object.freeze({
    property,
    sources: Object.freeze(sources),
    items: Object.freeze(items.slice(offset, end)),
    offset,
    nextOffset: end < items.length ? end : null,
    total: items.length,
  });
}

export interface AuditRunSummary {
  readonly runId: string;
  readonly runLabel: string | null;
  readonly routineLabel: string | null;
  readonly sourceLabel: string | null;
  readonly firstTimestamp: string;
  readonly lastTimestamp: string;
  readonly changedEventCount: number;
  readonly changedProperties: readonly string[];
}

/** What one import run changed in a note; null when no event of it is left. */
export function summarizeAuditRun(
  record: Pick<PropertyAuditRecord, "properties">,
  runId: string,
): AuditRunSummary | null {
  if (!isBoundedId(runId)) throw new RangeError("runId must be a bounded property audit identifier.");
  // Gathers the run's events across properties and puts them in order of time, since the first and
  // last entries below supply the time span. The labels come from the last event, so a label
  // changed during the run shows its latest form.
  const changed = Object.entries(record.properties)
    .flatMap(([property, { events }]) => events.map((event) => ({ property, event })))
    .filter(({ event }) => event.runId === runId)
    .sort((a, b) => compareMoments(a.event, b.event));
  const first = changed[0]?.event;
  const last = changed.at(-1)?.event;
  if (!first || !last) return null;
  return Object.freeze({
    runId,
    runLabel: last.runLabel ?? null,
    routineLabel: last.routineLabel ?? null,
    sourceLabel: last.sourceLabel ?? null,
    firstTimestamp: first.timestamp,
    lastTimestamp: last.timestamp,
    changedEventCount: changed.length,
    changedProperties: Object.freeze([...new Set(changed.map(({ property }) => property))].sort(compareText)),
  });
}

interface HistoryFilter {
  readonly from: string | null;
  readonly to: string | null;
  readonly policyId: string | null;
}

/**
 * Gives null for no bound, otherwise a full UTC time. A text of ten characters is taken as a day
 * and completed with the given time, so "2024-03-05" as the end becomes
 * "2024-03-05T23:59:59.999Z". Comparing with `toISOString` refuses other spellings and impossible
 * days: "2024-02-30" never comes back as the same text.
 */
function readBound(bound: unknown, timeOfDay: string): string | null {
  if (bound === undefined || bound === null || bound === "") return null;
  const text = typeof bound === "string" && bound.length === 10 ? bound + timeOfDay : bound;
  const time = typeof text === "string" ? new Date(text) : null;
  if (!time || Number.isNaN(time.getTime()) || time.toISOString() !== text) {
    throw new RangeError("A property history date must be a day or a UTC time.");
  }
  return text;
}

function listSources({ events, retention }: PropertyTimeline, active: ReadonlySet<string>): PropertyHistorySource[] {
  // The latest event of a policy that names a routine speaks for it.
  const speakers = new Map<string, PropertyAuditEvent | null>();
  // Policies known from retention data are entered first without an event, so they are listed even
  // when none of their events is left. Their label is then the policy ID.
  for (const id of [...Object.keys(retention?.policies ?? {}), ...Object.keys(retention?.summaries ?? {})]) {
    speakers.set(id, null);
  }
  for (const event of events) {
    // An event with a routine replaces whatever stands there, while one without a routine merely
    // fills an empty place. For events without, with, without a routine, the second one speaks.
    for (const id of policyIdsOf(event)) if (event.routineId || !speakers.get(id)) speakers.set(id, event);
  }
  return [...speakers]
    .sort(([a], [b]) => compareText(a, b))
    .map(([policyId, event]) => {
      const routineId = event?.routineId ?? null;
      const label = event?.routineLabel ?? policyId;
      return Object.freeze({ policyId, label, routineId, unavailable: routineId !== null && !active.has(routineId) });
    });
}

function listItems(
  timeline: PropertyTimeline,
  sources: readonly PropertyHistorySource[],
  active: ReadonlySet<string>,
  { from, to, policyId }: HistoryFilter,
): PropertyHistoryItem[] {
  const { baseline, retention } = timeline;
  // Tests whether a span overlaps the bounds; a single moment is a span with equal ends. A gap
  // from 1 to 10 March is shown for a query of 5 to 6 March, since it ends after the start and
  // begins before the end.
  const within = (first: string, last = first) => (from === null || last >= from) && (to === null || first <= to);
  const items: PropertyHistoryItem[] = [];
  if (within(baseline.capturedAt)) {
    items.push({ kind: "baseline", timestamp: baseline.capturedAt, value: baseline.value });
  }
  // Previous values are taken from the full timeline before filtering. An event hidden by the
  // policy or the dates still supplies the previous value of the next one shown.
  for (const { event, previous } of withPreviousValues(timeline)) {
    const policyIds = policyIdsOf(event);
    if (!within(event.timestamp) || (policyId !== null && !policyIds.includes(policyId))) continue;
    const routineId = event.routineId ?? null;
    items.push({
      kind: "event",
      id: event.id,
      timestamp: event.timestamp,
      value: event.value,
      hasPreviousValue: previous !== undefined,
      ...(previous !== undefined && { previousValue: previous }),
      policyIds,
      actor: event.actor,
      origin: event.origin,
      routineId,
      routineLabel: event.routineLabel ?? null,
      routineUnavailable: routineId !== null && !active.has(routineId),
      runId: event.runId ?? null,
      runLabel: event.runLabel ?? null,
      rowReference: event.rowReference ?? null,
      sourceLabel: event.sourceLabel ?? null,
    });
  }
  // From here on the newest comes first, and a gap before what has the same time.
  items.reverse();
  for (const summary of Object.values(retention?.summaries ?? {})) {
    const { firstTimestamp, lastTimestamp, prunedCount } = summary;
    if ((policyId !== null && summary.policyId !== policyId) || !within(firstTimestamp, lastTimestamp)) continue;
    const label = sources.find((source) => source.policyId === summary.policyId)?.label ?? summary.policyId;
    const span = { timestamp: lastTimestamp, firstTimestamp, lastTimestamp, prunedCount };
    items.push({ kind: "gap", policyId: summary.policyId, label, ...span });
  }
  // The sort is stable, so items of equal time and rank keep their reversed order: the later event
  // stays first, and the baseline stays behind events that share its timestamp.
  const rank = (item: PropertyHistoryItem) => (item.kind === "gap" ? 0 : 1);
  return items
    .sort((a, b) => compareText(b.timestamp, a.timestamp) || rank(a) - rank(b))
    .map((item) => Object.freeze(item));
}

/** Each event with the value before it, or without one when events were cleared in between. */
function* withPreviousValues({
  baseline,
  events,
  retention,
}: PropertyTimeline): Generator<{ event: PropertyAuditEvent; previous: AuditValue | undefined }> {
  // Cleared events leave tombstones with a time and an ID, which are sorted the same way as events
  // so that both lists can be walked side by side.
  const pruned = Object.values(retention?.tombstones ?? {})
    .map(({ timestamp, eventId }) => ({ timestamp, id: eventId }))
    .sort(compareMoments);
  let next = 0;
  let value = baseline.value;
  for (const event of events) {
    const before = next;
    // Steps over the tombstones that lie before this event. `next` never moves back, so a
    // tombstone affects just the first surviving event after it. With baseline "a", event "b", a
    // cleared event, then events "d" and "e", the previous values are "a", undefined and "d".
    for (let marker = pruned[next]; marker && compareMoments(marker, event) < 0; marker = pruned[next]) next += 1;
    yield { event, previous: next > before ? undefined : value };
    value = event.value;
  }
}
