/*
 * Answers questions about the recorded property changes of notes, and thins them out when the
 * person has confirmed it. Reading, previewing and exporting go through the ledgers one note at a
 * time, so a large vault needn't be held in memory. Retention is counted over the whole vault
 * before the first ledger is written, and each write names the revision it was worked out from.
 * The export is a stream whose lines are made as the reader asks for them.
 */
import { utf8Length } from "../../../../shared/fs/paths";
import { isPlainObject } from "../../../../shared/json/values";
import { invalid, overRecordLimit } from "../../../records/audit/audit-error";
import { exportPropertyAuditCsv } from "../../../records/audit/export";
import {
  type PropertyHistoryPage,
  type PropertyHistoryQuery,
  queryPropertyAuditHistory,
} from "../../../records/audit/history";
import { PROPERTY_AUDIT_LIMITS } from "../../../records/audit/limits";
import {
  type ConfirmedRetentionChange,
  compactPropertyAuditRecord,
  previewAuditRetention,
  type RequestedRetentionChange,
  type RetentionPreview,
} from "../../../records/audit/retention";
import { type PropertyAuditRecord, policyIdsOf } from "../../../records/audit/types";
import type { DataLayerInternals } from "../internals";
import type { PropertyAuditSnapshot } from "../operations/audit";
import { IMPORT_ROUTINES_PATH } from "../vault-files";
import { propertyLedgers, readPropertyLedger, writePropertyLedger } from "./property-ledgers";

export async function getPropertyHistory(
  data: DataLayerInternals,
  noteId: string,
  query: PropertyHistoryQuery,
): Promise<PropertyHistoryPage> {
  // Taken before the first wait and asked after the last, so that a ledger and routines from
  // different workspaces aren't combined.
  const assertWorkspace = data.workspace.guard();
  const snapshot = await readPropertyLedger(data, noteId);
  if (!snapshot) return queryPropertyAuditHistory({ properties: {} }, query);
  // Routines that can't be read count as none, and the history can still be shown.
  const routines = await data._readJson<unknown>(IMPORT_ROUTINES_PATH, {}).catch(() => null);
  assertWorkspace();
  const activeRoutineIds = isPlainObject(routines) ? Object.keys(routines) : [];
  return queryPropertyAuditHistory(snapshot.record, { ...query, activeRoutineIds });
}

export async function previewRetention(
  data: DataLayerInternals,
  changes: readonly RequestedRetentionChange[],
): Promise<RetentionPreview> {
  // Over nothing at first: a malformed request is refused before any file is read.
  const counts = { ...previewAuditRetention([], changes) };
  for await (const { record } of propertyLedgers(data)) {
    const found = previewAuditRetention([record], changes);
    counts.scannedNotes += 1;
    counts.affectedNotes += found.affectedNotes;
    counts.affectedProperties += found.affectedProperties;
    counts.matchingEvents += found.matchingEvents;
    counts.eventsToPrune += found.eventsToPrune;
  }
  return Object.freeze(counts);
}

export async function applyRetention(
  data: DataLayerInternals,
  changes: readonly RequestedRetentionChange[],
  options: { readonly confirmed: true },
): Promise<RetentionPreview> {
  // Checked at run time as well, since the type alone doesn't stop an unchecked caller.
  if (options?.confirmed !== true) invalid("Property audit retention changes require explicit confirmation.");
  // Runs to its end before anything is written, so the counts describe the ledgers as they were.
  // If a later write fails, notes before it stay changed. A repeated call passes over properties
  // that have the wanted limit by then.
  const preview = await previewRetention(data, changes);
  for await (const snapshot of propertyLedgers(data)) {
    await applyRetentionToNote(data, snapshot.record.noteId, changes, snapshot);
  }
  return preview;
}

