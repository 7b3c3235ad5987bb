/*
 * Derives the retention block of a timeline from its policies and tombstones. Summaries are
 * computed afresh from the tombstones on each build, so they hold no information of their own.
 */
import { compareText } from "../../../shared/json/values";
import { auditMap } from "./checks";
import type { AuditMap, AuditRetention, AuditTombstone, PruningSummary, RetentionPolicyRecord } from "./types";

/** For each policy, how many of its events were cleared and from which span of time. */
export function summarizeAuditTombstones(tombstones: AuditMap<AuditTombstone>): AuditMap<PruningSummary> {
  // Timestamps share one fixed UTC format, so text order is time order. The ID settles ties and
  // makes the watermark repeatable.
  const ordered = Object.values(tombstones).sort(
    (a, b) => compareText(a.timestamp, b.timestamp) || compareText(a.eventId, b.eventId),
  );
  const summaries = new Map<string, PruningSummary>();
  for (const { eventId, timestamp, policyIds, policyGenerations } of ordered) {
    for (const policyId of policyIds) {
      const before = summaries.get(policyId);
      // Because of the sort, the first tombstone sets `firstTimestamp` and each later one moves
      // the end and the watermark. A tombstone of two policies counts in both summaries.
      summaries.set(policyId, {
        policyId,
        prunedCount: (before?.prunedCount ?? 0) + 1,
        firstTimestamp: before?.firstTimestamp ?? timestamp,
        lastTimestamp: timestamp,
        watermark: Object.freeze({ timestamp, eventId }),
        generation: Math.max(before?.generation ?? 0, policyGenerations[policyId] ?? 0),
      });
    }
  }
  return auditMap([...summaries].map(([id, summary]) => [id, Object.freeze(summary)]));
}

/** What a timeline keeps beside its events; undefined when there is nothing to keep. */
export function buildRetention(
  policies: Iterable<readonly [string, RetentionPolicyRecord]>,
  tombstones: Iterable<readonly [string, AuditTombstone]>,
): AuditRetention | undefined {
  const policyMap = auditMap(policies);
  const tombstoneMap = auditMap(tombstones);
  // A policy without tombstones is enough to keep the block, so a confirmed number survives before
  // anything is cleared.
  if (Object.keys(policyMap).length === 0 && Object.keys(tombstoneMap).length === 0) return undefined;
  return Object.freeze({
    policies: policyMap,
    summaries: summarizeAuditTombstones(tombstoneMap),
    tombstones: tombstoneMap,
  });
}