export async function applyRetentionToNote(
  data: DataLayerInternals,
  noteId: string,
  changes: readonly RequestedRetentionChange[],
  known?: PropertyAuditSnapshot | null,
): Promise<void> {
  // Null counts as not known, too, and leads to a read.
  const snapshot = known ?? (await readPropertyLedger(data, noteId));
  if (!snapshot) return;
  const { record, revision } = snapshot;
  const confirmedAt = new Date(data.now()).toISOString();
  const policyChanges = changes.flatMap(({ policyId, keepLatest }) =>
    // A policy reaches every property that it has events of.
    Object.entries(record.properties).flatMap(([property, { events, retention }]): ConfirmedRetentionChange[] => {
      if (!events.some((event) => policyIdsOf(event).includes(policyId))) return [];
      const policies = retention?.policies ?? {};
      // A plain lookup would find inherited members for an id such as `constructor`.
      const stored = Object.hasOwn(policies, policyId) ? policies[policyId] : undefined;
      if (stored?.keepLatest === keepLatest) return [];
      // A first change gets generation 1, and one over a stored generation 3 gets 4. An equal
      // limit was skipped above, so it uses up no number.
      const generation = (stored?.generation ?? 0) + 1;
      const changeId = `retention-${crypto.randomUUID()}`;
      return [{ property, policyId, generation, keepLatest, changeId, confirmedAt, confirmed: true }];
    }),
  );
  // Without a real change the ledger isn't rewritten and keeps its revision.
  if (policyChanges.length === 0) return;
  const next = compactPropertyAuditRecord(record, { policyChanges });
  await writePropertyLedger(data, noteId, next, { expectedRevision: revision });
}

export function exportHistory(data: DataLayerInternals, policyIds: readonly string[]): ReadableStream<Uint8Array> {
  if (
    !Array.isArray(policyIds) ||
    policyIds.length < 1 ||
    policyIds.length > PROPERTY_AUDIT_LIMITS.note.maxProperties
  ) {
    throw new RangeError("Choose a bounded set of property audit policies to export.");
  }
  // Copied, since the stream reads the ids long after this call has returned.
  const lines = historyLines(data, [...policyIds]);
  const encoder = new TextEncoder();
  return new ReadableStream({
    // One line for each pull. A limit exceeded on the way rejects here and breaks the stream off,
    // after earlier lines have already been handed out.
    async pull(controller) {
      const { value, done } = await lines.next();
      if (done) controller.close();
      else controller.enqueue(encoder.encode(value));
    },
    async cancel() {
      // Ends the generator where it waits, and with it the walk over the ledgers.
      await lines.return();
    },
  });
}

async function* historyLines(
  data: DataLayerInternals,
  policyIds: readonly string[],
): AsyncGenerator<string, void, void> {
  const { maxNotes, maxEvents, maxSerializedBytes } = PROPERTY_AUDIT_LIMITS.export;
  let notes = 0;
  let events = 0;
  let bytes = 0;
  // Counts bytes, not characters: "é" is one character but two bytes. The line that crosses the
  // limit isn't handed out.
  const counted = (line: string) => {
    bytes += utf8Length(line);
    if (bytes > maxSerializedBytes) exceeds("byte", "maxSerializedBytes");
    return line;
  };
  // An export of no records gives the header alone, so even a vault without matches yields a valid
  // start.
  for (const header of exportPropertyAuditCsv([], policyIds)) yield counted(header);
  for await (const { record } of propertyLedgers(data)) {
    const matching = countEvents(record, policyIds);
    if (matching === 0) continue;
    notes += 1;
    events += matching;
    // Both limits are checked before the first line of this note goes out.
    if (notes > maxNotes) exceeds("note", "maxNotes");
    if (events > maxEvents) exceeds("event", "maxEvents");
    // Each export begins with the header again, which was sent above.
    const [, ...lines] = exportPropertyAuditCsv([record], policyIds);
    for (const line of lines) yield counted(line);
  }
}

function countEvents({ properties }: PropertyAuditRecord, policyIds: readonly string[]): number {
  const events = Object.values(properties).flatMap((timeline) => timeline.events);
  // An event that belongs to two of the chosen policies counts once.
  return events.filter((event) => policyIdsOf(event).some((id) => policyIds.includes(id))).length;
}

function exceeds(what: string, limit: string): never {
  overRecordLimit(`Property history export exceeds the safe ${what} limit.`, `export.${limit}`, "reduce-audit-history");
}
